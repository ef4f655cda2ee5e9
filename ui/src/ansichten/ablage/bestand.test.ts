import { beforeEach, expect, test, vi } from "vitest";
import { Ablehnung } from "../../aufruf";
import { meldeFehler } from "../../teile/Meldungen";
import { postfaecher } from "../../zustand/postfach";
import { schluessel } from "./aenderungen";
import { Bestand } from "./bestand";
import type { Fach } from "./fach";

vi.mock("../../teile/Meldungen", () => ({ meldeFehler: vi.fn() }));
vi.mock("../../befehle", () => ({ befehle: { sync_zubehoer: async () => ({}) } }));

interface Zettel {
  id: string;
  konto: string;
  ordner: string;
  titel: string;
}
const kran: Zettel = { id: "1", konto: "anna", ordner: "", titel: "Strom für den Kran" };
let faecher: Fach[] = [];
let dort: Zettel[] = [kran];
const bestand = new Bestand<Zettel>({
  eintraege: async () => dort,
  faecher: async (konto) => faecher.filter((f) => f.konto === konto),
  vergleiche: () => 0,
  name: (z) => z.titel,
});

beforeEach(async () => {
  postfaecher.setze((p) => ({ ...p, konten: [{ adresse: "anna" }] as typeof p.konten }));
  await bestand.lade();
  vi.mocked(meldeFehler).mockClear();
});

test("what a server that doesn't answer has undone is named", async () => {
  const scheitere = () => Promise.reject(new Error());
  const gesagt = () => vi.mocked(meldeFehler).mock.lastCall![1];
  expect(await bestand.schreibe(kran, { titel: "Strom" }, scheitere)).toBe(false);
  expect(gesagt()).toMatch(/^„Strom für den Kran“ ließ sich nicht ändern\.$/);
  expect(await bestand.schreibe(kran, null, scheitere)).toBe(false);
  expect(gesagt()).toMatch(/^„Strom für den Kran“ ließ sich nicht löschen\.$/);
  expect(await bestand.lege({ ...kran, id: "neu", titel: "Kies" }, scheitere())).toBe(false);
  expect(gesagt()).toMatch(/^„Kies“ ist nicht gespeichert\.$/);
  // The server may have done it: only its answer is missing.
  const ohneAntwort = () => Promise.reject(new Ablehnung({ text: "", grund: "unerreichbar" }));
  expect(await bestand.lege({ ...kran, id: "neu", titel: "Kies" }, ohneAntwort())).toBe(false);
  expect(gesagt()).toMatch(/^„Kies“ ist vielleicht nicht gespeichert\.$/);
  expect(await bestand.schreibe(kran, null, ohneAntwort)).toBe(false);
  expect(gesagt()).toMatch(/^„Strom für den Kran“ ließ sich vielleicht nicht löschen\.$/);
  expect(bestand.alle(bestand.stand.lies().je!)).toEqual([kran]);
});

test("a change stands over what comes meanwhile, and its entry stays the same one under another id", async () => {
  const bestellt = () => {
    let [gelinge, scheitere] = [(_: string) => {}, () => {}];
    const getan = new Promise<string>((gut, schlecht) => ([gelinge, scheitere] = [gut, schlecht]));
    return { getan, gelinge, scheitere };
  };
  const gezeigt = () => bestand.alle(bestand.stand.lies().je!).map((z) => z.titel);
  const kies = { ...kran, id: "neu:1", titel: "Kies" };
  const [erste, zweite, neue] = [bestellt(), bestellt(), bestellt()];
  const ergebnisse = [
    bestand.schreibe(kran, { titel: "Strom" }, () => erste.getan),
    bestand.schreibe(kran, { titel: "Strom, bald" }, () => zweite.getan),
    bestand.lege(kies, neue.getan),
  ];
  dort = [kran, { ...kran, id: "3", titel: "Sand" }];
  await bestand.lade();
  expect(gezeigt()).toEqual(["Kies", "Strom, bald", "Sand"]);
  erste.scheitere();
  expect(await ergebnisse[0]).toBe(false);
  expect(gezeigt()).toEqual(["Kies", "Strom, bald", "Sand"]);

  const gewaehlt = schluessel(kies);
  dort = [
    { ...kran, id: "2", titel: "Strom, bald" },
    { ...kies, id: "4" },
  ];
  zweite.gelinge("2");
  neue.gelinge("4");
  expect(await Promise.all(ergebnisse)).toEqual([false, true, true]);
  expect(bestand.finde(gewaehlt)).toEqual({ ...kies, id: "4" });
  expect(gezeigt()).toEqual(["Strom, bald", "Kies"]);
  dort = [kran];
});

test("the chosen folder is one that there is", async () => {
  const fach = (konto: string, id: string, standard = false) => ({ konto, id, standard, name: id });
  const baustelle = fach("anna", "baustelle");
  const aufgaben = fach("anna", "aufgaben", true);
  for (const [gewaehlt, da, danach] of [
    [baustelle, [aufgaben, baustelle], baustelle],
    [baustelle, [aufgaben], null], // another device has deleted it
    [fach("bernd", "aufgaben"), [aufgaben], null], // went with its account
    [fach("anna", ""), [baustelle], fach("anna", "")],
    [fach("anna", ""), [baustelle, aufgaben], aufgaben],
  ] as const) {
    faecher = [...da];
    postfaecher.setze((p) => ({ ...p, konten: [{ adresse: "anna" }] as typeof p.konten }));
    bestand.fach.setze(gewaehlt);
    await bestand.lade();
    expect(bestand.fach.lies()).toEqual(danach && expect.objectContaining({ id: danach.id }));
  }
});
