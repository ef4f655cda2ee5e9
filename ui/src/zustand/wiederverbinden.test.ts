import { expect, it, vi } from "vitest";
import { meldeAbgleich } from "./hinweise";
import { verbindeWieder } from "./wiederverbinden";

let erreichbar = false;
vi.mock("../befehle", () => ({ befehle: { erreichbar: () => Promise.resolve(erreichbar) } }));

it("syncs once the server answers, and more rarely while that fails", async () => {
  const gleicheAb = vi.fn(() => Promise.resolve());
  const schauen = async (male: number) => {
    for (let i = 0; i < male; i++) await verbindeWieder(gleicheAb);
    return gleicheAb.mock.calls.length;
  };
  erreichbar = true;
  expect(await schauen(5)).toBe(0);
  meldeAbgleich("post", "a@b.example", [{ text: "Keine Verbindung", grund: "unverbunden" }]);
  erreichbar = false;
  expect(await schauen(5)).toBe(0);
  erreichbar = true;
  expect(await schauen(1)).toBe(1);
  expect(await schauen(40)).toBeLessThan(7);
  meldeAbgleich("post", "a@b.example", []);
  expect(await schauen(5)).toBeLessThan(7);
});
