import { expect, it } from "vitest";
import { textAusHtml } from "./text";

it("a table is read line by line, its cells apart", () => {
  const zeile = (...zellen: string[]) => `<tr>${zellen.map((z) => `<td>${z}</td>`).join("")}</tr>`;
  const html = `<p>Am Tor:</p><table><tbody>${zeile("Feld", "Breite")}${zeile("A", "6,20 m")}</tbody></table>`;
  expect(textAusHtml(html)).toBe("Am Tor:\nFeld Breite\nA 6,20 m");
});
