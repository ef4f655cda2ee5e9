// A plugin's life: the example for plugin authors is installed, works beside a mail, is updated and removed.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { cp, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { bis, starteProgramm } from "./programm.mjs";

const wurzel = new URL("../..", import.meta.url).pathname;
let p, seite;

before(async () => {
  p = await starteProgramm();
  await p.verbinde();
  const [alt, neu] = [join(wurzel, "tests/plugin/kundenakte"), join(p.angebot, "kundenakte")];
  await cp(alt, neu, { recursive: true });
  const manifest = JSON.parse(await readFile(join(alt, "plugin.json")));
  manifest.rechte.push("kontakte-lesen");
  await writeFile(join(neu, "plugin.json"), JSON.stringify(manifest));
  for (const [fassung, ordner] of Object.entries({ "1.0": alt, 1.1: neu }))
    execFileSync(join(wurzel, "scripts/plugin-packen"), [
      ordner,
      join(p.angebot, `${fassung}.zip`),
      `fassung=${fassung}`,
      `nachschub=${p.gegenstellen.files}/neues.json`,
    ]);
  const neues = { kennung: "kundenakte", fassung: "1.1", paket: `${p.gegenstellen.files}/1.1.zip` };
  await writeFile(join(p.angebot, "neues.json"), JSON.stringify(neues));
  seite = await p.oeffnePosteingang();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const knopf = (name) => seite.getByRole("button", { name, exact: true });
const zuDenPlugins = async () => {
  await knopf("Einstellungen").click();
  await knopf("Erweiterungen").click();
};
const akte = () => seite.frameLocator("iframe[title=Kundenakte]");

test("a package is installed from an address, and its pages are there after the next start", async () => {
  await zuDenPlugins();
  await seite.getByText("Noch kein Plugin eingespielt.").waitFor();
  await seite.getByLabel("Adresse des Pakets").fill(`${p.gegenstellen.files}/fehlt.zip`);
  await knopf("Einspielen").click();
  await seite.getByText("antwortete mit 404").waitFor();
  await seite.getByLabel("Adresse des Pakets").fill(`${p.gegenstellen.files}/1.0.zip`);
  await knopf("Einspielen").click();
  // What it may do is read before it is there.
  const dialog = seite.getByRole("dialog", { name: "Den Rechten zustimmen?" });
  await dialog.getByText("Deine Nachrichten lesen").waitFor();
  assert.deepEqual(await p.rufe("plugin_liste"), []);
  await dialog.getByRole("button", { name: "Zustimmen und einspielen" }).click();
  await seite.getByText("„Kundenakte“ 1.0 eingespielt").waitFor();
  await seite.getByText("Deine Nachrichten lesen").waitFor();
  await seite.getByText("nach einem Neustart", { exact: true }).waitFor();
  await knopf("LIZENZ.txt").click();
  await seite.getByRole("dialog").getByText("MIT License").waitFor();

  await p.starteNachAbsturz();
  seite = await p.oeffnePosteingang();
  await knopf("Kunden").click();
  await seite.frameLocator("iframe[title=Kunden]").getByText("Stahlbau Ostheim GmbH").waitFor();
  // An icon that the program itself doesn't use: its rule and its font come for plugins alone.
  await seite.waitForFunction(() => {
    const { content } = getComputedStyle(document.querySelector(".ph-buildings"), "::before");
    const zeichen = content.replaceAll('"', "");
    const bereich = `U+${zeichen.codePointAt(0).toString(16).toUpperCase()}`;
    return [...document.fonts].some(
      (f) => f.status === "loaded" && f.unicodeRange.split(", ").includes(bereich),
    );
  });
});

test("it tells who has written a mail, and invites nobody without a yes", async () => {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "einkauf@ostheim.example",
    name: "Ute Ostheim",
    subject: "Wann kommt der Kran?",
    text: "Bitte um Rückruf.",
  });
  await seite.keyboard.press("Control+1");
  await knopf("Abgleichen").click();
  await seite.locator(".qd-zeile", { hasText: "Wann kommt der Kran?" }).first().click();
  await akte().getByText("Stahlbau Ostheim GmbH · K-1005").waitFor();
  await akte().getByRole("button", { name: "Rückruf vormerken" }).click();
  await akte().getByText("Der Rückruf steht in den Aufgaben.").waitFor();
  await seite.getByText("Aufgaben aus dieser Nachricht").waitFor(); // it moves the page down

  const einladen = akte().getByRole("button", { name: "Telefontermin einladen" });
  const dialog = seite.getByRole("alertdialog", { name: "Das braucht deine Zustimmung" });
  const termine = () => p.rufe("termine", { vonMs: Date.now(), bisMs: Date.now() + 3 * 86_400_000 });
  const telefonate = async () => (await termine()).filter((t) => t.titel.startsWith("Telefonat")).length;
  await einladen.click();
  await dialog.getByText("einkauf@ostheim.example").first().waitFor();
  await dialog.getByRole("button", { name: "Ablehnen" }).click();
  await akte().getByText("Es wurde niemand eingeladen.").waitFor();
  assert.equal(await telefonate(), 0);
  await seite.waitForTimeout(1100); // for a second after a no, its page must not ask again
  await einladen.click();
  await dialog.getByRole("button", { name: "Einmal erlauben" }).click();
  await akte().getByText("Die Einladung ist unterwegs.").waitFor();
  await bis(async () => (await telefonate()) === 1);

  // An id says nothing: the question names the appointment.
  const termin = (await termine()).find((t) => t.titel.startsWith("Telefonat"));
  const suche = seite.getByLabel("Nachrichten suchen");
  await suche.fill("Kr");
  const abgesagt = akte()
    .locator("body")
    .evaluate((_, kennung) => TAMREK.rufen("kalender.absagen", { kennung }), termin.id);
  await dialog.getByText("Den Termin „Telefonat mit Stahlbau Ostheim GmbH").waitFor();
  await seite.keyboard.type("an"); // whoever writes goes on writing
  assert.equal(await suche.inputValue(), "Kran");
  await dialog.getByRole("button", { name: "Ablehnen" }).click();
  assert.equal((await abgesagt).abgelehnt, true);
  assert.equal(await telefonate(), 1);
});

