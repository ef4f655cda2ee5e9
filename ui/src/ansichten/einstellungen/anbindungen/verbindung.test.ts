import { expect, test } from "vitest";
import type { Anbindungswerkzeug } from "../../../typenDienste";
import { alsZeilen, ausZeilen, kennungAus, neuesWerkzeug, nimmAngebot, schemaAus } from "./verbindung";

test("ids are made of names", () => {
  expect(kennungAus("Kundenregister Süd!", [])).toBe("kundenregister_sued");
  expect(kennungAus("CRM", ["crm", "crm_2"])).toBe("crm_3");
  expect(kennungAus("客户", [])).toBe("system");
  expect(kennungAus("x".repeat(200), []).length).toBeLessThanOrEqual(64);
});

test("tools that are offered again keep what the user decided", () => {
  const werkzeug = (teil: Partial<Anbindungswerkzeug>) => ({ ...neuesWerkzeug([]), ...teil });
  const bisher = [werkzeug({ kennung: "suche", remoteName: "search", aktiv: true, remoteStand: "alt" })];
  const angebot = [
    werkzeug({ kennung: "werkzeug_1", remoteName: "suche", aktiv: false, wirkung: "schreiben" }),
    werkzeug({ kennung: "werkzeug_2", remoteName: "search", aktiv: false, remoteStand: "neu" }),
  ];
  expect(nimmAngebot(angebot, bisher)).toMatchObject([
    { kennung: "suche_2", aktiv: false },
    { kennung: "suche", aktiv: true, remoteStand: "neu" },
  ]);
});

test("place-holders are arguments", () => {
  const anfrage = {
    pfad: "kunden/{nummer}/a{b}",
    parameter: { s: "seite" },
    rumpf: { t: ["{{text}}", "x{{y}}"] },
  };
  expect(schemaAus(anfrage)).toEqual({
    type: "object",
    properties: { nummer: { type: "string" }, text: { type: "string" }, seite: { type: "string" } },
    required: ["nummer", "text"],
    additionalProperties: false,
  });
});

test("query parameters are lines", () => {
  expect(ausZeilen("suche = wort\n\nseite\n")).toEqual({ suche: "wort", seite: "seite" });
  expect(alsZeilen({ suche: "wort", seite: "seite" })).toBe("suche=wort\nseite");
});
