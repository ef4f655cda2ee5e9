// The calendar in the real pages: drawing, dragging, series, refusals, both kinds of mailboxes.
import assert from "node:assert/strict";
import { test } from "node:test";
import { angeboteBleiben, anmelden, bis, gezeichnet, starteProgramm } from "./programm.mjs";

const STUNDE = 52;

for (const [art, verbinde] of Object.entries(anmelden))
  test(`${art}: a working week by mouse and keyboard`, async (t) => {
    const p = await starteProgramm({ nachrichten: 20 });
    t.after(() => p.beende());
    await verbinde(p);
    await p.rufe("sync_now");
    for (const { adresse } of await p.rufe("konten")) await p.rufe("sync_zubehoer", { konto: adresse });
    const seite = await p.oeffneHauptfenster();
    await seite.getByRole("button", { name: "Kalender" }).click();

    const termin = (name) => seite.locator("[data-termin]", { hasText: name }).first();
    const heisst = (name, muster) =>
      seite.waitForFunction(
        ([n, m]) =>
          [...document.querySelectorAll("[data-termin]")].some(
            (e) => e.ariaLabel.startsWith(n) && new RegExp(m).test(e.ariaLabel),
          ),
        [name, muster.source],
      );
    const ziehe = async ([x, y], [nachX, nachY]) => {
      await seite.mouse.move(x, y);
      await seite.mouse.down();
      await seite.mouse.move(x + 6, y + 6);
      await seite.mouse.move(nachX, nachY, { steps: 4 });
      await seite.locator(".qd-schwebt").first().waitFor();
      await gezeichnet(seite);
      await seite.mouse.up();
    };
    const oben = async (name) => {
      const { x, y } = await termin(name).boundingBox();
      return [x + 20, y + 10];
    };
    // Weeks with more whole days begin further down.
    const am = async (tag, stunde) => {
      const { x, y } = await seite.locator(".qd-woche-spalte").nth(tag).boundingBox();
      return [x + 40, y + stunde * STUNDE];
    };

    // The week before stays until the next one is loaded, and its appointments have the same names.
    const blaettere = async () => {
      const montag = () => seite.locator(".qd-woche-tag").first().getAttribute("aria-label");
      const bisher = await montag();
      await seite.keyboard.press("PageDown");
      await bis(async () => (await montag()) !== bisher);
    };

    // Next week has nothing of today's in it, and is there at once; on a weekend it is the one that opens.
    await termin("Angebotsrunde").waitFor();
    if (new Date().getDay() % 6) await blaettere();
    await termin("Lenkungskreis Verladebrücke").waitFor();

    const [donnerstag, freitag] = [3, 4];
    await ziehe(await am(freitag, 16), await am(freitag, 17.5));
    await seite.getByLabel("Titel").fill("Werkzeug zählen");
    await seite.keyboard.press("Enter");
    await heisst("Werkzeug", /Freitag, .* 16:00 bis 17:30/);

    // Moved and made longer before the server can have answered.
    await ziehe(await oben("Werkzeug"), await am(donnerstag, 17.2));
    await heisst("Werkzeug", /Donnerstag, .* 17:00 bis 18:30/);
    await termin("Werkzeug").focus();
    await seite.keyboard.press("Alt+ArrowUp");
    await heisst("Werkzeug", /16:45 bis 18:15/);
    // All three changes reach the provider, in their order.
    const beimAnbieter = async () => {
      await p.rufe("sync_zubehoer");
      const alle = await p.rufe("termine", {
        vonMs: Date.now(),
        bisMs: Date.now() + 15 * 86_400_000,
      });
      return alle
        .filter((t) => t.titel === "Werkzeug zählen")
        .map((t) => new Date(t.beginnMs).toTimeString());
    };
    await bis(async () => /^16:45/.test((await beimAnbieter()).join()));

    await angeboteBleiben(seite);
    await termin("Werkzeug").focus();
    await seite.keyboard.press("Alt+ArrowRight");
    await heisst("Werkzeug", /Freitag, .* 16:45/);
    await seite.getByRole("button", { name: "Rückgängig" }).last().click();
    await heisst("Werkzeug", /Donnerstag, .* 16:45 bis 18:15/);

    // One date of a series, then all of them.
    await ziehe(await oben("Angebotsrunde"), await am(freitag, 15.2));
    await seite.getByText("Die anderen bekommen die Änderung per E-Mail.").waitFor();
    await seite.getByRole("button", { name: "Nur diesen Termin" }).click();
    await heisst("Angebotsrunde", /Freitag, .* 15:00 bis 16:00/);
    await blaettere();
    await heisst("Angebotsrunde", /Montag, .* 14:30 bis 15:30/);
    await ziehe(await oben("Risikorunde"), await am(donnerstag, 12.2));
    await seite.getByRole("button", { name: "Ganze Serie" }).click();
    await heisst("Risikorunde", /Donnerstag, .* 12:00 bis 13:00/);
    await blaettere();
    await heisst("Risikorunde", /Donnerstag, .* 12:00 bis 13:00/);

    if (art === "Exchange") {
      // Refused: it goes back and says so.
      await p.steuere("faults", {
        kind: "refuse",
        match: "UpdateItem",
        status: 500,
        times: -1,
      });
      await ziehe(await oben("Spanisch"), await am(donnerstag, 20.2));
      await seite.getByRole("button", { name: "Nur diesen Termin" }).click();
      await seite.locator(".qd-meldung-fehler").waitFor();
      await heisst("Spanisch", /18:30 bis 20:00/);
      await p.steuere("faults", undefined, "DELETE");
    }

    // Its keys work on its card, too.
    await termin("Spanisch").focus();
    await seite.keyboard.press("Enter");
    await seite.getByRole("dialog", { name: "Spanisch" }).waitFor();
    await seite.keyboard.press("F2");
    await seite.getByRole("button", { name: "Nur diesen Termin bearbeiten" }).waitFor();
    await seite.getByRole("button", { name: "Abbrechen" }).click();
    await termin("Spanisch").focus();
    await seite.keyboard.press("Delete");
    await seite.getByRole("button", { name: "Nur diesen Termin" }).click();
    await termin("Spanisch").waitFor({ state: "detached" });
    assert.deepEqual(p.klagen, []);
  });

