import { expect, test } from "vitest";
import { deuteModellfehler } from "./modellfehler";

test("the most telling part of a failure decides what the user is told", () => {
  const faelle = [
    ["Modell nicht erreichbar: Modell meldet einen Fehler (401): {}", /Schlüssel/],
    ["Modell nicht erreichbar: Empty reply from server", /abgerissen/],
    ["Modell nicht erreichbar: Es kommt keine Verbindung zustande (x).", /Adresse/],
    [
      "Assistent: Antwort des Modells unlesbar: Die KI-Antwort wurde am Ausgabelimit abgeschnitten.",
      /zu lang/,
    ],
    [
      "Modell meldet einen Fehler (400): Die Nachricht passt samt Antwortbudget nicht in das Fenster des Modells.",
      /zu lang/,
    ],
    [
      "Assistent: Antwort passt nicht zur erwarteten Form: „7“ steht nicht im eigenen Text — „ton“ erfindet keine Angaben",
      /erfunden/,
    ],
  ] as const;
  for (const [text, erwartet] of faelle) expect(deuteModellfehler(text).satz).toMatch(erwartet);
  const eigener = "Es fehlt der Name des Modells — etwa „qwen3-32b“.";
  expect(deuteModellfehler(eigener)).toEqual({ satz: eigener, einzelheiten: null });
});
