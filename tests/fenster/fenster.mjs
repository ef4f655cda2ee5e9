// The program in its real window, driven as a person does it: with mouse and keys of the X server. The engine of the
// window treats focus, clicks, keys and menus unlike the browser of tests/ui. What hangs on them is tested here.
//
//   import { starteFenster, test } from "./fenster.mjs";
//   const p = await starteFenster();
//   test("a time is typed over the old one", async () => {
//     await p.seite.keyboard.press("Control+n");
//     const zeit = p.seite.getByLabel("Beginn, Uhrzeit");
//     await zeit.click();
//     await p.seite.keyboard.type("930");
//     await zeit.hatWert("09:30");
//   });
//
// Pages and elements answer to the names that they have in Playwright, as far as they are here. A click waits until
// its element is there, still and on top, and until it is no second half of the one before. Nothing else waits: whoever
// reads a state asks with `bis`.
// Hands that don't wait for the program: `p.blind(…)`, and to be sure that it is slower, inside of `p.gebremst(…)`.
// When a test fails, build/fenster-FILE.png shows the screen; GEDULD=10000 lets it fail after ten seconds. A file that
// takes three minutes for one step (FRIST=60000: one minute) ends with such a picture and the step it hangs at.
import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { request } from "node:https";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { after, test as pruefung } from "node:test";
import { promisify } from "node:util";
import { BEDACHT, BEMERKT, bis, fragen, freierPort, starte } from "../ui/programm.mjs";

export { bis };

// How Playwright finds elements, without its browser.
const hier = createRequire(new URL("../../ui/package.json", import.meta.url));
const playwright = join(dirname(hier.resolve("playwright-core/package.json")), "lib");
const suche = hier(join(playwright, "utils/isomorphic/locatorUtils.js"));
const { source } = hier(join(playwright, "generated/injectedScriptSource.js"));
const sucher = `const module = {}; ${source}
  globalThis.sucher ??= new (module.exports.InjectedScript())(globalThis, { isUnderTest: true, sdkLanguage: "javascript",
    testIdAttributeName: "data-testid", stableRafCount: 2, browserName: "webkit", isUtilityWorld: true,
    customEngines: [] });`;

const ausfuehren = promisify(execFile);
/** What hands do in one go, and the window that has the keyboard then. */
let zug = null;
const x = (...worte) => {
  if (zug) return zug.worte.push(...worte);
  nun(`xdotool ${worte.join(" ")}`);
  return ausfuehren("xdotool", worte.map(String));
};

// Each press of the mouse, in whichever window: without a window manager all have the same corner.
const gedrueckt = [];
/** Where `ziele` aims, once a press there would be no second half of a double click. */
const inRuhe = (ziele) =>
  bis(async () => {
    const stelle = await ziele();
    const nah = (druck) => Math.hypot(stelle.x - druck.x, stelle.y - druck.y) < 10;
    return !gedrueckt.some((druck) => Date.now() - druck.um < BEDACHT && nah(druck)) && stelle;
  });

const datei = basename(process.argv[1], ".test.mjs");
async function fotografiere() {
  const bild = new URL(`../../build/fenster-${datei}.png`, import.meta.url).pathname;
  await ausfuehren("import", ["-window", "root", bild], { timeout: 20_000 }).catch(() => undefined);
  return `The screen then: ${bild}`;
}

// What is being done, for whoever wants to know where it hangs.
let schritt = "the start";
let pruefling = "before the first test";
const FRIST = Number(process.env.FRIST ?? 180_000);
const uhr = setTimeout(async () => {
  console.error(
    `${datei} hangs for ${FRIST / 1000} seconds, ${pruefling}, at: ${schritt}\n${await fotografiere()}`,
  );
  for (const prozess of prozesse) await prozess.toete();
  process.exit(1);
}, FRIST).unref();
function nun(was) {
  schritt = was;
  uhr.refresh();
}

