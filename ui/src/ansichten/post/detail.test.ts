import { expect, test, vi } from "vitest";
import { setzeMerker } from "./aendern";
import { detail, ladeDetailNach, oeffneDetail } from "./detail";
import { ladeListe } from "./liste";
import { liste, offen } from "./stand";
import { aendereSuche, suche } from "./suche";

const programm = vi.hoisted(() => ({ kennung: "heute", weg: false, sucheBrichtAb: false }));

vi.mock("../../befehle", () => ({
  befehle: {
    message: async () => (programm.weg ? null : { id: programm.kennung, isRead: false, isFlagged: false }),
    message_kennungen: async () => ["damals", "unterwegs", programm.kennung],
    messages_neu: async () => ({ reihe: [-1], neue: [{ id: programm.kennung }], staende: [1] }),
    entwuerfe_vorhanden: async () => [],
    assist_marken: async () => [],
    klick_liest: async () => true,
    markiert: async () => null,
  },
}));

vi.mock("../../leitung", () => ({
  leitung: (bisher: (text: string) => void) => ({
    befehle: {
      suche: async () => {
        const ergebnis = { treffer: [{ id: programm.kennung, konto: "anna" }], gesamt: 1 };
        if (!programm.sucheBrichtAb) return ergebnis;
        bisher(JSON.stringify(ergebnis));
        throw new Error("abgebrochen");
      },
    },
    lege: () => undefined,
  }),
}));

test("a message that was filed before its window opened shows what is done with it", async () => {
  const gelesen = vi.fn();
  await oeffneDetail("damals", "anna", gelesen);
  expect(gelesen).toHaveBeenCalledWith("heute");
  // The buttons beside it know only what the program has answered.
  await setzeMerker({ id: detail.lies().wert!.id, konto: "anna" }, true);
  expect(detail.lies().wert!.isFlagged).toBe(true);
});

test("a message is back in its window once its mailbox has been read from another server", async () => {
  await oeffneDetail("damals", "anna");
  for (const weg of [true, false]) {
    programm.weg = weg;
    await ladeDetailNach(undefined, true);
    expect(detail.lies().wert === null).toBe(weg);
  }
});

test("a message that is filed twice while it is being opened stays the open one", async () => {
  offen.setze({ id: "damals", konto: "anna" });
  programm.kennung = "unterwegs";
  await oeffneDetail("damals", "anna");
  programm.kennung = "zurück";
  const leer = { vermerkt: new Set<string>(), marken: new Map(), fehler: null, laedt: false };
  liste.setze({ konto: "anna", ordner: "eingang", ...leer });
  await ladeListe();
  await vi.waitFor(() => expect(offen.lies()?.id).toBe("zurück"));
  expect(detail.lies()).toMatchObject({ id: "zurück", zuerst: "damals" });
});

test("among hits, the message that was just rescued stays the chosen one", async () => {
  offen.setze({ id: "damals", konto: "anna" });
  const gewaehlt: (string | undefined)[] = [];
  const vergiss = suche.horche(() => queueMicrotask(() => gewaehlt.push(offen.lies()?.id)));
  programm.kennung = "zurück";
  aendereSuche({ text: "Angebot" });
  await vi.waitFor(() => expect(suche.lies().ergebnis?.treffer[0]!.id).toBe("zurück"));
  await Promise.resolve();
  vergiss();
  expect(gewaehlt.at(-1)).toBe("zurück");
});

test("a search that breaks off after its first hits ends, and says so", async () => {
  offen.setze({ id: "damals", konto: "anna" });
  programm.sucheBrichtAb = true;
  aendereSuche({ text: "Rechnung" });
  await vi.waitFor(() => expect(suche.lies().fehler).toBeTruthy());
  await new Promise((weiter) => setTimeout(weiter));
  expect(suche.lies()).toMatchObject({ laedt: false, fehler: expect.any(String) as string });
});