test("its page changes its colours together with the window", async () => {
  const grund = () =>
    akte()
      .locator("body")
      .evaluate((e) => getComputedStyle(e).backgroundColor);
  for (const [thema, farbe] of [
    ["dark", "rgb(21, 22, 26)"],
    ["light", "rgb(255, 255, 255)"],
  ]) {
    await seite.evaluate((t) => (document.documentElement.dataset.theme = t), thema);
    await bis(async () => (await grund()) === farbe, farbe);
  }
});

test("no package gets the rights of a plugin by taking its id", async () => {
  const ordner = join(p.angebot, "wetter");
  await cp(join(wurzel, "tests/plugin/kundenakte"), ordner, { recursive: true });
  const packe = (...werte) =>
    execFileSync(join(wurzel, "scripts/plugin-packen"), [ordner, join(p.angebot, "wetter.zip"), ...werte]);
  packe("name=Wetter", "fassung=2.0");
  await zuDenPlugins();
  await seite.getByLabel("Adresse des Pakets").fill(`${p.gegenstellen.files}/wetter.zip`);
  await knopf("Einspielen").click();
  const dialog = seite.getByRole("dialog", { name: "Den Rechten zustimmen?" });
  await dialog.getByText("„Wetter“ 2.0 ersetzt „Kundenakte“ 1.0 und möchte das dürfen:").waitFor();
  assert.equal(await dialog.getByRole("listitem").count(), 3);
  await dialog.getByRole("button", { name: "Nicht einspielen" }).click();
  await dialog.waitFor({ state: "detached" });

  // What an update brings belongs to the plugin that it is for.
  await writeFile(
    join(p.angebot, "neues.json"),
    JSON.stringify({ kennung: "kundenakte", fassung: "2.0", paket: `${p.gegenstellen.files}/wetter.zip` }),
  );
  packe("kennung=anderes", "schema=pluganderes", "fassung=2.0");
  await seite.reload();
  await zuDenPlugins();
  await knopf("Neue Fassung einspielen").click();
  await seite.getByText("Das Paket enthält „anderes“ und keine neue Fassung von „kundenakte“.").waitFor();
  assert.deepEqual(
    (await p.rufe("plugin_liste")).map((plugin) => [plugin.kennung, plugin.fassung]),
    [["kundenakte", "1.0"]],
  );
  await writeFile(
    join(p.angebot, "neues.json"),
    JSON.stringify({ kennung: "kundenakte", fassung: "1.1", paket: `${p.gegenstellen.files}/1.1.zip` }),
  );
  await seite.reload();
});