test("a cancelled meeting looks cancelled, and its message takes it out of the calendar", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  await p.verbinde();
  await p.rufe("sync_now");
  await p.rufe("sync_zubehoer", { konto: p.gegenstellen.address });
  const seite = await p.oeffnePosteingang();
  const besuch = async () =>
    (await p.rufe("termine", { vonMs: 0, bisMs: 4e12 })).filter((t) =>
      t.titel.endsWith("Besuch der Stadtwerke Lindau"),
    );
  assert.deepEqual(
    (await besuch()).map((t) => t.entfaellt),
    [true],
  );
  const absage = seite.locator(".qd-zeile", { hasText: /Abgesagt:.*Stadtwerke Lindau/ }).first();
  await absage.click();
  await seite.getByRole("button", { name: "Aus dem Kalender nehmen" }).click();
  await seite.getByText(/steht nicht mehr im Kalender/).waitFor();
  await seite.getByRole("button", { name: "Aus dem Kalender nehmen" }).waitFor({ state: "detached" });
  assert.deepEqual(await besuch(), []);

  // Of a series, everything that was cancelled.
  const [anna, bernd] = [p.gegenstellen.address, p.gegenstellen.address.replace(/^[^@]+/, "bernd.jaeger")];
  const { ews: server, password: kennwort } = p.gegenstellen;
  const zugang = { server, adresse: bernd, benutzer: bernd, kennwort };
  await p.rufe("exchange_verbinden", { ...zugang, windowsAnmeldung: false, aufbewahrungTage: 0 });
  const beginnMs = Math.ceil(Date.now() / 86_400_000) * 86_400_000 + 36_000_000;
  const serie = { beginnMs, endeMs: beginnMs + 3_600_000, ganztaegig: false, serie: "FREQ=DAILY;COUNT=3" };
  const runden = async (konto) => {
    await p.rufe("sync_zubehoer", { konto });
    return (await p.rufe("termine", { vonMs: 0, bisMs: 4e12, konto })).filter((t) => t.titel === "Runde");
  };
  await p.rufe("termin_speichern", { titel: "Runde", ...serie, teilnehmer: [anna], konto: bernd });
  const termine = await runden(bernd);
  const sageAb = (id) => p.rufe("termin_entfernen", { id, konto: bernd });
  const herausnehmen = async (absagen, bleiben) => {
    await p.rufe("sync_now");
    await runden(anna);
    const zeilen = seite.locator(".qd-zeile", { hasText: "Abgesagt: Runde" });
    await bis(async () => (await zeilen.count()) === absagen, `${absagen} cancellations`);
    await zeilen.first().click();
    await seite.getByRole("button", { name: "Aus dem Kalender nehmen" }).click();
    await bis(async () => (await runden(anna)).length === bleiben, `${bleiben} are left`);
  };
  await sageAb(termine[1].id);
  await herausnehmen(1, 2);
  await sageAb(termine[0].serienMaster);
  await herausnehmen(2, 0);
  assert.deepEqual(p.klagen, []);
});

