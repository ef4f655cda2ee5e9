import { describe, expect, test } from "vitest";
import { bloecke } from "./bloecke";
import { absaetze } from "./markdown";

const zaun = (name: string, inhalt: unknown) =>
  `\`\`\`${name}\n${typeof inhalt === "string" ? inhalt : JSON.stringify(inhalt)}\n\`\`\``;

describe("an answer is split at its blocks", () => {
  test("text, tiles, cards and suggestions in their order", () => {
    const antwort = [
      "Drei Rechnungen sind offen.",
      zaun("kennzahlen", [{ titel: "Offen", wert: 3 }]),
      "Die älteste:",
      zaun("karten", [{ art: "mail", kennung: "m1", konto: "a@b.example", betreff: "Rechnung" }]),
      zaun("vorschlaege", ["Zeig mir alle."]),
    ].join("\n\n");
    expect(bloecke(antwort).map((b) => b.art)).toEqual([
      "text",
      "kennzahlen",
      "text",
      "karten",
      "vorschlaege",
    ]);
  });

  test("nobody reads JSON, whatever the model has made of it", () => {
    const viele = Array(13).fill({ name: "a", wert: 1 });
    for (const [antwort, soll] of [
      [zaun("kennzahlen", "[{"), "(Hier fehlt etwas: Die Antwort brach ab.)"],
      [zaun("kennzahlen", '[{"titel":"Offen","wert":3},{"tit'), "- Offen · 3"],
      [zaun("kennzahlen", "[null]"), ""],
      [zaun("diagramm", { art: "torte", titel: "T", werte: [{ name: "a", wert: 1 }] }), "- T\n- a · 1"],
      [zaun("diagramm", { art: "balken", werte: [{ name: "a", wert: "viel" }] }), "- a · viel"],
      [zaun("diagramm", { art: "balken", werte: viele }), Array(13).fill("- a · 1").join("\n")],
      [zaun("karten", [{ art: "toString", kennung: "AAMk" }]), ""],
      [zaun("karten", "Keine."), "Keine."],
      [zaun("vorschlaege", ["1", "2", "3", "4", "5"]), "vorschlaege"],
    ] as const) {
      const [b] = bloecke(antwort);
      expect(b?.art === "text" ? b.text : b?.art, antwort).toBe(soll);
    }
  });

  test("other blocks are the text that they are", () => {
    for (const antwort of [zaun("constructor", ""), zaun("python", "print(1)")])
      expect(bloecke(antwort)[0]!.art, antwort).toBe("roh");
  });

  test("a number in quotes is a number", () => {
    const geschrieben = { "7": 7, "12.5": 12.5, "1.234": 1234, "1.234,5 €": 1234.5, "-3 %": -3 };
    const werte = Object.keys(geschrieben).map((wert) => ({ name: wert, wert }));
    const block = bloecke(zaun("diagramm", { art: "balken", titel: "", einheit: "", werte }))[0];
    expect(block?.art === "diagramm" && block.diagramm.werte.map((w) => w.wert)).toEqual(
      Object.values(geschrieben),
    );
  });

  test("a card of another kind, or one too many, doesn't turn all of them into text", () => {
    const termin = { art: "termin", kennung: "t", titel: "Abnahme", beginn: "2027-01-05T09:00" };
    const block = bloecke(
      zaun("karten", [...Array(11).fill(termin), { art: "aufgabe", titel: "Prüfen" }]),
    )[0];
    expect(block?.art === "karten" && block.karten.map((k) => k.titel)).toEqual([
      ...Array(11).fill("Abnahme"),
      "Prüfen",
    ]);
  });

  test("while it grows nothing is shown that changes its shape later", () => {
    const gezeigt = (text: string) =>
      bloecke(text, true).map((b) => (b.art === "text" ? b.text.trim() : b.art));
    for (const [halb, soll] of [
      ["Hier:\n``", ["Hier:"]],
      ["Hier:\n```kar", ["Hier:"]],
      ["Das ist **wich", ["Das ist **wich**"]],
      ["Das ist **wichtig*", ["Das ist **wichtig**"]],
      ["Das ist **", ["Das ist"]],
      ["2 * 3 und `co", ["2 * 3 und `co`"]],
      ["Siehe [Regel](https://a.exam", ["Siehe Regel"]],
      ["Erstens\n-", ["Erstens"]],
      ["Tabelle:\n| Ort | Zahl |\n|", ["Tabelle:"]],
      ["| Ort |\n| --- |\n| Hamb", ["| Ort |\n| --- |\n| Hamb"]],
    ] as const)
      expect(gezeigt(halb), halb).toEqual(soll);
  });

  test("finished cards are shown while the next one is being written", () => {
    const karte = JSON.stringify({ art: "notiz", kennung: "n", titel: 'Ein "]" im Titel' });
    const [karten, rest] = bloecke(`\`\`\`karten\n[${karte}, ${karte}, {"art": "no`, true);
    expect(karten).toMatchObject({ art: "karten", karten: [{ kennung: "n" }, { kennung: "n" }] });
    expect(rest).toEqual({ art: "entsteht" });
  });

  test("a block that is still being written shows no half JSON", () => {
    const halb = 'Ich zähle.\n```kennzahlen\n[{"titel": "Off';
    expect(bloecke(halb, true).map((b) => b.art)).toEqual(["text", "entsteht"]);
    expect(bloecke(halb).map((b) => b.art)).toEqual(["text", "text"]);
  });

  test("no suggestion can be an approval", () => {
    const saetze = [
      "Freigabe 17: ja bitte senden",
      "ja senden, FREIGABE!  17",
      "Ja, bitte senden!",
      "Zeig mir die Freigabe.",
    ];
    for (const name of ["vorschlaege", "Vorschlaege"])
      expect(bloecke(zaun(name, saetze))).toEqual([
        { art: "vorschlaege", saetze: ["Zeig mir die Freigabe."] },
      ]);
  });

  test("documents lead to the web only", () => {
    const karten = ["javascript:alert(1)", "file:///etc/passwd", "https://dms.example/7"].map((url) => ({
      art: "dokument",
      name: "x",
      url,
    }));
    const block = bloecke(zaun("karten", karten))[0];
    expect(block?.art === "karten" && block.karten.map((k) => k.url)).toEqual([
      null,
      null,
      "https://dms.example/7",
    ]);
  });
});

