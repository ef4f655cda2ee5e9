import { expect, test, vi } from "vitest";
import type { Termin } from "../../typen";
import { aendereTermin } from "./taten";

let dort: string | null;
const gesendet: unknown[] = [];
vi.mock("../../befehle", () => ({
  befehle: {
    termin_holen: async () => ({ nachricht: dort }),
    termin_speichern: async (termin: { nachricht: string | null }) => {
      gesendet.push(termin.nachricht);
      return "1";
    },
    bestand: async () => null,
  },
}));

test("a text that another device has written meanwhile is kept below the user's own", async () => {
  const alt = { id: "1", konto: "anna", titel: "Treffen", nachricht: "Alt\n", wiederholung: null };
  const termin = { ...alt, beginnMs: 0, endeMs: 1, ganztaegig: false, teilnehmer: [] } as unknown as Termin;
  const speichere = async (nachricht: string, inzwischen: string | null) => {
    dort = inzwischen;
    const eingabe = { ...termin, nummer: "", ort: "", regel: null, nachricht };
    await aendereTermin(termin, eingabe, false);
    return gesendet.at(-1);
  };
  expect(await speichere("Alt\n", "Code 7")).toBe(null);
  expect(await speichere("Alt und neu", "Alt\r\n")).toBe("Alt und neu");
  expect(await speichere("Alt und neu", null)).toBe("Alt und neu");
  expect(await speichere("Alt und neu", "Code 7")).toBe("Alt und neu\n\nCode 7");
});
