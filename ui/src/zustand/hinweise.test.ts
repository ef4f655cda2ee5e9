import { expect, it, vi } from "vitest";
import type { Grund, Klage } from "../../programm";
import { befehle } from "../befehle";
import type { Kontoangabe } from "../typen";
import { postfaecher } from "./postfach";
import {
  hinweise,
  hinweiseDesProgramms,
  hinweiszeilen,
  meldeAbgleich,
  ohneVerbindung,
  schliesseHinweis,
  zeigeHinweis,
} from "./hinweise";

const offene = () => hinweise.lies().flatMap((h) => (h.zu ? [] : [h.text]));
const klage = (text: string, grund: Grund): Klage => ({ text, grund });
const NETZ = klage("Netzwerkfehler: Es kommt keine Verbindung zustande.", "unverbunden");

it("says once that a mailbox is out of reach, and what else is wrong beside it", () => {
  meldeAbgleich("post", "a@b.example", [NETZ]);
  meldeAbgleich("zubehoer", "a@b.example", [
    NETZ,
    klage("Notizen: Netzwerkfehler: Die Verbindung ist abgebrochen.", "unerreichbar"),
    klage("Kontakte: defekt", "sonst"),
  ]);
  expect(offene()).toEqual([
    "Keine Verbindung zu a@b.example. Nachrichten und Änderungen daran gehen später hinaus.",
    "a@b.example: Kontakte: defekt",
  ]);
  meldeAbgleich("zubehoer", "a@b.example", [klage("Ordner lesen: HTTP 503", "ueberlastet")]);
  expect(offene()).toEqual([
    "Der Server von a@b.example ist gestört. Nachrichten und Änderungen daran gehen später hinaus.",
  ]);
  meldeAbgleich("zubehoer", "a@b.example", [klage("SSL certificate problem: self-signed", "unsicher")]);
  expect(offene()).toEqual([expect.stringContaining("Anmeldeseite eines WLANs")]);
  expect(ohneVerbindung()).toEqual(["a@b.example"]);
  meldeAbgleich("zubehoer", "a@b.example", []);
  expect(offene()).toEqual([]);
});

it("says in one line that several mailboxes are out of reach", () => {
  const konten = ["a@b.example", "c@b.example", "d@b.example"];
  const zeilen = () => hinweiszeilen(hinweise.lies()).map((z) => z.map((h) => h.von?.konto));
  for (const konto of konten) meldeAbgleich("post", konto, [NETZ]);
  expect(zeilen()).toEqual([konten]);
  // Once closed it doesn't come back because one of them answers again.
  konten.forEach((konto) => schliesseHinweis(`netz:${konto}`));
  meldeAbgleich("post", konten[0]!, []);
  expect(zeilen()).toEqual([]);
  for (const konto of konten) meldeAbgleich("post", konto, []);
});

it("asks once for a new sign-in, whatever it keeps from working", () => {
  const ungueltig = klage("Die Anmeldung von a@b.example gilt nicht mehr.", "anmeldung");
  meldeAbgleich("post", "a@b.example", [ungueltig]);
  meldeAbgleich("zubehoer", "a@b.example", [ungueltig, ungueltig]);
  expect(offene()).toEqual(["Die Anmeldung von a@b.example gilt nicht mehr."]);
  // Whether it is valid again shows only a connection.
  meldeAbgleich("post", "a@b.example", [NETZ]);
  expect(offene()).toHaveLength(2);
  meldeAbgleich("post", "a@b.example", []);
  expect(offene()).toEqual([]);
});

it("says once that the keychain is locked", () => {
  const teil = (was: string) =>
    klage(`${was}: Anmeldespeicher: Der Schlüsselbund ist gesperrt.`, "schluessel_gesperrt");
  const konten = ["a@b.example", "c@b.example"];
  for (const konto of konten) {
    meldeAbgleich("post", konto, [teil("Posteingang")]);
    meldeAbgleich("zubehoer", konto, [teil("Termine"), teil("Aufgaben")]);
  }
  const zeilen = hinweiszeilen(hinweise.lies());
  expect(zeilen.map((z) => z[0]!.text)).toEqual([expect.stringMatching(/^Der Schlüsselbund .* gesperrt\. /)]);
  for (const konto of konten) meldeAbgleich("post", konto, []);
  expect(offene()).toEqual([]);
});

it("says in one sentence that a mailbox is no longer shared", () => {
  const geteilt = { adresse: "team@b.example", geteilt: true } as Kontoangabe;
  postfaecher.setze((p) => ({ ...p, konten: [geteilt] }));
  const verwehrt = klage("Der Server meldet einen Fehler (403): Access is denied.", "verboten");
  meldeAbgleich("post", "team@b.example", [verwehrt]);
  meldeAbgleich("zubehoer", "team@b.example", [verwehrt, verwehrt]);
  expect(offene()).toEqual(["Das Postfach team@b.example ist nicht mehr für dich freigegeben."]);
  meldeAbgleich("post", "team@b.example", []);
  expect(offene()).toEqual([]);
  // Nor does it say so of one that the user has removed for this.
  meldeAbgleich("post", "team@b.example", [verwehrt]);
  postfaecher.setze((p) => ({ ...p, konten: [] }));
  expect(offene()).toEqual([]);
});

it("closes one line of the program without the others", () => {
  hinweiseDesProgramms("eins\nzwei");
  schliesseHinweis("programm:eins");
  hinweiseDesProgramms("eins\nzwei\ndrei");
  expect(offene()).toEqual(["zwei", "drei"]);
  hinweiseDesProgramms("drei");
  expect(offene()).toEqual(["drei"]);
  hinweiseDesProgramms(null);
  expect(hinweise.lies()).toEqual([]);
});

it("asks for a new sign-in as soon as anything is refused without it", async () => {
  const abgelehnt = klage("Postfach: HTTP 401", "anmeldung");
  vi.stubGlobal("fetch", async () => Response.json(abgelehnt, { status: 400 }));
  await expect(befehle.abwesenheit({ konto: "a@b.example" })).rejects.toThrow();
  vi.unstubAllGlobals();
  expect(offene()).toEqual(["Die Anmeldung von a@b.example gilt nicht mehr."]);
  meldeAbgleich("post", "a@b.example", []);
  expect(offene()).toEqual([]);
});

it("leaves a closed notice away while it only counts on", () => {
  const melde = (worum: string, text: string) => zeigeHinweis({ quelle: "q", text, worum, taten: [] });
  melde("voll", "Voll. 3 warten.");
  schliesseHinweis("q");
  melde("voll", "Voll. 4 warten.");
  expect(offene()).not.toContain("Voll. 4 warten.");
  melde("weg", "Weg.");
  expect(offene()).toContain("Weg.");
});
