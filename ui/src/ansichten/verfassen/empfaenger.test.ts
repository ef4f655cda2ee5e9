import { describe, expect, it } from "vitest";
import { alsEintrag } from "../../grund/namen";
import {
  beschriftung,
  dazu,
  istAbgeschlossen,
  istAdresse,
  schlageVor,
  wirktFertig,
  zerlege,
} from "./empfaenger";

describe("recipients", () => {
  it.each([
    ["a@x.de, b@x.de;c@x.de\nd@x.de", ["a@x.de", "b@x.de", "c@x.de", "d@x.de"]],
    [
      'Weidner, Jonas <j@x.de>; "Kröger, Sabine" <s@x.de>',
      ['"Weidner, Jonas" <j@x.de>', '"Kröger, Sabine" <s@x.de>'],
    ],
    ["Weidner, j@x.de", ["Weidner", "j@x.de"]],
    [" ; ,", []],
    ["mailto:a@x.de?subject=b", ["a@x.de"]],
    ["a@x.de\tb@x.de c@x.de, d@x.de e@firma,de", ["a@x.de", "b@x.de", "c@x.de", "d@x.de e@firma,de"]],
    ["Eva Lang\te@x.de\r\nWeidner, Jonas\tj@x.de\n", ["Eva Lang <e@x.de>", '"Weidner, Jonas" <j@x.de>']],
    ["e@x.de\tEva\tLang\t0431 22, Büro", ["Eva Lang <e@x.de>"]],
    ["max@firma,de", ["max@firma,de"]],
    [
      "\u202eAnna <ed.amrif@greb.de>, \u2067ed.amrif@greb.de",
      ["Anna <ed.amrif@greb.de>", "ed.amrif@greb.de"],
    ],
    ["a@x.de,b@firma,c@x.de, max@firma,de", ["a@x.de", "b@firma", "c@x.de", "max@firma,de"]],
  ])("splits %j", (text, teile) => {
    expect(zerlege(text)).toEqual(teile);
  });

  it("keeps the comma in a name", () => {
    const eintrag = alsEintrag({ name: "Groß, Peter", email: "p@x.de" });
    expect(zerlege(`Eva <e@x.de>, ${eintrag}, k@x.de`)).toEqual(["Eva <e@x.de>", eintrag, "k@x.de"]);
    const bekannt = [{ name: "Groß, Peter", email: "p@x.de", vertraut: true }];
    expect(beschriftung(eintrag, bekannt)).toBe("Groß, Peter");
  });

  it("never makes a second recipient of a comma that was meant to be a dot", () => {
    expect(istAbgeschlossen("max@firma,")).toBe(false);
    expect(istAdresse("max@firma,de")).toBe(false);
    expect(["max@firma, ", "max@firma.de,", "Max <max@firma.de>,"].every(istAbgeschlossen)).toBe(true);
  });

  it("completes what was begun, and leaves whole addresses as they were typed", () => {
    expect(["eva", "eva.lorenz@", "eva.lorenz@nord", "Lorenz, Eva"].some(wirktFertig)).toBe(false);
    expect(["eva@nord.de", "Eva <eva@nord.de>", "eva@nord,de"].every(wirktFertig)).toBe(true);
  });

  it("names nobody twice", () => {
    expect(dazu(["Jonas <J@x.de>"], ["j@x.de", "k@x.de"])).toEqual(["Jonas <J@x.de>", "k@x.de"]);
  });

  it("prefers beginnings of names, then what is used most", () => {
    const leute = ["Marianne <m@x.de>", "Anna Berger <ab@x.de>", "Bernd <anna@y.de>"].map((e) => {
      const [name, email] = e.slice(0, -1).split(" <");
      return { name: name!, email: email! };
    });
    expect(schlageVor(leute, "ann", []).map((a) => a.email)).toEqual(["ab@x.de", "anna@y.de", "m@x.de"]);
    expect(schlageVor(leute, "ann", ["AB@x.de"])).toHaveLength(2);
    const namen = [
      { name: "Ayşe Groß", email: "a@x.de" },
      { name: "Jürgen Löw", email: "j@x.de" },
    ];
    const gefunden = ["ayse", "gross", "juergen", "jurgen", "Löw", "loew"].map(
      (w) => schlageVor(namen, w, [])[0]?.email,
    );
    expect(gefunden).toEqual(["a@x.de", "a@x.de", "j@x.de", "j@x.de", "j@x.de", "j@x.de"]);
    expect(schlageVor(leute, "Berger, An", []).map((a) => a.email)).toEqual(["ab@x.de"]);
  });

  it("shows the address unless the user knows that person by the name, and nobody else has it", () => {
    const kenne = (name: string, email: string, vertraut = true) => ({ name, email, vertraut });
    const adressen = [
      kenne("Ben Jäger", "ben@firma.de"),
      kenne("Eva", "eva@firma.de"),
      kenne("Ole", "ole@x.de"),
      kenne("ole", "ole@y.de", false),
      kenne("Jäger, Ben", "ben@z.de"),
      kenne("Buchhaltung", "b@dieb.de", false),
    ];
    const zeige = (eintrag: string) => beschriftung(eintrag, adressen);
    expect(zeige("Jäger Ben <jaeger@x.de>")).toBe("Jäger Ben <jaeger@x.de>");
    expect(zeige("Ben Jäger <Ben@firma.de>")).toBe("Ben Jäger");
    expect(zeige("Ben Jäger <ben@firrna.de>")).toBe("Ben Jäger <ben@firrna.de>");
    expect(zeige("Ole <ole@x.de>")).toBe("Ole <ole@x.de>");
    expect(zeige("Neu <neu@x.de>")).toBe("Neu <neu@x.de>");
    expect(zeige("Buchhaltung <b@dieb.de>")).toBe("Buchhaltung <b@dieb.de>");
    expect(zeige("Chef <eva@firma.de>")).toBe("Chef <eva@firma.de>");
    expect(zeige("neu@x.de")).toBe("neu@x.de");
    for (const name of [
      "Ben Ja\u0308ger",
      "Ben J\u00adäger",
      "Ben Jäger\u3164",
      "Ben Jaeger",
      "\u0412en Jäger",
    ])
      expect(zeige(`${name} <dieb@x.de>`)).toBe(`${name} <dieb@x.de>`);
  });
});
