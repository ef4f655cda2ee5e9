import { expect, it } from "vitest";
import { absatzteile } from "./ausschnitt";

it("cuts a long plain text between words, and leaves an ordinary one whole", () => {
  expect(absatzteile(Array<string>(1000).fill("Guten Tag"))).toHaveLength(1);
  const absatz = "Wort für Wort ".repeat(300_000);
  const teile = absatzteile(["Anfang", absatz, ""]);
  expect(teile.length).toBeGreaterThan(1);
  expect(teile.flat().join("")).toBe(`Anfang${absatz}`);
  expect(
    teile
      .flat()
      .slice(1, -2)
      .every((t) => t.endsWith(" ")),
  ).toBe(true);
});
