import { grundVon, nicht } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { absatzHtml, textAusHtml } from "../../grund/text";
import { useUnfertig } from "../../grund/getipptes";
import { mitternacht } from "../../grund/zeit";
import { Auswahl, Textblock } from "../../teile/Feld";
import { useAbschied, verlasseFormular } from "../../teile/formularende";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { useFehlschlag } from "../../teile/fehlschlag";
import { melde } from "../../teile/Meldungen";
import { sendetasten, SICHERTASTEN } from "../../teile/sichertasten";
import { Fehlerleiste, Gerippe, Leer } from "../../teile/Zustand";
import type { Abwesenheit as Angaben } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { Zeitpunktfeld } from "../kalender/Zeitfeld";
import { Abschnitt } from "../../teile/Abschnitt";

const STAND = [
  ["aus", "Aus"],
  ["an", "An"],
  ["geplant", "Geplant"],
] as const;

const KREIS = [
  ["niemand", "Niemand"],
  ["bekannte", "Bekannte"],
  ["alle", "Alle"],
] as const;

export function Abwesenheit() {
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  if (konten?.length === 0)
    return <Leer symbol="airplane-tilt">Abwesenheit gibt es mit einem verbundenen Postfach.</Leer>;
  return konten?.map((k) => <Postfach key={k.adresse} konto={k.adresse} />);
}

/** Null: the mailbox offers none. One that can't be reached doesn't offer it either, so reading it tells why. */
async function lies(konto: string): Promise<Angaben | null> {
  if (await befehle.kann_abwesenheit({ konto })) return befehle.abwesenheit({ konto });
  return befehle.abwesenheit({ konto }).catch((e) => {
    if (grundVon(e) === "sonst") return null;
    throw e;
  });
}

function Postfach({ konto }: { konto: string }) {
  const { wert, fehler, laedt, neu, aendere } = useLaden(konto, () => lies(konto));
  return (
    <Abschnitt titel={konto}>
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert === undefined && laedt && <Gerippe zeilen={3} />}
      {wert === null && <p className="qd-schwach">Dieses Postfach bietet keinen Abwesenheits-Assistenten.</p>}
      {wert && <Formular konto={konto} alt={wert} onGespeichert={(da) => aendere(() => da)} />}
    </Abschnitt>
  );
}

/** The provider keeps HTML: the text is edited plain, and what was not touched stays as it is there by now. */
async function zurueck(text: string, alt: string, dort: string): Promise<string> {
  if (text === textAusHtml(alt)) return dort;
  if (!text.trim()) return "";
  return /<[a-z!/]/i.test(dort) ? befehle.html_mit_text({ html: dort, text }) : absatzHtml(text);
}

function Formular({
  konto,
  alt,
  onGespeichert,
}: {
  konto: string;
  alt: Angaben;
  onGespeichert: (da: Angaben) => void;
}) {
  // Providers keep some window also while none is planned.
  const geplant = alt.stand === "geplant";
  const { wert, offen, aendere, verwirf, gesichert } = useUnfertig(`abwesenheit ${konto}`, {
    stand: alt.stand,
    von: (geplant && alt.vonMs) || mitternacht(Date.now(), 1),
    // The end of a day: whoever changes only the date means that day, too.
    bis: (geplant && alt.bisMs) || mitternacht(Date.now(), 8) - 60_000,
    innen: textAusHtml(alt.innen),
    aussen: textAusHtml(alt.aussen),
    kreis: alt.aussenkreis,
  });
  const { stand, von, bis, innen, aussen, kreis } = wert;
  const { fehler, beginnt, scheitert } = useFehlschlag();
  const [arbeitet, arbeite] = useArbeit();

  const speichere = async () => {
    beginnt();
    try {
      // Another device may have changed what was left alone here.
      const dort = await befehle.abwesenheit({ konto });
      const geplantHier =
        stand === "geplant" && (stand !== alt.stand || von !== alt.vonMs || bis !== alt.bisMs);
      const neu: Angaben = {
        stand: stand === alt.stand ? dort.stand : stand,
        vonMs: geplantHier ? von : dort.vonMs,
        bisMs: geplantHier ? bis : dort.bisMs,
        innen: await zurueck(innen, alt.innen, dort.innen),
        aussen: await zurueck(aussen, alt.aussen, dort.aussen),
        aussenkreis: kreis === alt.aussenkreis ? dort.aussenkreis : kreis,
      };
      await befehle.abwesenheit_setzen({ konto, neu });
      melde("Die Abwesenheit ist gespeichert.");
      onGespeichert(neu); // first, or the field with the cursor would be gone for a moment
      gesichert();
      return true;
    } catch (e) {
      scheitert(e, `Die Abwesenheit ist ${nicht(e)} gespeichert.`);
      return false;
    }
  };
  const formular = {
    was: "Abwesenheit",
    wessen: konto,
    geaendert: offen,
    sendet: stand !== "aus",
    speichere,
    verwirf,
  };
  useAbschied(formular);
  return (
    <form
      className="qd-abschnitt-inhalt"
      {...(formular.sendet ? sendetasten(() => verlasseFormular(formular)) : SICHERTASTEN)}
      onSubmit={(e) => {
        e.preventDefault();
        arbeite(speichere);
      }}
    >
      <div className="qd-eingabereihe">
        <Auswahl
          name="Automatische Antwort"
          wert={stand}
          wahl={STAND}
          onWert={(stand) => aendere({ stand })}
        />
        {stand === "geplant" && (
          <>
            <Zeitpunktfeld name="Von" ms={von} onMs={(von) => aendere({ von })} />
            <Zeitpunktfeld name="Bis" ms={bis} onMs={(bis) => aendere({ bis })} />
          </>
        )}
      </div>
      {stand !== "aus" && (
        <>
          <Textblock
            name="Antwort innerhalb der Firma"
            rows={5}
            wert={innen}
            onWert={(innen) => aendere({ innen })}
          />
          <Auswahl
            name="Wer außerhalb der Firma bekommt eine Antwort?"
            wert={kreis}
            wahl={KREIS}
            onWert={(kreis) => aendere({ kreis })}
          />
          {kreis !== "niemand" && (
            <Textblock
              name="Antwort außerhalb der Firma"
              rows={5}
              wert={aussen}
              onWert={(aussen) => aendere({ aussen })}
            />
          )}
        </>
      )}
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
      <div className="qd-knopfreihe">
        <Knopf art="haupt" type="submit" beschaeftigt={arbeitet}>
          Speichern
        </Knopf>
        {offen && (
          <Knopf art="leise" onClick={verwirf}>
            Änderungen verwerfen
          </Knopf>
        )}
      </div>
    </form>
  );
}