const TASTEN = {
  ArrowDown: "Down",
  ArrowLeft: "Left",
  ArrowRight: "Right",
  ArrowUp: "Up",
  Backspace: "BackSpace",
  ContextMenu: "Menu",
  Control: "ctrl",
  Enter: "Return",
  PageDown: "Next",
  PageUp: "Prior",
  Shift: "shift",
  Alt: "alt",
};
const taste = (name) =>
  name
    .split("+")
    .map((teil) => TASTEN[teil] ?? teil)
    .join("+");

const druecke = (namen) => ["key", "--delay", 0, ...namen.map(taste)];
const tippe = (text) =>
  text
    .split("\n")
    .flatMap((zeile, i) => [
      ...(i ? druecke(["Enter"]) : []),
      ...["type", "--args", 1, "--delay", 0, "--", zeile],
    ]);

/** Elements of a page, found anew each time. */
class Ort {
  constructor(seite, wahl) {
    this.seite = seite;
    this.wahl = wahl;
  }
  weiter(wahl) {
    return new Ort(this.seite, this.wahl ? `${this.wahl} >> ${wahl}` : wahl);
  }
  getByRole(rolle, wie) {
    return this.weiter(suche.getByRoleSelector(rolle, wie));
  }
  getByLabel(text, wie) {
    return this.weiter(suche.getByLabelSelector(text, wie));
  }
  getByText(text, wie) {
    return this.weiter(suche.getByTextSelector(text, wie));
  }
  locator(css, { hasText } = {}) {
    const alle = this.weiter(css);
    return hasText ? alle.weiter(`internal:has-text=${JSON.stringify(hasText)}i`) : alle;
  }
  nth(n) {
    return this.weiter(`nth=${n}`);
  }
  first() {
    return this.nth(0);
  }

  count() {
    return this.seite.frage(
      (s, wahl) => s.querySelectorAll(s.parseSelector(wahl), document).length,
      this.wahl,
    );
  }
  /** What `frage` says of the element, as soon as it is there. */
  async evaluate(frage, wert) {
    const antwort = await bis(
      () =>
        this.seite.frage(
          `async (s, wahl, wert) => {
            const alle = s.querySelectorAll(s.parseSelector(wahl), document);
            if (alle.length > 1) throw new Error(alle.length + " elements are " + wahl);
            return alle.length && { wert: await (${frage})(alle[0], wert, s) };
          }`,
          this.wahl,
          wert,
        ),
      this.wahl,
    );
    return antwort.wert;
  }
  inputValue() {
    return this.evaluate((e) => e.value);
  }
  innerText() {
    return this.evaluate((e) => e.innerText);
  }
  hatFokus() {
    return this.evaluate((e) => e === document.activeElement);
  }
  async hatWert(soll) {
    let ist;
    const passt = (wert) => (soll instanceof RegExp ? soll.test(wert) : wert === soll);
    await bis(async () => passt((ist = await this.inputValue()))).catch(() => {
      throw new Error(`${this.wahl} is "${ist}" instead of "${soll}"`);
    });
  }
  waitFor({ state = "visible" } = {}) {
    return bis(
      () =>
        this.seite.frage(
          (s, wahl, state) => {
            const [e] = s.querySelectorAll(s.parseSelector(wahl), document);
            if (state === "detached") return !e;
            return Boolean(e) && (state === "attached" || s.elementState(e, state).matches);
          },
          this.wahl,
          state,
        ),
      `${state}: ${this.wahl}`,
    );
  }
  /** The middle of the element, once a click there reaches it. */
  stelle() {
    return bis(
      () =>
        this.evaluate(async (e, bemerkt, s) => {
          for (const stand of ["visible", "enabled"]) if (!s.elementState(e, stand).matches) return null;
          e.scrollIntoView({ block: "nearest", inline: "nearest" });
          const mitte = () => {
            const { x, y, width, height } = e.getBoundingClientRect();
            return { x: x + width / 2, y: y + height / 2 };
          };
          const vorher = mitte();
          if (e.closest("[role=option]")) await new Promise((r) => setTimeout(r, bemerkt));
          await new Promise((r) => requestAnimationFrame(() => requestAnimationFrame(r)));
          const jetzt = mitte();
          const liegt = vorher.x === jetzt.x && vorher.y === jetzt.y;
          return liegt && s.expectHitTarget(jetzt, e) === "done" ? jetzt : null;
        }, BEMERKT),
      `a click reaches ${this.wahl}`,
    );
  }
  async click(wie) {
    await this.seite.mouse.click(await inRuhe(() => this.stelle()), wie);
  }
  /** `pause`: between the two, in milliseconds. */
  async dblclick({ pause = 0 } = {}) {
    await this.click({ mal: 2, pause });
  }
}

