import { useState } from "react";
import { Textblock } from "./Feld";

function lies(text: string): { wert: unknown } | null {
  if (!text.trim()) return { wert: null };
  try {
    return { wert: JSON.parse(text) as unknown };
  } catch {
    return null;
  }
}

const schreibe = (wert: unknown) => (wert === null ? "" : JSON.stringify(wert, null, 2));

/** A value that is written as JSON. What isn't JSON stays in the field and keeps its form from being sent. */
export function Jsonfeld({
  name,
  hinweis,
  wert,
  onWert,
  zeilen = 4,
}: {
  name: string;
  hinweis?: string;
  wert: unknown;
  onWert: (wert: unknown) => void;
  zeilen?: number;
}) {
  const [text, setText] = useState(() => schreibe(wert));
  const gelesen = lies(text);
  // Changed from outside.
  if (gelesen && JSON.stringify(gelesen.wert) !== JSON.stringify(wert)) setText(schreibe(wert));
  const klage = gelesen ? "" : "Das ist kein gültiges JSON.";
  return (
    <Textblock
      ref={(feld: HTMLTextAreaElement | null) => feld?.setCustomValidity(klage)}
      className="qd-code"
      spellCheck={false}
      rows={zeilen}
      name={name}
      hinweis={hinweis}
      fehler={klage || null}
      wert={text}
      onWert={(neu) => {
        setText(neu);
        const neuer = lies(neu);
        if (neuer) onWert(neuer.wert);
      }}
    />
  );
}
