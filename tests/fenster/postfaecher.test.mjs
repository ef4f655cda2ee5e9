// Several mailboxes in one program: what names none goes where the user is.
import assert from "node:assert/strict";
import { before } from "node:test";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite, eigenes, vertrieb;
const kommtVon = (brief, konto) => brief.getByLabel("Von", { exact: true }).hatWert(konto);

before(async () => {
  p = await starteFenster();
  seite = p.seite;
  eigenes = p.gegenstellen.address;
  vertrieb = eigenes.replace(/^[^@]+/, "vertrieb");
});

test("a new letter comes from the mailbox in which the user is, whatever window he is in", async () => {
  await seite
    .getByRole("tree", { name: `Ordner von ${vertrieb}` })
    .getByRole("treeitem")
    .first()
    .click();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await kommtVon(brief, vertrieb);
  const naechster = await p.neuesFenster(() => brief.keyboard.press("Control+n"));
  await kommtVon(naechster, vertrieb);
});

test("what he makes for himself beside a shared mailbox stays his own", async () => {
  await seite.ansicht("Aufgaben");
  await seite.keyboard.press("Control+n");
  await seite.keyboard.type("Seilwinde prüfen\n");
  const da = async (konto) =>
    (await p.rufe("aufgaben", { nurOffene: true, konto })).some((a) => a.titel === "Seilwinde prüfen");
  await bis(() => da(eigenes), "the task is in the user's own mailbox");
  assert.equal(await da(vertrieb), false);
});
