import { afterEach, expect, it, vi } from "vitest";
import type { Grund } from "../../programm";
import { Ablehnung } from "../aufruf";
import { sobaldErreichbar } from "./wiederda";

const da = new Set<string | null>();
vi.mock("../befehle", () => ({
  befehle: { erreichbar: ({ konto }: { konto: string | null }) => Promise.resolve(da.has(konto)) },
}));
vi.useFakeTimers();
afterEach(() => da.clear());

const gescheitert = (grund: Grund, konto: string | null = null) =>
  Object.assign(new Ablehnung({ text: "x", grund }), { konto });
const minute = () => vi.advanceTimersByTimeAsync(60_000);

it("tells once when the server answers again that didn't", async () => {
  const tu = vi.fn(),
    vergessen = vi.fn();
  sobaldErreichbar(gescheitert("unerreichbar", "b@b.example"), tu);
  sobaldErreichbar(gescheitert("unsicher", "b@b.example"), vergessen)();
  da.add(null);
  await minute();
  expect(tu).not.toHaveBeenCalled();
  da.add("b@b.example");
  await minute();
  await minute();
  expect(tu).toHaveBeenCalledTimes(1);
  expect(vergessen).not.toHaveBeenCalled();
});

it("takes back nothing that is still true when the server answers", async () => {
  const tu = vi.fn();
  da.add(null);
  for (const grund of ["voll", "verboten", "anmeldung", "sonst"] as const)
    sobaldErreichbar(gescheitert(grund), tu);
  sobaldErreichbar(new Error("x"), tu);
  await minute();
  expect(tu).not.toHaveBeenCalled();
});
