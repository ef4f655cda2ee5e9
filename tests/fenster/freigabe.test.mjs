// A card that asks for a yes may be taller than its place. Wheel and mouse alone have to lead to its buttons.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { bis, starteFenster, test } from "./fenster.mjs";

const p = await starteFenster();
const { seite } = p;
await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" });

for (const [breite, hoehe] of [
  [1440, 900],
  [1100, 700],
])
  test(`the wheel reaches the buttons of a tall card at ${breite} x ${hoehe}`, async () => {
    const { flaeche } = await seite.lage();
    execFileSync("xdotool", ["windowsize", flaeche, breite, hoehe].map(String));
    await bis(async () => (await seite.frage(() => innerWidth)) === breite);
    const tafel = seite.getByRole("complementary", { name: "Vemra" });
    if (!(await tafel.count())) await seite.keyboard.press("Control+j");
    const absatz = "Bitte prüft die Seile, die Haken und die Winden, und zwar jede für sich. ";
    await p.rufe("agent_senden", { text: `Schreib an lager@fremd.example: ${absatz.repeat(30)}` });
    const freigeben = seite.locator(".qd-fragt").getByRole("button", { name: "Freigeben" });
    await freigeben.waitFor({ state: "attached" });
    const sichtbar = () =>
      seite.frage(() => {
        const kasten = document.querySelector(".qd-verlauf").getBoundingClientRect();
        const knopf = [...document.querySelectorAll(".qd-fragt footer")].at(-1).getBoundingClientRect();
        return knopf.bottom <= kasten.bottom + 1;
      });
    assert.equal(await sichtbar(), false, "the card is no test of this");
    const mitte = await seite.frage(() => {
      const { left, top, width, height } = document.querySelector(".qd-verlauf").getBoundingClientRect();
      return { x: left + width / 2, y: top + height / 2 };
    });
    // Notch by notch, as a finger turns it.
    for (let i = 0; i < 40 && !(await sichtbar()); i++) await seite.mouse.move(mitte, "click", 5);
    assert.equal(await sichtbar(), true);
    await freigeben.click();
    await bis(async () => (await p.steuere("sent")).length > 0);
    await seite.locator(".qd-fragt").waitFor({ state: "detached" });
  });
