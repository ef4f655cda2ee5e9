import { expect, test } from "vitest";
import { angaben, kartenname, wesentliches } from "./freigabe";

test("a change tells without a click what it has changed", () => {
  const montag = new Date(2027, 0, 11, 9).getTime();
  for (const [argumente, soll] of [
    [
      { titel: "Runde", beginnMs: montag, endeMs: montag + 1, serie: "FREQ=WEEKLY;BYDAY=MO" },
      "Montag, 11. Januar 2027 um 09:00 · Jede Woche am Montag",
    ],
    [
      { beginnMs: montag, _vemraUmfang: "die Termine der Serie ab Mo 11.01.2027, frühere bleiben" },
      "Montag, 11. Januar 2027 um 09:00 · Betrifft die Termine der Serie ab Mo 11.01.2027, frühere bleiben",
    ],
    [{ titel: "Strom", erledigt: true, _vemraBisher: { erledigt: false } }, "Abgehakt"],
    [
      { titel: "Strom", erledigt: true, _vemraBisher: { erledigt: false, titel: "Strom anmelden" } },
      "Abgehakt · Heißt jetzt „Strom“",
    ],
    [
      { beginnMs: montag, _vemraBisher: { beginnMs: montag - 3_600_000 } },
      "Montag, 11. Januar 2027 um 09:00 statt 08:00",
    ],
    [
      { faelligMs: Date.UTC(2027, 0, 11), _vemraBisher: { faelligMs: Date.UTC(2027, 0, 8) } },
      "Fällig: Mo., 11.01.2027 statt Fr., 08.01.2027",
    ],
    [
      { kategorien: ["Kunde"], markiert: true, _vemraBisher: { kategorien: ["Privat"] } },
      "Markiert: ja · Kategorien: Kunde statt Privat",
    ],
    [
      { ordner: "AAMk7", _vemraOrdner: "Projekte", _vemraBisher: { ordner: "Posteingang" } },
      "Ordner: „Projekte“ statt „Posteingang“",
    ],
    [
      { betreff: "AW: Kran", an: ["eva@hafen.example"], blindkopie: ["max@hafen.example"] },
      "An: eva@hafen.example · Bcc: max@hafen.example",
    ],
    [{ titel: "Preise", text: "ab Januar", nurLokal: true }, "Nur auf diesem Rechner · Text: ab Januar"],
    [{ text: "Rechnungen werden Aufgaben" }, "Text: Rechnungen werden Aufgaben"],
    [
      { kennung: "t1", ort: "Halle 3", text: "5000 Euro", ergaenzen: true, _vemraBisher: { ort: "Büro" } },
      "Ort: Halle 3 statt Büro · Text (kommt dazu): 5000 Euro",
    ],
    [
      { kennung: "a1", faelligMs: null, _vemraBisher: { faelligMs: Date.UTC(2027, 0, 8) } },
      "Fällig: – statt Fr., 08.01.2027",
    ],
    [{ kennung: "t1", ort: "", _vemraBisher: { ort: "Büro" } }, "Ort: – statt Büro"],
    [
      {
        beginnMs: montag,
        endeMs: montag + 7_200_000,
        _vemraBisher: { endeMs: montag + 3_600_000 },
      },
      "Montag, 11. Januar 2027 um 09:00 · Ende: Montag, 11. Januar 2027 um 11:00 statt Montag, 11. Januar 2027 um 10:00",
    ],
  ] as const)
    expect(wesentliches(argumente)).toBe(soll);
});

test("two letters that are called the same are told apart by who gets them", () => {
  const name = (an: unknown) =>
    kartenname({ id: 1, zeit: 0, werkzeug: "mail.senden", argumente: { betreff: "Danke", an } });
  expect(name("eva@hafen.example")).toBe("E-Mail senden: „Danke“ an eva@hafen.example");
  expect(name(["a@b.example", "c@d.example"])).toBe("E-Mail senden: „Danke“ an a@b.example, c@d.example");
});

test("a card shows all that a company's system gets, whatever it is called", () => {
  const argumente = {
    anhang: "vertrag.pdf",
    anschrift: { empfaenger: "Hafen GmbH", ort: "Kiel" },
    dateiname: "a.pdf",
    ergaenzen: true,
    fristMs: 5000,
    senden: false,
    _vemraAnbindungStand: "ab12",
  };
  expect(angaben(argumente).map((a) => [a.name, ...a.zeilen])).toEqual([
    ["anhang", "vertrag.pdf"],
    ["anschrift", "empfaenger: Hafen GmbH\nort: Kiel"],
    ["dateiname", "a.pdf"],
    ["ergaenzen", "ja"],
    ["fristMs", "5000"],
    ["senden", "nein"],
  ]);
});

test("the record says whom and what a draft has lost", () => {
  const argumente = { anhaenge: [{ kennung: "m", anhang: "a" }], blindkopie: [], text: "Anbei." };
  const _vemraBisher = { anhaenge: ["Preise.pdf"], blindkopie: ["c@d.example"] };
  const _vemraAnhaenge = [{ name: "Plan.pdf", bytes: 2048 }];
  const gezeigt = wesentliches({ ...argumente, _vemraAnhaenge, _vemraBisher });
  expect(gezeigt).toContain("Bcc: – statt c@d.example");
  expect(gezeigt).toContain("Anhänge: Plan.pdf (2 KB) statt Preise.pdf");
});
