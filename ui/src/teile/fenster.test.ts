import { expect, test, vi } from "vitest";
import { oeffneLink, setzeLesekonto, verfasse } from "./fenster";

test("a letter that is ordered once more before it is there is one", async () => {
  const gerufen: string[] = [];
  vi.stubGlobal("fetch", (wohin: string) => {
    gerufen.push(wohin);
    return Promise.resolve(new Response("null"));
  });
  const briefe = () => gerufen.filter((wohin) => /fenster_oeffnen/.test(wohin)).length;
  const antwort = { mailId: "m1", konto: "ich", modus: "antwort" as const };
  await Promise.all([verfasse(antwort), verfasse(antwort)]);
  expect(briefe()).toBe(1);
  await verfasse({ ...antwort, mailId: "m2" });
  expect(briefe()).toBe(2);
  await verfasse(antwort);
  expect(briefe()).toBe(3);
});

test("who writes to an address in a letter does so from the letter's mailbox", async () => {
  const gesagt: string[] = [];
  vi.stubGlobal("fetch", (_: string, { body }: RequestInit) => {
    gesagt.push(String(body));
    return Promise.resolve(new Response("null"));
  });
  setzeLesekonto(() => "team@firma.example");
  oeffneLink("mailto:eva@firma.example");
  await vi.waitFor(() => expect(gesagt.join()).toContain("eva@firma.example"));
  expect(gesagt.join()).toContain("team@firma.example");
});
