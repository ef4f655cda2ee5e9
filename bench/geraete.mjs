// The same mailbox on two computers for a night of eight hours in two minutes: both change what is there, one of them is
// offline every other hour and goes on working. In the end both must show the same, and nothing may be lost or be there
// twice.
//
//   scripts/mit-schluesselbund node bench/geraete.mjs [seed] ["Microsoft 365"]
import { truncate } from "node:fs/promises";
import { connect, createServer } from "node:net";
import { join } from "node:path";
import { anmelden, bis, starteProgramm } from "../tests/ui/programm.mjs";

const saat = Number(process.argv[2] ?? 1);
const anbieter = process.argv[3] ?? "Exchange";
const SCHNELLER = 240;
const STUNDE = 3600_000 / SCHNELLER;
let zustand = saat;
const zufall = (n) => (zustand = (zustand * 48271) % 2147483647) % n;
const eines = (liste) => liste[zufall(liste.length)];
const pause = (ms) => new Promise((weiter) => setTimeout(weiter, ms));

/** The line from the second computer to a server, which can be cut. */
async function leitung(ziel) {
  const { port, protocol } = new URL(ziel);
  const offene = new Set();
  let an = true;
  const relais = createServer((hier) => {
    if (!an) return hier.destroy();
    const dort = connect(Number(port), "127.0.0.1");
    for (const [von, nach] of [
      [hier, dort],
      [dort, hier],
    ]) {
      offene.add(von);
      von.pipe(nach);
      von.on("error", () => nach.destroy()).on("close", () => offene.delete(von) && nach.destroy());
    }
  });
  await new Promise((da) => relais.listen(0, "127.0.0.1", da));
  return {
    adresse: `${protocol}//localhost:${relais.address().port}${new URL(ziel).pathname}`,
    schalte(ja) {
      an = ja;
      if (!ja) for (const jede of offene) jede.destroy();
    },
    schliesse: () => relais.close(),
  };
}

const buero = await starteProgramm({ nachrichten: 30, kontakte: 10, schneller: SCHNELLER });
const { gegenstellen } = buero;
const konto = gegenstellen.address;
const dienst = anbieter === "Exchange" ? "ews" : "graph";
const netz = await leitung(gegenstellen[dienst]);
const unterwegs = await starteProgramm({
  neben: { gegenstellen: { ...gegenstellen, [dienst]: netz.adresse } },
  schneller: SCHNELLER,
});
const geraete = { buero, unterwegs };
for (const p of [buero, unterwegs]) {
  await anmelden[anbieter](p);
  await p.rufe("sync_now");
}
const ordner = await buero.rufe("folders", { konto });
const rolle = (name) => ordner.find((o) => o.role === name).id;
const ORTE = [rolle("inbox"), rolle("trash"), ...ordner.filter((o) => o.role === "other").map((o) => o.id)];

const liste = async (p) =>
  (await Promise.all(ORTE.map((folder) => p.rufe("messages", { konto, folder, ab: 0 })))).flat();
const TAG = 86_400_000;
const morgen = Math.ceil(Date.now() / TAG + 1) * TAG;
const termine = (p) => p.rufe("termine", { vonMs: morgen, bisMs: morgen + TAG });
const zeit = { beginnMs: morgen + TAG / 2, endeMs: morgen + TAG / 2 + 3600_000, ganztaegig: false };

// What there is to change, by name. Mail of these names comes in at the beginning.
const NAMEN = Array.from({ length: 12 }, (_, i) => `Vorgang ${i}.`);
for (const name of NAMEN) {
  await buero.steuere("deliver", { to: konto, from: "eva@fremd.example", subject: name, text: "x" });
  await buero.rufe("kontakt_speichern", { name, adressen: [], telefone: [] });
  await buero.rufe("aufgabe_merken", { titel: name, erledigt: false });
  await buero.rufe("notiz_merken", { titel: name, text: "Anfang" });
  await buero.rufe("termin_speichern", { titel: name, ...zeit });
}
const gleichauf = async () => {
  for (const p of [buero, unterwegs, buero, unterwegs]) {
    await bis(async () => (await p.rufe("postausgang")).every((a) => a.haengt), "an empty outbox");
    await p.rufe("sync_now");
    await p.holeZubehoer();
  }
};
await gleichauf();

