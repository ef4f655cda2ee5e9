import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { Fristfeld } from "./Fristfeld";

test("a day that is called tomorrow is called today after midnight", () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 23, 50) });
  const ort = document.body.appendChild(document.createElement("div"));
  const wurzel = createRoot(ort);
  flushSync(() => wurzel.render(<Fristfeld muss wert={Date.UTC(2027, 0, 1)} onWert={() => undefined} />));
  expect(ort.querySelector("input")!.value).toBe("Morgen");
  flushSync(() => vi.advanceTimersByTime(15 * 60_000));
  expect(ort.querySelector("input")!.value).toBe("Heute");
  wurzel.unmount();
  vi.useRealTimers();
});
