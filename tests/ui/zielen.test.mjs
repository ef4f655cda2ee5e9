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
  "a notice": async () => {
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
    const kommt = was === "new mail";
    const zeile = await seite
      .locator(".qd-zeile[role=option]")
      .nth(kommt ? 5 : 3)
      .boundingBox();
    const stelle = { x: zeile.x + 200, y: zeile.y + 8 };
    const dort = () =>
      seite.evaluate(
        ({ x, y }) => document.elementFromPoint(x, y).closest("[role=option]").innerText,
        stelle,
      );
    const betreff = (zeile) => zeile.split("\n").find((teil) => teil.length > 12);
    const gewaehlt = () => seite.locator(".qd-zeile.qd-an").innerText();
    await seite.mouse.move(stelle.x, stelle.y);
    const gesehen = betreff(await dort());
    await geschieht();
    if (kommt) await bis(async () => betreff(await dort()) !== gesehen);
    else assert.equal(betreff(await dort()), gesehen);
    await druecktUm(seite, 0); // before anybody could see it
    await seite.mouse.down();
    await seite.mouse.up();
    await bis(async () => (await gewaehlt()).includes(gesehen));

    // Later the person sees what is there.
    await druecktUm(seite, 1e12);
    const jetzt = betreff(await dort());
    await seite.mouse.down();
    await seite.mouse.up();
    await bis(async () => (await gewaehlt()).includes(jetzt));
    await druecktUm(seite, null);
  });

test("the narrow folders open for who rests on them, and take no click that was on its way to the list", async () => {
  await seite.setViewportSize({ width: 1100, height: 700 });
  await seite.locator(".qd-zu").first().waitFor();
  const spalte = await seite.locator("[data-gruppe=mail] .qd-seite").boundingBox();
  const offen = seite.locator("[data-gruppe=mail] .qd-offen");
  const ordner = seite.locator(".qd-mail-liste h1");
  const zeile = await seite.locator(".qd-zeile[role=option]").nth(2).boundingBox();
  const aufDerListe = { x: spalte.x + spalte.width + 60, y: zeile.y + zeile.height / 2 };
  const gewaehlt = (n) =>
    seite.locator(".qd-zeile[role=option]").nth(n).and(seite.locator(".qd-an")).waitFor();
  const hier = await ordner.innerText();

  // A slow hand needs twice as long as one that rests there.
  const geoeffnet = await seite.evaluate(
    async ({ x, y, width }) => {
      for (let weg = 1; weg < width; weg += 8) {
        const wo = { bubbles: true, clientX: x + weg, clientY: y };
        const e = document.elementFromPoint(x + weg, y);
        if (weg === 1) e.dispatchEvent(new PointerEvent("pointerover", wo));
        e.dispatchEvent(new PointerEvent("pointermove", wo));
        await new Promise((weiter) => setTimeout(weiter, 90));
      }
      return document.querySelector("[data-gruppe=mail] .qd-offen") !== null;
    },
    { ...spalte, y: aufDerListe.y },
  );
  assert.equal(geoeffnet, false);

  await seite.mouse.move(spalte.x + 20, aufDerListe.y);
  await offen.waitFor();
  await druecktUm(seite, 0); // before anybody could see that it has opened
  await seite.mouse.click(aufDerListe.x, aufDerListe.y);
  await gewaehlt(2);
  await offen.waitFor({ state: "detached" });
  assert.equal(await ordner.innerText(), hier);

  // Whoever has chosen a folder is done there, also when the mouse stays. A hand passes the list on its way: a jump from
  // where the folders had unfolded would be none to the browser, which notices only then that they are gone there.
  await seite.mouse.move(spalte.x + 20, aufDerListe.y, { steps: 20 });
  await offen.waitFor();
  await druecktUm(seite, 1e9);
  await seite.getByRole("treeitem", { name: "Gesendet" }).first().locator("> i").click();
  await ordner.getByText("Gesendet").waitFor();
  await offen.waitFor({ state: "detached" });
  await seite.mouse.move(spalte.x + 30, aufDerListe.y);
  await new Promise((weiter) => setTimeout(weiter, 600));
  assert.equal(await offen.count(), 0);
});

test("a click where the mouse rests opens the folder that was there, and not its arrow", async () => {
  const zeile = seite.locator("[data-gruppe=mail] [role=treeitem][aria-expanded]").first();
  const name = await zeile.locator(".qd-ordner-name").innerText();
  const klappe = await zeile.getAttribute("aria-expanded");
  await seite.mouse.move(600, 300);
  await seite.locator("[data-gruppe=mail] .qd-offen").waitFor({ state: "detached" });
  const symbol = await zeile.locator("> i").boundingBox();
  await seite.mouse.move(symbol.x + symbol.width / 2, symbol.y + symbol.height / 2);
  await seite.locator("[data-gruppe=mail] .qd-offen").waitFor();
  await new Promise((weiter) => setTimeout(weiter, 300)); // it unfolds slowly
  await seite.mouse.down();
  await seite.mouse.up();
  await seite.locator(".qd-mail-liste h1", { hasText: name }).waitFor();
  assert.equal(await zeile.getAttribute("aria-expanded"), klappe);
});
