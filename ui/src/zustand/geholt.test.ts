import { expect, test, vi } from "vitest";

test("calendars that an earlier version has fetched are known since the first start of this one", async () => {
  localStorage.setItem("qd.kalender.geholt", '["anna"]');
  const starte = async (ms: number) => {
    vi.resetModules();
    vi.setSystemTime(ms);
    return (await import("./geholt")).geholteKalender.lies();
  };
  expect(await starte(1000)).toEqual({ anna: 1000 });
  expect(await starte(5000)).toEqual({ anna: 1000 });
  vi.useRealTimers();
});
