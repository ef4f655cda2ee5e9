import { expect, test, vi } from "vitest";
import { bereich, blaettere, blick, folgeDemTag, gehe, geheZu } from "./blick";
import { heute, montag, zeitpunkt } from "./tage";

vi.mock("./termine", () => ({ ladeTage: () => Promise.resolve() }));

test("a day that is jumped to is shown, also on a weekend of the working week", async () => {
  const woche = montag(20_813);
  for (let i = 0; i < 7; i++) {
    await gehe({ art: "arbeitswoche", tag: woche - 30 });
    await geheZu(woche + i);
    const [von, bis] = bereich(blick.lies());
    expect(von <= woche + i && woche + i <= bis).toBe(true);
    expect(blick.lies().art).toBe(i < 5 ? "arbeitswoche" : "woche");
  }
});

test("who looks at today in the evening looks at the new day in the morning", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const abends = () => vi.setSystemTime(zeitpunkt(20_813, 23 * 60));
  const morgens = () => vi.setSystemTime(zeitpunkt(20_814, 8 * 60));
  for (const [angesehen, danach] of [
    [20_813, 20_814],
    [20_800, 20_800],
  ] as const) {
    abends();
    folgeDemTag();
    await gehe({ tag: angesehen });
    morgens();
    folgeDemTag();
    await vi.waitFor(() => expect(blick.lies().tag).toBe(danach));
  }
  expect(heute()).toBe(20_814);
  vi.useRealTimers();
});

test("on a weekend the working week is the one that comes, and no other day changes its week", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const freitag = montag(20_813) + 4;
  const um = (tag: number) => vi.setSystemTime(zeitpunkt(tag, 8 * 60));
  const gezeigt = () => bereich(blick.lies())[0];
  um(freitag);
  folgeDemTag();
  await gehe({ art: "arbeitswoche", tag: freitag });
  // The window stays open.
  for (const tag of [freitag + 1, freitag + 2, freitag + 3, freitag + 4]) {
    um(tag);
    folgeDemTag();
    await vi.waitFor(() => expect(gezeigt()).toBe(freitag + 3));
  }
  await vi.waitFor(() => expect(blick.lies().tag).toBe(freitag + 4));

  um(freitag + 1);
  await gehe({ art: "woche", tag: freitag + 8 });
  await gehe({ art: "arbeitswoche" });
  expect(gezeigt()).toBe(freitag + 3);
  await blaettere(-1);
  expect(gezeigt()).toBe(freitag - 4);
  await blaettere(1);
  expect(gezeigt()).toBe(freitag + 3);
  vi.useRealTimers();
});

test("who turns two weeks on before the first one is loaded is two weeks further", async () => {
  const woche = montag(20_813);
  await gehe({ art: "woche", tag: woche });
  await Promise.all([blaettere(1), blaettere(1)]);
  expect(bereich(blick.lies())[0]).toBe(woche + 14);
});
