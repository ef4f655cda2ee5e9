// How long the memory's page takes to stand after a click on it, with 20,000 messages and 5,000 facts. Beside it
// the bare work: the same facts read by a plain query and nothing shown.
//
//   BIN=build/release/bin scripts/mit-schluesselbund node bench/seite/gedaechtnis.mjs
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { starteProgramm } from "../../tests/ui/programm.mjs";

const GRENZE_MS = 100;
const FAKTEN = `SELECT e.schluessel,v.text,v.zitat,n.text FROM gedaechtnis_erinnerungen e
  JOIN gedaechtnis_versionen v ON v.id=e.aktuell JOIN nachrichten n ON n.id=v.beleg`;
const median = (werte) => werte.sort((a, b) => a - b)[Math.floor(werte.length / 2)];

const p = await starteProgramm({ nachrichten: 5, kontakte: 5 });
try {
  await p.verbinde();
  await p.rufe("agent_stand", { gespraech: 1 });
  const datei = join(p.daten, "mitarbeiter.db");
  const fuellen = readFileSync(new URL("../gedaechtnis/fuellen.sql", import.meta.url));
  execFileSync("sqlite3", [datei], { input: `BEGIN;${fuellen}COMMIT;` });

  // The real window is no network either.
  await p.kontext.setExtraHTTPHeaders({ "Accept-Encoding": "identity" });
  const seite = await p.oeffneHauptfenster();
  await seite.getByRole("button", { name: "Einstellungen" }).click();
  await seite.locator(".qd-seitenliste").waitFor();
  const oeffne = () =>
    seite.evaluate(async () => {
      const knopf = (name) =>
        [...document.querySelectorAll(".qd-seitenliste button")].find((k) => k.textContent.includes(name));
      knopf("Über").click();
      await new Promise((weiter) => setTimeout(weiter, 500));
      const anfang = performance.now();
      knopf("Gedächtnis").click();
      while (!document.querySelector(".qd-fakten li")) {
        await new Promise((weiter) => requestAnimationFrame(weiter));
        if (performance.now() - anfang > 10_000) throw new Error("the page does not open");
      }
      return performance.now() - anfang;
    });
  const seiten = [];
  const blank = [];
  for (let i = 0; i < 15; i++) {
    seiten.push(await oeffne());
    const uhr = execFileSync("sqlite3", [datei], {
      input: `.output /dev/null\n.timer on\n${FAKTEN};\n`,
      encoding: "utf8",
    });
    blank.push(1000 * Number(/real ([\d.]+)/.exec(uhr)[1]));
  }
  const zeit = median(seiten);
  const bare = median(blank);
  console.log(
    `the memory's page until its facts stand: ${zeit.toFixed(0)} ms, bare ${bare.toFixed(0)} ms, x ${(zeit / bare).toFixed(1)}`,
  );
  if (zeit > GRENZE_MS) {
    console.log(`TOO SLOW: at most ${GRENZE_MS} ms`);
    process.exitCode = 1;
  }
} finally {
  await p.beende();
}
