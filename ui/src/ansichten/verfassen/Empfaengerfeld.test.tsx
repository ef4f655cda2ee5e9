import { useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { Empfaengerfeld, type Empfaenger } from "./Empfaengerfeld";

test("of very many recipients some stand there, and the one that is taken out goes", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  const fest = Array.from({ length: 3000 }, (_, i) => `person${i}@x.de`);
  let jetzt: readonly string[] = fest;
  const wurzel = createRoot(ort);
  flushSync(() =>
    wurzel.render(
      <Empfaengerfeld name="An" wert={{ fest, text: "" }} onWert={(w) => (jetzt = w.fest)} adressen={[]} />,
    ),
  );
  const erste = ort.querySelector(".qd-person")!;
  expect(ort.querySelectorAll(".qd-person").length).toBeLessThan(1000);
  erste.querySelector("button")!.click();
  expect(jetzt).toEqual(fest.filter((e) => e !== erste.textContent));
  expect(jetzt.length).toBe(2999);
  wurzel.unmount();
});

test("a recipient that is taken back into the text stays the same person, and a name is whose it alone can be", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  let jetzt: Empfaenger = { fest: ["anna@x.de"], text: "" };
  function Feld() {
    const [wert, setWert] = useState(jetzt);
    jetzt = wert;
    const adressen = ["Johanna", "Max", "Maxi"].map((name) => ({
      name,
      email: `${name.toLowerCase()}@x.de`,
      vertraut: false,
    }));
    return <Empfaengerfeld name="An" wert={wert} onWert={setWert} adressen={adressen} />;
  }
  const wurzel = createRoot(ort);
  flushSync(() => wurzel.render(<Feld />));
  const eingabe = ort.querySelector("input")!;
  const tippe = (text: string) => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(eingabe, text);
    flushSync(() => eingabe.dispatchEvent(new Event("input", { bubbles: true })));
  };
  tippe("j");
  tippe("");
  flushSync(() =>
    ort.querySelector(".qd-person")!.dispatchEvent(new MouseEvent("dblclick", { bubbles: true })),
  );
  expect(jetzt.text).toBe("anna@x.de");
  flushSync(() => eingabe.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true })));
  tippe("joh;");
  tippe("max;");
  expect(jetzt.fest).toEqual(["anna@x.de", "Johanna <johanna@x.de>", "max"]);
  wurzel.unmount();
});
