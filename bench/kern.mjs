// How long the user waits while something large happens to a full mailbox: for the kernel, for a list, a message or a
// search, for a mark or a move, and for a new task. Each column tells the longest wait and what 1 % of them wait at
// least, in milliseconds. The row "nothing" is what the machine itself makes them wait.
//
//   BIN=build/release/bin scripts/mit-schluesselbund node bench/kern.mjs [messages]
//   BIN=build/release/bin scripts/mit-schluesselbund bench/langsame-platte node bench/kern.mjs [messages]
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { starteProgramm } from "../tests/ui/programm.mjs";

const nachrichten = Number(process.argv[2] ?? 100_000);
const viele = Math.ceil(nachrichten / 20);
const p = await starteProgramm({ nachrichten, kontakte: 5 });
const konto = p.gegenstellen.address;
const zweites = `vertrieb@${konto.split("@")[1]}`;
const tafel = {};
let gezeigt = konto; // whose mail is listed meanwhile

const pause = (ms) => new Promise((weiter) => setTimeout(weiter, ms));

// A message that nobody else changes just now, of the mailbox that is listed.
let ziele = [];
const nimmMail = async () => {
  if (!ziele.length)
    ziele = (await p.rufe("folders", { konto: gezeigt }))
      .filter((o) => /inbox|archive/.test(o.role))
      .map((o) => o.id);
  const mails = await p.rufe("messages", { konto: gezeigt, anzahl: 200 });
  return einer(mails)?.id;
};
const zufall = () => Math.random() < 0.5;
const einer = (liste) => liste[Math.floor(Math.random() * liste.length)];
const worte = ["Angebot", "Wartung", "Verladebrücke", "Rechnung Lindau", "Prüf"];
// By name: the pause between two of them, what is made ready, and what is measured.
const proben = {
  kernel: [10, null, () => p.rufe("ordner_nachziehen", { ordner: "-", konto: "nobody" })],
  list: [10, null, () => p.rufe("messages", { konto: gezeigt, anzahl: 100 })],
  open: [20, nimmMail, (id) => p.rufe("message", { id, konto: gezeigt })],
  search: [
    50,
    null,
    () =>
      p.rufe("suche", {
        query: einer(worte),
        bereich: "alles",
        konto: gezeigt,
      }),
  ],
  read: [100, nimmMail, (id) => p.rufe("gelesen", { id, konto: gezeigt, gelesen: zufall() })],
  flag: [100, nimmMail, (id) => p.rufe("markiert", { id, konto: gezeigt, markiert: zufall() })],
  move: [100, nimmMail, (id) => p.rufe("verschieben", { id, konto: gezeigt, ziel: einer(ziele) })],
  task: [200, null, () => p.rufe("aufgabe_merken", { titel: "Rückruf", erledigt: false, konto: gezeigt })],
};

async function miss(was, tun) {
  let fertig = false;
  const beginn = performance.now();
  const arbeit = tun().finally(() => (fertig = true));
  arbeit.catch(() => undefined);
  const zeile = (tafel[was] = { "s in all": 0 });
  await Promise.all(
    Object.entries(proben).map(async ([name, [abstand, bereite, probe]]) => {
      const gewartet = [];
      while (!fertig) {
        const womit = await bereite?.().catch(() => undefined);
        const vorher = performance.now();
        if (!bereite || womit) {
          await probe(womit).catch((fehler) => klagen.add(`${was}: ${fehler.message}`));
          gewartet.push(Math.round(performance.now() - vorher));
        }
        await pause(abstand);
      }
      gewartet.sort((a, b) => b - a);
      zeile[name] = gewartet.length ? `${gewartet[0]} / ${gewartet[Math.floor(gewartet.length / 100)]}` : "";
    }),
  );
  zeile["s in all"] = Math.round((performance.now() - beginn) / 100) / 10;
  console.log(was, JSON.stringify(zeile));
  for (const [wer, ms] of await laengste()) console.log(`  held for ${ms} ms: ${wer}`);
  await arbeit.catch((fehler) => console.log(`${was}: ${fehler.message}`));
}
const klagen = new Set();

