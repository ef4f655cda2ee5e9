// How long the kernel is held while something large happens: the longest wait of those who need it for a moment.
//
//   scripts/mit-schluesselbund node bench/kern.mjs [messages]
import { starteProgramm } from "../tests/ui/programm.mjs";

const nachrichten = Number(process.argv[2] ?? 100_000);
const p = await starteProgramm({ nachrichten, kontakte: 5 });
const konto = p.gegenstellen.address;
const tafel = {};

async function miss(was, tun) {
  let fertig = false;
  const beginn = performance.now();
  const arbeit = tun().finally(() => (fertig = true));
  const zeile = (tafel[was] = { "s in all": 0, "ms longest wait": 0 });
  while (!fertig) {
    const vorher = performance.now();
    await p.rufe("ordner_nachziehen", { ordner: "gibt es nicht", konto }).catch(() => undefined);
    zeile["ms longest wait"] = Math.max(zeile["ms longest wait"], Math.round(performance.now() - vorher));
    await new Promise((weiter) => setTimeout(weiter, 10));
  }
  await arbeit;
  zeile["s in all"] = Math.round((performance.now() - beginn) / 100) / 10;
}

await p.verbinde();
await miss("nothing", () => new Promise((weiter) => setTimeout(weiter, 5000)));
await miss("first sync", () => p.rufe("sync_now"));
await miss("next sync", () => p.rufe("sync_now"));
await p.starteNachAbsturz();
await miss("sync after a restart", () => p.rufe("sync_now"));
await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" }).catch(console.log);
await miss("another model for the search by meaning", () =>
  p.rufe("einbett_modell_setzen", { modell: "vektoren" }).catch(console.log),
);
await miss("removing the account", () => p.rufe("konto_entfernen", { adresse: konto }));
console.table(tafel);
await p.beende();
