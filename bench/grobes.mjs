// How long mail that asks for too much holds the real window: the longest time in which its page answers nothing, while
// a message is opened, while it is answered, while the calendar is gone to, and on the way back. The last rows are ordinary long mail.
//
//   BIN=build/release/bin scripts/mit-bildschirm scripts/mit-schluesselbund node bench/grobes.mjs [PART OF A NAME…]
import { bis, starteFenster } from "../tests/fenster/fenster.mjs";
import { GEWOEHNLICHES, GROBES } from "../tests/ui/grobes.mjs";

const gesucht = process.argv.slice(2);
const p = await starteFenster({ nachrichten: 5 });
const pause = (ms) => new Promise((weiter) => setTimeout(weiter, ms));

/** The longest time without an answer while `tu` is done, until the page has been quick again for a while. */
async function halt(tu, fertig = () => true) {
  await p.seite.frage(() => {
    const takt = (globalThis.takt = {
      laengste: 0,
      zuletzt: performance.now(),
      ruhigSeit: performance.now(),
    });
    const schlag = () => {
      if (globalThis.takt !== takt) return;
      const jetzt = performance.now();
      const luecke = jetzt - takt.zuletzt;
      takt.laengste = Math.max(takt.laengste, luecke);
      if (luecke > 60) takt.ruhigSeit = jetzt;
      takt.zuletzt = jetzt;
      setTimeout(schlag, 5);
    };
    schlag();
  });
  await tu();
  await bis(fertig, "it is there");
  for (;;) {
    await pause(300);
    const { laengste, ruhig } = await p.seite.frage(() => ({
      laengste: takt.laengste,
      ruhig: performance.now() - takt.ruhigSeit,
    }));
    if (ruhig > 1200) return Math.round(laengste);
  }
}

const ansicht = (name) =>
  p.seite.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name }).click();
// One kind after the other, so that none hides what the next takes.
for (const [name, art] of Object.entries({ ...GROBES, ...GEWOEHNLICHES })) {
  const betreff = `Es ist ${name}`;
  if (gesucht.length && !gesucht.some((g) => name.includes(g))) continue;
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "x@fremd.example",
    name: "X",
    subject: betreff,
    text: art.text?.() ?? "x",
    ...(art.html && { html: art.html() }),
  });
  await p.rufe("sync_now");
  const zeile = p.seite.locator(".qd-zeile", { hasText: betreff });
  await zeile.waitFor();
  const open = await halt(
    () => zeile.click(),
    () =>
      p.seite.frage((_, betreff) => {
        const offen = document.querySelector(".qd-lesen:not([inert])");
        const rahmen = offen?.querySelector(".qd-mailrahmen");
        return (
          offen?.querySelector("h1,h2")?.textContent === betreff &&
          (rahmen
            ? rahmen.contentDocument?.body?.firstChild != null
            : !!offen.querySelector(".qd-lesen-text"))
        );
      }, betreff),
  );
  const teile = await p.seite.frage(() => document.querySelector(".qd-teilwahl")?.textContent ?? "");
  let brief;
  const reply = await halt(async () => {
    brief = await p.neuesFenster(() =>
      p.seite.getByRole("button", { name: "Antworten", exact: true }).click(),
    );
    await brief.locator(".qd-insel-zitat").first().waitFor();
  });
  await brief.keyboard.press("Escape");
  const away = await halt(() => ansicht("Kalender"));
  const back = await halt(() => ansicht("E-Mail"));
  console.log(`${name.padEnd(34)} open ${open}, reply ${reply}, away ${away}, back ${back} ms ${teile}`);
  const andere = p.seite.locator(".qd-zeile").nth(3);
  await halt(() => andere.click());
}
process.exit(0);
