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

/** A field into which somebody types; "\n" and "\t" are Enter and Tab. */
function feld(namen: readonly string[], fest: readonly string[] = []) {
  const adressen = namen.map((name) => ({
    name,
    email: `${name.toLowerCase().replace(/\W+/g, ".")}@x.de`,
    vertraut: false,
  }));
  const ort = document.body.appendChild(document.createElement("div"));
  let jetzt: Empfaenger = { fest, text: "" };
  let setze: (da: typeof adressen) => void;
  function Feld() {
    const [wert, setWert] = useState(jetzt);
    const [geladene, setGeladene] = useState<typeof adressen | null>(null);
    [jetzt, setze] = [wert, setGeladene];
    return <Empfaengerfeld name="An" wert={wert} onWert={setWert} adressen={geladene} />;
  }
  const wurzel = createRoot(ort);
  flushSync(() => wurzel.render(<Feld />));
  const eingabe = ort.querySelector("input")!;
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!;
  return {
    ort,
    wert: () => jetzt,
    lade: () => flushSync(() => setze(adressen)),
    tippe(text: string) {
      for (const zeichen of text) {
        if (zeichen === "\n" || zeichen === "\t") {
          const key = zeichen === "\n" ? "Enter" : "Tab";
          flushSync(() => eingabe.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })));
        } else {
          set!.call(eingabe, eingabe.value + zeichen);
          flushSync(() => eingabe.dispatchEvent(new Event("input", { bubbles: true })));
        }
      }
    },
    ende: () => wurzel.unmount(),
  };
}

test("what ends a name takes the suggestion for it, also one that is still on its way, and leaves whole addresses", () => {
  const { ort, wert, lade, tippe, ende } = feld(["Johanna", "Max", "Maxi"], ["anna@x.de"]);
  tippe("joh\nkurt\nmax@x.de\n");
  lade();
  const erste = ["anna@x.de", "Johanna <johanna@x.de>", "kurt", "max@x.de"];
  expect(wert().fest).toEqual(erste);
  tippe("max,");
  tippe("Weidner, Jonas <j@x.de>,");
  tippe("max@x,de\t");
  const weitere = ["Maxi <maxi@x.de>", '"Weidner, Jonas" <j@x.de>', "max@x,de"];
  expect(wert().fest).toEqual([...erste, ...weitere]);
  // One that is taken back into the text stays the same person.
  flushSync(() =>
    ort.querySelector(".qd-person")!.dispatchEvent(new MouseEvent("dblclick", { bubbles: true })),
  );
  expect(wert().text).toBe("anna@x.de");
  tippe("\n");
  expect(wert().fest).toEqual([...erste.slice(1), ...weitere, "anna@x.de"]);
  ende();
});

test.each([
  ["weidner, jonas\t", '"Weidner, Jonas" <weidner.jonas@x.de>'],
  ["Weidner, Jonas;", '"Weidner, Jonas" <weidner.jonas@x.de>'],
  ["Weidner, Paul <paul@neu.example>\n", '"Weidner, Paul" <paul@neu.example>'],
  ["Mueller, Jan\t", '"Müller, Jan" <m.ller.jan@x.de>'],
  ["Jan Müller\n", '"Müller, Jan" <m.ller.jan@x.de>'],
  ["maxi\t", "Maxi <maxi@x.de>"],
  ["Anna Berg\t", "Anna Berg"], // isn't there
])("%j is that person and nobody else", (getippt, eintrag) => {
  for (const wann of ["davor", "danach"]) {
    const { wert, lade, tippe, ende } = feld([
      ...["Weidner Bau GmbH", "Weidner, Jonas", "Meier, Jonas"],
      ...["Müller, Janina", "Müller, Jan", "Maxi Feld", "Maxi", "Hanna Berg"],
    ]);
    if (wann === "davor") lade();
    tippe(getippt);
    lade();
    expect(wert().fest, wann).toEqual([eintrag]);
    ende();
  }
});