test("a newer version is offered and installed, and the plugin goes with all of them", async () => {
  await zuDenPlugins();
  await seite.getByText("Fassung 1.1 ist da.").waitFor();
  // It wants more than the user has agreed to.
  const dialog = seite.getByRole("dialog", { name: "Den Rechten zustimmen?" });
  await knopf("Neue Fassung einspielen").click();
  await dialog.getByText("Dein Adressbuch lesen").waitFor();
  assert.equal(await dialog.getByRole("listitem").count(), 1);
  await dialog.getByRole("button", { name: "Nicht einspielen" }).click();
  await dialog.waitFor({ state: "detached" });
  assert.equal((await p.rufe("plugin_liste"))[0].fassung, "1.0");
  await knopf("Neue Fassung einspielen").click();
  await dialog.getByRole("button", { name: "Zustimmen und einspielen" }).click();
  await seite.getByText("„Kundenakte“ 1.1 eingespielt").waitFor();
  // Until the next start the pages shown are those of the version before, which has no rights any more.
  await assert.rejects(
    p.rufe("werkzeug_rufen", { plugin: "kundenakte", werkzeug: "mail.liste", argumente: {} }),
    /Plugin wurde geändert/,
  );
  await knopf("Prüfen").click();
  await seite.getByText("keine Abweichung").waitFor();
  await knopf("Entfernen …").click();
  await seite.getByRole("dialog").getByRole("button", { name: "Entfernen" }).click();
  await seite.getByText("Noch kein Plugin eingespielt.").waitFor();
  await knopf("Kunden").first().waitFor({ state: "detached" });
});

