import { expect, test, vi } from "vitest";
import { setzeMerker } from "./aendern";
import { detail, oeffneDetail } from "./detail";

vi.mock("../../befehle", () => ({
  befehle: {
    message: async () => ({ id: "heute", isRead: false, isFlagged: false }),
    klick_liest: async () => true,
    markiert: async () => null,
  },
}));

test("a message that was filed before its window opened shows what is done with it", async () => {
  const gelesen = vi.fn();
  await oeffneDetail("damals", "anna", gelesen);
  expect(gelesen).toHaveBeenCalledWith("heute");
  // The buttons beside it know only what the program has answered.
  await setzeMerker({ id: detail.lies().wert!.id, konto: "anna" }, true);
  expect(detail.lies().wert!.isFlagged).toBe(true);
});
