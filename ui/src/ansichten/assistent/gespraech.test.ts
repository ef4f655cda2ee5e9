import { describe, expect, test } from "vitest";
import type { Chatnachricht } from "../../typenAssistent";
import { abschrift } from "./abschrift";
import { angaben, ausgangVon } from "./freigabe";
import { kontextAus, titelAus, verbinde, zuLang } from "./gespraech";

const n = (id: number, text = `${id}`): Chatnachricht => ({ id, text, rolle: "nutzer", zeit: 0 });

describe("messages of a new state", () => {
  const alt = [n(1), n(2), n(3)];
  test("nothing new leaves everything as it is", () => expect(verbinde(alt, [n(2), n(3)])).toBe(alt));
  test("older ones stay, changed ones are taken", () => {
    const neu = verbinde(alt, [n(2), n(3, "bereinigt"), n(4)]);
    expect(neu.map((m) => m.text)).toEqual(["1", "2", "bereinigt", "4"]);
    expect(neu[1]).toBe(alt[1]);
  });
  test("with a gap between them only the new ones stand", () => {
    expect(verbinde(alt, [n(9), n(10)]).map((m) => m.id)).toEqual([9, 10]);
  });
});

test("the limits count bytes", () => {
  expect(zuLang("ä".repeat(10_000))).toBe(false);
  expect(zuLang("ä".repeat(10_001))).toBe(true);
  const kontext = kontextAus({ id: "m", konto: "a@b.example", betreff: "€".repeat(5000) });
  expect(new TextEncoder().encode(JSON.stringify(kontext)).length).toBeLessThanOrEqual(4000);
  expect(kontext.betreff).not.toBe("");
});

test("a conversation is called after its first line", () => {
  expect(titelAus("  Was ist   heute wichtig?\nBitte kurz.")).toBe("Was ist heute wichtig?");
  expect(titelAus("wort ".repeat(30)).length).toBeLessThan(64);
});

describe("an approval shows everything that will be done", () => {
  const zeilen = (argumente: unknown) =>
    Object.fromEntries(angaben(argumente).map((a) => [a.name, a.zeilen]));

  test("recipients, files by their names, and what the program added only where it explains", () => {
    expect(
      zeilen({
        _vemraAnhaenge: [{ name: "Vertrag.pdf", bytes: 2048 }],
        _vemraAbsender: ["bernd@b.example"],
        _vemraBezug: { betreff: "Angebot" },
        _vemraEntwurf: { betreff: "Erste Fassung" },
        _vemraWortlaut: "Was im Entwurf steht",
        an: ["a@b.example", "c@d.example"],
        anhaenge: [{ kennung: "m1", anhang: "a1" }],
        antwortAuf: "m1",
        ausEntwurf: "m2",
        blindkopie: ["heimlich@b.example"],
        kopie: [],
        text: "",
        unbekannt: { tief: [1, { ort: "a\nb" }], sonst: true },
      }),
    ).toEqual({
      An: ["a@b.example", "c@d.example"],
      Anhänge: ["Vertrag.pdf (2 KB)"],
      "Antwort auf": ["„Angebot“"],
      "Aus Entwurf": ["„Erste Fassung“"],
      Bcc: ["heimlich@b.example"],
      Cc: ["–"],
      "Geht nicht an den Absender": ["bernd@b.example"],
      Text: ["Was im Entwurf steht"],
      unbekannt: ["tief:\n  - 1\n  - Ort: a\n      b\nsonst: ja"],
    });
  });

  test("what a change takes away, and who hears of it", () => {
    const alle = angaben({
      _vemraBisher: {
        anschrift: { art: "privat", strasse: "Weg 1", plz: "50667", ort: "Köln" },
        text: "Brot\nKäse",
      },
      _vemraEmpfaenger: [],
      _vemraOrganisator: "Bernd Roth",
      anschrift: { strasse: "Weg 2" },
      text: "Käse\nMilch",
    });
    expect(alle.map((a) => [a.name, a.weg, a.zeilen])).toEqual([
      ["Text", ["Brot"], ["Käse\nMilch"]],
      ["Anschrift", ["Weg 1"], ["Privat:", "Weg 2", "50667 Köln"]],
      ["Post bekommt", [], ["niemand"]],
      ["Eingeladen hat", [], ["Bernd Roth, erfährt davon nichts"]],
    ]);
  });

  test("who has heard of it, when the outcome says nothing else", () => {
    const sagt = (status: string, ergebnis: unknown, ...post: string[]) =>
      ausgangVon(
        { id: 1, werkzeug: "x", argumente: { _vemraEmpfaenger: post }, zeit: 0 },
        { status, ergebnis },
      );
    expect(sagt("erledigt", { beantwortet: true })).toBe("Post ging an niemanden.");
    expect(sagt("erledigt", {}, "Eva", "Greta")).toBe("Post ging an Eva, Greta.");
    expect(sagt("erledigt", { hinweis: "Nur hier." }, "Eva")).toBe("Nur hier.");
    expect(sagt("abgelehnt", null, "Eva")).toBe(null);
  });

  test("a series in words", () => {
    const beginnMs = new Date(2026, 4, 4, 9).getTime();
    expect(zeilen({ beginnMs, serie: "FREQ=WEEKLY;BYDAY=TU" }).Wiederholung).toEqual([
      "Jede Woche am Dienstag",
    ]);
  });

  test("whole days end on their last day", () => {
    const tag = Date.UTC(2026, 11, 24);
    const { Beginn, Ende } = zeilen({ ganztaegig: true, beginnMs: tag, endeMs: tag + 86_400_000 });
    expect(Ende).toEqual(Beginn);
  });
});

test("the copy of a conversation holds no JSON", () => {
  const text = abschrift([
    {
      ...n(1),
      rolle: "assistent",
      text: 'Drei.\n```kennzahlen\n[{"titel":"Offen","wert":3}]\n```\n```vorschlaege\n["Später"]\n```',
    },
  ]);
  expect(text).toContain("Drei.\n\nOffen: 3");
  expect(text).not.toMatch(/[{}`]|Später/);
});
