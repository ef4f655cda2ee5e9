// Entries that are dragged to folders, and folders that are deleted.
import assert from "node:assert/strict";
import { bis, starteFenster, test } from "./fenster.mjs";

const p = await starteFenster();
const { seite } = p;
const zeile = (text) => seite.getByRole("option", { name: text }).first();
const fach = (name) => seite.getByRole("treeitem", { name }).first();

test("a contact that is dragged to another mailbox's address book stays, and it is said why", async () => {
  await seite.ansicht("Kontakte");
  const [k] = await p.rufe("kontakte", { konto: null });
  const baeume = seite.locator(".qd-fachspalte section");
  await bis(async () => (await baeume.count()) > 2, "there are two mailboxes with address books");
  const dort = baeume.nth(2).getByRole("treeitem").first();
  await zeile(k.name).waitFor();
  await seite.mouse.drag(await zeile(k.name).stelle(), await dort.stelle(), () =>
    dort.evaluate((e) => e.classList.contains("qd-ziel-nicht")),
  );
  await seite.getByText(`In ein anderes Postfach lässt sich „${k.name}“ nicht verschieben.`).waitFor();
});

test("a letter that slips to the drafts stays where it is, and it is said why", async () => {
  await seite.ansicht("E-Mail");
  const brief = zeile("Sommerfest");
  const entwuerfe = fach("Entwürfe");
  await seite.mouse.drag(await brief.stelle(), await entwuerfe.stelle(), () =>
    entwuerfe.evaluate((e) => Boolean(e.closest(".qd-ziel-nicht") ?? e.querySelector(".qd-ziel-nicht"))),
  );
  await seite.getByText("Nach „Entwürfe“ lässt sich eine Nachricht nicht verschieben.").waitFor();
  await brief.waitFor();
});

test("a letter goes to the folder on which it is dropped, and nowhere when that is given up", async () => {
  const brief = zeile("Sommerfest");
  const archiv = fach("Archiv");
  const hier = await brief.stelle();
  const text = { x: hier.x + 600, y: hier.y };
  await seite.mouse.drag(hier, text, () => seite.locator(".qd-ziehbild").count());
  await seite.mouse.drag(hier, await archiv.stelle(), async () => {
    if (await archiv.evaluate((e) => !e.classList.contains("qd-ziel-hinein"))) return false;
    await seite.keyboard.press("Escape");
    return true;
  });
  assert.equal(await seite.locator(".qd-ziehbild, .qd-ziel-hinein").count(), 0);
  await brief.waitFor();
  await seite.mouse.drag(hier, await archiv.stelle(), () =>
    archiv.evaluate((e) => e.classList.contains("qd-ziel-hinein")),
  );
  await seite.getByText("Nachricht nach „Archiv“ verschoben").waitFor();
  await brief.waitFor({ state: "detached" });
});

test("a task folder that isn't empty is not asked about, and says why it stays", async () => {
  await seite.ansicht("Aufgaben");
  const konto = p.gegenstellen.address;
  const { id } = await p.rufe("aufgabenordner_anlegen", { name: "Werft 7", konto });
  await p.rufe("aufgabe_merken", { titel: "Helling", ordner: id, konto, erledigt: true, formular: "h" });
  await fach("Werft 7").click();
  await zeile("Helling").waitFor();
  await fach("Werft 7").click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Ordner löschen" }).click();
  await seite.getByText("„Werft 7“ ist nicht leer.").waitFor();
  assert.equal(await seite.getByRole("dialog").count(), 0);
});

test("a marked word that is dragged out in vain isn't lost to what is dropped next", async () => {
  await seite.ansicht("E-Mail");
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("Betreff").click();
  await brief.keyboard.type("Thema");
  const text = brief.locator(".qd-schreibfeld-text");
  await text.click();
  await brief.keyboard.press("Control+Home");
  await brief.keyboard.type("Hallo liebe Leute");
  await text.getByText("Hallo liebe Leute").waitFor();
  const stelle = (wort) =>
    text.evaluate((e, wort) => {
      const zeile = [...e.querySelectorAll("p")].find((z) => z.textContent.includes(wort)).firstChild;
      const hier = document.createRange();
      hier.setStart(zeile, zeile.data.indexOf(wort) + 1);
      hier.setEnd(zeile, zeile.data.indexOf(wort) + 2);
      const { x, y, height } = hier.getBoundingClientRect();
      return { x, y: y + height / 2 };
    }, wort);
  const ziehe = async (von, nach) => {
    await new Promise((weiter) => setTimeout(weiter, 700)); // or the clicks belong to those before
    await brief.mouse.click(von, { mal: 2 });
    await new Promise((weiter) => setTimeout(weiter, 700));
    let schritte = 0;
    await brief.mouse.drag(von, nach, () => ++schritte > 5);
  };
  await ziehe(await stelle("Hallo"), await brief.getByRole("toolbar", { name: "Nachricht" }).stelle());
  const betreff = await brief.getByLabel("Betreff").evaluate((e) => {
    const { x, y, height } = e.getBoundingClientRect();
    return { x: x + parseFloat(getComputedStyle(e).paddingLeft) + 15, y: y + height / 2 };
  });
  await ziehe(betreff, await stelle("Leute"));
  await bis(async () => (await text.innerText()).includes("Thema"), "the subject is dropped into the text");
  assert.match(await text.innerText(), /^Hallo liebe /);
});
