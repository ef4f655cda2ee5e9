import { expect, test } from "vitest";
import type { Signatur } from "../../typen";
import { mitSignatur } from "./signaturliste";

const signatur = (name: string, mehr: Partial<Signatur> = {}): Signatur => ({
  name,
  html: `<p>${name}</p>`,
  konto: null,
  standard: false,
  standardAntwort: false,
  ...mehr,
});

test("a signature is saved into the list as it is by then", () => {
  const kurz = signatur("Kurz", { standard: true });
  const lang = signatur("Lang");
  const von_anderswo = signatur("Neu");
  const alle = [von_anderswo, kurz, lang];
  const namen = (liste: Signatur[]) => liste.map((s) => s.name + (s.standard ? "*" : "")).join();

  expect(namen(mitSignatur(alle, lang, signatur("Länger", { standard: true })))).toBe("Neu,Kurz,Länger*");
  expect(namen(mitSignatur(alle, null, signatur("Vierte")))).toBe("Neu,Kurz*,Lang,Vierte");
  expect(namen(mitSignatur(alle, kurz, null))).toBe("Neu,Lang");
  // Somebody else has changed or deleted it: neither text is lost.
  expect(namen(mitSignatur([von_anderswo], kurz, signatur("Kürzer")))).toBe("Neu,Kürzer");
  expect(namen(mitSignatur([von_anderswo], kurz, null))).toBe("Neu");
});
