import { expect, test, vi } from "vitest";
import { setzeHier } from "../zustand/postfach";
import { oeffneLink, verfasse } from "./fenster";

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

test("a letter that names no mailbox comes from the one in which the user is", async () => {
  const gesagt: string[] = [];
  vi.stubGlobal("fetch", (_: string, { body }: RequestInit) => {
    gesagt.push(String(body));
    return Promise.resolve(new Response("null"));
  });
  setzeHier(() => "team@firma.example");
  for (const [oeffne, woran] of [
    [() => oeffneLink("mailto:eva@firma.example"), "eva@firma.example"],
    [() => void verfasse({ dateien: ["/plan.pdf"] }), "/plan.pdf"],
  ] as const) {
    gesagt.length = 0;
    oeffne();
    await vi.waitFor(() => expect(gesagt.join()).toContain(woran));
    expect(gesagt.join()).toContain("team@firma.example");
  }
});

// A window of its own hasn't asked yet which mailboxes there are.
test("… and from none that was removed since", async () => {
  let brief = "";
  vi.stubGlobal("fetch", (wohin: string, { body }: RequestInit) => {
    if (String(body).includes("/plan.pdf")) brief = String(body);
    const ich = { konten: [{ adresse: "ich@firma.example" }], konto_aktuell: "ich@firma.example" };
    const antwort = Object.entries(ich).find(([befehl]) => wohin.endsWith(`/${befehl}`))?.[1] ?? null;
    return Promise.resolve(new Response(JSON.stringify(antwort)));
  });
  setzeHier(() => "team@firma.example");
  await verfasse({ dateien: ["/plan.pdf"] });
  expect(brief).toContain("ich@firma.example");
});
