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

const geheZu = (konto) =>
  seite
    .getByRole("tree", { name: `Ordner von ${konto}` })
    .getByRole("treeitem")
    .first()
    .click();

test("a new letter comes from the mailbox in which the user is, whatever window he is in", async () => {
  await geheZu(vertrieb);
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await kommtVon(brief, vertrieb);
  const naechster = await p.neuesFenster(() => brief.keyboard.press("Control+n"));
  await kommtVon(naechster, vertrieb);
});

test("… and that is the one of the folder again once a search has ended that led elsewhere", async () => {
  const ole = { to: vertrieb, from: "ole@fremd.example", name: "Ole Hansen" };
  await p.steuere("deliver", { ...ole, subject: "Flaschenzug", text: "Wann kommt er?" });
  await p.rufe("sync_now");
  await geheZu(eigenes);
  await seite.keyboard.press("Control+f");
  await seite.keyboard.type("Flaschenzug");
  // The last letters' search may still take the button away, and nobody waits for it once there is something.
  const ueberall = seite.getByRole("button", { name: "In allen Postfächern suchen" });
  const treffer = seite.locator(".qd-zeile", { hasText: "Ole Hansen" });
  await ueberall.waitFor();
  await bis(async () => {
    await seite.frage(
      (s, wahl) => void s.querySelectorAll(s.parseSelector(wahl), document)[0]?.click(),
      ueberall.wahl,
    );
    return treffer.count();
  });
  await treffer.click();
  await seite.getByText("Wann kommt er?").first().waitFor();
  await kommtVon(await p.neuesFenster(() => seite.keyboard.press("Control+n")), vertrieb);
  await seite.keyboard.press("Control+f");
  await seite.keyboard.press("Escape");
  await treffer.waitFor({ state: "detached" });
  await seite.getByText("Wann kommt er?").first().waitFor(); // whoever has found it goes on reading
  await kommtVon(await p.neuesFenster(() => seite.keyboard.press("Control+n")), eigenes);
  await geheZu(vertrieb);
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

test("what he makes of a mail in a shared mailbox is his own, too, and each mail has one task", async () => {
  const anzahl = async (konto) => (await p.rufe("aufgaben", { nurOffene: true, konto })).length;
  const davor = [await anzahl(eigenes), await anzahl(vertrieb)];
  await seite.ansicht("E-Mail");
  const waehle = async (was, wer) => {
    await seite.locator(".qd-zeile", { hasText: wer }).click({ button: "right" });
    await seite.getByRole("menuitem", { name: was }).click();
  };
  for (const [i, name] of ["Eva Lang", "Frank Roth"].entries()) {
    const from = `${name.split(" ")[0].toLowerCase()}@fremd.example`;
    await p.steuere("deliver", { to: vertrieb, from, name, subject: "Rückruf bitte", text: "Danke." });
    await waehle("Aufgabe daraus machen", name);
    await bis(async () => (await anzahl(eigenes)) === davor[0] + i + 1, `a task for ${name}`);
  }
  await waehle("Aufgabe daraus machen", "Frank Roth");
  await seite.getByText("Diese Aufgabe gibt es schon.").waitFor();
  assert.deepEqual([await anzahl(eigenes), await anzahl(vertrieb)], [davor[0] + 2, davor[1]]);
  await waehle("Termin daraus machen", "Frank Roth");
  await seite.getByRole("dialog", { name: "Neuer Termin" }).getByLabel("Kalender").hatWert(eigenes);
  await seite.keyboard.press("Escape");

  await seite.locator(".qd-zeile", { hasText: "Frank Roth" }).click();
  await seite.locator(".qd-aufgaben-dazu [title='Aufgabe zeigen']").click();
  const mail = await p.neuesFenster(() => seite.getByRole("button", { name: "Nachricht öffnen" }).click());
  await mail.getByText("frank@fremd.example").waitFor();
  await seite.ansicht("E-Mail");
});

test("a contact from a shared mailbox comes into his own address book", async () => {
  const anzahl = async (konto) => (await p.rufe("kontakte_suchen", { suche: "", konto })).length;
  const davor = [await anzahl(eigenes), await anzahl(vertrieb)];
  await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" });
  const gruss = "Mit freundlichen Grüßen\nHanna Reuter\nTel. 040 555 0199";
  const hanna = { to: vertrieb, from: "hanna@fremd.example", name: "Hanna Reuter" };
  await p.steuere("deliver", { ...hanna, subject: "Seile", text: `Bitte ein Angebot.\n\n${gruss}` });
  await seite.locator(".qd-zeile", { hasText: "Hanna Reuter" }).click();
  await seite.locator(".qd-absender button").click();
  await seite.getByRole("button", { name: "Als Kontakt anlegen" }).click();
  await seite.getByText("Im Adressbuch angelegt.").waitFor();
  await seite.keyboard.press("Escape");

  const hilfe = seite.getByRole("region", { name: "Assistent" });
  await hilfe.getByRole("button", { name: "Mehr" }).click();
  await seite.getByRole("menuitem", { name: "Kontakt aus Signatur" }).click();
  await hilfe.getByRole("button", { name: "Übernehmen" }).click();
  await hilfe.getByText("Kontakt ergänzt.").waitFor();
  assert.deepEqual([await anzahl(eigenes), await anzahl(vertrieb)], [davor[0] + 1, davor[1]]);
});
