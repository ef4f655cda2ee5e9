import { expect, test, vi } from "vitest";
import { verfasse } from "./fenster";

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
