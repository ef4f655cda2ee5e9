import { describe, expect, it } from "vitest";
import { empfaengerFuer, mitKuerzel } from "./anfang";
import { ohneGeteilte } from "./eigene";

const p = (name: string) => ({ name, email: `${name.toLowerCase()}@x.de` });
const eigene = ["ich@x.de", "Ich2@x.de"];

describe("who gets an answer", () => {
  const n = {
    fromLabel: "Eva",
    fromEmail: "eva@x.de",
    anListe: [p("Ich"), p("Tom"), p("Eva")],
    ccListe: [p("ICH2"), p("Tom"), p("Lea")],
  };
  it("the sender alone", () => {
    expect(empfaengerFuer(n, "antwort", eigene)).toEqual({ an: ["Eva <eva@x.de>"], cc: [] });
  });
  it("everybody once, without the user", () => {
    expect(empfaengerFuer(n, "allen", eigene)).toEqual({
      an: ["Eva <eva@x.de>", "Tom <tom@x.de>"],
      cc: ["Lea <lea@x.de>"],
    });
  });
  it("a shared mailbox like anybody else, except in its own mail", () => {
    const konten = [
      { adresse: "ich@x.de", geteilt: false },
      { adresse: "team@x.de", geteilt: true },
    ];
    const vomTeam = { ...n, fromLabel: "Team", fromEmail: "team@x.de", anListe: [p("Kunde")] };
    const an = (konto: string) =>
      empfaengerFuer(vomTeam, "antwort", ohneGeteilte([...eigene, "team@x.de"], konten, konto)).an;
    expect(an("ich@x.de")).toEqual(["Team <team@x.de>"]);
    expect(an("team@x.de")).toEqual(["Kunde <kunde@x.de>"]);
  });
  it("those who got an own message", () => {
    const meine = { ...n, fromLabel: "Ich", fromEmail: "ich@x.de" };
    expect(empfaengerFuer(meine, "antwort", eigene).an).toEqual(["Tom <tom@x.de>", "Eva <eva@x.de>"]);
    expect(empfaengerFuer({ ...meine, anListe: [] }, "allen", eigene).an).toEqual(["Ich <ich@x.de>"]);
  });
});

it("marks a subject once", () => {
  expect(["Frage", "Aw: Frage", "WG: Frage"].map((b) => mitKuerzel("AW", b))).toEqual([
    "AW: Frage",
    "Aw: Frage",
    "AW: WG: Frage",
  ]);
});
