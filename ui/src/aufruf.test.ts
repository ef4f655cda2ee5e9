import { afterEach, describe, expect, it, vi } from "vitest";
import { Ablehnung, invoke } from "./aufruf";

const antworte = (status: number, wert: unknown) => {
  const fetch = vi.fn((_adresse: string, _wie: RequestInit) =>
    Promise.resolve(new Response(JSON.stringify(wert), { status })),
  );
  vi.stubGlobal("fetch", fetch);
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  return fetch;
};
const UNKLAR = "Das ging nicht. Bitte noch einmal versuchen.";

afterEach(() => vi.unstubAllGlobals());

describe("calls to the program", () => {
  it.each([
    ["a sentence stays as it is", 400, "Kein Kalender genannt.", "Kein Kalender genannt.", null],
    ["a refusal can carry a link", 400, { text: "Nein.", freigabe: "https://x" }, "Nein.", "https://x"],
    [
      "a sentence doesn't begin with a part of the program",
      400,
      { text: "Synchronisierung: Adapter: Der Server meldet einen Fehler (400): x", grund: "server" },
      "Der Server meldet einen Fehler (400): x",
      null,
    ],
    ["a link of another kind is none", 400, { text: "Nein.", freigabe: 5 }, "Nein.", null],
    ["own mistakes are not shown", 400, { text: "invalid args `id`: …", grund: "aufruf" }, UNKLAR, null],
    [
      "what a server refused is said in plain words",
      400,
      { text: "Postfach: Der Server meldet einen Fehler (500): x", grund: "gestoert" },
      "Der Server ist gestört. Versuch es später noch einmal.",
      null,
    ],
    ["a broken road is not shown", 502, "Bad Gateway", UNKLAR, null],
  ])("%s", async (_, status, wert, text, freigabe) => {
    antworte(status, wert);
    const fehler = await invoke("x").catch((e: unknown) => e as Ablehnung);
    expect(fehler).toBeInstanceOf(Ablehnung);
    expect(fehler).toMatchObject({ message: text, freigabe });
  });

  it.each([
    [404, "Nicht angebunden.", "fehlt"],
    [400, "Nicht angebunden.", "sonst"],
    [400, { text: "Nicht angebunden.", grund: "veraltet" }, "veraltet"],
  ])("tells the kind of failure without reading the sentence: %s %s", async (status, wert, grund) => {
    antworte(status, wert);
    expect(await invoke("x").catch((e: unknown) => e)).toMatchObject({
      message: "Nicht angebunden.",
      klage: { grund },
    });
  });

  it("never names an empty account", async () => {
    const fetch = antworte(200, null);
    await invoke("folders", { konto: "  " });
    await invoke("folders", { konto: " a@b.de " });
    expect(fetch.mock.calls.map(([, wie]) => wie.body)).toEqual(['{"konto":null}', '{"konto":"a@b.de"}']);
  });
});
