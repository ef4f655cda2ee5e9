import { useEffect, useRef, useState } from "react";
import { befehle } from "../../befehle";
import { unverdreht } from "../../grund/argumente";
import { useUnfertig } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { groesse } from "../../grund/text";
import { beiNeuem, einzeln } from "../../neues";
import { Dialog, frage } from "../../teile/Dialog";
import { Textfeld } from "../../teile/Feld";
import { Antwortknopf } from "../../teile/Antwortknopf";
import { Knopf } from "../../teile/Knopf";
import { pruefeDiktat } from "../../teile/diktat/Diktat";
import { melde } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leer, Leiste } from "../../teile/Zustand";
import type { Plugin, Pluginbezug, Recht } from "../../typenDienste";
import { waehleDatei } from "../dateiwahl/waehlen";
import { ladeGaeste } from "../plugins/gaeste";
import { Abschnitt } from "../../teile/Abschnitt";
import { Editorschriften } from "./Editorschriften";
import { versuche } from "./versuche";

/** So much of what a package says of itself is shown. */
const ANGABEN = 300;

export function Erweiterungen() {
  const liste = useLaden("plugins", befehle.plugin_liste);
  const [bezug, setBezug] = useState<Pluginbezug | null>(null);
  const laeuft = bezug?.laeuft ?? true; // an installation may have been begun before

  useEffect(() => {
    const sieh = einzeln(async () => setBezug(await befehle.plugin_hol_stand()));
    const ende = beiNeuem("plugins", sieh);
    sieh();
    return ende;
  }, []);

  const { neu } = liste;
  const geaendert = () => {
    neu();
    pruefeDiktat();
    void ladeGaeste();
  };
  useEffect(() => {
    if (bezug?.phase !== "fertig") return;
    neu();
    pruefeDiktat();
    if (!bezug.neustart) void ladeGaeste();
  }, [bezug, neu]);

  const spieleEin = (quelle: string, fassungVon = "", zugestimmt: Recht[] = []) =>
    versuche(() => befehle.plugin_einspielen({ quelle, zugestimmt, fassungVon }));
  return (
    <>
      <Abschnitt
        titel="Plugins"
        text="Plugins bringen eigene Seiten mit. Sie sehen nur, was ihre Rechte erlauben, und fragen, bevor etwas nach außen geht."
      >
        <Fehlerleiste text={liste.fehler} onErneut={neu} />
        {!liste.wert && liste.laedt && <Gerippe zeilen={3} />}
        {liste.wert?.length === 0 && <Leer symbol="puzzle-piece">Noch kein Plugin eingespielt.</Leer>}
        {liste.wert?.map((p) => (
          <Eintrag
            key={p.kennung || p.klage}
            plugin={p}
            gesperrt={laeuft}
            onGeaendert={geaendert}
            onAktualisieren={spieleEin}
          />
        ))}
      </Abschnitt>
      <Einspielen bezug={bezug} onEinspielen={(quelle) => spieleEin(quelle)} />
      {bezug?.phase === "fragt" && <Rechtefrage bezug={bezug} onJa={spieleEin} />}
      <Editorschriften />
    </>
  );
}

function Einspielen({
  bezug,
  onEinspielen,
}: {
  bezug: Pluginbezug | null;
  onEinspielen: (quelle: string) => Promise<void>;
}) {
  const {
    wert: { adresse },
    aendere,
  } = useUnfertig("pluginadresse", { adresse: "" });
  const laeuft = bezug?.laeuft ?? false;
  const bestellt = useRef("");
  useEffect(() => {
    if (bezug?.phase === "fertig" && bestellt.current && bestellt.current === adresse)
      aendere({ adresse: "" });
  }, [bezug]);
  return (
    <Abschnitt
      titel="Plugin einspielen"
      text="Bevor es etwas darf, siehst du, was es will. Nimm nur Pakete, deren Hersteller du kennst."
    >
      <form
        className="qd-eingabereihe"
        onSubmit={(e) => {
          e.preventDefault();
          if (!adresse.trim() || laeuft) return;
          bestellt.current = adresse;
          void onEinspielen(adresse);
        }}
      >
        <Textfeld
          name="Adresse des Pakets"
          placeholder="https://firma.de/plugin.zip"
          wert={adresse}
          onWert={(neu) => aendere({ adresse: neu })}
        />
        <Knopf type="submit" art="haupt" disabled={!adresse.trim()} beschaeftigt={laeuft}>
          Einspielen
        </Knopf>
        <Knopf
          beschaeftigt={laeuft}
          onClick={async () => {
            const pfad = await waehleDatei("Plugin einspielen", "Einspielen");
            if (pfad) await onEinspielen(pfad);
          }}
        >
          Datei wählen …
        </Knopf>
      </form>
      {bezug && <Verlauf bezug={bezug} />}
    </Abschnitt>
  );
}

/** Neither a plugin nor a version that wants more than the last one is there before the user has agreed to it. */
function Rechtefrage({
  bezug: { text, quelle, fassungVon, rechte },
  onJa,
}: {
  bezug: Pluginbezug;
  onJa: (quelle: string, fassungVon: string, zugestimmt: Recht[]) => Promise<void>;
}) {
  const nein = () => void versuche(befehle.plugin_abbrechen);
  return (
    <Dialog
      titel="Den Rechten zustimmen?"
      onSchliessen={nein}
      fuss={
        <>
          <Knopf data-fokus onClick={nein}>
            Nicht einspielen
          </Knopf>
          <Antwortknopf
            art="haupt"
            onClick={() =>
              void onJa(
                quelle,
                fassungVon,
                rechte.map(([recht]) => recht),
              )
            }
          >
            Zustimmen und einspielen
          </Antwortknopf>
        </>
      }
    >
      <p>{unverdreht(text)}</p>
      <ul aria-label="Rechte">
        {rechte.map(([recht, erklaerung]) => (
          <li key={recht}>{erklaerung}</li>
        ))}
      </ul>
    </Dialog>
  );
}

