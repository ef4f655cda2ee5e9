// Signing in: whoever waits for the browser may look at something else, and what has expired is renewed in one step.
import assert from "node:assert/strict";
import { test } from "node:test";
import { anmelden, druecktUm, halteAuf, starteProgramm } from "./programm.mjs";

const knopf = (wo, name) => wo.getByRole("button", { name, exact: true });

async function mitProgramm(tu) {
  const p = await starteProgramm({ nachrichten: 5, kontakte: 5 });
  try {
    await tu(p);
    assert.deepEqual(p.klagen, []);
  } finally {
    await p.beende();
  }
}

test("the sign-in in the browser goes on while the user looks at other pages", () =>
  mitProgramm(async (p) => {
    const seite = await p.oeffneHauptfenster();
    const wartet = seite.getByText("Bitte im Browser anmelden …");
    await seite.getByLabel("E-Mail-Adresse").fill(p.gegenstellen.address);
    await knopf(seite, "Anmelden").click();
    await wartet.waitFor();
    await seite.getByRole("button", { name: /^Notizen/ }).click();
    await wartet.waitFor({ state: "hidden" });
    await seite.getByRole("button", { name: /^E-Mail/ }).click();
    await wartet.waitFor();
    assert.equal(await seite.getByLabel("E-Mail-Adresse").inputValue(), p.gegenstellen.address);

    await knopf(seite, "Abbrechen").click();
    await wartet.waitFor({ state: "detached" });
    await p.ereignisse();
    await knopf(seite, "Anmelden").click();
    await seite.getByRole("button", { name: /^Notizen/ }).click();
    await (await p.imBrowser()).close();
    await seite.getByText(`${p.gegenstellen.address} ist verbunden.`).waitFor();
  }));

test("who connects an account that is still being removed sees why it takes long, also after a look elsewhere", () =>
  mitProgramm(async (p) => {
    const seite = await p.oeffneHauptfenster();
    const { address, password, ews } = p.gegenstellen;
    await seite.route("**/leitung/hoeren*", (r) =>
      r.fulfill({ json: { stand: 1, text: "Wird noch gelöscht." } }),
    );
    const weiter = await halteAuf(seite, "exchange_verbinden");
    await seite.getByRole("tab", { name: /^Exchange/ }).click();
    await seite.getByLabel("E-Mail-Adresse").fill(address);
    await seite.getByLabel("Server").fill(ews);
    await seite.getByLabel("Kennwort").fill(password);
    await knopf(seite, "Verbinden").click();
    const grund = seite.getByText("Wird noch gelöscht.");
    await grund.waitFor();
    await seite.getByRole("button", { name: /^Notizen/ }).click();
    await grund.waitFor({ state: "hidden" });
    await seite.getByRole("button", { name: /^E-Mail/ }).click();
    await seite.getByRole("tab", { name: /^Exchange/ }).click();
    await grund.waitFor();
    assert.equal(await seite.getByLabel("E-Mail-Adresse").inputValue(), address);
    await weiter();
    await seite.getByText(`${address} ist verbunden.`).waitFor();
  }));

const ablaufen = {
  Exchange: (p, user, password) => p.steuere("password", { user, password }),
  "Microsoft 365": (p, revoke) => p.steuere("identity", { revoke }),
};

for (const [art, laufAb] of Object.entries(ablaufen))
  test(`an expired sign-in is one line and is renewed there: ${art}`, () =>
    mitProgramm(async (p) => {
      const { address } = p.gegenstellen;
      await anmelden[art](p);
      const seite = await p.oeffnePosteingang();
      await laufAb(p, address, "neues");
      const hinweis = seite.getByText(`Die Anmeldung von ${address} gilt nicht mehr.`);
      await knopf(seite, "Abgleichen").click();
      await hinweis.waitFor();

      const tafel = seite.getByRole("dialog", { name: "Neu anmelden" });
      await p.ereignisse();
      await knopf(seite, "Neu anmelden").click();
      await tafel.waitFor();
      await knopf(tafel, "Abbrechen").click();
      await tafel.waitFor({ state: "detached" });
      await hinweis.waitFor();

      await p.ereignisse();
      await knopf(seite, "Neu anmelden").click();
      if (art === "Exchange") {
        await tafel.getByLabel(/^Kennwort/).fill("falsch");
        await knopf(tafel, "Anmelden").click();
        await tafel.getByRole("alert").waitFor();
        await tafel.getByLabel(/^Kennwort/).fill("neues");
        await knopf(tafel, "Noch einmal versuchen").click();
      } else {
        await (await p.imBrowser()).close();
      }
      await tafel.waitFor({ state: "detached" });
      await hinweis.waitFor({ state: "detached" });
      await p.steuere("deliver", { to: address, from: "eva@fremd.example", subject: "Danach", text: "Da." });
      await seite.locator(".qd-zeile", { hasText: "Danach" }).waitFor();

      // A letter that waits for it says so, and not only the next sync.
      await laufAb(p, address, "neueres");
      await p.rufe("senden", { an: ["eva@fremd.example"], betreff: "Wartet", html: "Ja." });
      await hinweis.waitFor();
    }));

test("a dialogue that fails for an expired sign-in offers a new one", () =>
  mitProgramm(async (p) => {
    const { address } = p.gegenstellen;
    await anmelden.Exchange(p);
    const seite = await p.oeffnePosteingang();
    await p.steuere("deliver", { to: address, from: "eva@fremd.example", subject: "Brief", text: "Da." });
    await seite.locator(".qd-zeile", { hasText: "Brief" }).click();
    await p.steuere("password", { user: address, password: "neues" });
    await seite.locator(".qd-lesen").getByRole("button", { name: "Mehr" }).click();
    await seite.getByRole("menuitem", { name: /Regel/ }).click();
    await seite.getByRole("dialog").getByText("Posteingang", { exact: true }).click();
    const frage = seite.getByRole("dialog", { name: "Regel anlegen?" });
    await knopf(frage, "Regel anlegen").click();
    await knopf(frage, "Neu anmelden").click();
    const tafel = seite.getByRole("dialog", { name: "Neu anmelden" });
    await tafel.getByLabel(/^Kennwort/).fill("neues");
    await knopf(tafel, "Anmelden").click();
    await tafel.waitFor({ state: "detached" });
    await druecktUm(seite, 1e9); // nobody signs in so fast that it would still mean the first press
    await knopf(frage, "Noch einmal versuchen").click();
    await seite.getByText("Die Regel ist angelegt.").waitFor();
  }));

test("when an administrator has withdrawn the consent, signing in again leads to the link that grants it", () =>
  mitProgramm(async (p) => {
    const { address } = p.gegenstellen;
    await anmelden["Microsoft 365"](p);
    const seite = await p.oeffnePosteingang();
    await p.steuere("identity", { consent: false, revoke: address });
    await knopf(seite, "Abgleichen").click();
    const hinweis = seite.getByText(`Die Anmeldung von ${address} gilt nicht mehr.`);
    await hinweis.waitFor();

    const tafel = seite.getByRole("dialog", { name: "Neu anmelden" });
    await p.ereignisse();
    await knopf(seite, "Neu anmelden").click();
    await (await p.imBrowser()).close();
    await tafel.getByText("Deine Firma hat QXV Vemra noch nicht freigegeben.").waitFor();
    await tafel.getByText(/\/adminconsent\?/).waitFor();

    await p.ereignisse();
    await knopf(tafel, "Freigabe erteilen").click();
    await (await p.imBrowser()).close();
    await (await p.imBrowser()).close(); // the sign-in itself follows by itself
    await hinweis.waitFor({ state: "detached" });
  }));
