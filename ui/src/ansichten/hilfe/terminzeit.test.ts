import { expect, test } from "vitest";
import { terminzeit } from "./terminzeit";

test("a proposed time lies on the next such weekday", () => {
  const mittwoch = new Date(2026, 1, 4, 10, 30).getTime();
  const beginn = (text: string) => {
    const zeit = terminzeit(text, mittwoch);
    return zeit && new Date(zeit.beginnMs).toLocaleString("de-DE");
  };
  expect(beginn("Di 14:00–15:00")).toBe("10.2.2026, 14:00:00");
  expect(beginn("Mittwoch, 11:00 - 12:30")).toBe("4.2.2026, 11:00:00");
  expect(beginn("Mi 9:00–10:00")).toBe("11.2.2026, 09:00:00");
  for (const text of ["Dienstag um zwei", "Di 15:00–14:00", "Di 25:00–26:00", "nächste Woche"]) {
    expect(terminzeit(text, mittwoch)).toBeNull();
  }
});