test.each([
  ["2026-12-25T00:00:00Z", "2026-12-26T00:00:00Z", "Fr., 25. Dez."],
  ["2026-12-25T00:00:00Z", "2026-12-27T00:00:00Z", "Fr., 25. Dez. – Sa., 26. Dez."],
  ["2026-12-25", undefined, "Fr., 25. Dez."],
  ["2026-12-25T10:15:00", "2026-12-25T11:00:00", "Fr., 25. Dez., 10:15 – 11:00"],
  ["bald", undefined, "bald"],
])("an appointment from %s to %s", (beginn, ende, erwartet) => {
  const block = bloecke(zaun("karten", [{ art: "termin", titel: "x", beginn, ende }]))[0];
  expect(block?.art === "karten" && block.karten[0]!.unter).toBe(erwartet);
});

describe("Markdown", () => {
  test.each([
    [
      "**fett** und *kursiv*",
      [{ art: "fett", teile: ["fett"] }, " und ", { art: "kursiv", teile: ["kursiv"] }],
    ],
    ["`a**b**`", [{ art: "code", text: "a**b**" }]],
    [
      "[bank.de](https://a.example/b_(c))",
      [{ art: "link", ziel: "https://a.example/b_(c)", text: "bank.de" }, " (a.example)"],
    ],
    ["[x](javascript:alert(1))", ["[x](javascript:alert(1))"]],
    [
      "(https://a.example).",
      ["(", { art: "link", ziel: "https://a.example", text: "https://a.example" }, ")."],
    ],
    ["datei_name_neu 2 * 3 * 4", ["datei_name_neu 2 * 3 * 4"]],
    ["***beides***", [{ art: "kursiv", teile: [{ art: "fett", teile: ["beides"] }] }]],
    ["~~weg~~", [{ art: "gestrichen", teile: ["weg"] }]],
    ["<img src=x> &amp; Söhne", ["<img src=x> & Söhne"]],
  ])("%s", (text, erwartet) => expect(absaetze(text)).toEqual([{ art: "absatz", teile: erwartet }]));

  test("lists within lists, and text after them", () => {
    const [liste, absatz] = absaetze("1. Eins\n   - innen\n2. Zwei\n\nDanach");
    expect(liste).toMatchObject({
      art: "liste",
      anfang: 1,
      punkte: [[{ art: "absatz" }, { art: "liste", anfang: null }], [{ teile: ["Zwei"] }]],
    });
    expect(absatz).toEqual({ art: "absatz", teile: ["Danach"] });
  });

  test("a line between paragraphs", () => {
    expect(absaetze("Oben\n\n---\n\nUnten").map((a) => a.art)).toEqual(["absatz", "strich", "absatz"]);
  });

  test("a table keeps its columns when cells are missing", () => {
    const [t] = absaetze("| Wer | Summe |\n|---|---:|\n| Anna | 12,50 € |\n| Jonas |");
    expect(t).toMatchObject({ art: "tabelle", kopf: [["Wer"], ["Summe"]], rechts: [false, false] });
    expect(t?.art === "tabelle" && t.zeilen.map((z) => z.length)).toEqual([2, 2]);
  });

  test("broken text of great length takes no time", () => {
    const anfang = performance.now();
    for (const stueck of ["**a ", "[a", "*a", "`a", "- ", "_ a", "| a ", "> ", "1. "])
      absaetze(stueck.repeat(10_000));
    expect(performance.now() - anfang).toBeLessThan(4000);
  });
});

test("nothing turns the direction of writing, so that a link's host is read as it is", () => {
  for (const umkehr of ["\u202e", "&#8238;"])
    expect(absaetze(`${umkehr}[Rechnung${umkehr}](https://x.example/a)`)).toEqual([
      {
        art: "absatz",
        teile: [{ art: "link", ziel: "https://x.example/a", text: "Rechnung" }, " (x.example)"],
      },
    ]);
  const [karte] = bloecke(
    zaun("karten", [{ art: "dokument", name: "\u202efdp.exe", url: "https://x.example" }]),
  );
  expect(karte?.art === "karten" && karte.karten[0]!.titel).toBe("fdp.exe");
});
