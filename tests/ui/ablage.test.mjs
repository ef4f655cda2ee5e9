// Contacts, tasks and notes in the real pages, with both kinds of mailbox server behind them.
import assert from "node:assert/strict";
import { after, afterEach, before, describe, test } from "node:test";
import { angeboteBleiben, anmelden, bis, druecktUm, halteAuf, starteProgramm } from "./programm.mjs";

for (const [art, verbinde] of Object.entries(anmelden)) {
  describe(art, () => {
    let p, seite;

    before(async () => {
      p = await starteProgramm({ nachrichten: 20 });
      await verbinde(p);
      seite = await p.oeffneHauptfenster();
      await seite.getByRole("listbox", { name: /Posteingang/ }).waitFor();
    });
    after(() => p?.beende());
    afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

    const zeile = (text) => seite.getByRole("option", { name: text }).first();
    const fach = (name) => seite.getByRole("treeitem", { name }).first();
    const ansicht = (name) => seite.getByRole("navigation").getByRole("button", { name }).click();
    /** What the provider has, by way of a fresh fetch. */
    const beimAnbieter = (cmd, passt, args = {}) =>
      bis(async () => {
        await p.rufe("sync_zubehoer");
        const da = (await p.rufe(cmd, args)).filter(passt);
        return da.length && da;
      }, cmd);

    test("a contact is written, found, changed and moved by dragging", async () => {
      await ansicht("Kontakte");
      await zeile("Heide-Brückenmeier").waitFor();
      await seite.keyboard.press("Control+n");
      await seite.keyboard.type("Zacharias Quast");
      await seite.getByLabel("E-Mail 1").fill("quast@fremd.example");
      await seite.getByLabel("Mobil").fill("+49 30 123");
      await seite.keyboard.press("Enter");
      await seite.getByRole("article", { name: "Zacharias Quast" }).waitFor();

      await seite.keyboard.press("Control+f");
      await seite.keyboard.type("quast");
      await bis(async () => (await seite.getByRole("option").count()) === 1);
      await seite.keyboard.press("ArrowDown");
      await seite.keyboard.press("F2");
      await seite.getByLabel("Firma").fill("Quast & Söhne");
      await seite.keyboard.press("Enter");
      await seite.getByRole("article").getByText("Quast & Söhne").waitFor();
      await seite.getByRole("button", { name: "Suche beenden" }).click();
      await zeile("Zacharias Quast").dragTo(fach("Lieferanten"));
      await fach("Lieferanten").click();
      await zeile("Zacharias Quast").waitFor();

      const [quast] = await beimAnbieter("kontakte", (k) => k.name === "Zacharias Quast");
      assert.deepEqual(
        [quast.adressen, quast.telefone, quast.firma],
        [["quast@fremd.example"], ["+49 30 123"], "Quast & Söhne"],
      );
      const buecher = await p.rufe("kontaktordner");
      assert.equal(buecher.find((b) => b.id === quast.ordner).name, "Lieferanten");

      // One after the other goes to the address book that is shown.
      for (const name of ["Xaver Eins", "Xenia Zwei"]) {
        await seite.keyboard.press("Control+n");
        await seite.keyboard.type(name);
        await seite.keyboard.press("Enter");
        await seite.getByRole("article", { name }).waitFor();
      }
      const neue = await beimAnbieter("kontakte", (k) => /^X.* (Eins|Zwei)$/.test(k.name));
      assert.deepEqual(
        neue.map((k) => k.ordner),
        [quast.ordner, quast.ordner],
      );
    });

    test("a task is typed with its due date, ticked off and opened again", async () => {
      await ansicht("Aufgaben");
      await seite.getByText("Überfällig").waitFor();
      const morgen = () => {
        const d = new Date();
        return Date.UTC(d.getFullYear(), d.getMonth(), d.getDate() + 1);
      };
      const getippt = morgen();
      await seite.keyboard.press("Control+n");
      await seite.keyboard.type("Kranbuch holen");
      await seite.getByPlaceholder("Frist: morgen").fill("morgen");
      await seite.keyboard.press("Enter");
      // Midnight may come in between.
      await zeile(/Kranbuch holen.*(Morgen|Heute)/).click();
      const [neu] = await beimAnbieter("aufgaben", (a) => a.titel === "Kranbuch holen", { nurOffene: true });
      assert.ok([getippt, morgen()].includes(neu.faelligMs));

      await angeboteBleiben(seite);
      await seite.keyboard.press("Space");
      await beimAnbieter("aufgaben", (a) => a.titel === "Kranbuch holen" && a.erledigt, { nurOffene: false });
      await seite.getByRole("button", { name: "Rückgängig" }).click();
      await beimAnbieter("aufgaben", (a) => a.titel === "Kranbuch holen", {
        nurOffene: true,
      });
    });

    test("a message becomes a task, and its sender a contact", async () => {
      await ansicht("E-Mail");
      await seite.getByRole("listbox", { name: /Posteingang/ }).waitFor();
      await zeile(/unbekannt\.example/).click();
      await seite.getByText("Kein Betreff, kein Absendername.").last().waitFor();
      await seite.keyboard.press("Control+Shift+A");
      await seite.getByRole("button", { name: "„Nachricht ohne Betreff“ erledigt" }).click();
      await beimAnbieter("aufgaben", (a) => a.titel === "Nachricht ohne Betreff" && a.erledigt && a.quelle, {
        nurOffene: false,
      });

      await seite.getByRole("button", { name: "post@unbekannt.example" }).first().click();
      await seite.getByRole("button", { name: "Als Kontakt anlegen" }).click();
      await seite.getByRole("button", { name: "Kontakt zeigen" }).click();
      await seite.getByRole("article", { name: "post@unbekannt.example" }).waitFor();
    });

    const notizen = (titel) => (n) => n.titel === titel;

    test("a note loses no key while it is saved, and is created once", async () => {
      await ansicht("Notizen");
      await zeile("Drehmomente").waitFor();
      await seite.keyboard.press("Control+n");
      await seite.keyboard.type("Einkauf");
      await seite.keyboard.press("Enter");
      const text = "Schrauben, Muttern, Unterlegscheiben und noch ein längerer Satz dazu.";
      await seite.keyboard.type(text, { delay: 50 });
      await seite.getByRole("status").getByText("Geändert").waitFor();
      const da = await beimAnbieter("notizen", notizen("Einkauf"));
      assert.deepEqual(
        da.map((n) => n.text.trim()),
        [text],
      );
    });

    test("two windows write in the same note, one after the other", async () => {
      const zweites = await p.neuesFenster(() =>
        seite.getByRole("button", { name: "In eigenem Fenster" }).click(),
      );
      const feld = zweites.getByLabel("Text der Notiz");
      await feld.getByText("Schrauben").click();
      // What one window hears of the other comes no sooner than its words.
      const weiter = await halteAuf(seite, "angefangenes_merken_auf");
      await zweites.keyboard.press("Control+End");
      await zweites.keyboard.type(" Aus dem zweiten Fenster.");
      // Closed before anything was saved.
      await zweites.close({ runBeforeUnload: true });
      await p.behalten("Aus dem zweiten Fenster.");
      await weiter();
      await seite.getByLabel("Text der Notiz").getByText("Aus dem zweiten Fenster.").click();
      await seite.keyboard.press("Control+End");
      await seite.keyboard.type(" Und wieder hier.");
      const [n, ...weitere] = await beimAnbieter("notizen", (x) => x.text.includes("wieder hier"));
      assert.match(n.text, /dazu\. Aus dem zweiten Fenster\. Und wieder hier\.\s*$/);
      assert.equal(weitere.length, 0);
    });

    test("what was typed just before the end is there at the next start", async () => {
      await seite.keyboard.press("Control+n");
      await seite.keyboard.type("Letzter Gedanke");
      // As when the program is killed: the page gets no chance to do anything.
      await seite.goto("about:blank");
      await seite.close();
      seite = await p.oeffneHauptfenster();
      await beimAnbieter("notizen", notizen("Letzter Gedanke"));
      assert.equal((await p.rufe("notizen")).filter(notizen("Letzter Gedanke")).length, 1);
    });

    test("a long note is changed at its beginning and stays whole", async () => {
      const zeilen = Array.from({ length: 5000 }, (_, i) => `Drehmoment ${i} geprüft`);
      await p.rufe("notiz_merken", { id: null, titel: "Prüfbuch", text: zeilen.join("\n"), html: "" });
      await ansicht("Notizen");
      await zeile("Prüfbuch").click();
      const feld = seite.getByLabel("Text der Notiz");
      await feld.getByText(zeilen[0]).click();
      assert.equal(await feld.getByText(zeilen[4999]).count(), 0);
      await seite.keyboard.type("Neues");
      const [n] = await beimAnbieter("notizen", (x) => x.titel === "Prüfbuch" && x.text.includes("Neues"));
      const da = n.text.trim().replace("Neues", "");
      assert.deepEqual(da.split(/\s*\n\s*/), zeilen);
      await bis(async () => {
        if (await feld.getByText(zeilen[4999]).count()) return true;
        await seite.getByRole("button", { name: "Mehr zeigen" }).click();
      });
    });

    // The page may hear of it before or after it has taken in what was typed.
    for (const zuerst of ["typed", "heard"])
      test(`a note that was changed elsewhere is never overwritten, ${zuerst} first`, async () => {
        const titel = `Gedanke, ${zuerst} first`;
        await ansicht("Notizen");
        const id = await p.rufe("notiz_merken", { titel, text: "Von früher" });
        await zeile(titel).click();
        const feld = seite.getByLabel("Text der Notiz");
        await feld.getByText("Von früher").click();
        const lassWissen = await halteAuf(seite, "notizen");
        // Whatever it asked for before comes too late once it has asked again.
        const fragt = seite.waitForRequest(/aufruf\/notizen\b/);
        await p.rufe("notiz_merken", { id, titel, text: "Von anderswo" });
        await fragt;
        if (zuerst === "heard")
          await seite.evaluate(() => {
            const uhr = window.setTimeout; // after 150 ms the sheet takes in what was typed
            window.setTimeout = (tu, ms, ...mehr) => uhr(tu, ms === 150 ? 3000 : ms, ...mehr);
          });
        await seite.keyboard.press("Control+a");
        await seite.keyboard.type("Von hier");
        if (zuerst === "typed") await p.behalten("Von hier");
        await lassWissen();
        await zeile(`${titel} (andere Fassung)`).waitFor();
        await druecktUm(seite, 1e12); // at once it would be for the note that stood there before
        await zeile(`${titel} (andere Fassung)`).click();
        await feld.getByText("Von anderswo").waitFor();
        const texte = (await p.rufe("notizen")).filter((x) => x.titel.startsWith(titel));
        assert.deepEqual(texte.map((x) => x.text.trim()).sort(), ["Von anderswo", "Von hier"]);
      });
  });
}
