// How long others wait while something large happens to a full mailbox: whoever needs the kernel for a moment, a
// list, and a small change. The columns: the longest wait, and what 1 % of them wait at least. The row "nothing" is what
// the machine itself makes them wait.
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
const proben = {
  kernel: () => p.rufe("ordner_nachziehen", { ordner: "-", konto: "nobody" }),
  list: () => p.rufe("messages", { konto: gezeigt, anzahl: 100 }),
  change: () =>
    p.rufe("meldungen_fuer_setzen", {
      adresse: zweites,
      an: Math.random() < 0.5,
    }),
};

async function miss(was, tun) {
  let fertig = false;
  const beginn = performance.now();
  const arbeit = tun().finally(() => (fertig = true));
  arbeit.catch(() => undefined);
  const zeile = (tafel[was] = { "s in all": 0 });
  await Promise.all(
    Object.entries(proben).map(async ([name, probe]) => {
      const gewartet = [];
      while (!fertig) {
        const vorher = performance.now();
        await probe().catch(() => undefined);
        gewartet.push(Math.round(performance.now() - vorher));
        await pause(10);
      }
      gewartet.sort((a, b) => b - a);
      zeile[`ms ${name}`] = gewartet[0];
      zeile[`1 % ${name}`] = gewartet[Math.floor(gewartet.length / 100)];
    }),
  );
  zeile["s in all"] = Math.round((performance.now() - beginn) / 100) / 10;
  console.log(was);
  await arbeit.catch((fehler) => console.log(`${was}: ${fehler.message}`));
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
  const einer = async () => {
    for (let mail = mails.pop(); mail; mail = mails.pop()) await tu(mail.id);
  };
  await Promise.all([einer(), einer(), einer(), einer()]);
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
await miss("they leave the outbox", () => warte(async () => !(await p.rufe("postausgang")).length));
await miss("sync after that", () => p.rufe("sync_now"));
await miss("emptying the trash", async () => {
  const ordner = (await p.rufe("folders", { konto })).find((o) => o.role === "trash").id;
  await p.rufe("ordner_leeren", { ordner, konto });
});
await p.steuere("expire", { mailbox: konto });
await miss("all folders read anew", () => p.rufe("sync_now"));
await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" }).catch(console.log);
await miss("another model for the search by meaning", () =>
  p.rufe("einbett_modell_setzen", { modell: "vektoren" }),
);
gezeigt = zweites;
const vorher = await megabytes();
await miss("removing the account", () => p.rufe("konto_entfernen", { adresse: konto }));
await miss("until nothing of it lies on the disk", () => warte(async () => (await platz()) < 20e6));
console.table(tafel);
console.log(`files before and after the removal: ${vorher}, ${await megabytes()}`);
console.log("who held the kernel or the database for longest, in ms:");
const laengste = new Map();
for (const zeile of (await readFile(join(p.daten, "leistung.log"), "utf8")).split("\n")) {
  const [, art, ms, wer] = zeile.split("\t");
  if (art === "gehalten") laengste.set(wer, Math.max(laengste.get(wer) ?? 0, Number(ms)));
}
for (const [wer, ms] of [...laengste].sort((a, b) => b[1] - a[1]).slice(0, 12)) console.log(`${ms}\t${wer}`);
await p.beende();
