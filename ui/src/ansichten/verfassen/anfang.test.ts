import { describe, expect, it } from "vitest";
import { empfaengerFuer, mitKuerzel } from "./anfang";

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
