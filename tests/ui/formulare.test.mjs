// The program is killed while a form is written or saved. Nothing that the user wrote is lost, and nothing is there
// twice afterwards.
import assert from "node:assert/strict";
import { after, afterEach, before, test } from "node:test";
import { bis, halteAuf, starteProgramm } from "./programm.mjs";

let p, seite;
const knopf = (name, wo = seite) => wo.getByRole("button", { name, exact: true });
const ansicht = (name) =>
  seite.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name }).click();
const terminformular = (wo = seite) => wo.getByRole("dialog", { name: "Neuer Termin" });

before(async () => {
  p = await starteProgramm({ nachrichten: 10, kontakte: 5 });
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
// Also those of a test that has failed: the next one has its own.
afterEach(() => p.steuere("faults", undefined, "DELETE"));
after(async () => {
  assert.deepEqual(p.klagen, []);
  await p.beende();
});

async function stuerzeAb({ serverGehtWieder = true } = {}) {
  // The browser may take the cursor out of a page that it closes; a power cut doesn't.
  await seite.evaluate(() => addEventListener("focusout", (e) => e.stopImmediatePropagation(), true));
  // What was ordered is repeated as soon as the program is there.
  await p.starteNachAbsturz(() => serverGehtWieder && p.steuere("faults", undefined, "DELETE"));
  seite = await p.oeffneHauptfenster();
}

/** The requests to the mail server that made something with these words. */
const anlagen = async (worte) =>
  (await p.steuere("log")).filter((e) => e.operation === "CreateItem" && e.body.includes(worte)).length;
const langsam = (kind) => p.steuere("faults", { kind, match: "CreateItem", duration_ms: 600_000 });
const allesGesichert = async () =>
  (await p.rufe("angefangenes", { anfang: "" })).every(({ name }) => !/^(termin|aufgabe)\//.test(name));
/** What the main window offers to go on with. */
const angebot = (text) => seite.locator(".qd-hinweise > *", { hasText: text });
const TAG = 86_400_000;
/** Until so many orders are where a killed program finds them again. */
const bestellt = (anzahl) =>
  bis(
    async () => (await p.hinterlassenes()).filter((b) => b.name.startsWith("bestellung/")).length === anzahl,
    `${anzahl} orders on the disk`,
  );
const termine = async (titel) =>
  (
    await p.rufe("termine", {
      vonMs: Date.now() - 40 * TAG,
      bisMs: Date.now() + 40 * TAG,
    })
  ).filter((t) => t.titel === titel);

for (const [kind, wann] of [
  ["delay", "before the server has it"],
  ["dribble", "before the server's answer is here"],
]) {
  test(`an appointment that was being saved is there once, killed ${wann}`, async () => {
    const titel = `Richtfest ${kind}`;
    await ansicht("Kalender");
    await seite.keyboard.press("Control+n");
    await terminformular().getByLabel("Titel").fill(titel);
    // Late in the evening it would begin at an hour that is over, and nobody is invited to that unasked.
    await terminformular().getByLabel("Beginn, Tag", { exact: true }).fill("morgen");
    await terminformular().getByLabel("Teilnehmer").fill("eva@fremd.example");
    await langsam(kind);
    await knopf("Speichern und einladen", terminformular()).click();
    await bis(() => anlagen(titel));
    await stuerzeAb();
    await bis(async () => (await termine(titel)).length);
    // Once more, perhaps before the page has heard of it.
    await stuerzeAb();
    await p.holeZubehoer();
    await bis(allesGesichert);
    await p.holeZubehoer();
    assert.equal((await termine(titel)).length, 1);
    assert.equal((await p.steuere("sent")).filter((m) => m.subject.includes(titel)).length, 1);
    assert.equal(await terminformular().count(), 0);
  });
}

test("an appointment that is saved can't come back as an unsaved one, however long the calendar loads", async () => {
  await ansicht("Kalender");
  await seite.keyboard.press("Control+n");
  await terminformular().getByLabel("Titel").fill("Kranabnahme");
  await p.behalten("Kranabnahme");
  const weiter = await halteAuf(seite, "termine");
  await knopf("Speichern", terminformular()).click();
  await bis(() => anlagen("Kranabnahme"));
  await p.behalten("Kranabnahme", false);
  await weiter();
});

test("a contact that was being saved is there once, also with another name", async () => {
  await ansicht("Kontakte");
  await seite.keyboard.press("Control+n");
  const name = () => seite.getByLabel("Name", { exact: true });
  await name().fill("Frau Halb");
  await langsam("dribble");
  await knopf("Speichern").click();
  await bis(() => anlagen("Frau Halb"));
  await stuerzeAb();
  await seite.getByRole("option", { name: "Frau Halb" }).click();
  await seite.keyboard.press("F2");
  await name().fill("Frau Ganz");
  await knopf("Speichern").click();
  await name().waitFor({ state: "detached" });
  await p.holeZubehoer();
  const da = (await p.rufe("kontakte")).map((k) => k.name).filter((n) => n.startsWith("Frau "));
  assert.deepEqual(da, ["Frau Ganz"]);
});

test("an appointment written beside a message goes on in the main window when its own is gone", async () => {
  await ansicht("E-Mail");
  for (const titel of ["Beim Absturz", "Beim Schließen"]) {
    const fenster = await p.neuesFenster(() =>
      seite.locator(".qd-zeile", { hasText: "Sommerfest" }).dblclick(),
    );
    await knopf("Mehr", fenster).click();
    await fenster.getByRole("menuitem", { name: "Termin daraus machen" }).click();
    await terminformular(fenster).getByLabel("Titel").fill(titel);
    await p.behalten(titel);
    assert.equal(await angebot(titel).count(), 0);
    if (titel === "Beim Absturz") await stuerzeAb();
    else await fenster.close();
    await knopf("Weiterschreiben", angebot(titel)).click();
    assert.equal(await terminformular().getByLabel("Titel").inputValue(), titel);
    await knopf("Abbrechen", terminformular()).click();
    await knopf("Verwerfen").click();
    await terminformular().waitFor({ state: "detached" });
  }
  await seite.reload();
  await seite.locator(".qd-zeile").first().waitFor();
  assert.equal(await terminformular().count(), 0);
});

test("a change of an appointment that was itself still being saved goes to that one after the kill", async () => {
  await ansicht("Kalender");
  await knopf("Woche").click(); // late on a Friday a new appointment begins on Saturday
  const lege = async (titel) => {
    await seite.keyboard.press("Control+n");
    await terminformular().getByLabel("Titel").fill(titel);
    await knopf("Speichern", terminformular()).click();
    await terminformular().waitFor({ state: "detached" });
  };
  await p.steuere("faults", {
    kind: "delay",
    match: "CreateItem",
    duration_ms: 600_000,
    times: -1,
  });
  await lege("Aufmaß");
  await lege("Malerrunde");
  const aendern = (wo = seite) => wo.getByRole("dialog", { name: "Termin bearbeiten" });
  await seite.locator("[data-termin]", { hasText: "Malerrunde" }).first().press("F2");
  await aendern().getByLabel("Titel").fill("Große Runde");
  await knopf("Speichern", aendern()).click();
  await aendern().waitFor({ state: "detached" });
  await bestellt(3);
  await stuerzeAb();
  await bis(allesGesichert);
  const da = await Promise.all(
    ["Aufmaß", "Malerrunde", "Große Runde"].map(async (t) => (await termine(t)).length),
  );
  assert.deepEqual(da, [1, 0, 1]);
});

test("a task that was being saved is there once, and what was typed next still stands in the line", async () => {
  await ansicht("Aufgaben");
  await langsam("dribble");
  const zeile = () => seite.getByLabel("Neue Aufgabe", { exact: true });
  await zeile().fill("Gerüst prüfen");
  await seite.keyboard.press("Enter");
  await zeile().fill("Kran best");
  await p.behalten("Kran best");
  await bis(() => anlagen("Gerüst prüfen"));
  await stuerzeAb();
  assert.equal(await zeile().inputValue(), "Kran best");
  const da = async () =>
    (await p.rufe("aufgaben", { nurOffene: true })).filter((a) => a.titel === "Gerüst prüfen");
  await bis(async () => (await da()).length);
  await stuerzeAb();
  await bis(allesGesichert);
  await p.holeZubehoer();
  assert.equal((await da()).length, 1);
});

test("a task that can't be saved after the kill either is offered until it is saved or given up", async () => {
  await ansicht("Aufgaben");
  const zeile = seite.getByLabel("Neue Aufgabe", { exact: true });
  const titel = ["Zement bestellen", "Kies bestellen"];
  for (const _ of titel) await langsam("delay"); // each waits for an answer of its own
  await p.steuere("faults", {
    kind: "hang_up",
    match: "CreateItem",
    times: -1,
  });
  for (const wort of titel) {
    await zeile.fill(wort);
    await seite.keyboard.press("Enter");
    // Killed before, the program would leave it as what stands in the line.
    await bis(async () => {
      const blaetter = (await p.hinterlassenes()).filter((b) => b.wert.includes(wort));
      return blaetter.length > 0 && blaetter.every((b) => b.name !== "formular/aufgabe");
    });
  }
  const meldung = (wort) =>
    seite.locator(".qd-meldung", {
      hasText: `„${wort}“ ist vielleicht nicht gespeichert.`,
    });
  for (let mal = 0; mal < 2; ++mal) {
    await stuerzeAb({ serverGehtWieder: false });
    for (const wort of titel) await meldung(wort).waitFor();
  }
  await p.steuere("faults", undefined, "DELETE");
  await knopf("Noch einmal", meldung(titel[0])).click();
  await knopf("Schließen", meldung(titel[1])).click();
  await bis(allesGesichert);
  const da = (await p.rufe("aufgaben", { nurOffene: true }))
    .map((a) => a.titel)
    .filter((t) => titel.includes(t));
  assert.deepEqual(da, [titel[0]]);
});

test("a new title for a task that is deleted elsewhere during the kill can become a new task", async () => {
  await p.rufe("aufgabe_merken", { titel: "Putz anrühren", erledigt: false });
  await ansicht("Aufgaben");
  await seite.getByRole("option", { name: "Putz anrühren" }).click();
  await p.steuere("faults", { kind: "delay", match: "UpdateItem", duration_ms: 600_000 });
  await seite.getByLabel("Titel", { exact: true }).fill("Putz glätten");
  await seite.keyboard.press("Enter");
  await bestellt(1);
  await p.steuere("device", { mailbox: p.gegenstellen.address, item: "Putz anrühren", do: "delete" });
  await stuerzeAb();
  await knopf("Neu anlegen", seite.locator(".qd-meldung", { hasText: "„Putz glätten“" })).click();
  await bis(async () =>
    (await p.rufe("aufgaben", { nurOffene: true })).some((a) => a.titel === "Putz glätten"),
  );
  await bis(allesGesichert);
});

test("a task that comes back unsaved isn't mixed with the next one", async () => {
  await ansicht("Aufgaben");
  const zeile = seite.getByLabel("Neue Aufgabe", { exact: true });
  await zeile.fill("Sand bestellen");
  await p.steuere("faults", { kind: "refuse", match: "CreateItem", status: 500, times: 2 });
  await seite.keyboard.press("Enter");
  const gewaehlt = (e) => e.value.slice(e.selectionStart, e.selectionEnd);
  await bis(async () => (await zeile.evaluate(gewaehlt)) === "Sand bestellen");
  await seite.keyboard.type("Splitt bestellen");
  await seite.keyboard.press("Enter");
  await knopf("Noch einmal", seite.locator(".qd-meldung", { hasText: "„Sand bestellen“" })).click();
  await bis(allesGesichert);
  const da = (await p.rufe("aufgaben", { nurOffene: true })).map((a) => a.titel);
  assert.deepEqual(da.filter((t) => /Sand|Splitt/.test(t)).sort(), ["Sand bestellen", "Splitt bestellen"]);
  await seite.locator(".qd-meldung", { hasText: "„Sand bestellen“" }).waitFor({ state: "detached" });
});

test("who has gone on hears what the server has refused meanwhile", async () => {
  for (const [befehl, beginne, gesagt] of [
    [
      "einladung_beantworten",
      async () => {
        await ansicht("E-Mail");
        await seite.locator(".qd-zeile", { hasText: "Kostenrunde" }).first().click();
        await knopf("Absagen").click();
        // The next message is still on its way when the answer fails.
        const naechste = await halteAuf(seite, "message");
        await seite.locator(".qd-zeile", { hasText: "Sommerfest" }).first().click();
        await seite.locator(".qd-zeile[aria-selected=true]", { hasText: "Sommerfest" }).waitFor();
        return naechste;
      },
      "„Kostenrunde Verladebrücke Rostock“ ist vielleicht nicht beantwortet.",
    ],
    [
      "kontakt_speichern",
      async () => {
        await ansicht("Kontakte");
        await seite.keyboard.press("Control+n");
        await seite.getByLabel("Name", { exact: true }).fill("Olga Ohm");
        await knopf("Speichern").click();
        await ansicht("E-Mail");
      },
      "„Olga Ohm“ ist vielleicht nicht gespeichert.",
    ],
  ]) {
    await p.steuere("faults", { kind: "refuse", match: "CreateItem", status: 500, times: -1 });
    const weiter = await halteAuf(seite, befehl);
    const danach = await beginne();
    await weiter();
    await seite.locator(".qd-meldung", { hasText: gesagt }).waitFor();
    await danach?.();
    await p.steuere("faults", undefined, "DELETE");
  }
  await ansicht("Kontakte");
  await knopf("Abbrechen").click();
  await knopf("Verwerfen").click();
});

test("a new title that was being saved is there after the kill", async () => {
  const beginnMs = new Date().setHours(12, 0, 0, 0);
  const angaben = { beginnMs, endeMs: beginnMs + 3_600_000, ganztaegig: false };
  await p.rufe("termin_speichern", { titel: "Vorbesprechung", ...angaben });
  await ansicht("Kalender");
  await knopf("Tag").click();
  await seite.keyboard.press("h"); // today: on a weekend the coming Monday is shown
  await seite.locator("[data-termin]", { hasText: "Vorbesprechung" }).first().press("F2");
  const formular = seite.getByRole("dialog", { name: "Termin bearbeiten" });
  await formular.getByLabel("Titel").fill("Nachbesprechung");
  await p.steuere("faults", {
    kind: "delay",
    match: "UpdateItem",
    duration_ms: 600_000,
  });
  await knopf("Speichern", formular).click();
  await bis(async () => (await p.steuere("log")).some((e) => e.operation === "UpdateItem"));
  await stuerzeAb();
  await bis(async () => (await termine("Nachbesprechung")).length);
  assert.equal((await termine("Vorbesprechung")).length, 0);
});

test("an appointment that was moved three times in a row stands where it was shown, also after the kill", async () => {
  const beginnMs = new Date().setHours(12, 0, 0, 0);
  const endeMs = beginnMs + 3_600_000;
  await p.rufe("termin_speichern", { titel: "Kranprüfung", beginnMs, endeMs, ganztaegig: false });
  await ansicht("Kalender");
  await knopf("Tag").click();
  await seite.keyboard.press("h");
  const termin = seite.locator("[data-termin]", { hasText: "Kranprüfung" }).first();
  const geaendert = async () =>
    (await p.steuere("log")).filter((e) => e.operation === "UpdateItem" && e.body.includes("Start")).length;
  const vorher = await geaendert();
  await p.steuere("faults", { kind: "delay", match: "UpdateItem", duration_ms: 600_000 });
  await termin.focus();
  for (let i = 0; i < 3; i++) await termin.press("Alt+ArrowDown");
  await seite.getByText("„Kranprüfung“ ist verschoben").waitFor();
  await bis(async () => (await geaendert()) > vorher);
  await bestellt(3);
  await stuerzeAb();
  await bis(async () => (await termine("Kranprüfung"))[0]?.beginnMs === beginnMs + 3 * 900_000);
});

test("the title of a task that is being written stands in its field again, as often as it takes", async () => {
  await p.rufe("aufgabe_merken", { titel: "Dach decken", erledigt: false });
  const da = async () =>
    (await p.rufe("aufgaben", { nurOffene: true }))
      .map((a) => a.titel)
      .filter((t) => /Dach|Versehen/.test(t))
      .join();
  const titel = () => seite.getByLabel("Titel", { exact: true });
  await ansicht("Aufgaben");
  await seite.getByRole("option", { name: "Dach decken" }).click();
  await titel().fill("Dach erst im Mai");
  await p.behalten("Dach erst im Mai");
  for (let mal = 0; mal < 2; ++mal) {
    await stuerzeAb();
    assert.equal(await titel().inputValue(), "Dach erst im Mai");
    assert.equal(await da(), "Dach decken");
  }
  await titel().press("Enter");
  await bis(async () => (await da()) === "Dach erst im Mai");
  await titel().fill("Versehen");
  await p.behalten("Versehen");
  await stuerzeAb();
  assert.equal(await titel().inputValue(), "Versehen");
  await titel().press("Escape");
  assert.equal(await titel().inputValue(), "Dach erst im Mai");
  assert.equal(await da(), "Dach erst im Mai");
});

test("a title that was being saved doesn't take the place of a later one after the kill", async () => {
  await ansicht("Aufgaben");
  const [{ titel }] = await p.rufe("aufgaben", { nurOffene: true });
  await seite.getByRole("option", { name: titel }).first().click();
  await seite.getByLabel("Titel", { exact: true }).fill("Am Rechner");
  await p.steuere("faults", { kind: "dribble", match: "UpdateItem" });
  await seite.keyboard.press("Enter");
  const telefon = { mailbox: p.gegenstellen.address, item: "Am Rechner", do: "rename", title: "Am Telefon" };
  await bis(async () => (await p.steuere("device", telefon).catch(() => null)) !== null);
  await stuerzeAb();
  const meldung = seite.locator(".qd-meldung", { hasText: "Vielleicht ist das schon geschehen" });
  await meldung.getByText("„Am Rechner“ ist nicht gespeichert.").waitFor();
  await ansicht("Notizen"); // who leaves a title field has it saved
  await p.holeZubehoer();
  const da = (await p.rufe("aufgaben", { nurOffene: true })).map((a) => a.titel);
  assert.ok(da.includes("Am Telefon") && !da.includes("Am Rechner"), da.join());
});

test("a comment for the organiser of a meeting is there until it was sent", async () => {
  const kommentar = async () => {
    await ansicht("E-Mail");
    await seite.locator(".qd-zeile", { hasText: "Sicherheitsunterweisung" }).first().click();
    return seite.getByLabel("Kommentar an den Organisator");
  };
  await (await kommentar()).fill("Komme später");
  await p.behalten("Komme später");
  await stuerzeAb();
  assert.equal(await (await kommentar()).inputValue(), "Komme später");
  await knopf("Vorbehalt").click();
  await p.behalten("Komme später", false);
});

test("an appointment that can't be saved after the kill either is there to be edited, as often as it takes", async () => {
  await ansicht("Kalender");
  await seite.keyboard.press("Control+n");
  await terminformular().getByLabel("Titel").fill("Abnahme");
  await langsam("delay");
  await p.steuere("faults", {
    kind: "hang_up",
    match: "CreateItem",
    times: -1,
  });
  await knopf("Speichern", terminformular()).click();
  await bis(() => anlagen("Abnahme"));
  await stuerzeAb({ serverGehtWieder: false });
  await seite.getByText("„Abnahme“ ist vielleicht nicht gespeichert.").waitFor();
  await stuerzeAb();
  await knopf("Weiterschreiben", angebot("Abnahme")).click();
  assert.equal(await terminformular().getByLabel("Titel").inputValue(), "Abnahme");
  await knopf("Speichern", terminformular()).click();
  await bis(allesGesichert);
  assert.equal((await termine("Abnahme")).length, 1);
});

test("a message that was sent just before the kill is not offered as an unsent one", async () => {
  const brief = await p.neuesFenster(async () => {
    await ansicht("E-Mail");
    await seite.keyboard.press("Control+n");
  });
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Schon fort");
  await brief.getByLabel("Text der Nachricht").click();
  await brief.keyboard.type("Hallo Eva");
  await p.behalten("Hallo Eva");
  const [blatt] = await p.rufe("angefangenes", { anfang: "brief/" });
  await brief.keyboard.press("Control+Enter");
  await bis(async () => (await p.steuere("sent")).some((m) => m.subject === "Schon fort"));
  // As if the program had been killed before it could forget the letter.
  await p.rufe("angefangenes_merken", { ...blatt, seite: "", nummer: 1 });
  await stuerzeAb();
  await p.behalten("Hallo Eva", false);
  assert.equal(await seite.getByText("Nicht gesendeter Entwurf").count(), 0);
});

// Nobody pauses for the program. `oeffne` answers the page and the field that has the cursor.
const FORMEN = {
  "a letter": async () => {
    await ansicht("E-Mail");
    const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
    await brief.getByLabel("Text der Nachricht").click();
    return brief;
  },
  "a note": async () => {
    await ansicht("Notizen");
    await seite.keyboard.press("Control+n");
    await seite.getByLabel("Text der Notiz").click();
    return seite;
  },
  "an appointment": async () => {
    await ansicht("Kalender");
    await seite.keyboard.press("Control+n");
    await terminformular().getByLabel("Text", { exact: true }).click();
    return seite;
  },
  "a contact": async () => {
    await ansicht("Kontakte");
    await seite.keyboard.press("Control+n");
    await seite.getByLabel("Firma").click();
    return seite;
  },
  "a signature": async () => {
    await ansicht("Einstellungen");
    await knopf("Signaturen").click();
    await knopf("Neue Signatur").click();
    await seite.getByRole("textbox", { name: "Signatur", exact: true }).click();
    return seite;
  },
  "an absence": async () => {
    await ansicht("Einstellungen");
    await knopf("Abwesenheit").click();
    await seite.getByLabel("Automatische Antwort").first().selectOption("An");
    await seite.getByLabel("Antwort innerhalb der Firma").click();
    return seite;
  },
};
const TAKT = 40;
for (const [was, oeffne] of Object.entries(FORMEN)) {
  test(`a kill in the middle of typing costs ${was} a second at most`, async () => {
    const blatt = await oeffne();
    const marke = `Kill${Object.keys(FORMEN).indexOf(was)}x`;
    let getippt = "";
    let tippt = true;
    const tippen = (async () => {
      for (let i = 0; tippt; i = (i + 1) % 10) {
        const taste = getippt.length < marke.length ? marke[getippt.length] : String(i);
        await blatt.keyboard.type(taste);
        getippt += taste;
        await new Promise((weiter) => setTimeout(weiter, TAKT));
      }
    })().catch(() => undefined);
    await bis(() => getippt.length > 2500 / TAKT);
    const davor = getippt.length - 1000 / TAKT;
    await stuerzeAb();
    tippt = false;
    await tippen;
    const da = JSON.stringify(await p.rufe("angefangenes", { anfang: "" }));
    const behalten = new RegExp(`${marke}\\d*`).exec(da)?.[0] ?? "";
    assert.ok(behalten.length >= davor, `${behalten.length} of ${getippt.length} characters`);
  });
}

test("one line offers all that was begun, and each is gone once it was thrown away", async () => {
  const zeigen = seite.getByRole("button", { name: "Zeigen", exact: true });
  await ansicht("E-Mail");
  await zeigen.click();
  for (const text of ["Entwurf: (ohne Betreff)", "Termin: (ohne Titel)", "Kontakt: (ohne Namen)"])
    await angebot(text).waitFor();
  for (let offen = 0; (offen = await knopf("Verwerfen").count());) {
    await knopf("Verwerfen").first().click();
    await seite.getByRole("dialog").getByRole("button", { name: "Verwerfen" }).click();
    await bis(async () => (await knopf("Verwerfen").count()) < offen);
  }
  // From the disk they go a moment later.
  for (const name of ["brief/", "termin/", "formular/kontakt"]) await p.behalten(name, false);
  await stuerzeAb();
  await seite.locator(".qd-zeile").first().waitFor();
  assert.equal(await knopf("Weiterschreiben").count(), 0);
});
