import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { bahnen, nebeneinander } from "./anordnung";
import {
  kalenderwoche,
  minuteVon,
  montag,
  plusMonate,
  spanne,
  tagAus,
  tageVon,
  tagVon,
  verschoben,
  zeitpunkt,
} from "./tage";
import { amRand } from "./ziehen";
import { alsRegel, ausRegel, beschreibe, tageDerSerie, uebrige } from "./wiederholung";

const zone = process.env.TZ;
beforeAll(() => void (process.env.TZ = "Europe/Berlin"));
afterAll(() => void (process.env.TZ = zone));

const um = (text: string) => new Date(text).getTime();

describe("days", () => {
  it("has 23 and 25 hours when clocks change, but no day too many", () => {
    const marz = tagAus(2026, 2, 29);
    expect(zeitpunkt(marz + 1) - zeitpunkt(marz)).toBe(23 * 3_600_000);
    expect(minuteVon(zeitpunkt(marz, 600))).toBe(600);
    const oktober = tagAus(2026, 9, 25);
    expect(tagVon(zeitpunkt(oktober) + 24.5 * 3_600_000)).toBe(oktober);
  });

  it.each([
    ["2026-12-31", 53],
    ["2027-01-03", 53],
    ["2027-01-04", 1],
    ["2024-12-30", 1],
    ["1969-12-29", 1],
  ])("%s lies in week %i", (tag, woche) => {
    expect(kalenderwoche(um(`${tag}T00:00Z`) / 86_400_000)).toBe(woche);
  });

  it("goes from the 31st to the last day of a shorter month", () => {
    expect(plusMonate(tagAus(2027, 0, 31), 1)).toBe(tagAus(2027, 1, 28));
    expect(plusMonate(tagAus(2027, 0, 31), -2)).toBe(tagAus(2026, 10, 30));
  });

  it.each([
    ["until midnight", "2026-05-04T22:00", "2026-05-05T00:00", false, 0],
    ["past midnight", "2026-05-04T22:00", "2026-05-05T00:30", false, 1],
    ["without length", "2026-05-04T00:00", "2026-05-04T00:00", false, 0],
    ["one whole day", "2026-05-04T00:00Z", "2026-05-05T00:00Z", true, 0],
  ])("an appointment %s touches the right days", (_, von, bis, ganztaegig, weitere) => {
    const erster = tagAus(2026, 4, 4);
    expect(tageVon({ beginnMs: um(von), endeMs: um(bis), ganztaegig })).toEqual([erster, erster + weitere]);
  });

  it("shows whole days alike west of Greenwich", () => {
    process.env.TZ = "America/New_York";
    const t = { beginnMs: um("2026-05-04T00:00Z"), endeMs: um("2026-05-06T00:00Z"), ganztaegig: true };
    expect(tageVon(t)).toEqual([tagAus(2026, 4, 4), tagAus(2026, 4, 5)]);
    process.env.TZ = "Europe/Berlin";
  });

  it("keeps the wall clock when an appointment moves across a clock change", () => {
    const t = { beginnMs: um("2026-03-27T09:00"), endeMs: um("2026-03-27T10:30"), ganztaegig: false };
    expect(verschoben(t, 3, 15)).toEqual({
      ...t,
      beginnMs: um("2026-03-30T09:15"),
      endeMs: um("2026-03-30T10:45"),
    });
    // 2:50 to 3:10 moved into the night that has no time between 2:00 and 3:00.
    const nachts = { beginnMs: um("2026-03-28T02:50"), endeMs: um("2026-03-28T03:10"), ganztaegig: false };
    const neu = verschoben(nachts, 1, 0);
    expect(neu.endeMs - neu.beginnMs).toBe(20 * 60_000);
  });

  it.each([
    ["in the skipped hour", 150, 210, "2026-03-29T03:30", 60],
    ["around it", 90, 210, "2026-03-29T01:30", 60],
    ["after it", 240, 300, "2026-03-29T04:00", 60],
    ["up to the next day", 150, 1440 + 30, "2026-03-29T03:30", 22 * 60],
  ])("lasts as long as it says when it begins %s", (_, ab, ende, beginn, minuten) => {
    const tag = tagAus(2026, 2, 29);
    const { beginnMs, endeMs } = spanne(tag, ab, tag, ende);
    expect(beginnMs).toBe(um(beginn));
    expect((endeMs - beginnMs) / 60_000).toBe(minuten);
  });

  it("begins weeks on Monday", () => {
    expect(montag(tagAus(2026, 4, 10))).toBe(tagAus(2026, 4, 4));
  });
});

