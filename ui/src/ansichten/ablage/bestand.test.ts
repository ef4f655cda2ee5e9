import { beforeEach, expect, test, vi } from "vitest";
import { meldeFehler } from "../../teile/Meldungen";
import { postfaecher } from "../../zustand/postfach";
import { Bestand } from "./bestand";

vi.mock("../../teile/Meldungen", () => ({ meldeFehler: vi.fn() }));
vi.mock("../../befehle", () => ({ befehle: { bestand: async () => ({}) } }));

interface Zettel {
  id: string;
  konto: string;
  ordner: string;
  titel: string;
}
const kran: Zettel = { id: "1", konto: "anna", ordner: "", titel: "Strom für den Kran" };
const bestand = new Bestand<Zettel>({
  eintraege: async () => [kran],
  faecher: async () => [],
  vergleiche: () => 0,
  name: (z) => z.titel,
});

beforeEach(async () => {
  postfaecher.setze((p) => ({ ...p, konten: [] }));
  await bestand.lade();
  vi.mocked(meldeFehler).mockClear();
});

test("what a server that doesn't answer has undone is named", async () => {
  const scheitere = () => Promise.reject(new Error());
  const gesagt = () => vi.mocked(meldeFehler).mock.lastCall![1];
  expect(await bestand.schreibe(kran, null, scheitere)).toBe(false);
  expect(gesagt()).toMatch(/^„Strom für den Kran“ ließ sich nicht ändern\.$/);
  expect(await bestand.lege({ ...kran, id: "neu", titel: "Kies" }, scheitere)).toBe(false);
  expect(gesagt()).toMatch(/^„Kies“ ist nicht gespeichert\.$/);
  expect(bestand.alle(bestand.stand.lies().je!)).toEqual([kran]);
});