test("an appointment from a message has no guests but those whom the user enters", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  await p.verbinde();
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "jonas.weidner@fremd.example",
    name: "Jonas Weidner",
    subject: "AW: Ortstermin Kai 4",
    text: "Passt dir Montag um neun?",
  });
  await p.rufe("sync_now");
  const seite = await p.oeffneHauptfenster();
  await seite.locator(".qd-zeile", { hasText: "Ortstermin" }).first().click({ button: "right" });
  await seite.getByRole("menuitem", { name: /Termin/ }).click();
  assert.equal(await seite.getByLabel("Titel").inputValue(), "Ortstermin Kai 4");
  assert.match(await seite.getByLabel("Text", { exact: true }).inputValue(), /Montag um neun/);
  await seite.getByLabel("Teilnehmer").fill("eva@fremd.example");
  await seite.getByRole("button", { name: "Speichern und einladen" }).click();
  const einladung = await bis(async () =>
    (await p.steuere("sent")).find((m) => m.subject.includes("Ortstermin")),
  );
  assert.deepEqual(einladung.recipients, ["eva@fremd.example"]);
  assert.deepEqual(p.klagen, []);
});

test("the number at the calendar's symbol is what today still brings", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  await p.verbinde();
  const tag = (weiter) => {
    const d = new Date(); // midnight may come in between
    return Date.UTC(d.getFullYear(), d.getMonth(), d.getDate() + weiter);
  };
  const lege = (titel, beginnMs, endeMs, ganztaegig) =>
    p.rufe("termin_speichern", { titel, beginnMs, endeMs, ganztaegig });
  await lege("Gewesen", Date.now() - 120_000, Date.now() - 60_000, false);
  await lege("Heute", tag(0), tag(1), true);
  await lege("Morgen", tag(1), tag(2), true);
  const seite = await p.oeffneHauptfenster();
  const symbol = seite
    .getByRole("navigation", { name: "Ansichten" })
    .getByRole("button", { name: /^Kalender/ });
  await bis(async () => {
    const alle = (await p.rufe("konten")).map(({ adresse: konto }) =>
      p.rufe("termine", { vonMs: tag(0), bisMs: new Date().setHours(24, 0, 0, 0), konto }),
    );
    const offen = (await Promise.all(alle))
      .flat()
      .filter((t) => !t.entfaellt && t.zusage !== "abgesagt" && t.endeMs > Date.now());
    return offen.length && (await symbol.getAttribute("aria-label")) === `Kalender: ${offen.length} heute`;
  });
});