/** The page of a window. */
class Seite extends Ort {
  constructor(programm, fenster) {
    super(null, "");
    this.seite = this;
    this.programm = programm;
    this.fenster = fenster;
  }

  /** Calls a function in the page, beside the page's own scripts. Its first argument finds elements. */
  async frage(was, ...werte) {
    nun(`a question to the page: ${werte.join(" ") || was}`);
    // A window opens with a blank page. It goes, and what it was asked may never be answered.
    const skript = `return location.href === "about:blank" ? "" : !globalThis.sucher ? "ohne" :
      JSON.stringify((await (${was})(globalThis.sucher, ...${JSON.stringify(werte)})) ?? null);`;
    const stelle = (text) => this.programm.schema("skript", this.fenster, text);
    for (;;) {
      const antwort = await stelle(skript);
      if (antwort === "ohne")
        await stelle(sucher); // too much to send with each question
      else if (antwort) return JSON.parse(antwort);
    }
  }
  /** The window is in front and has the keyboard, as a window manager would do it. */
  async lage() {
    const lage = JSON.parse(await this.programm.schema("lage", this.fenster));
    const schonVorn = zug?.vorn === lage.flaeche;
    if (zug) zug.vorn = lage.flaeche;
    return { ...lage, vorn: schonVorn ? [] : ["windowraise", lage.flaeche, "windowfocus", lage.flaeche] };
  }

  /** Goes to a view, and is there: a click takes its time, and takes the keyboard along. */
  async ansicht(name) {
    const leiste = this.getByRole("navigation", { name: "Ansichten" });
    await leiste.getByRole("button", { name }).click();
    await leiste.locator("[aria-current=page]", { hasText: name }).waitFor();
  }

  keyboard = {
    press: async (...namen) => x(...(await this.lage()).vorn, ...druecke(namen)),
    /** What a German keyboard has. */
    type: async (text) => x(...(await this.lage()).vorn, ...tippe(text)),
    /** A key, and what follows without a look at the screen, whichever window has the keyboard then. */
    pressAndType: async (name, text) => x(...(await this.lage()).vorn, ...druecke([name]), ...tippe(text)),
  };
  mouse = {
    move: async (stelle, ...weiter) => {
      const { vorn, flaeche, massstab, ...ecke } = await this.lage();
      const ort = [(ecke.x + stelle.x) * massstab, (ecke.y + stelle.y) * massstab].map(Math.round);
      await x(...vorn, "mousemove", "--window", flaeche, ...ort, ...weiter);
      if (weiter.length) gedrueckt.push({ ...stelle, um: Date.now() });
    },
    click: async (stelle, { button = "left", mal = 1, pause = 0 } = {}) => {
      const knopf = { left: 1, middle: 2, right: 3 }[button];
      if (mal === 1) await inRuhe(() => stelle);
      await this.mouse.move(stelle, "click", "--repeat", mal, "--delay", pause, knopf);
    },
    /** Pulls something with the button held down, and lets go of it as soon as it has `arrived`. */
    drag: async (von, nach, arrived) => {
      const { flaeche, massstab, ...ecke } = await this.lage();
      await this.mouse.move(von, "mousedown", 1);
      let schritt = 0;
      await bis(async () => {
        // At its end a hand isn't still, either.
        const weit = Math.min(++schritt / 10, 1);
        const ort = ["x", "y"].map((r) => ecke[r] + von[r] + (nach[r] - von[r]) * weit + (schritt % 2));
        await x("mousemove", "--window", flaeche, ...ort.map((wert) => Math.round(wert * massstab)));
        return weit === 1 && arrived();
      }, "what is dragged arrives");
      await x("mouseup", 1);
    },
  };
}

