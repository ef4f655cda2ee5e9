import { expect, test, vi } from "vitest";
import { alleTastenDa } from "./tasten";

const wartend = [..."Gruß"];
vi.mock("../befehle", () => ({
  befehle: {
    fassung: () => {
      const key = wartend.shift();
      if (key) dispatchEvent(new KeyboardEvent("keydown", { key }));
      return Promise.resolve("1");
    },
  },
}));

test("waits for the keys that come one with each answer of the program", async () => {
  let text = "";
  addEventListener("keydown", (e) => (text += e.key));
  await alleTastenDa();
  expect(text).toBe("Gruß");
});
