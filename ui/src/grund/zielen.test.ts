import { expect, it } from "vitest";
import { hueteZiele, merkeZiel } from "./zielen";

it("the second half of a click on a menu doesn't reach the list behind it, also when something came meanwhile", async () => {
  document.body.innerHTML = "<p role='option'>Zeile</p><div role='menu'><button>Eintrag</button></div>";
  const [zeile, menue] = document.body.children as unknown as [Element, Element];
  let unterDerMaus = menue.firstElementChild!;
  document.elementFromPoint = () => unterDerMaus;
  let gehoert = 0;
  zeile.addEventListener("pointerdown", () => gehoert++);
  const druecke = () => {
    const e = new MouseEvent("pointerdown", { bubbles: true, detail: 1, clientX: 9, clientY: 9 });
    Object.defineProperty(e, "timeStamp", { value: performance.now() }); // jsdom has the time of day there
    unterDerMaus.dispatchEvent(e);
  };

  hueteZiele();
  dispatchEvent(new MouseEvent("pointermove", { clientX: 9, clientY: 9 }));
  druecke();
  merkeZiel(); // such as a notice
  menue.remove();
  unterDerMaus = zeile;
  await new Promise(requestAnimationFrame);
  druecke();
  expect(gehoert).toBe(0);
});
