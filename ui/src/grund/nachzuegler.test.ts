import { expect, test } from "vitest";
import { haltReihenfolge } from "./nachzuegler";

test("keys that a click has overtaken go where they were typed, and never into the next view", async () => {
  document.body.innerHTML = "<input id=notiz><input id=suche>";
  const [notiz, suche] = document.querySelectorAll("input");
  const bei: string[] = [];
  const geschieht = (art: string, zeit: number) => {
    const e = new Event(art, { bubbles: true, cancelable: true });
    Object.defineProperty(e, "timeStamp", { value: zeit });
    document.activeElement?.dispatchEvent(e);
    return e;
  };
  haltReihenfolge();
  addEventListener("keydown", () => bei.push(document.activeElement?.id ?? ""));

  notiz?.focus();
  geschieht("pointerdown", 20);
  suche?.focus();
  for (const zeit of [10, 15, 25]) {
    geschieht("keydown", zeit);
    await new Promise((weiter) => setTimeout(weiter));
  }
  expect(bei).toEqual(["notiz", "notiz", "suche"]);

  notiz?.remove();
  expect(geschieht("keydown", 12).defaultPrevented).toBe(true);
  expect(bei).toHaveLength(3);
});
