import { expect, test } from "vitest";
import { FARBEN, verteile } from "./farben";

test("no two calendars look alike, and none changes when another one goes or comes", () => {
  const adressen = Array.from({ length: FARBEN.length }, (_, i) => `eva${i * FARBEN.length}@firma.example`);
  const farben = verteile(adressen, {});
  expect(new Set(Object.values(farben)).size).toBe(FARBEN.length);
  const ohneErste = verteile(adressen.slice(1), farben);
  for (const a of adressen.slice(1)) expect(ohneErste[a]).toBe(farben[a]);
  expect(verteile([...adressen, "neu@firma.example"], farben)).toMatchObject(farben);
});
