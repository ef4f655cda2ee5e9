// A click hits what the person saw, whatever has come there since by itself.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { bis, druecktUm, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm({ nachrichten: 20, kontakte: 10 });
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(async () => {
  assert.deepEqual(p.klagen, []);
  await p.beende();
});

const STOERT = {
  "a notice above the list": async () => {
    await p.steuere("faults", { kind: "fail", status: 503, times: 1_000_000 });
    await p.rufe("sync_now").catch(() => undefined);
    await seite.getByRole("button", { name: "Abgleichen" }).dispatchEvent("click");
    await seite.locator(".qd-hinweise > *", { hasText: "gestört" }).waitFor();
  },
  "the end of the notice": async () => {
    await p.steuere("faults", undefined, "DELETE");
    await seite.getByRole("button", { name: "Abgleichen" }).dispatchEvent("click");
    await seite.locator(".qd-hinweise > *").waitFor({ state: "detached" });
  },
  "new mail": async () => {
    const { address: to } = p.gegenstellen;
    await p.steuere("deliver", { to, from: "a@fremd.example", name: "A", subject: "Ganz neu", text: "x" });
    await p.rufe("sync_now");
    await seite.locator(".qd-zeile", { hasText: "Ganz neu" }).waitFor();
  },
};

for (const [was, geschieht] of Object.entries(STOERT))
  test(`${was} doesn't take the click that was meant for a message`, async () => {
    const zeile = await seite.locator(".qd-zeile[role=option]").nth(3).boundingBox();
    // What comes pushes the row above it here, what goes draws up the one below.
    const stelle = { x: zeile.x + 200, y: zeile.y + (was.includes("end") ? zeile.height - 8 : 8) };
    const dort = () =>
      seite.evaluate(
        ({ x, y }) => document.elementFromPoint(x, y).closest("[role=option]")?.innerText ?? null,
        stelle,
      );
    const gewaehlt = () => seite.locator(".qd-zeile.qd-an").innerText();
    const betreff = (zeile) => zeile?.split("\n").find((teil) => teil.length > 12);
    await druecktUm(seite, 0);
    await seite.mouse.move(stelle.x, stelle.y);
    const gesehen = betreff(await dort());
    assert.ok(gesehen);
    await geschieht();
    await bis(async () => betreff(await dort()) !== gesehen);
    await seite.mouse.down();
    await seite.mouse.up();
    await bis(async () => (await gewaehlt()).includes(gesehen));
    assert.ok(await seite.getByRole("listbox").evaluate((e) => e === document.activeElement));

    // Later the person sees what is there.
    await druecktUm(seite, 1e12);
    const jetzt = betreff(await dort());
    await seite.mouse.down();
    await seite.mouse.up();
    if (jetzt) await bis(async () => (await gewaehlt()).includes(jetzt));
  });
