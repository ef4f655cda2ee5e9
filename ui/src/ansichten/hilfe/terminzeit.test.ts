import { expect, test } from "vitest";
import { fristtag, terminzeit } from "./terminzeit";

test("a proposed time has the date that it names, or is counted from the message", () => {
  const mittwoch = new Date(2026, 11, 16, 10, 30).getTime();
  const zeit = (text: string) => {
    const z = terminzeit(text, mittwoch);
    return z && [z.beginnMs, z.endeMs].map((ms) => new Date(ms).toLocaleString("de-DE")).join(" bis ");
  };
  for (const text of [
    "Di 19.01.2027 14:00–15:00",
    "Dienstag, 19.01.2027 um 14 Uhr",
    "Dienstag, den 19. Januar 2027, 14-15 Uhr",
    "2027-01-19 14:00 bis 15:00 Uhr",
    "Di., 19.1. 14:00",
    "19.01.27 14:00–15:00",
    "Di 19.01. 14 Uhr",
    "19.1. 14–15 Uhr",
  ]) {
    expect(zeit(text), text).toBe("19.1.2027, 14:00:00 bis 19.1.2027, 15:00:00");
  }
  expect(zeit("Di 14:00–15:30")).toBe("22.12.2026, 14:00:00 bis 22.12.2026, 15:30:00");
  expect(zeit("Mittwoch, 11:00 - 12:00")).toBe("16.12.2026, 11:00:00 bis 16.12.2026, 12:00:00");
  expect(zeit("Mi 9:00–10:00")).toBe("23.12.2026, 09:00:00 bis 23.12.2026, 10:00:00");
  expect(zeit("morgen 14:00")).toBe("17.12.2026, 14:00:00 bis 17.12.2026, 15:00:00");
  expect(zeit("Übermorgen, 9–10 Uhr")).toBe("18.12.2026, 09:00:00 bis 18.12.2026, 10:00:00");
  expect(zeit("Di 22:00–02:00")).toBe("22.12.2026, 22:00:00 bis 23.12.2026, 02:00:00");
  for (const text of ["Di 19.01.2027 ganztägig", "19. Januar 2027"])
    expect(terminzeit(text, mittwoch)).toEqual({
      beginnMs: Date.UTC(2027, 0, 19),
      endeMs: Date.UTC(2027, 0, 20),
      ganztaegig: true,
    });
  for (const text of [
    "Mittags 12:00",
    "Dienstag um zwei",
    "Di 15:00–14:00",
    "Di 25:00–26:00",
    "nächste Woche",
    "Mo 31.02.2027 14:00–15:00",
    "14:00–15:00",
  ]) {
    expect(zeit(text), text).toBeNull();
  }
});

test("a suggested task is due on the day that stands beside it", () => {
  const mittwoch = new Date(2026, 11, 16, 10, 30).getTime();
  const tag = (text: string) => {
    const ms = fristtag(text, mittwoch);
    return ms === null ? null : new Date(ms).toISOString();
  };
  for (const text of [
    "bis 17.12.2026",
    "am Donnerstag um 9 Uhr",
    "bis spätestens Donnerstag, bis 12:00",
    "morgen",
  ])
    expect(tag(text), text).toBe("2026-12-17T00:00:00.000Z");
  expect(tag("bis zum 16. Februar")).toBe("2027-02-16T00:00:00.000Z");
  expect(tag("bis Mittwoch")).toBe("2026-12-23T00:00:00.000Z");
  for (const text of ["ohne Frist", "bis Monatsende", "Freitag oder Montag", ""])
    expect(tag(text), text).toBeNull();
});