describe("places of appointments", () => {
  const e = (wert: string, von: number, bis: number) => ({ wert, von, bis });

  it("puts overlapping ones side by side and lets them take the free room", () => {
    const plaetze = nebeneinander([
      e("a", 0, 60),
      e("b", 0, 30),
      e("c", 30, 90),
      e("d", 90, 120),
      e("x", 35, 50),
    ]);
    const wo = Object.fromEntries(
      plaetze.map((p) => [p.wert, [p.links, p.breite].map((n) => +n.toFixed(2))]),
    );
    expect(wo).toEqual({
      a: [0, 0.33],
      b: [0.33, 0.67],
      c: [0.33, 0.33],
      x: [0.67, 0.33],
      d: [0, 1],
    });
    for (const p of plaetze)
      for (const q of plaetze)
        if (p !== q && p.von < q.bis && q.von < p.bis)
          expect(p.links + p.breite <= q.links + 1e-9 || q.links + q.breite <= p.links + 1e-9).toBe(true);
  });

  it("keeps bars in one lane over all their days and cuts them at the edges", () => {
    const b = bahnen([e("messe", -2, 3), e("urlaub", 2, 9), e("tag", 0, 0), e("frueher", -9, -1)], 0, 6);
    expect(b.map((x) => [x.wert, x.von, x.bis, x.bahn, x.davor, x.danach])).toEqual([
      ["messe", 0, 3, 0, true, false],
      ["tag", 0, 0, 1, false, false],
      ["urlaub", 2, 6, 1, false, true],
    ]);
  });
});

describe("dragging near an edge", () => {
  const kasten = { top: 100, bottom: 700 };
  /** What it scrolls at the end of a way, in steps of a tenth of a second. */
  const gerollt = (...weg: [x: number, y: number][]) => {
    const rand = amRand(...weg[0]!);
    return weg.map(([x, y], i) => rand(kasten, x, y, i * 100)).at(-1);
  };
  const halte = (x: number, y: number) => Array.from({ length: 5 }, (): [number, number] => [x, y]);

  it.each<[string, [number, number][], number]>([
    ["sideways", [[300, 690], ...halte(500, 693)], 0],
    ["down to it", [[300, 500], [400, 650], ...halte(500, 690)], 9],
    ["up to it", [[300, 500], ...halte(300, 110)], -9],
    [
      "past it",
      [
        [300, 500],
        [300, 110],
        [340, 112],
        [380, 114],
        [420, 112],
        [460, 110],
      ],
      0,
    ],
    ["on to the whole days", [[300, 500], ...halte(300, 90)], 0],
  ])("%s", (_, weg, weit) => {
    expect(gerollt(...weg)).toBe(weit);
  });
});

describe("repetitions", () => {
  const beginn = tagAus(2026, 0, 31);
  it.each([
    ["FREQ=DAILY", "Jeden Tag"],
    [
      "FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,MO,WE;COUNT=10",
      "Jede 2. Woche am Montag, Mittwoch und Sonntag, 10 Termine",
    ],
    ["FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR", "Jede Woche von Montag bis Freitag"],
    ["FREQ=WEEKLY", "Jede Woche am Samstag"],
    ["FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,SA;WKST=SU", "Jede 2. Woche am Samstag und Sonntag"],
    ["FREQ=MONTHLY;UNTIL=20261231T235959Z", "Jeden Monat am 31., bis 31.12.2026"],
    ["FREQ=YEARLY", "Jedes Jahr am 31. Januar"],
  ])("%s", (regel, text) => {
    const gelesen = ausRegel(regel)!;
    expect(alsRegel(gelesen)).toBe(regel);
    expect(beschreibe(gelesen, beginn)).toBe(text);
  });

  it("leaves rules alone that the form cannot show", () => {
    expect(ausRegel("FREQ=MONTHLY;BYDAY=2TU")).toBeNull();
    expect(ausRegel("FREQ=MONTHLY;BYSETPOS=-1;BYDAY=FR")).toBeNull();
    expect(ausRegel("Unsinn")).toBeNull();
  });

  it.each([
    ["FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,FR;COUNT=4", ["2026-01-30", "2026-02-09", "2026-02-13", "2026-02-23"]],
    ["FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,SA;COUNT=3", ["2026-01-31", "2026-02-01", "2026-02-14"]],
    ["FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,SA;WKST=SU;COUNT=3", ["2026-01-31", "2026-02-08", "2026-02-14"]],
    ["FREQ=MONTHLY;UNTIL=20260430T235959Z", ["2026-01-30", "2026-02-28", "2026-03-30", "2026-04-30"]],
    ["FREQ=DAILY;INTERVAL=100", ["2026-01-30", "2026-05-10"]],
  ])("%s has these days", (regel, tage) => {
    const freitag = tagAus(2026, 0, 30);
    expect(
      tageDerSerie(ausRegel(regel)!, freitag, freitag, freitag + 110).map((t) =>
        new Date(t * 86_400_000).toISOString().slice(0, 10),
      ),
    ).toEqual(tage);
  });

  // From Tuesday, 8 December 2026, on.
  it.each([
    ["FREQ=WEEKLY;BYDAY=TU;COUNT=14", "2027-01-14", 9], // that week's Tuesday goes along
    ["FREQ=WEEKLY;BYDAY=MO,TU;COUNT=6", "2026-12-15", 4],
    ["FREQ=DAILY;COUNT=14", "2026-12-10", 12],
    ["FREQ=MONTHLY;COUNT=5", "2027-02-20", 3],
    ["FREQ=WEEKLY;COUNT=4", "2027-01-19", 4], // it is over, and goes on as long as before
  ])("%s has as many dates left from %s on", (regel, ab, zahl) => {
    expect(uebrige(ausRegel(regel)!, tagAus(2026, 11, 8), Date.parse(ab) / 86_400_000)).toBe(zahl);
  });
});