test("a reminder comes, can wait, and leads to its day", async (t) => {
  const p = await starteProgramm({ nachrichten: 20, erinnert: true });
  t.after(() => p.beende());
  await p.verbinde();
  // On a working day others may be due, and nearer.
  for (const { konto, schluessel } of await p.rufe("erinnerungen"))
    await p.rufe("erinnerung_quittieren", { konto, schluessel });
  const beginnMs = Math.ceil(Date.now() / 60_000 + 13) * 60_000;
  const lege = (titel) =>
    p.rufe("termin_speichern", {
      titel,
      beginnMs,
      endeMs: beginnMs + 1_800_000,
      ganztaegig: false,
    });
  await lege(
    "Kranbahn prüfen, mit den Sachverständigen für die Grundstücksverkehrsgenehmigungszuständigkeit",
  );
  await lege("Anruf Emden");
  const seite = await p.oeffneHauptfenster();
  const eintrag = (titel) =>
    seite.getByRole("region", { name: "Erinnerungen" }).getByRole("listitem").filter({ hasText: titel });
  const glocke = seite.getByTitle("Erinnerungen");
  await glocke.getByText(/In \d+ Minuten/).waitFor();
  // However long the title, what stands beside it keeps its place.
  await seite.setViewportSize({ width: 1000, height: 700 });
  const vemra = await seite.getByRole("button", { name: "Vemra" }).boundingBox();
  assert.ok(vemra.x + vemra.width <= 1000, `${vemra.x + vemra.width}`);
  await glocke.click();
  await eintrag("Kranbahn").getByRole("button", { name: "In 5 Minuten erinnern" }).click();
  await eintrag("Kranbahn").waitFor({ state: "detached" });
  await eintrag("Anruf").getByText("Anruf Emden").click();
  // Shortly before midnight it stands in two days.
  await seite.locator("[data-termin]", { hasText: "Anruf Emden" }).first().waitFor();

  // The longest heading names two years. The reminder leaves it its room.
  const ueberschrift = seite.locator(".qd-kalenderkopf h1");
  await seite.getByRole("button", { name: "Woche", exact: true }).click();
  while (!/20\d\d.*20\d\d/.test(await ueberschrift.innerText())) await seite.keyboard.press("PageDown");
  for (const width of [1100, 1440]) {
    await seite.setViewportSize({ width, height: 700 });
    const [noetig, da] = await ueberschrift.evaluate((e) => [e.scrollWidth, e.clientWidth]);
    assert.ok(noetig <= da, `${noetig} of ${da} at ${width}`);
  }
  await seite.keyboard.press("h");
  // A zoom of 200 %: the bell stands beside the kinds of view, not on them.
  await seite.setViewportSize({ width: 720, height: 450 });
  const monat = await seite.getByRole("button", { name: "Monat", exact: true }).boundingBox();
  const { x } = await glocke.boundingBox();
  assert.ok(monat.x + monat.width <= x, `${monat.x + monat.width} > ${x}`);
  // So few rows fit there that each working day has more.
  await seite.getByRole("button", { name: "Monat", exact: true }).click();
  await seite
    .getByRole("button", { name: /weitere am/ })
    .first()
    .click();
  await seite.getByRole("button", { name: "Tag", exact: true, pressed: true }).waitFor();
  await glocke.click();
  await eintrag("Anruf").getByRole("button", { name: "Schließen" }).click();
  await eintrag("Anruf").waitFor({ state: "detached" });
  assert.ok(!(await p.rufe("erinnerungen")).some((e) => /Kranbahn|Anruf/.test(e.titel)));
  assert.deepEqual(p.klagen, []);
});

