import { expect, test } from "vitest";
import { fristAus, fristtext, heute } from "../../grund/frist";
import { gruppeVon } from "./frist";

// A Thursday, early in the morning: in Berlin the 24th, in UTC still the 23rd.
const jetzt = new Date(2026, 11, 24, 0, 30).getTime();
const tag = (text: string) => Date.parse(`${text}T00:00Z`);

test("due dates as people type them", () => {
  const faelle: Record<string, string | null> = {
    heute: "2026-12-24",
    " Morgen ": "2026-12-25",
    übermorgen: "2026-12-26",
    fr: "2026-12-25",
    "Mo.": "2026-12-28",
    donnerstag: "2026-12-31",
    sonnabend: "2026-12-26",
    "nächsten mittwoch": "2026-12-30",
    "nächste woche": "2026-12-28",
    "in 3 tagen": "2026-12-27",
    "2 wochen": "2027-01-07",
    "24.12.": "2026-12-24",
    "23.12": "2027-12-23",
    "3.": "2027-01-03",
    "31.": "2026-12-31",
    "1.2.28": "2028-02-01",
    "29.2.": "2028-02-29",
    "3. März": "2027-03-03",
    "15 jan 2028": "2028-01-15",
    "Do, 31. Dez.": "2026-12-31",
    "2027-01-05": "2027-01-05",
    "31.2.": null,
    "24.13.": null,
    s: null,
    "ju 3": null,
    "3 ju": null,
    irgendwann: null,
    "": null,
  };
  for (const [text, soll] of Object.entries(faelle))
    expect([text, fristAus(text, jetzt)]).toEqual([text, soll && tag(soll)]);
});

test("days gone by, for whoever looks back", () => {
  const faelle: Record<string, string> = {
    gestern: "2026-12-23",
    mi: "2026-12-23",
    fr: "2026-12-18",
    "vor 3 tagen": "2026-12-21",
    "2 wochen": "2026-12-10",
    "24.12.": "2026-12-24",
    "25.12.": "2025-12-25",
    "31.": "2026-10-31",
    "29.2.": "2024-02-29",
    "1.2.28": "2028-02-01",
  };
  for (const [text, soll] of Object.entries(faelle))
    expect([text, fristAus(text, jetzt, -1)]).toEqual([text, tag(soll)]);
});

test("the last day of what begins on another day", () => {
  const faelle: [seit: string, text: string, soll: string][] = [
    ["2026-12-28", "3.1.", "2027-01-03"],
    ["2026-12-28", "3.", "2027-01-03"],
    ["2027-05-12", "14.5.", "2027-05-14"],
    ["2027-05-12", "3. august", "2027-08-03"],
    ["2027-05-12", "fr", "2027-05-14"],
    // Before the first day: the form says so.
    ["2027-05-12", "10.5.", "2027-05-10"],
    ["2027-05-12", "10. mai", "2027-05-10"],
    ["2027-05-12", "10.", "2027-05-10"],
    ["2027-05-12", "10.5.28", "2028-05-10"],
  ];
  for (const [seit, text, soll] of faelle)
    expect([text, fristAus(text, jetzt, 1, tag(seit))]).toEqual([text, tag(soll)]);
});

test("tasks stand where their due date belongs on the user's own day", () => {
  const ab = heute(jetzt);
  const gruppe = (text: string | null, erledigt = false) =>
    gruppeVon({ faelligMs: text && tag(text), erledigt } as Parameters<typeof gruppeVon>[0], ab);
  expect(["2026-12-23", "2026-12-24", "2026-12-27", "2026-12-28", null].map((t) => gruppe(t))).toEqual([
    "ueberfaellig",
    "heute",
    "woche",
    "spaeter",
    "ohne",
  ]);
  expect(gruppe("2026-12-01", true)).toBe("erledigt");
  // Some providers keep a time of day with the date.
  expect(gruppeVon({ faelligMs: tag("2026-12-24") + 8 * 3_600_000, erledigt: false }, ab)).toBe("heute");
  expect([tag("2026-12-25"), tag("2027-01-04"), tag("2028-03-01")].map((t) => fristtext(t, ab))).toEqual([
    "Morgen",
    "Mo, 4. Jan.",
    "1. März 2028",
  ]);
});
