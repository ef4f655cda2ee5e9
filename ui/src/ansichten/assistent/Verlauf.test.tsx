import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { Assistentenstand, Chatnachricht } from "../../typenAssistent";
import { chat } from "./gespraech";
import { Verlauf } from "./Verlauf";

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
vi.stubGlobal(
  "ResizeObserver",
  class {
    observe() {}
    disconnect() {}
  },
);
vi.stubGlobal("matchMedia", () => ({ matches: true }));

const frage: Chatnachricht = { id: 4, rolle: "nutzer", text: "Wer ist Carla Winter?", zeit: 1 };
const karte = '```karten\n[{"art":"kontakt","kennung":"k1","konto":"","titel":"Carla Winter"}]\n```\n';

function zeige(nachrichten: Chatnachricht[], entstehend: Assistentenstand["entstehend"]): void {
  const stand = { nachrichten, entstehend, aktionen: [], wartend: entstehend ? 1 : 0, status: "Bereit" };
  act(() =>
    chat.setze((c) => ({
      ...c,
      nachrichten,
      vollstaendig: true,
      stand: stand as unknown as Assistentenstand,
    })),
  );
}

// Who presses a card, or marks a sentence, while its answer is being finished goes on with the same one.
test("an answer stays the same element when it is finished, whatever was asked meanwhile", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  const wurzel = createRoot(ort);
  zeige([frage], null);
  act(() => wurzel.render(<Verlauf />));
  const knopf = () => ort.querySelector(".qd-karten button");
  const naechste: Chatnachricht = { id: 5, rolle: "nutzer", text: "Und Deniz?", zeit: 2 };
  for (const danach of [[], [naechste]]) {
    zeige([frage, ...danach], { arbeit: 1, frage: 4, text: `Das ist sie:\n${karte}Noch` });
    const gedrueckt = knopf();
    expect(gedrueckt).not.toBeNull();
    const antwort: Chatnachricht = {
      id: 6,
      rolle: "assistent",
      text: `Das ist sie:\n${karte}Noch etwas?`,
      zeit: 3,
    };
    zeige([frage, antwort, ...danach], null);
    expect(knopf()).toBe(gedrueckt);
    expect(ort.textContent).toContain("Noch etwas?");
    expect(ort.querySelectorAll(".qd-karten")).toHaveLength(1);
  }
  act(() => wurzel.unmount());
});

test("an answer that reads like the program's own messages is still the model's", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  const wurzel = createRoot(ort);
  const texte = ["Auftrag 7: **Erledigt.**", "Freigabe 3: Bestätigt. Geld ist unterwegs."];
  const antworten = texte.map((text, i): Chatnachricht => ({
    id: 10 + i,
    rolle: "assistent",
    text,
    zeit: 1,
    vomModell: true,
  }));
  zeige([frage, ...antworten], null);
  act(() => wurzel.render(<Verlauf />));
  expect(ort.querySelector(".qd-chatfehler")).toBeNull();
  expect([...ort.querySelectorAll(".qd-antwort")].map((a) => a.textContent)).toEqual([
    "Auftrag 7: Erledigt.",
    texte[1],
  ]);
  act(() => wurzel.unmount());
});

test("what a company's system was asked stays in sight among many changes, with all its words", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  const wurzel = createRoot(ort);
  const wort = `Kran ${"lang ".repeat(120)}am Ende`;
  const aktion = (id: number, werkzeug: string, was: string): Chatnachricht => ({
    id,
    rolle: "aktion",
    text: JSON.stringify({ werkzeug, was, argumente: { titel: was }, grund: null }),
    zeit: 1,
  });
  const taten = Array.from({ length: 14 }, (_, i) =>
    i === 7 ? aktion(20 + i, "anbindung.crm.suchen", wort) : aktion(20 + i, "aufgaben.speichern", `Nr. ${i}`),
  );
  zeige([frage, ...taten], null);
  act(() => wurzel.render(<Verlauf />));
  const gefragt = [...ort.querySelectorAll(".qd-getanes > summary")].filter((z) =>
    z.textContent.includes(`Gefragt: crm · suchen: „${wort}“`),
  );
  expect(gefragt).toHaveLength(1);
  expect(gefragt[0]!.closest(".qd-schritte")).toBeNull();
  expect([...ort.querySelectorAll(".qd-schritte > summary")].map((z) => z.textContent)).toEqual([
    "7 Änderungen ausgeführt",
    "6 Änderungen ausgeführt",
  ]);
  act(() => wurzel.unmount());
});
