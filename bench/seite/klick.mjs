// How long the rows of a folder take to stand after a click on it, in the real page with the whole program
// behind it: alone, and while a sync runs. Beside it the bare work: the same rows asked for and nothing shown.
//
//   BIN=build/release/bin scripts/mit-schluesselbund node bench/seite/klick.mjs [number of mails]
import { starteProgramm } from "../../tests/ui/programm.mjs";

const GRENZE_MS = 100;
const p = await starteProgramm({
  nachrichten: Number(process.argv[2] ?? 20_000),
});
try {
  await p.verbinde();
  await p.rufe("sync_now");
  const seite = await p.oeffneHauptfenster();
  await seite.locator(".qd-ordner").first().waitFor();
  await seite.waitForTimeout(2000);
  const sichtbar = (await seite.locator(".qd-ordner-name").allTextContents()).map((name) => name.trim());
  const ordner = (await p.rufe("folders"))
    .filter((o) => sichtbar.includes(o.name))
    .sort((a, b) => b.total - a.total)
    .slice(0, 2);

  const klick = (name) =>
    seite.evaluate(async (gesucht) => {
      const naechstesBild = () => new Promise((weiter) => requestAnimationFrame(weiter));
      const zeilen = () => [...document.querySelectorAll(".qd-zeile")].map((z) => z.textContent).join();
      const ordner = [...document.querySelectorAll(".qd-ordner")];
      const vorher = zeilen();
      const anfang = performance.now();
      ordner.find((o) => o.querySelector(".qd-ordner-name")?.textContent.trim() === gesucht).click();
      while (!zeilen() || zeilen() === vorher) {
        await naechstesBild();
        if (performance.now() - anfang > 10_000) throw new Error(`${gesucht} does not open`);
      }
      return performance.now() - anfang;
    }, name);

  const median = (werte) => werte.sort((a, b) => a - b)[Math.floor(werte.length / 2)];
  const messen = async () => {
    await seite.locator(".qd-ordner", { hasText: ordner[0].name }).first().click();
    await seite.waitForTimeout(1000);
    const zeiten = ordner.map(() => ({ klick: [], blank: [] }));
    for (let i = 1; i <= 14; i++) {
      const { id, name } = ordner[i % 2];
      zeiten[i % 2].klick.push(await klick(name));
      await seite.waitForTimeout(400);
      const anfang = performance.now();
      await p.rufe("messages", { folder: id, anzahl: 100 });
      zeiten[i % 2].blank.push(performance.now() - anfang);
    }
    return zeiten.map(({ klick, blank }) => [median(klick), median(blank)]);
  };

  const berichte = (wann, zeiten) =>
    zeiten.forEach(([zeit, blank], i) =>
      console.log(
        `click on a folder with ${ordner[i].total} messages${wann}: ${zeit.toFixed(0)} ms, ` +
          `bare ${blank.toFixed(1)} ms, x ${(zeit / blank).toFixed(1)}`,
      ),
    );
  const allein = await messen();
  berichte("", allein);
  await p.steuere("expire", { mailbox: p.gegenstellen.address }); // everything is listed once more
  const abgleich = p.rufe("sync_now");
  berichte(", during a sync", await messen());
  await abgleich;
  if (allein.some(([zeit]) => zeit > GRENZE_MS)) process.exitCode = 1;
} finally {
  await p.beende();
}
