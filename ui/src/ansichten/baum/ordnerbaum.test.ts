import { describe, expect, it } from "vitest";
import type { Ordner } from "../../typen";
import { baumzeilen, favoriten, ordnerpfad, umgestellt } from "./ordnerbaum";

const o = (id: string, parent: string | null = null, favorit = false) =>
  ({ id, name: id.toUpperCase(), parent, favorit }) as Ordner;
const ordner = [o("a"), o("b", "a", true), o("c", "b", true), o("d", "fehlt"), o("e", null, true)];

describe("folder tree", () => {
  it("shows folders without a known parent at the top and hides folded ones", () => {
    const zeilen = (...offen: string[]) =>
      baumzeilen(ordner, (id) => offen.includes(id)).map((z) => `${z.tiefe}${z.ordner.id}`);
    expect(zeilen()).toEqual(["0a", "0d", "0e"]);
    expect(zeilen("a", "b")).toEqual(["0a", "1b", "2c", "0d", "0e"]);
  });

  it("ends when folders are each other's parents", () => {
    const ring = [o("x", "y"), o("y", "x")];
    expect(baumzeilen(ring, () => true)).toEqual([]);
    expect(ordnerpfad(ring, "x")).toBe("Y / X");
  });

  it("puts favourites in the user's order, new ones last", () => {
    expect(favoriten(ordner, ["e", "weg", "b"]).map((x) => x.id)).toEqual(["e", "b", "c"]);
  });

  it.each([
    ["a", "c", true, "bca"],
    ["a", "c", false, "bac"],
    ["c", "a", false, "cab"],
    ["a", "a", true, "abc"],
    ["a", "z", true, "abc"],
  ])("moves %s to %s (behind: %s)", (was, ziel, dahinter, soll) => {
    expect(umgestellt(["a", "b", "c"], was, ziel, dahinter).join("")).toBe(soll);
  });
});
