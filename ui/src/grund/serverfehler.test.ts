import { expect, test } from "vitest";
import { ohneTechnik } from "./serverfehler";

test("a server's failure is told without its codes, and other texts stay as they are", () => {
  for (const [text, erwartet] of [
    [
      "Postfach: Nicht gefunden: /me/events/AAMk%3D: The object was not found.",
      /^Das gibt es beim Server nicht mehr/,
    ],
    [
      "Die Regeln liessen sich nicht holen: Postfach: Der Server meldet einen Fehler (500): x",
      /^Die Regeln liessen sich nicht holen: Der Server ist gestört/,
    ],
    [
      "Postfach: Der Server meldet einen Fehler (400): Der Raum ist belegt.",
      /^Der Server meldet .*Der Raum ist belegt\.$/,
    ],
    ["Titel: Postfach fehlt", /^Titel: Postfach fehlt$/],
  ] as const)
    expect(ohneTechnik(text), text).toMatch(erwartet);
});
