import { useState } from "react";
import { klageVon } from "../../aufruf";
import { useUnfertig } from "../../grund/getipptes";
import { BEIM_EINBINDEN, erklaere, type Erklaert } from "../../grund/gruende";
import { leitung } from "../../leitung";
import { Abschnitt } from "../../teile/Abschnitt";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Erklaerung, Leiste } from "../../teile/Zustand";
import type { Kontoangabe } from "../../typen";
import { ladeAlleOrdner, ladeKonten } from "../../zustand/postfach";
import { gleicheNeuesAb } from "../../zustand/takte";

/** Attaches a mailbox that the user may open with an account of their own. */
export function GeteiltesPostfach({ konten }: { konten: Kontoangabe[] }) {
  const eigene = konten.filter((k) => !k.geteilt);
  const {
    wert: { adresse },
    aendere,
    gesichert,
  } = useUnfertig("geteiltes postfach", { adresse: "" });
  const [haupt, setHaupt] = useState("");
  const [fehler, setFehler] = useState<Erklaert | null>(null);
  const [stand, setStand] = useState("");
  const [arbeitet, arbeite] = useArbeit();
  const hauptkonto = eigene.find((k) => k.adresse === haupt) ?? eigene.find((k) => k.verbunden) ?? eigene[0];

  const fuegeHinzu = async () => {
    setFehler(null);
    try {
      const da = await leitung(setStand).befehle.geteiltes_postfach({
        adresse: adresse.trim(),
        hauptkonto: hauptkonto?.adresse,
      });
      gesichert();
      melde(`${da} ist eingebunden.`);
      await ladeKonten();
      await ladeAlleOrdner();
      void gleicheNeuesAb();
    } catch (e) {
      setFehler(erklaere(klageVon(e), BEIM_EINBINDEN));
    } finally {
      setStand("");
    }
  };
  return (
    <Abschnitt titel="Geteiltes Postfach einbinden" text="Ein Postfach, das für dich freigegeben ist.">
      <form
        className="qd-eingabereihe"
        onSubmit={(e) => {
          e.preventDefault();
          if (adresse.trim()) arbeite(fuegeHinzu);
        }}
      >
        <Textfeld
          name="Adresse"
          placeholder="info@firma.de"
          wert={adresse}
          onWert={(neu) => aendere({ adresse: neu })}
        />
        {eigene.length > 1 && (
          <Auswahl
            name="Zugang über"
            wert={hauptkonto?.adresse ?? ""}
            wahl={eigene.map((k) => [k.adresse, k.adresse] as const)}
            onWert={setHaupt}
          />
        )}
        <Knopf type="submit" disabled={!adresse.trim()} beschaeftigt={arbeitet}>
          Einbinden
        </Knopf>
      </form>
      {stand && <Leiste>{stand}</Leiste>}
      {fehler && <Erklaerung {...fehler} />}
    </Abschnitt>
  );
}