function Verlauf({
  bezug: { laeuft, phase, text, klage, geholt, gesamt, neustart },
}: {
  bezug: Pluginbezug;
}) {
  if (klage) return <Leiste art="fehler">{klage}</Leiste>;
  if (!text || phase === "fragt") return null;
  if (!laeuft)
    return (
      <Leiste symbol="check-circle">
        {text}
        {neustart && " Bitte QXV Vemra neu starten."}
      </Leiste>
    );
  return (
    <div className="qd-pluginverlauf" role="status">
      <p>{text}</p>
      <Knopf klein onClick={() => versuche(befehle.plugin_abbrechen)}>
        Abbrechen
      </Knopf>
      <progress value={phase === "holt" && gesamt ? geholt : undefined} max={gesamt || 1} />
    </div>
  );
}

function Eintrag({
  plugin: p,
  gesperrt,
  onGeaendert,
  onAktualisieren,
}: {
  plugin: Plugin;
  gesperrt: boolean;
  onGeaendert: () => void;
  onAktualisieren: (quelle: string, kennung: string) => Promise<void>;
}) {
  const [lizenz, setLizenz] = useState<{ datei: string; text: string } | null>(null);
  if (!p.kennung) {
    return (
      <div className="qd-plugin">
        <strong>{p.name}</strong>
        <Leiste art="fehler">{p.klage}</Leiste>
      </div>
    );
  }
  const entferne = async () => {
    const antwort = await frage({
      titel: `„${p.name}“ entfernen?`,
      text: "Das Plugin wird mit allen Fassungen gelöscht.",
      ja: "Entfernen",
      gefahr: true,
    });
    if (antwort !== "ja") return;
    await versuche(async () => {
      const { fassungen, bytes } = await befehle.plugin_entfernen({ kennung: p.kennung });
      melde(`„${p.name}“ entfernt (${fassungen.join(", ")}), ${groesse(bytes)} frei.`);
    });
    onGeaendert();
  };
  return (
    <div className="qd-plugin">
      <div>
        <strong>{p.name}</strong> {p.fassung}
        {!p.laeuft && !p.klage && <span className="qd-etikett">nach einem Neustart</span>}
        <br />
        <small>{[p.lizenz, p.quelltext].filter(Boolean).join(" · ").slice(0, ANGABEN)}</small>
      </div>
      {p.klage && <Leiste art="fehler">{p.klage}</Leiste>}
      {p.rechte.length > 0 && (
        <ul aria-label="Rechte">
          {p.rechte.map(([recht, text]) => (
            <li key={recht}>{text}</li>
          ))}
        </ul>
      )}
      {p.nachschub && <Nachschub plugin={p} gesperrt={gesperrt} onAktualisieren={onAktualisieren} />}
      <div className="qd-knopfreihe">
        <Knopf
          klein
          onClick={() => versuche(async () => melde(await befehle.plugin_pruefen({ kennung: p.kennung })))}
        >
          Prüfen
        </Knopf>
        {p.lizenzdateien.map((datei) => (
          <Knopf
            key={datei}
            klein
            onClick={() =>
              versuche(async () =>
                setLizenz({ datei, text: await befehle.plugin_lizenzdatei({ kennung: p.kennung, datei }) }),
              )
            }
          >
            {datei}
          </Knopf>
        ))}
        <Knopf klein onClick={() => versuche(() => befehle.ordner_zeigen({ pfad: p.ordner }))}>
          Ordner zeigen
        </Knopf>
        <Knopf klein beschaeftigt={gesperrt} onClick={entferne}>
          Entfernen …
        </Knopf>
      </div>
      {lizenz && (
        <Dialog
          titel={lizenz.datei}
          breite={680}
          onSchliessen={() => setLizenz(null)}
          fuss={
            <Knopf data-fokus onClick={() => setLizenz(null)}>
              Schließen
            </Knopf>
          }
        >
          <div className="qd-lizenz">{lizenz.text}</div>
        </Dialog>
      )}
    </div>
  );
}

function Nachschub({
  plugin,
  gesperrt,
  onAktualisieren,
}: {
  plugin: Plugin;
  gesperrt: boolean;
  onAktualisieren: (quelle: string, kennung: string) => Promise<void>;
}) {
  const { kennung, fassung } = plugin;
  const neues = useLaden(`${kennung} ${fassung}`, () => befehle.plugin_nachschub({ kennung }));
  if (neues.fehler) return <small>{neues.fehler}</small>;
  if (!neues.wert?.da) return null;
  const { fassung: neue, paket, hinweise } = neues.wert;
  return (
    <Leiste
      symbol="arrow-circle-up"
      tat={
        <Knopf klein art="haupt" beschaeftigt={gesperrt} onClick={() => onAktualisieren(paket, kennung)}>
          Neue Fassung einspielen
        </Knopf>
      }
    >
      Fassung {neue} ist da.{hinweise && ` ${hinweise}`}
    </Leiste>
  );
}
