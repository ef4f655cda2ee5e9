import { expect, test } from "vitest";
import { mitTrennstellen } from "./silben";

test("long words are broken between their parts", () => {
  const sichtbar = (text: string) => mitTrennstellen(text).replaceAll("\u00ad", "-");
  expect(sichtbar("Besprechungsraum")).toBe("Bespre-chungs-raum");
  expect(sichtbar("Urlaubsantrag für die Verladebrücke")).toBe("Urlaubs-an-trag für die Ver-la-de-brü-cke");
  expect(sichtbar("Sicherheitsunterweisung, Aufzug 3")).toBe("Sicher-heits-un-ter-wei-sung, Aufzug 3");
});
