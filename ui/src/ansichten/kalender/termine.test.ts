import { expect, test, vi } from "vitest";
import type { Kontoangabe, Termin } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { zeitpunkt } from "./tage";
import { schluessel } from "../ablage/aenderungen";
import { aendere, kalender, ladeTage, termineZwischen } from "./termine";

const antworten = new Map<string, () => void>();
let serie: Termin[] | null = null;
vi.mock("../../befehle", () => ({
  befehle: {
    sync_zubehoer: async () => ({}),
    termine: async ({ konto, vonMs, bisMs }: { konto: string; vonMs: number; bisMs: number }) =>
      serie?.filter((t) => t.beginnMs >= vonMs && t.beginnMs < bisMs) ??
      new Promise((antworte) => {
        const t = { id: "1", konto, beginnMs: zeitpunkt(tag, 540), endeMs: zeitpunkt(tag, 600) };
        antworten.set(konto, () => antworte([t]));
      }),
  },
}));

const tag = 20_813;
const titel = () => termineZwischen(kalender.lies(), tag, tag).map((t) => t.konto);

test("at the start the calendars of all accounts show together, so that nothing jumps", async () => {
  const konten = ["anna", "team"].map((adresse) => ({ adresse }) as Kontoangabe);
  await ladeTage(tag, tag); // the accounts aren't known yet
  postfaecher.setze((p) => ({ ...p, konten }));
  const fertig = ladeTage(tag, tag);
  antworten.get("anna")!();
  await vi.waitFor(() => expect(kalender.lies().bloecke.size).toBe(1));
  expect(titel()).toEqual([]);
  antworten.get("team")!();
  await fertig;
  expect(titel().sort()).toEqual(["anna", "team"]);
});

test("all dates of a series show whatever days it gets, and keep their names", async () => {
  const konto = "bernd";
  const woche = tag - (tag % 28) + 25;
  const termin = (id: string, am: number) =>
    ({ id, konto, serienMaster: "S", beginnMs: zeitpunkt(am, 540), endeMs: zeitpunkt(am, 600) }) as Termin;
  const tage = (wochentage: number[]) =>
    Array.from({ length: 50 }, (_, w) => wochentage.map((t) => woche + 7 * w + t)).flat();
  // The server numbers them.
  const dort = (wochentage: number[]) => tage(wochentage).map((am, i) => termin(`S!${i}`, am));
  const namen = (bis: number) =>
    new Map(termineZwischen(kalender.lies(), woche, bis).map((t) => [t.beginnMs, schluessel(t)]));
  postfaecher.setze((p) => ({ ...p, konten: [{ adresse: konto }] as Kontoangabe[] }));
  serie = dort([0]);
  let bis = woche + 27;
  await ladeTage(woche, bis);
  for (const wochentage of [[0, 2], [0, 2, 4], [0, 1, 2, 4], [0, 4], [4]]) {
    const vorher = namen(bis);
    const getan = Promise.resolve().then(() => (serie = dort(wochentage)) && "S");
    const neu = tage(wochentage).map((am) => termin(`S am ${am}`, am));
    const wirkt = (t: Termin) => (t.serienMaster === "S" ? null : t);
    const fertig = aendere({ konto, id: "S", serie: true }, { wirkt, neu }, getan);
    const dabei = namen(bis);
    await fertig;
    const danach = namen(bis);
    expect(danach).toEqual(dabei);
    for (const [ms, name] of danach) expect(vorher.get(ms) ?? name).toBe(name);
    // Those of later weeks are only read now.
    await ladeTage(woche, (bis += 56));
    const alle = termineZwischen(kalender.lies(), woche, bis);
    expect(alle.map((t) => t.beginnMs)).toEqual(
      tage(wochentage)
        .filter((am) => am <= bis)
        .map((am) => zeitpunkt(am, 540)),
    );
    expect(new Set(alle.map(schluessel)).size).toBe(alle.length);
  }
});
