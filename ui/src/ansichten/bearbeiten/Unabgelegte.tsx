import { useEffect } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { beiNeuem } from "../../neues";
import { Knopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { Leiste } from "../../teile/Zustand";
import { bearbeite, editor, ladeEditor, verwirfUnabgelegtes } from "./bearbeiten";

/** Documents that were saved in the editor and whose window was closed before they had a place. */
export function Unabgelegte() {
  const { wert, neu } = useLaden("offen", befehle.bearbeitungen_offen);
  useEffect(() => beiNeuem("dokumente", neu), [neu]);
  return wert?.map((b) => (
    <Leiste
      key={b.schluessel}
      tat={
        <>
          <Knopf klein onClick={() => verwirfUnabgelegtes(b)}>
            Verwerfen …
          </Knopf>
          <Knopf klein onClick={() => bearbeite(() => Promise.resolve(b))}>
            Weiter bearbeiten
          </Knopf>
        </>
      }
    >
      „{b.name}“ ist bearbeitet, aber noch nirgends abgelegt.
    </Leiste>
  ));
}

/** Begins a document from one of the editor's templates. */
export function NeuesDokument() {
  const angaben = useSpeicher(editor);
  useEffect(ladeEditor, []);
  if (!angaben?.vorlagen.length) return null;
  return (
    <Knopf
      klein
      symbol="file-plus"
      onClick={(e) =>
        zeigeMenue(
          e,
          angaben.vorlagen.map((endung) => ({
            text: `Neues Dokument (.${endung})`,
            tu: () => bearbeite(() => befehle.bearbeitung_neu({ endung })),
          })),
        )
      }
    >
      Neu …
    </Knopf>
  );
}
