import { expect, it } from "vitest";
import { alsSaetze, streichungen, textAusHtml } from "./text";

it("a table is read line by line, its cells apart", () => {
  const zeile = (...zellen: string[]) => `<tr>${zellen.map((z) => `<td>${z}</td>`).join("")}</tr>`;
  const html = `<p>Am Tor:</p><table><tbody>${zeile("Feld", "Breite")}${zeile("A", "6,20 m")}</tbody></table>`;
  expect(textAusHtml(html)).toBe("Am Tor:\nFeld Breite\nA 6,20 m");
  expect(textAusHtml('<p style="display: grid"><b>12</b><b>5 Tage</b></p>')).toBe("12 5 Tage");
});

it("sentences are joined as sentences, and names as names", () => {
  expect(alsSaetze(["Telefon 030 1", "Firma „Nord“"])).toBe("Telefon 030 1, Firma „Nord“.");
  expect(alsSaetze(["Dafür gibt es kein Feld.", "Das geht nicht."])).toBe(
    "Dafür gibt es kein Feld. Das geht nicht.",
  );
});

it("what a letter strikes out is told from its other signs", () => {
  expect(streichungen("Am ~~Montag~~ Dienstag um ~~9 …")).toEqual([
    "Am ",
    "Montag",
    " Dienstag um ",
    "9 …",
    "",
  ]);
  const andere = "~~~~~~ ~~ Angebot ~~ ~5 €";
  expect(streichungen(andere)).toEqual([andere]);
});