/** Processes below this one, whatever sandbox they are in. */
async function* unter(pid) {
  const kinder = await readFile(`/proc/${pid}/task/${pid}/children`, "utf8").catch(() => "");
  for (const kind of kinder.split(" ").filter(Boolean)) {
    yield kind;
    yield* unter(kind);
  }
}

const prozesse = new Set();
const ordner = [];
// Also what a start has left that failed halfway: as long as one of them runs, the file doesn't end.
after(async () => {
  for (const prozess of [...prozesse].reverse()) await prozess.beende(); // the program before its servers
  for (const daten of ordner) await rm(daten, { recursive: true, force: true });
});
/** A folder that goes with the tests. */
export const neuerOrdner = async (anfang) => {
  const neuer = await mkdtemp(join(tmpdir(), anfang));
  ordner.push(neuer);
  return neuer;
};
const starteMit = (...wie) => {
  const prozess = starte(...wie);
  prozesse.add(prozess);
  void prozess.ende.then(() => prozesse.delete(prozess));
  return prozess;
};

/** Copies something in another program: what it offers, by its type. */
export async function kopiere(angebot) {
  const hier = await neuerOrdner("tamrek-ablage-");
  const worte = [];
  for (const [i, [typ, inhalt]] of Object.entries(angebot).entries()) {
    const datei = join(hier, String(i));
    await writeFile(datei, inhalt);
    worte.push(typ, datei);
  }
  const programm = starteMit("tamrek-zwischenablage", worte);
  await programm.erste;
  return programm;
}

