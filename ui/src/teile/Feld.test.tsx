import { useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { Langtextblock } from "./Feld";

test("a long text is changed at its beginning and stays whole", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  const zeilen = Array.from({ length: 10_000 }, (_, i) => `Punkt ${i} der Tagesordnung\n`).join("");
  let jetzt = zeilen;
  function Text() {
    const [wert, setWert] = useState(jetzt);
    jetzt = wert;
    return <Langtextblock name="Text" wert={wert} onWert={setWert} />;
  }
  const wurzel = createRoot(ort);
  flushSync(() => wurzel.render(<Text />));
  const feld = ort.querySelector("textarea")!;
  const schreibeDavor = (text: string) => {
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")!.set!.call(
      feld,
      text + feld.value,
    );
    flushSync(() => feld.dispatchEvent(new Event("input", { bubbles: true })));
  };
  schreibeDavor("Neu: ");
  expect(jetzt).toBe(`Neu: ${zeilen}`);
  const davor = feld.value.length;
  flushSync(() => ort.querySelector("button")!.click());
  expect(feld.value.length).toBeGreaterThan(davor);
  schreibeDavor("Ganz ");
  expect(jetzt).toBe(`Ganz Neu: ${zeilen}`);
  wurzel.unmount();
});
