// Writes, files and saves while the program is killed, frozen and cut off, the network falls silent and the database is
// damaged, and saves again what got no answer, as users do. Prints what is missing in the end and what is there twice.
//
//   scripts/mit-schluesselbund node bench/stoerungen.mjs [rounds] [seed] [disturbance] ["Microsoft 365"]
import { open, stat, truncate } from "node:fs/promises";
import { join } from "node:path";
import { anmelden, bis, starteProgramm } from "../tests/ui/programm.mjs";

const [runden = 100, saat = 1] = process.argv.slice(2, 4).map(Number);
const [nur, anbieter = "Exchange"] = process.argv.slice(4);
let stand = saat;
const zufall = (n) => (stand = (stand * 48271) % 2147483647) % n;
const pause = (ms) => new Promise((weiter) => setTimeout(weiter, ms));

const p = await starteProgramm({ nachrichten: 20, kontakte: 5, schneller: 10 });
const konto = p.gegenstellen.address;
for (let runde = 0; runde < runden; runde++)
  await p.steuere("deliver", {
    to: konto,
    from: "eva@fremd.example",
    subject: `Ablage ${saat}-${runde}.`,
    text: "x",
  });
await anmelden[anbieter](p);
await p.rufe("sync_now");
const dienst = anbieter === "Exchange" ? p.gegenstellen.ews : p.gegenstellen.graph;
const steuere = (was, inhalt, methode) => p.steuere(was, inhalt, methode, dienst);
const datei = join(p.daten, "tamrek.db");
const wann = async () =>
  (await stat(datei.replace(".db", "-sicherheitskopie.db")).catch(() => undefined))?.mtimeMs;
const vorher = Date.now();
await bis(async () => (await wann()) > vorher, "a copy of what exists only here");

const ordner = Object.fromEntries((await p.rufe("folders", { konto })).map((o) => [o.role, o.id]));
const ablage = (await p.rufe("folders", { konto })).find(
  (o) => o.role === "archive" || o.role === "other",
).id;
const nachrichten = async (folder) => {
  const alle = [];
  for (let ab = 0, teil; (teil = await p.rufe("messages", { konto, folder, ab })).length; ab += teil.length)
    alle.push(...teil);
  return alle;
};
const ablegbare = new Map((await nachrichten(ordner.inbox)).map((m) => [m.subject, m.id]));

const TAG = 86_400_000;
const beginnMs = Math.ceil(Date.now() / TAG + 1) * TAG + 36_000_000;
const brief = (name) => ({
  an: ["eva@fremd.example"],
  betreff: name,
  html: "<p>x</p>",
  kennung: name,
  konto,
});
const ARTEN = {
  Mail: (name) => ["senden", brief(name)],
  Entwurf: (name) => ["entwurf_speichern", brief(name)],
  Ablage: (name) => ["verschieben", { id: ablegbare.get(name), konto, ziel: ablage }],
  Ordner: (name) => ["ordner_anlegen", { name, eltern: null, konto }],
  Regel: (name) => ["regel_anlegen", { name, von: "niemand@fremd.example", ziel: ablage, konto }],
  Termin: (name) => [
    "termin_speichern",
    {
      titel: name,
      beginnMs,
      endeMs: beginnMs + 3_600_000,
      ganztaegig: false,
      formular: name,
    },
  ],
  Kontakt: (name) => ["kontakt_speichern", { name, adressen: [], telefone: [], formular: name }],
  Aufgabe: (name) => ["aufgabe_merken", { titel: name, erledigt: false }],
  Notiz: (name) => ["notiz_merken", { titel: name, text: "x" }],
};

// Half of them where it hurts most: they hit what makes or moves something.
const SCHREIBT =
  anbieter === "Exchange" ? ["Create", "Move", "Send", "Rules"] : ["POST /", "move", "sendMail"];
const fehler = (kind, silent = false) =>
  steuere("faults", {
    kind,
    match: zufall(2) ? "" : SCHREIBT[zufall(SCHREIBT.length)],
    times: 1 + zufall(2),
    skip: zufall(3),
    silent,
  });
const STOERUNGEN = {
  getoetet: () => p.starteNachAbsturz(),
  eingefroren: () => p.friere(500 + zufall(2000)),
  "ohne Antwort": () => fehler("lose"),
  "ohne Verbindung": () => fehler("hang_up"),
  "halbe Antwort": () => fehler("cut"),
  // Nothing tells that the other side is gone, as after a change of network.
  "stumm davor": () => fehler("hang_up", true),
  "stumm danach": () => fehler("lose", true),
  "stumm mittendrin": () => fehler("cut", true),
  "alle stumm": () => steuere("vanish", {}),
  "Datei beschädigt": () =>
    p.starteNachAbsturz(async () => {
      const seiten = Math.floor((await stat(datei)).size / 4096);
      if (!seiten) return;
      const strom = await open(datei, "r+");
      await strom.write(Buffer.alloc(4096, 7), 0, 4096, zufall(seiten) * 4096);
      await strom.close();
    }),
  "Datei leer": () => p.starteNachAbsturz(() => truncate(datei, 0)),
};

