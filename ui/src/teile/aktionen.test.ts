import { expect, it } from "vitest";
import { menueAus, tasteAus, type Aktionen } from "./aktionen";

const getan: string[] = [];
const tu = (name: string) => () => getan.push(name);
const AKTIONEN: Aktionen<{ weg?: boolean }> = [
  { name: "oben", text: "Oben", symbol: "", geht: (t) => !t.weg, tu: tu("oben") },
  "trenner",
  { name: "zurueck", text: "Rückgängig", symbol: "", taste: "Strg+Z", tu: tu("zurueck") },
  { name: "allen", text: "Allen", symbol: "", taste: "Strg+Umschalt+R", tu: tu("allen") },
  {
    name: "weg",
    text: "Löschen",
    symbol: "",
    taste: "Entf",
    hindernis: (t) => (t.weg ? "Nein." : null),
    tu: tu("weg"),
  },
  { name: "zu", text: "Schließen", symbol: "", taste: "Esc", tu: tu("zu") },
  "trenner",
];

function druecke(angaben: KeyboardEventInit, ziel: string, t = {}): string | undefined {
  getan.length = 0;
  const element = document.createElement(ziel);
  let genommen = false;
  element.addEventListener("keydown", (e) => void (genommen = tasteAus(e, AKTIONEN, t)));
  element.dispatchEvent(new KeyboardEvent("keydown", { cancelable: true, ...angaben }));
  return getan[0] ?? (genommen ? "genommen" : undefined);
}

it.each([
  ["a key on a list", { key: "Delete" }, "div", "weg"],
  ["the same key in a text", { key: "Delete" }, "input", undefined],
  ["taking back in a text", { key: "z", ctrlKey: true }, "textarea", undefined],
  ["Esc in a text", { key: "Escape" }, "input", "zu"],
  ["an action in a text", { key: "R", ctrlKey: true, shiftKey: true }, "input", "allen"],
  ["a key held down", { key: "Delete", repeat: true }, "div", "genommen"],
  ["another key", { key: "z" }, "div", undefined],
])("%s", (_, taste, ziel, was) => {
  expect(druecke(taste, ziel)).toBe(was);
});

it("neither does nor hides what is not possible right now", () => {
  expect(druecke({ key: "Delete" }, "div", { weg: true })).toBe("genommen");
  const menue = menueAus(AKTIONEN, { weg: true });
  expect(menue.map((e) => (typeof e === "object" && "tu" in e ? [e.text, e.aus] : e))).toEqual([
    ["Rückgängig", false],
    ["Allen", false],
    ["Löschen", true],
    ["Schließen", false],
  ]);
});