test("dates for which another rhythm has no place are named before they are lost", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  await p.verbinde();
  await p.rufe("sync_now");
  const konto = p.gegenstellen.address;
  const montag = new Date();
  montag.setDate(montag.getDate() - ((montag.getDay() + 6) % 7) + 7);
  montag.setHours(20, 0, 0, 0);
  const beginnMs = montag.getTime();
  const zeiten = { beginnMs, endeMs: beginnMs + 3_600_000, ganztaegig: false };
  await p.rufe("termin_speichern", { titel: "Ruderrunde", ...zeiten, serie: "FREQ=WEEKLY;COUNT=8", konto });
  const termine = async () => {
    await p.rufe("sync_zubehoer", { konto });
    const alle = await p.rufe("termine", { vonMs: beginnMs, bisMs: beginnMs + 300 * 86_400_000, konto });
    return alle.filter((t) => /Ruderrunde|Mit Eva/.test(t.titel));
  };
  const vorher = { ...(await termine())[2], serie: null };
  await p.rufe("termin_speichern", { ...vorher, titel: "Mit Eva", vorher });

  const seite = await p.oeffneHauptfenster();
  await seite.getByRole("button", { name: "Kalender" }).click();
  const block = seite.locator("[data-termin]", { hasText: "Ruderrunde" }).first();
  if (new Date().getDay() % 6) await seite.getByTitle("Weiter (Bild ab)").click();
  await block.waitFor();
  await block.focus();
  await seite.keyboard.press("F2");
  await seite.getByRole("button", { name: "Ganze Serie bearbeiten" }).click();
  await seite.getByLabel("Wiederholung", { exact: true }).selectOption("MONTHLY");
  await seite.getByRole("button", { name: "Speichern" }).click();
  await seite.getByText(/nicht mehr, an denen etwas geändert war: „Mit Eva“ am Montag/).waitFor();
  await seite.getByRole("button", { name: "Abbrechen" }).click();
  await seite.getByRole("dialog", { name: "Serie bearbeiten" }).waitFor();
  assert.equal((await termine()).length, 8);
  await seite.getByRole("button", { name: "Speichern" }).click();
  await angeboteBleiben(seite);
  await seite.getByRole("button", { name: "Serie ändern" }).click();
  await bis(async () => (await termine()).every((t) => new Date(t.beginnMs).getDate() === montag.getDate()));
  assert.deepEqual(p.klagen, []);
});

test("a series goes on from a later day with the dates that are left", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  await p.verbinde();
  await p.rufe("sync_now");
  const konto = p.gegenstellen.address;
  const tag = (weiter, stunde) => {
    const d = new Date();
    d.setDate(d.getDate() - ((d.getDay() + 6) % 7) + weiter);
    return d.setHours(stunde, 0, 0, 0);
  };
  const zeiten = { beginnMs: tag(-27, 20), endeMs: tag(-27, 21), ganztaegig: false }; // a Tuesday, four weeks ago
  const regel = "FREQ=WEEKLY;BYDAY=TU;COUNT=8";
  await p.rufe("termin_speichern", { titel: "Ruderrunde", ...zeiten, serie: regel, konto });
  await p.rufe("sync_zubehoer", { konto });

  const seite = await p.oeffneHauptfenster();
  await seite.getByRole("button", { name: "Kalender" }).click();
  const block = seite.locator("[data-termin]", { hasText: "Ruderrunde" }).first();
  await block.waitFor();
  await block.focus();
  await seite.keyboard.press("F2");
  await seite.getByRole("button", { name: "Ganze Serie bearbeiten" }).click();
  const donnerstag = new Date(tag(10, 20));
  await seite
    .getByLabel("Beginn, Tag", { exact: true })
    .fill(`${donnerstag.getDate()}.${donnerstag.getMonth() + 1}.${donnerstag.getFullYear()}`);
  await seite.keyboard.press("Tab");
  await seite.getByText("Jede Woche am Donnerstag, 3 Termine").waitFor({ timeout: 20_000 });
  await seite.getByRole("button", { name: "Speichern" }).click();
  const tage = async () => {
    await p.rufe("sync_zubehoer", { konto });
    const alle = await p.rufe("termine", { vonMs: tag(0, 0), bisMs: tag(90, 0), konto });
    return alle.filter((x) => x.titel === "Ruderrunde").map((x) => x.beginnMs);
  };
  const danach = [tag(1, 20), tag(10, 20), tag(17, 20), tag(24, 20)];
  await bis(async () => String(await tage()) === String(danach));
  assert.deepEqual(p.klagen, []);
});
