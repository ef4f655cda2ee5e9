import type { Editor } from "@tiptap/react";
import { useRef, type RefObject } from "react";
import { Knopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import type { Entwurf, Signatur } from "../../typen";
import { setzeSignatur, signaturenFuer, unberuehrt, vorgabe } from "./signatur";

/** Which signature stands in the letter. */
export function useSignatur(
  editor: RefObject<Editor | null>,
  alle: readonly Signatur[],
  { konto, modus, html }: Entwurf,
) {
  // A draft without a quotation is going to be a new message.
  const art = modus === "entwurf" && !/<blockquote[^<>]*\sdata-qd-zitat/.test(html) ? "neu" : modus;
  const ohne = useRef(!vorgabe(alle, konto, art));
  const setze = (s: Signatur | undefined, schritt = true) => {
    if (editor.current) setzeSignatur(editor.current, s?.html ?? null, schritt);
    ohne.current = !s;
  };
  return {
    setze,
    /**
     * Another account brings its own signature, unless the user has written in the present one. Ctrl+Z in the text
     * doesn't bring back the former account, nor its signature.
     */
    folge: (neuesKonto: string) => {
      if (editor.current && unberuehrt(editor.current, alle, ohne.current))
        setze(vorgabe(alle, neuesKonto, art), false);
    },
  };
}

export function Signaturwahl({
  alle,
  konto,
  onWahl,
}: {
  alle: readonly Signatur[];
  konto: string;
  onWahl: (s: Signatur | undefined) => void;
}) {
  const auswahl = signaturenFuer(alle, konto);
  if (!auswahl.length) return null;
  return (
    <Knopf
      klein
      art="leise"
      symbol="signature"
      className="qd-brief-kurz"
      title="Signatur"
      onClick={(e) =>
        zeigeMenue(e, [
          ...auswahl.map((s) => ({ text: s.name, symbol: "signature", tu: () => onWahl(s) })),
          "trenner",
          { text: "Ohne Signatur", symbol: "prohibit", tu: () => onWahl(undefined) },
        ])
      }
    >
      <span>Signatur</span>
    </Knopf>
  );
}