const arten = Object.keys(STOERUNGEN).filter((art) => !nur || art.startsWith(nur));

/** Saves until the program has taken it. Whoever gets no answer because the program is gone tries again. */
async function sichere(art, name) {
  const [befehl, args] = ARTEN[art](name);
  for (let versuch = 0; versuch < 30; versuch++) {
    // The pages ask this before they offer a letter again.
    if (versuch && art === "Entwurf" && (await p.rufe("auftrag_stand", { marke: name })).vorhanden)
      return true;
    const antwort = await Promise.race([
      p.rufe(befehl, args).then(
        () => "ja",
        (e) => String(e),
      ),
      pause(15_000).then(() => "keine Antwort"),
    ]);
    if (
      antwort === "ja" ||
      antwort.includes("schon im Postausgang") ||
      antwort.includes("an dieser Stelle schon")
    )
      return true;
    if (versuch === 29) console.log(name, antwort);
    await pause(300);
  }
  return false;
}

const alle = []; // { art, name, stoerung, genommen }
let laengste = 0;
for (let runde = 0; runde < runden; runde++) {
  const stoerung = arten[runde % arten.length];
  const neue = Object.keys(ARTEN).map((art) => ({
    art,
    name: `${art} ${saat}-${runde}.`,
    stoerung,
  }));
  const beginn = Date.now();
  const gesichert = Promise.all(neue.map(async (e) => (e.genommen = await sichere(e.art, e.name))));
  await pause(zufall(250));
  await STOERUNGEN[stoerung]();
  await gesichert;
  laengste = Math.max(laengste, Date.now() - beginn);
  alle.push(...neue);
}

await steuere("faults", undefined, "DELETE");
for (let i = 0; i < 200 && (await p.rufe("postausgang")).some((a) => !a.haengt); i++) await pause(300);
const haengend = await p.rufe("postausgang");
await p.rufe("sync_now").catch(() => undefined);
await p.rufe("sync_zubehoer");
const abgelegte = await nachrichten(ablage);
const da = {
  Mail: (await p.steuere("sent")).map((m) => m.subject),
  Entwurf: (await nachrichten(ordner.drafts)).map((m) => m.subject),
  Ablage: [...abgelegte, ...(await nachrichten(ordner.inbox)).filter((m) => ablegbare.has(m.subject))].map(
    (m) => m.subject,
  ),
  Ordner: (await p.rufe("folders", { konto })).map((o) => o.name),
  Regel: (await p.rufe("regeln", { konto })).map((r) => r.name),
  Termin: (await p.rufe("termine", { vonMs: beginnMs - TAG, bisMs: beginnMs + TAG })).map((t) => t.titel),
  Kontakt: (await p.rufe("kontakte")).map((k) => k.name),
  Aufgabe: (await p.rufe("aufgaben", { nurOffene: false })).map((a) => a.titel),
  Notiz: [],
};
// The list ends after 200.
for (const { art, name } of alle)
  if (art === "Notiz") da.Notiz.push(...(await p.rufe("notizen", { suche: name })).map((n) => n.titel));

const tafel = {};
for (const { art, name, stoerung, genommen } of alle) {
  const zeile = (tafel[stoerung] ??= {
    gesichert: 0,
    abgelehnt: 0,
    fehlt: 0,
    wartet: 0,
    doppelt: 0,
  });
  const anzahl = da[art].filter((n) => n === name).length;
  const liegt = art !== "Ablage" || abgelegte.some((m) => m.subject === name);
  const wartet = !(anzahl && liegt) && haengend.some((a) => a.betreff === name || a.text === name);
  const fehlt = genommen && !wartet && !(anzahl && liegt);
  zeile[genommen ? "gesichert" : "abgelehnt"]++;
  if (wartet) zeile.wartet++;
  if (fehlt) zeile.fehlt++;
  if (anzahl > 1) zeile.doppelt++;
  if (fehlt || anzahl > 1) console.log(`${name} (${stoerung}): ${anzahl}`);
}
console.table(tafel);
console.log(`The longest round took ${Math.round(laengste / 1000)} s.`);
await p.beende();