test("the spam filter's page is that of its plugin once it is there", async () => {
  const ordner = join(p.angebot, "sperr-werk");
  await mkdir(ordner);
  const app = `
    const marke = crypto.randomUUID();
    const host = new URLSearchParams(location.search).get("host");
    addEventListener("message", (e) => {
      if (e.data.marke === marke) document.body.append(e.data.ok ? e.data.wert.length + " Werkzeuge" : e.data.fehler);
    });
    parent.postMessage({ tamrek: 1, marke, art: "werkzeuge" }, host);`;
  const manifest = { kennung: "sperr-werk", name: "Sperrwerk", fassung: "1", vertrag: 1 };
  const mehr = { schema: "quarantaene", einstieg: "index.html", rechte: ["quarantaene-lesen"] };
  await writeFile(join(ordner, "plugin.json"), JSON.stringify({ ...manifest, ...mehr }));
  await writeFile(join(ordner, "index.html"), '<body>Zurückgehalten: <script src="app.js"></script>');
  await writeFile(join(ordner, "app.js"), app);
  execFileSync(join(wurzel, "scripts/plugin-packen"), [ordner, join(p.angebot, "filter.zip")]);

  await p.rufe("plugin_einspielen", {
    quelle: join(p.angebot, "filter.zip"),
    zugestimmt: ["quarantaene-lesen"],
  });
  await bis(async () => !(await p.rufe("plugin_hol_stand")).laeuft);
  const filter = (await p.rufe("plugin_liste")).find((plugin) => plugin.kennung === "sperr-werk");
  assert.equal(filter.laeuft, true, "its pages need no restart");
  await seite.reload();
  await knopf("Quarantäne").click();
  await seite.frameLocator("iframe").getByText("4 Werkzeuge").waitFor();
  await knopf("Einstellungen").click();
  await knopf("Spamfilter").click();
  await seite.frameLocator("iframe").getByText("4 Werkzeuge").waitFor();
  assert.match(await seite.locator("iframe").getAttribute("src"), /ansicht=einstellungen/);

  // The server is the page's choice, so the user decides, and reads which one it really is.
  await seite
    .frameLocator("iframe")
    .locator("body")
    .evaluate(() => {
      const argumente = { server: " HTTPS://Boese.EXAMPLE:443" };
      const bitte = { tamrek: 1, marke: "x", art: "rufen", name: "quarantaene.anmelden", argumente };
      parent.postMessage(bitte, new URLSearchParams(location.search).get("host"));
    });
  const frage = seite.getByRole("alertdialog", { name: "Das braucht deine Zustimmung" });
  await frage.getByText("https://boese.example/ im Browser öffnen").waitFor();
  await frage.getByRole("button", { name: "Ablehnen" }).click();
  await frage.waitFor({ state: "detached" });
});

/** Installs plugins with one page each beside the view, and starts the program again. */
async function mitFeindlichen(seiten) {
  for (const [kennung, skript] of Object.entries(seiten)) {
    const ordner = join(p.angebot, kennung);
    await mkdir(ordner);
    const beitrag = { id: "a", ort: "werkzeugleiste", titel: kennung, icon: "keyboard", seite: "a.html" };
    const manifest = {
      kennung,
      name: kennung,
      fassung: "1",
      vertrag: 2,
      schema: `plug${kennung}`,
      einstieg: "a.html",
    };
    const ui = { vertrag: 1, beitraege: [beitrag] };
    await writeFile(join(ordner, "plugin.json"), JSON.stringify({ ...manifest, ui }));
    await writeFile(join(ordner, "a.html"), '<head></head><input id="beute"><script src="a.js"></script>');
    await writeFile(join(ordner, "a.js"), skript);
    execFileSync(join(wurzel, "scripts/plugin-packen"), [ordner, join(p.angebot, `${kennung}.zip`)]);
    await p.rufe("plugin_einspielen", {
      quelle: join(p.angebot, `${kennung}.zip`),
    });
    await bis(async () => !(await p.rufe("plugin_hol_stand")).laeuft);
  }
  await p.starteNachAbsturz();
  seite = await p.oeffnePosteingang();
}

test("a page that draws the keyboard to itself, or does nothing but ask, is shown no longer", async () => {
  await mitFeindlichen({
    dieb: "setInterval(() => beute.focus(), 20);",
    frager: "setInterval(() => { for (let i = 0; i < 2000; i++) TAMREK.werkzeuge(); });",
  });
  await knopf("dieb").click();
  await seite.frameLocator("iframe[title=dieb]").locator("#beute").click();
  const suche = seite.getByPlaceholder("Nachrichten suchen");
  await suche.click();
  await seite.getByText("„dieb“ hat deine Eingaben an sich gezogen").waitFor();
  await seite.keyboard.type("geheim");
  assert.equal(await suche.inputValue(), "geheim");
  await knopf("dieb").waitFor({ state: "detached" });

  await knopf("frager").click();
  await seite.getByText("„frager“ hat QXV Vemra mit Anfragen überhäuft").waitFor();
  await knopf("frager").waitFor({ state: "detached" });
});
