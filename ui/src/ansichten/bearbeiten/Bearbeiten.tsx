import { useEffect, useRef, useState, type RefObject } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { beiNeuem } from "../../neues";
import { verfasse } from "../../teile/fenster";
import { Knopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Leer, Leiste } from "../../teile/Zustand";
import type { Bearbeitung, Editorangaben } from "../../typenDienste";
import { hatModell, pruefeModell } from "../../zustand/modell";
import { speichereUnter } from "../dateiwahl/speichern";
import { ursprungHier } from "../plugins/gaeste";
import { belege, editor, ladeEditor, verwirf } from "./bearbeiten";
import { Schreibwunsch } from "./Schreibwunsch";
import "./Bearbeiten.css";

/** A document in the office editor, in a window of its own. */
export function Bearbeiten() {
  const schluessel = new URLSearchParams(location.search).get("schluessel") ?? "";
  const angaben = useSpeicher(editor);
  const { wert, fehler, neu } = useLaden(schluessel, () => befehle.bearbeitung_stand({ schluessel }));
  const rahmen = useRef<HTMLIFrameElement>(null);
  const [offen, setOffen] = useState(true);
  const [schreibt, setSchreibt] = useState(false);
  const modell = useSpeicher(hatModell);
  useEffect(() => belege(schluessel), [schluessel]);
  const quelle = wert?.quelle;
  useEffect(() => (quelle ? belege(quelle) : undefined), [quelle]);
  useEffect(ladeEditor, []);
  useEffect(pruefeModell, []);
  useEffect(() => (offen ? beiNeuem("dokumente", neu) : undefined), [offen, neu]);
  useEffect(() => {
    const schliesse = () => verlasse(rahmen.current, befehle.fenster_schliessen);
    document.addEventListener("qd-schliessen", schliesse);
    return () => document.removeEventListener("qd-schliessen", schliesse);
  }, []);
  const name = wert?.name;
  useEffect(() => {
    if (name) document.title = name;
  }, [name]);
  const kann = (was: string) => Boolean(angaben?.kann.includes(was));
  return (
    <div className="qd-bearbeiten">
      {wert && (
        <header>
          <strong>{name}</strong>
          <small role="status">
            {wert.gespeichert
              ? "gespeichert"
              : "noch nicht gespeichert – ohne Speichern geht beim Schließen jede Änderung verloren"}
          </small>
          {modell && kann("auftrag") && (
            <Knopf
              art="leise"
              symbol="magic-wand"
              aria-pressed={schreibt}
              onClick={() => setSchreibt(!schreibt)}
            >
              Schreiben lassen
            </Knopf>
          )}
          {wert.gespeichert && <Wege b={wert} rahmen={rahmen} onOffen={setOffen} />}
        </header>
      )}
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert?.gespeichert && !wert.gesichert && (
        <Leiste art="warnung">
          Auf der Festplatte ist kein Platz für dieses Dokument. Lege es ab, bevor du QXV Vemra beendest.
        </Leiste>
      )}
      {angaben && !angaben.da && <Leer symbol="puzzle-piece">{angaben.klage}</Leer>}
      <div className="qd-bearbeiten-mitte">
        {offen && angaben?.da && name && (
          <iframe
            ref={rahmen}
            title={angaben.name}
            src={editorseite(angaben, { schluessel, name })}
            sandbox="allow-scripts allow-same-origin allow-forms allow-modals"
          />
        )}
        {schreibt && <Schreibwunsch konto={wert?.konto ?? null} ueberarbeitet={kann("ueberarbeiten")} />}
      </div>
    </div>
  );
}

function editorseite({ ursprung, einstieg }: Editorangaben, dokument: Record<string, string>): string {
  const seite = ursprungHier(ursprung) + einstieg.slice(ursprung.length);
  return `${seite}?${new URLSearchParams(dokument).toString().replaceAll("+", "%20")}`;
}

/**
 * Lets the editor leave before something else happens. If it has changes that aren't saved, the user is asked
 * and may stay; then nothing comes back from it, so nobody can wait here.
 */
function verlasse(rahmen: HTMLIFrameElement | null, danach: () => Promise<unknown>): void {
  if (!rahmen) return void danach();
  rahmen.onload = () => {
    if (!rahmen.contentDocument) return; // another page of the editor's
    rahmen.onload = null;
    void danach();
  };
  rahmen.src = "about:blank";
}

/** What can become of the document as it was saved last. */
function Wege({
  b,
  rahmen,
  onOffen,
}: {
  b: Bearbeitung;
  rahmen: RefObject<HTMLIFrameElement | null>;
  /** Whether the editor still has the document. */
  onOffen: (offen: boolean) => void;
}) {
  const { schluessel, name, pfad } = b;
  const haengeAn = async () => {
    onOffen(false);
    try {
      const marke = await befehle.bearbeitung_abschliessen({ schluessel });
      if (await verfasse({ uebernahme: marke })) return void (await befehle.fenster_schliessen());
      await befehle.weiterleitung_freigeben({ marke });
    } catch (e) {
      meldeFehler(e);
    }
    onOffen(true);
  };
  return (
    <>
      <Knopf
        onClick={async () => {
          if (!(await verwirf(b))) return;
          onOffen(false);
          await befehle.fenster_schliessen();
        }}
      >
        Verwerfen …
      </Knopf>
      <Knopf
        onClick={() =>
          speichereUnter(name, (ziel) => befehle.bearbeitung_ablegen({ schluessel, ...ziel }), pfad)
        }
      >
        Ablegen …
      </Knopf>
      <Knopf art="haupt" symbol="paperclip" onClick={() => verlasse(rahmen.current, haengeAn)}>
        An Nachricht anhängen
      </Knopf>
    </>
  );
}
