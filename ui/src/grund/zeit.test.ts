import { describe, expect, it, vi } from "vitest";
import { tagesbeginn, dauer, kurzzeit, mitternacht, ortsform, utcTag, zeitgruppe } from "./zeit";

const am = (jahr: number, monat: number, tag = 1, h = 0, min = 0) =>
  new Date(jahr, monat, tag, h, min).getTime();

describe("dates", () => {
  const mittwoch = am(2026, 1, 4, 10, 0);

  it.each([
    ["today", am(2026, 1, 4, 0, 5), "00:05"],
    ["this week, from Monday on", am(2026, 1, 2, 14, 5), "Mo 14:05"],
    ["the Sunday before belongs to last week", am(2026, 1, 1, 23, 59), "01.02.2026"],
    ["next week", am(2026, 1, 9, 8, 0), "09.02.2026"],
  ])("%s", (_, ms, text) => {
    expect(kurzzeit(ms, mittwoch)).toBe(text);
  });

  it.each([
    [am(2026, 1, 4, 0, 0), "Heute"],
    [am(2026, 1, 3, 23, 59), "Gestern"],
    [am(2026, 1, 2, 0, 0), "Montag"],
    [am(2026, 1, 1, 23, 59), "Letzte Woche"],
    [am(2026, 0, 25, 12), "Januar"],
    [am(2025, 11, 31, 12), "Dezember 2025"],
    [am(2026, 1, 5, 0, 0), "Demnächst"],
  ])("groups by day, week and month", (ms, name) => {
    const gruppe = zeitgruppe(ms, mittwoch);
    expect(gruppe.name).toBe(name);
    expect(zeitgruppe(gruppe.ab, mittwoch).name).toBe(name);
    expect(zeitgruppe(gruppe.ab - 1, mittwoch).name).not.toBe(name);
  });

  it("counts days, not hours, when clocks change", () => {
    vi.stubEnv("TZ", "Europe/Berlin");
    // Night has 23 hours before 28 March and 25 before 31 October 2027.
    for (const jetzt of [
      am(2027, 2, 27, 23, 30),
      am(2027, 2, 28, 0, 30),
      am(2027, 9, 31, 0, 30),
      am(2027, 9, 31, 23, 30),
    ]) {
      const d = new Date(jetzt);
      const tag = (tage: number) => am(d.getFullYear(), d.getMonth(), d.getDate() + tage);
      expect([-7, -1, 0, 1, 8].map((t) => mitternacht(jetzt, t))).toEqual([-7, -1, 0, 1, 8].map(tag));
      expect([tag(-1), tag(0), tag(1)].map((ms) => zeitgruppe(ms, jetzt).name)).toEqual([
        "Gestern",
        "Heute",
        "Demnächst",
      ]);
    }
    vi.unstubAllEnvs();
  });

  it("keeps all-day dates on their day in every time zone", () => {
    expect(utcTag(Date.UTC(2026, 1, 3))).toBe("Di., 03.02.2026");
  });

  it("reads a last day as the midnight after it, also when clocks change", () => {
    expect(tagesbeginn(Date.UTC(2026, 2, 29), 1)).toBe(am(2026, 2, 30));
    expect(tagesbeginn(null)).toBeNull();
  });

  it("names durations", () => {
    expect([400, 65_000, 3_600_000].map(dauer)).toEqual(["1 s", "1 min 5 s", "1 h 0 min"]);
  });

  it("follow the computer into another zone", () => {
    const uhr = ortsform({ hour: "2-digit", minute: "2-digit" });
    const mittag = Date.UTC(2026, 1, 4, 12);
    const dort = (zone: string) => (vi.stubEnv("TZ", zone), uhr.format(mittag));
    expect([dort("Europe/Berlin"), dort("Asia/Tokyo")]).toEqual(["13:00", "21:00"]);
    vi.unstubAllEnvs();
  });
});
