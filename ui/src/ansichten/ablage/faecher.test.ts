import { expect, test, vi } from "vitest";
import type { Bestand } from "./bestand";
import type { Eintrag, Fach } from "./fach";
import { ablagemenue, type Fachart } from "./faecher";

const fach = (id: string, standard = false): Fach => ({ id, konto: "a", name: id, standard });
const eintrag: Eintrag = { id: "1", konto: "a", ordner: "Ideen" };

function menue(faecher: Fach[], auchOhne: boolean) {
  const ablegen = vi.fn();
  const je = { a: { faecher, eintraege: [eintrag] } };
  const bestand = { stand: { lies: () => ({ je }) } } as unknown as Bestand<Eintrag>;
  const art = { bestand, ablegen, auchOhne } as unknown as Fachart<Eintrag>;
  const zeilen = ablagemenue(art, eintrag).flatMap((z) => (typeof z === "object" && "text" in z ? [z] : []));
  return { ablegen, zeilen };
}

test("an entry goes back to no folder where none is the default one", () => {
  const { ablegen, zeilen } = menue([fach("Ideen")], true);
  expect(zeilen.map((z) => z.text)).toEqual(["Ideen", "Ohne Ordner"]);
  void zeilen[1]!.tu?.();
  expect(ablegen.mock.calls[0]![1]).toMatchObject({ id: "", konto: "a" });

  expect(menue([fach("Ideen")], false).zeilen).toEqual([]);
  const mitStandard = menue([fach("Notizen", true), fach("Ideen")], true).zeilen;
  expect(mitStandard.map((z) => z.text)).toEqual(["Notizen", "Ideen"]);
});