const notiert = []; // every text that a note was given and whose saving was confirmed
const TATEN = {
  lesen: async (p, name) => {
    const mail = (await liste(p)).find((m) => m.subject === name);
    return p.rufe("gelesen", { id: mail.id, konto, gelesen: !mail.isRead });
  },
  markieren: async (p, name) => {
    const mail = (await liste(p)).find((m) => m.subject === name);
    return p.rufe("markiert", { id: mail.id, konto, markiert: !mail.isFlagged });
  },
  verschieben: async (p, name) => {
    const mail = (await liste(p)).find((m) => m.subject === name);
    return p.rufe("verschieben", { id: mail.id, konto, ziel: eines(ORTE) });
  },
  Kontakt: async (p, name, wert) => {
    const da = (await p.rufe("kontakte")).find((k) => k.name === name);
    return p.rufe("kontakt_speichern", { id: da.id, name, adressen: [], telefone: [], firma: wert });
  },
  Aufgabe: async (p, name) => {
    const da = (await p.rufe("aufgaben", { nurOffene: false })).find((a) => a.titel === name);
    return p.rufe("aufgabe_merken", { id: da.id, titel: name, erledigt: !da.erledigt });
  },
  Notiz: async (p, name, wert) => {
    const da = (await p.rufe("notizen", { suche: name })).find((n) => n.titel === name);
    const text = `${da.text.trim()}\n${wert}`;
    await p.rufe("notiz_merken", { id: da.id, titel: name, text });
    notiert.push({ name, wert });
  },
  Termin: async (p, name, wert) => {
    const da = (await termine(p)).find((t) => t.titel === name);
    return p.rufe("termin_speichern", { id: da.id, titel: name, ...zeit, ort: wert });
  },
  schreiben: (p, name, wert) =>
    p.rufe("senden", { an: ["eva@fremd.example"], betreff: wert, html: "<p>x</p>", kennung: wert, konto }),
};

const tafel = {};
const gesendet = [];
let nummer = 0;
const ende = Date.now() + 8 * STUNDE;
for (let stunde = 0; Date.now() < ende; stunde++) {
  netz.schalte(stunde % 2 === 0);
  // Without a network; and the other one has nothing left but its safety copy.
  if (stunde === 5) await unterwegs.starteNachAbsturz();
  if (stunde === 6) await buero.starteNachAbsturz(() => truncate(join(buero.daten, "tamrek.db"), 0));
  const bald = Date.now() + STUNDE;
  await Promise.all(
    Object.entries(geraete).map(async ([name, p]) => {
      while (Date.now() < bald) {
        const tat = eines(Object.keys(TATEN));
        const wert = `${name} ${++nummer}.`;
        const zeile = (tafel[tat] ??= { getan: 0, abgelehnt: 0 });
        try {
          await TATEN[tat](p, eines(NAMEN), wert);
          zeile.getan++;
          if (tat === "schreiben") gesendet.push(wert);
        } catch (grund) {
          zeile.abgelehnt++;
          if (process.env.LAUT) console.log(name, tat, String(grund).slice(0, 300));
        }
        await pause(zufall(400));
      }
    }),
  );
}
netz.schalte(true);
await gleichauf();

const klagen = [];
const bestand = async (p) => {
  const notizen = new Map();
  for (const name of NAMEN) for (const n of await p.rufe("notizen", { suche: name })) notizen.set(n.id, n);
  return {
    Mail: (await liste(p)).map((m) => [m.subject, m.folder, m.isRead, m.isFlagged]),
    Kontakt: (await p.rufe("kontakte")).map((k) => [k.name, k.firma]),
    Aufgabe: (await p.rufe("aufgaben", { nurOffene: false })).map((a) => [a.titel, a.erledigt]),
    Notiz: [...notizen.values()].map((n) => [n.titel, n.text.trim()]),
    Termin: (await termine(p)).map((t) => [t.titel, t.ort]),
  };
};
const [hier, dort] = [await bestand(buero), await bestand(unterwegs)];
for (const art of Object.keys(hier)) {
  const [eine, andere] = [hier, dort].map((b) => new Set(b[art].map((e) => JSON.stringify(e))));
  for (const e of eine) if (!andere.has(e)) klagen.push(`${art}, only in the office: ${e}`);
  for (const e of andere) if (!eine.has(e)) klagen.push(`${art}, only on the road: ${e}`);
  for (const name of NAMEN) {
    const anzahl = hier[art].filter(([n]) => n === name).length;
    if (anzahl !== 1) klagen.push(`${art} ${name} is there ${anzahl} times`);
  }
}
for (const { name, wert } of notiert)
  if (!hier.Notiz.some(([titel, text]) => titel.startsWith(name) && text.includes(wert)))
    klagen.push(`Notiz ${name} has lost „${wert}“`);
const dortGesendet = (await buero.steuere("sent")).map((m) => m.subject);
for (const brief of gesendet) {
  const anzahl = dortGesendet.filter((s) => s === brief).length;
  if (anzahl !== 1) klagen.push(`${brief} was sent ${anzahl} times`);
}
for (const [name, p] of Object.entries(geraete))
  for (const a of await p.rufe("postausgang"))
    klagen.push(`told, ${name}: ${a.betreff} ${a.text}: ${a.fehler}`);
console.table(tafel);
console.log(klagen.length ? klagen.join("\n") : "Both show the same, and nothing is missing.");
await unterwegs.beende();
netz.schliesse();
await buero.beende();
process.exit(klagen.some((k) => !k.startsWith("told")) ? 1 : 0);