// Who held the kernel or a database for longer than ever, since the last call.
let gelesen = 0;
async function laengste() {
  const zeilen = (await readFile(join(p.daten, "leistung.log"), "utf8")).split("\n");
  const gehalten = new Map();
  for (const zeile of zeilen.slice(gelesen)) {
    const [, art, ms, wer] = zeile.split("\t");
    if (art === "gehalten" && ms > 50) gehalten.set(wer, Number(ms));
  }
  gelesen = zeilen.length - 1;
  return gehalten;
}

/** Bytes of the program's files. */
async function platz(ordner = p.daten) {
  let summe = 0;
  for (const eintrag of await readdir(ordner, { withFileTypes: true })) {
    const ort = join(ordner, eintrag.name);
    summe += eintrag.isDirectory() ? await platz(ort) : (await stat(ort).catch(() => ({ size: 0 }))).size;
  }
  return summe;
}
const megabytes = async () => `${Math.round((await platz()) / 1e6)} MB`;

const posteingang = async () => (await p.rufe("folders", { konto })).find((o) => o.role === "inbox").id;
const alle = async (tu) => {
  const folder = await posteingang();
  const mails = await p.rufe("messages", { konto, folder, anzahl: viele });
  const arbeiter = async () => {
    for (let mail = mails.pop(); mail; mail = mails.pop()) await tu(mail.id);
  };
  await Promise.all([arbeiter(), arbeiter(), arbeiter(), arbeiter()]);
};
const warte = async (bisDahin) => {
  while (!(await bisDahin())) await pause(200);
};
const indexFertig = () =>
  warte(async () => {
    const stand = await p.rufe("status");
    return stand.indexedDocuments > 0.9 * stand.messageCount; // without the trash
  });

await p.rufe("exchange_verbinden", {
  server: p.gegenstellen.ews,
  adresse: zweites,
  benutzer: zweites,
  kennwort: p.gegenstellen.password,
  windowsAnmeldung: false,
  aufbewahrungTage: 0,
});
await p.verbinde();
await miss("nothing", () => pause(5000));
await miss("first sync", () => p.rufe("sync_now"));
await miss("text index", indexFertig);
await miss("next sync", () => p.rufe("sync_now"));
await p.starteNachAbsturz();
await miss("start", () => pause(10_000));
await miss("sync after a restart", () => p.rufe("sync_now"));
await p.starteNachAbsturz(() => rm(join(p.daten, "index"), { recursive: true }));
await miss("text index from scratch", indexFertig);
await miss(`${viele} marked as read`, () => alle((id) => p.rufe("gelesen", { id, konto, gelesen: true })));
await miss(`${viele} deleted`, () => alle((id) => p.rufe("loeschen", { id, konto })));
await miss("they leave the outbox", () =>
  warte(async () => (await p.rufe("postausgang")).filter((a) => !a.haengt).length < 50),
);
await miss("sync after that", () => p.rufe("sync_now"));
await miss("emptying the trash", async () => {
  const ordner = (await p.rufe("folders", { konto })).find((o) => o.role === "trash").id;
  await p.rufe("ordner_leeren", { ordner, konto });
});
await p.steuere("expire", { mailbox: konto });
await miss("all folders read anew", () => p.rufe("sync_now"));
await miss("mail of the last year only", async () => {
  await p.rufe("set_aufbewahrung", { tage: 365 });
  await p.rufe("sync_now");
});
await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" }).catch(console.log);
await miss("another model for the search by meaning", () =>
  p.rufe("einbett_modell_setzen", { modell: "vektoren" }),
);
await miss("mail gets its vectors", () => pause(20_000));
gezeigt = zweites;
ziele = [];
const vorher = await megabytes();
await miss("removing the account", () => p.rufe("konto_entfernen", { adresse: konto }));
await miss("until nothing of it lies on the disk", () => warte(async () => (await platz()) < 20e6));
console.table(tafel);
console.log(`files before and after the removal: ${vorher}, ${await megabytes()}`);
for (const klage of klagen) console.log(klage);
await p.beende();
