// Writes, files, saves, changes and deletes while the program is killed, frozen and cut off, the network falls silent and the database is
// damaged, and does again what got no answer, as users do. Prints what is missing in the end and what is there twice, and
// how a second computer with the same mailbox sees it.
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
const POST = ["Ablage", "Merker", "Kategorie", "Löschung"]; // what is done with mail that came in
for (let runde = 0; runde < runden; runde++)
  for (const art of POST)
    await p.steuere("deliver", {
      to: konto,
      from: "eva@fremd.example",
      subject: `${art} ${saat}-${runde}.`,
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
const nachrichten = async (folder, programm = p) => {
  const alle = [];
  for (
    let ab = 0, teil;
    (teil = await programm.rufe("messages", { konto, folder, ab })).length;
    ab += teil.length
  )
    alle.push(...teil);
  return alle;
};

const TAG = 86_400_000;
const beginnMs = Math.ceil(Date.now() / TAG + 1) * TAG + 36_000_000;
const termine = (programm) => programm.rufe("termine", { vonMs: beginnMs - TAG, bisMs: beginnMs + 5 * TAG });
const brief = (name) => ({
  an: ["eva@fremd.example"],
  betreff: name,
  html: "<p>x</p>",
  kennung: name,
  konto,
});
// What stands there before its round, by name: the id, or all that the change needs.
const da = new Map((await nachrichten(ordner.inbox)).map((m) => [m.subject, m.id]));
const termin = (name, mehr) => ({
  titel: name,
  beginnMs,
  endeMs: beginnMs + 3_600_000,
  ganztaegig: false,
  ...mehr,
});
const kontakt = (name, mehr) => ({ name, adressen: [], telefone: [], ...mehr });
const reihe = async (name) => {
  const id = await p.rufe("termin_speichern", termin(name, { serie: "FREQ=DAILY;COUNT=3" }));
  await p.holeZubehoer();
  const tage = (await termine(p)).filter((t) => t.titel === name);
  return { id: tage[0]?.serienMaster ?? id, tag: tage[1] };
};
const VORHER = {
  "Termin ändern": (name) => p.rufe("termin_speichern", termin(name)),
  "Termin löschen": (name) => p.rufe("termin_speichern", termin(name)),
  "Serie ändern": reihe,
  "Serientag ändern": reihe,
  "Serientag löschen": reihe,
  "Kontakt ändern": (name) => p.rufe("kontakt_speichern", kontakt(name)),
  "Kontakt löschen": (name) => p.rufe("kontakt_speichern", kontakt(name)),
  "Aufgabe abhaken": (name) => p.rufe("aufgabe_merken", { titel: name, erledigt: false }),
  "Aufgabe löschen": (name) => p.rufe("aufgabe_merken", { titel: name, erledigt: false }),
  "Notiz ändern": (name) => p.rufe("notiz_merken", { titel: name, text: "x" }),
  "Notiz löschen": (name) => p.rufe("notiz_merken", { titel: name, text: "x" }),
  "Regel löschen": async (name) => {
    await p.rufe("regel_anlegen", { name, von: "niemand@fremd.example", ziel: ablage, konto });
    return (await p.rufe("regeln", { konto })).find((r) => r.name === name).id;
  },
};
const ARTEN = {
  Mail: (name) => ["senden", brief(name)],
  Entwurf: (name) => ["entwurf_speichern", brief(name)],
  Ablage: (name) => ["verschieben", { id: da.get(name), konto, ziel: ablage }],
  Merker: (name) => ["markiert", { id: da.get(name), konto, markiert: true }],
  Kategorie: (name) => ["kategorien_setzen", { id: da.get(name), konto, kategorien: ["neu"] }],
  Löschung: (name) => ["loeschen", { id: da.get(name), konto }],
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
  "Termin ändern": (name) => ["termin_speichern", termin(name, { id: da.get(name), ort: "neu" })],
  "Termin löschen": (name) => ["termin_entfernen", { id: da.get(name) }],
  "Serie ändern": (name) => ["termin_speichern", termin(name, { id: da.get(name).id, ort: "neu" })],
  "Serientag ändern": (name) => {
    const { id, beginnMs, endeMs } = da.get(name).tag;
    return ["termin_speichern", termin(name, { id, beginnMs, endeMs, ort: "neu" })];
  },
  "Serientag löschen": (name) => ["termin_entfernen", { id: da.get(name).tag.id }],
  "Kontakt ändern": (name) => ["kontakt_speichern", kontakt(name, { id: da.get(name), firma: "neu" })],
  "Kontakt löschen": (name) => ["kontakt_entfernen", { id: da.get(name) }],
  "Aufgabe abhaken": (name) => ["aufgabe_merken", { id: da.get(name), titel: name, erledigt: true }],
  "Aufgabe löschen": (name) => ["aufgabe_loeschen", { id: da.get(name) }],
  "Notiz ändern": (name) => ["notiz_merken", { id: da.get(name), titel: name, text: "neu" }],
  "Notiz löschen": (name) => ["notiz_loeschen", { id: da.get(name) }],
  "Regel löschen": (name) => ["regel_loeschen", { id: da.get(name), konto }],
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

for (const [art, vorher] of Object.entries(VORHER))
  for (let runde = 0; runde < runden; runde++) {
    const name = `${art} ${saat}-${runde}.`;
    da.set(name, await vorher(name));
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

/** Everything that bears a name, as this computer shows it after a sync. */
async function bestand(programm) {
  const rufe = (befehl, args) => programm.rufe(befehl, args);
  await rufe("sync_now").catch(() => undefined);
  await programm.holeZubehoer();
  const orte = await Promise.all(
    ["inbox", "drafts", "trash"]
      .map((rolle) => ordner[rolle])
      .concat(ablage)
      .map((id) => nachrichten(id, programm)),
  );
  const notizen = new Map();
  for (const { art, name } of alle)
    // the list ends after 200
    if (art.startsWith("Notiz"))
      for (const n of await rufe("notizen", { suche: name })) notizen.set(n.id, { ...n, name: n.titel });
  return [
    ...(await p.steuere("sent")).map((m) => ({ name: m.subject, gesendet: true })),
    ...orte
      .flat()
      .filter((m) => m.folder !== ordner.trash || m.subject.startsWith("Löschung")) // deleted notes are there, too
      .map((m) => ({ ...m, name: m.subject })),
    ...(await rufe("folders", { konto })),
    ...(await rufe("regeln", { konto })),
    ...(await termine(programm)).map((t) => ({ ...t, name: t.titel })),
    ...(await rufe("kontakte")),
    ...(await rufe("aufgaben", { nurOffene: false })).map((a) => ({ ...a, name: a.titel })),
    ...notizen.values(),
  ];
}
// How many of a name there should be, when not one, and what each of them shows.
const ERFOLG = {
  Ablage: [1, (m) => m.folder === ablage],
  Merker: [1, (m) => m.isFlagged],
  Kategorie: [1, (m) => m.kategorien.includes("neu")],
  Löschung: [1, (m) => m.folder === ordner.trash],
  "Termin ändern": [1, (t) => t.ort === "neu"],
  "Serie ändern": [3, (t) => t.ort === "neu"],
  "Serientag ändern": [3, (t) => (t.ort === "neu") === (t.beginnMs === da.get(t.name).tag.beginnMs)],
  "Serientag löschen": [2],
  "Kontakt ändern": [1, (k) => k.firma === "neu"],
  "Aufgabe abhaken": [1, (a) => a.erledigt],
  "Notiz ändern": [1, (n) => n.text.trim() === "neu"],
  ...Object.fromEntries(["Termin", "Kontakt", "Aufgabe", "Notiz", "Regel"].map((a) => [`${a} löschen`, [0]])),
};
const hier = await bestand(p);
const zweites = await starteProgramm({ neben: p });
await anmelden[anbieter](zweites);
const dort = await bestand(zweites);
await zweites.beende();

const tafel = {};
for (const { art, name, stoerung, genommen } of alle) {
  const zeile = (tafel[stoerung] ??= {
    gesichert: 0,
    abgelehnt: 0,
    fehlt: 0,
    wartet: 0,
    doppelt: 0,
    uneins: 0,
  });
  const [soll = 1, zeigt = () => true] = ERFOLG[art] ?? [];
  const diese = hier.filter((e) => e.name === name);
  const gelungen = diese.length >= soll && diese.every(zeigt);
  const wartet = !gelungen && haengend.some((a) => a.betreff === name || a.text === name);
  const fehlt = genommen && !wartet && !gelungen;
  const doppelt = diese.length > soll;
  const drueben = dort.filter((e) => e.name === name);
  const uneins = drueben.length !== diese.length || drueben.every(zeigt) !== diese.every(zeigt);
  zeile[genommen ? "gesichert" : "abgelehnt"]++;
  if (wartet) zeile.wartet++;
  if (fehlt) zeile.fehlt++;
  if (doppelt) zeile.doppelt++;
  if (uneins) zeile.uneins++;
  if (fehlt || doppelt || uneins)
    console.log(`${name} (${stoerung}): ${diese.length}, on the other computer ${drueben.length}`);
}
console.table(tafel);
console.log(`The longest round took ${Math.round(laengste / 1000)} s.`);
await p.beende();