/** The program with its main window, connected to a simulated mailbox. It ends after the file's last test. */
export async function starteFenster({ nachrichten = 20, kontakte = 10, umgebung = {} } = {}) {
  const daten = await neuerOrdner("tamrek-fenster-");
  await ausfuehren("setxkbmap", ["de"]);
  const server = starteMit("tamrek-gegenstellen", ["--nachrichten", nachrichten, "--kontakte", kontakte]);
  const gegenstellen = await server.erste;
  const offen = new Map();
  let nummer = 0;
  const agenten = await freierPort(21_000);
  const { ca, graph, identity } = gegenstellen;
  const starteKern = async () => {
    const neues = starteMit(
      "tamrek-fenster",
      ["--ca", ca, "--graph", graph, "--identity", identity, "--agents", agenten],
      { XDG_DATA_HOME: daten, ...umgebung },
      (antwort) => {
        offen.get(antwort.id)?.(antwort);
        offen.delete(antwort.id);
      },
    );
    neues.schreibe({ id: 0, events: true });
    await neues.erste;
    return neues;
  };
  let programm = await starteKern();
  const frage = (zeile) =>
    fragen(programm, schritt, (fertig) => {
      const id = ++nummer;
      offen.set(id, fertig);
      programm.schreibe({ id, ...zeile });
    });
  const vertraut = await readFile(ca);
  const p = {
    gegenstellen,
    /** Tells the simulated mail server something, or asks it. */
    steuere: (was, inhalt) =>
      new Promise((fertig, gescheitert) => {
        const weg = request(new URL(`/_control/${was}`, gegenstellen.ews), {
          ca: vertraut,
          family: 4, // "localhost" may mean ::1 first, where they don't listen
          method: inhalt ? "POST" : "GET",
        });
        weg.on("response", async (antwort) => {
          let text = "";
          for await (const stueck of antwort) text += stueck;
          fertig(JSON.parse(text));
        });
        weg.on("error", gescheitert);
        weg.end(inhalt && JSON.stringify(inhalt));
      }),
    async rufe(cmd, args = {}) {
      nun(cmd);
      const { ok, err } = await frage({ cmd, args });
      if (err !== undefined) throw new Error(`${cmd}: ${JSON.stringify(err)}`);
      return ok;
    },
    async schema(scheme, window, text = "") {
      const body = Buffer.from(text).toString("base64");
      const antwort = await frage({ scheme, window, method: "POST", body });
      const inhalt = Buffer.from(antwort.body, "base64").toString();
      if (antwort.status !== 200) throw new Error(inhalt);
      return inhalt;
    },
    /** What the program opened or showed since the last call. */
    ereignisse: async () => (await frage({ events: true })).events,
    /** The window that `tu` makes the program open. */
    async neuesFenster(tu) {
      await p.ereignisse();
      await tu();
      const da = await bis(async () => (await p.ereignisse()).find((e) => e.art === "fenster_offen"));
      return p.fenster(da.fenster);
    },
    /** A window that the program has just opened, once it is on the screen. */
    async fenster(name) {
      const seite = new Seite(p, name);
      await bis(() => seite.lage().catch(() => null), "the window is on the screen");
      return seite;
    },
    async starteNeu({ durch } = {}) {
      await (durch ? programm.toete(durch) : programm.beende());
      programm = await starteKern();
      await p.seite.getByRole("navigation", { name: "Ansichten" }).waitFor();
    },
    /** All that `tu` does with mouse and keys happens in one go, without a look at the screen. */
    async blind(tu) {
      zug = { worte: [] };
      const { worte } = zug;
      const davor = gedrueckt.length;
      await tu().finally(() => (zug = null));
      await x(...worte);
      for (const druck of gedrueckt.slice(davor)) druck.um = Date.now();
    },
    /** While `tu` runs, the program gets a third of the time, as on a machine that has too much to do. */
    async gebremst(tu) {
      const alle = [programm.pid];
      for await (const pid of unter(programm.pid)) alle.push(Number(pid));
      const sende = (signal) => {
        for (const pid of alle)
          try {
            process.kill(pid, signal);
          } catch {
            // It has ended meanwhile.
          }
      };
      let laeuft = true;
      const bremse = (async () => {
        while (laeuft) {
          sende("SIGSTOP");
          await new Promise((weiter) => setTimeout(weiter, 20));
          sende("SIGCONT");
          await new Promise((weiter) => setTimeout(weiter, 10));
        }
      })();
      try {
        return await tu();
      } finally {
        laeuft = false;
        await bremse;
      }
    },
    /** Sends a signal to the processes that run the pages. */
    async anSeiten(signal) {
      for await (const pid of unter(programm.pid))
        if ((await readFile(`/proc/${pid}/comm`, "utf8")).startsWith("WebKitWebProces"))
          process.kill(Number(pid), signal);
    },
    /** While `tu` runs, the pages get no time at all, as on a machine that has too much to do. */
    async gelaehmt(tu) {
      await p.anSeiten("SIGSTOP");
      await tu().finally(() => p.anSeiten("SIGCONT"));
    },
  };
  p.seite = new Seite(p, "main");
  const { address, password, ews } = gegenstellen;
  await p.rufe("exchange_verbinden", {
    server: ews,
    adresse: address,
    benutzer: address,
    kennwort: password,
    windowsAnmeldung: false,
    aufbewahrungTage: 0,
  });
  // Otherwise it depends on the hour what stands in the bell.
  await p.rufe("erinnerung_einstellen", { minuten: -1 });
  await p.rufe("sync_zubehoer", { konto: address });
  // The page may have asked for the accounts before there was one.
  await p.seite.frage(() => {
    globalThis.vorher = true;
    setTimeout(() => location.reload());
  });
  await bis(() => p.seite.frage(() => !globalThis.vorher), "the page is loaded again");
  await p.seite.locator(".qd-zeile").first().waitFor();
  return p;
}

/** As of node:test. A test that fails leaves a picture of the screen. */
export const test = (name, tu) =>
  pruefung(name, async (t) => {
    pruefling = `in "${name}"`;
    try {
      await tu(t);
    } catch (fehler) {
      t.diagnostic(await fotografiere());
      throw fehler;
    }
  });
