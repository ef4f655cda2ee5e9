import { expect, it, vi } from "vitest";
import { ladeKonten, postfaecher } from "./postfach";

const antworten: ((konten: { adresse: string }[]) => void)[] = [];
vi.mock("../befehle", () => ({
  befehle: {
    konten: () => new Promise((antworte) => antworten.push(antworte)),
    konto_aktuell: () => Promise.resolve(null),
  },
}));

it("knows a new account when it has asked for it, also when others ask, too", async () => {
  const zuerst = ladeKonten();
  antworten[0]!([]);
  await zuerst;
  const nachVerbinden = ladeKonten();
  void ladeKonten();
  antworten[1]!([{ adresse: "anna@b.example" }]);
  setTimeout(() => antworten[2]!([{ adresse: "anna@b.example" }]));
  await nachVerbinden;
  expect(postfaecher.lies().konten).toHaveLength(1);
});
