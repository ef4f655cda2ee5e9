import { expect, test, vi } from "vitest";
import type { Kontoangabe } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { zeitpunkt } from "./tage";
import { kalender, ladeTage, termineZwischen } from "./termine";

const antworten = new Map<string, () => void>();
vi.mock("../../befehle", () => ({
  befehle: {
    termine: ({ konto }: { konto: string }) =>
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
