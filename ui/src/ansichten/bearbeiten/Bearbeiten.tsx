import { useEffect } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { verfasse } from "../../grund/fenster";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { Knopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Fehlerleiste, Leer, Leiste } from "../../teile/Zustand";
import type { Bearbeitung, Editorangaben } from "../../typenDienste";
import { speichereUnter } from "../dateien/speichern";
import { ursprungHier } from "../plugins/gaeste";
import { editor, ladeEditor, verwirf } from "./bearbeiten";
import "./Bearbeiten.css";

const TAKT = 2000;

/** A document in the office editor, in a window of its own. */
export function Bearbeiten() {
  const schluessel = new URLSearchParams(location.search).get("schluessel") ?? "";
  const angaben = useSpeicher(editor);
  const { wert, fehler, laedt, neu } = useLaden(schluessel, () => befehle.bearbeitung_stand({ schluessel }));
  useEffect(ladeEditor, []);
  useEffect(() => {
    if (laedt) return;
    const uhr = setTimeout(neu, TAKT);
    return () => clearTimeout(uhr);
  }, [laedt, neu]);
  const name = wert?.name;
  useEffect(() => {
    if (name) document.title = name;
  }, [name]);
  return (
    <div className="qd-bearbeiten">
      {wert && <Kopf b={wert} />}
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert?.gespeichert && !wert.gesichert && (
        <Leiste art="warnung">
          Auf der Festplatte ist kein Platz für dieses Dokument. Lege es ab, bevor du QXV Vemra beendest.
        </Leiste>
      )}
      {angaben && !angaben.da && <Leer symbol="puzzle-piece">{angaben.klage}</Leer>}
      {angaben?.da && name && <Editorrahmen angaben={angaben} schluessel={schluessel} name={name} />}
    </div>
  );
}

function Editorrahmen({
  angaben,
  schluessel,
  name,
}: {
  angaben: Editorangaben;
  schluessel: string;
  name: string;
}) {
  const seite = ursprungHier(angaben.ursprung) + angaben.einstieg.slice(angaben.ursprung.length);
  const abfrage = new URLSearchParams({ schluessel, name }).toString().replaceAll("+", "%20");
  return (
    <iframe
      title={angaben.name}
      src={`${seite}?${abfrage}`}
      sandbox="allow-scripts allow-same-origin allow-forms allow-modals"
    />
  );
}

function Kopf({ b }: { b: Bearbeitung }) {
  const { schluessel, name } = b;
  const haengeAn = async () => {
    try {
      const uebernahme = await befehle.bearbeitung_abschliessen({ schluessel });
      await verfasse({ uebernahme });
      await befehle.fenster_schliessen();
    } catch (e) {
      melde(fehlertext(e), "fehler");
    }
  };
  return (
    <header>
      <strong>{name}</strong>
      <small role="status">
        {b.gespeichert
          ? "gespeichert"
          : "noch nicht gespeichert – ohne Speichern geht beim Schließen jede Änderung verloren"}
      </small>
      {b.gespeichert && (
        <>
          <Knopf
            onClick={async () => {
              if (await verwirf(b)) await befehle.fenster_schliessen();
            }}
          >
            Verwerfen …
          </Knopf>
          <Knopf
            onClick={() =>
              speichereUnter(name, (ziel) => befehle.bearbeitung_ablegen({ schluessel, ...ziel }))
            }
          >
            Ablegen …
          </Knopf>
          <Knopf art="haupt" symbol="paperclip" onClick={haengeAn}>
            An Nachricht anhängen
          </Knopf>
        </>
      )}
    </header>
  );
}
