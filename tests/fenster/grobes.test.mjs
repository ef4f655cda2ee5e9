// Mail that asks for more than a window can draw. Without care each of these holds it for seconds, minutes or for good.
import assert from "node:assert/strict";
import { createServer } from "node:net";
import { GROBES } from "../ui/grobes.mjs";
import { bis, starteFenster, test } from "./fenster.mjs";

const p = await starteFenster();
const ansicht = (name) => p.seite.ansicht(name);

const IN_TEILEN = [
  "directions mixed",
  "expensive selectors",
  "a million links",
  "one paragraph of 20 MB",
  "one plain line of 20 MB",
  "a million addresses",
];
const GANZ = [
  "nested elements",
  "cells over all rows",
  "a drawing that repeats itself",
  "chains of variables",
  "one attribute of 20 MB",
];

async function oeffne(name) {
  const { text, html } = GROBES[name];
  const betreff = `Es ist ${name}`;
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "x@fremd.example",
    name: "X",
    subject: betreff,
    text: text?.() ?? "x",
    ...(html && { html: html() }),
  });
  await p.rufe("sync_now");
  await p.seite.locator(".qd-zeile", { hasText: betreff }).click();
  await p.seite.locator(".qd-lesen:not([inert]) h1", { hasText: betreff }).waitFor();
}

for (const name of [...IN_TEILEN, ...GANZ])
  test(`the window answers beside ${name}`, async () => {
    await oeffne(name);
    await bis(
      () =>
        p.seite.frage(() => {
          const rahmen = document.querySelector(".qd-mailrahmen")?.contentDocument;
          return Boolean((rahmen?.body ?? document.querySelector(".qd-lesen-text"))?.textContent);
        }),
      "its text stands there",
    );
    const teile = p.seite.getByRole("group", { name: "Teile der Nachricht" });
    assert.equal(await teile.count(), IN_TEILEN.includes(name) ? 1 : 0);
    if (IN_TEILEN.includes(name)) {
      await teile.getByRole("button", { name: "Nächster Teil" }).click();
      await teile.getByText("Teil 2 von").waitFor();
    }
    await ansicht("Kalender");
    await ansicht("E-Mail");
  });

for (const name of ["heights that are shares", "edges that are shares"])
  test(`a message of ${name} is answered`, async () => {
    await oeffne(name);
    const brief = await p.neuesFenster(() =>
      p.seite.getByRole("button", { name: "Antworten", exact: true }).first().click(),
    );
    const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
    await text.getByText("tief").waitFor();
    await brief.keyboard.type("Danke");
    await bis(async () => (await text.innerText()).startsWith("Danke"));
  });

test("a letter comes back without its picture when its page has ended with it, and whole when the program was ended", async () => {
  // The picture never comes. So the window hasn't borne the letter yet, however long the test takes.
  const stumm = createServer((leitung) => leitung.unref()).unref();
  await new Promise((da) => stumm.listen(0, "127.0.0.1", da));
  const bild = `<img src="https://127.0.0.1:${stumm.address().port}/plan.png" alt="Plan">`;
  const html = `<p>Wie besprochen</p><table><tr><td>Kies${bild}</td></tr></table>`;
  await p.rufe("entwurf_speichern", { an: [], betreff: "Bestellung", html });
  const oeffne = async () => {
    await p.seite.getByText("Entwürfe", { exact: true }).first().click();
    const zeile = p.seite.locator(".qd-zeile", { hasText: "Bestellung" });
    const brief = await p.neuesFenster(() => zeile.dblclick());
    await brief.getByText("Kies").waitFor();
    return brief;
  };
  const bilder = (brief) => brief.locator(".qd-schreibfeld-text img[alt=Plan]").count();
  await oeffne();
  await p.starteNeu({ durch: "SIGKILL" });
  const brief = await oeffne();
  assert.equal(await bilder(brief), 1);
  await p.anSeiten("SIGKILL");
  const gesagt = brief.getByText("Dieser Text hat das Fenster angehalten.");
  await bis(() => gesagt.count().catch(() => 0)); // until its next page is there, nobody answers
  assert.equal(await bilder(brief), 0);
  await brief.getByText("Kies").waitFor();
});
