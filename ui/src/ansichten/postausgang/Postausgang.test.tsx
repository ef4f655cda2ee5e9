import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { melde } from "../../teile/Meldungen";
import { Postausgang } from "./Postausgang";

const programm = vi.hoisted(() => ({ wartet: [""], gezaehlt: 0, danach: [""] }));

vi.mock("../../teile/Meldungen", () => ({ melde: vi.fn(), meldeFehler: vi.fn() }));
vi.mock("../../befehle", () => ({
  befehle: {
    postausgang: async () => programm.wartet.map((marke) => ({ marke, betreff: marke, haengt: true })),
    postausgang_anstossen: async () => {
      programm.wartet = programm.danach;
      return programm.gezaehlt;
    },
  },
}));

test.each([
  ["what goes is counted", 1, ["zweiter"], "1 Nachricht oder Änderung ist hinausgegangen."],
  ["nothing could go", 0, ["erster", "zweiter"], "Gerade ging nichts hinaus."],
  // An earlier run had it on its way, or the user has discarded it.
  ["what has left the list without being counted isn't said to have stayed", 0, ["zweiter"], null],
])("%s", async (_, gezaehlt, danach, gesagt) => {
  Object.assign(programm, { wartet: ["erster", "zweiter"], gezaehlt, danach });
  vi.mocked(melde).mockClear();
  const ort = document.body.appendChild(document.createElement("div"));
  const wurzel = createRoot(ort);
  flushSync(() => wurzel.render(<Postausgang />));
  const zeilen = () => ort.querySelectorAll("li").length;
  await vi.waitFor(() => expect(zeilen()).toBe(2));
  [...ort.querySelectorAll("button")].find((b) => b.textContent === "Jetzt senden")!.click();
  await vi.waitFor(() => expect(programm.wartet).toBe(danach));
  await vi.waitFor(() => expect(zeilen()).toBe(danach.length));
  await new Promise((weiter) => setTimeout(weiter));
  expect(vi.mocked(melde).mock.calls.flat()).toEqual(gesagt ? [gesagt] : []);
  wurzel.unmount();
});
