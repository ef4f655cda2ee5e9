// The whole program with its real pages: simulated mail server, tamrek-probe and Chromium.
//
//   import { after, before, test } from "node:test";
//   import { bis, starteProgramm } from "./programm.mjs";
//   let p, seite;
//   before(async () => {
//     p = await starteProgramm();
//     await p.verbinde();
//     seite = await p.oeffnePosteingang();
//   });
//   after(() => p?.beende());
//   test("a message that is deleted leaves the list", async () => {
//     const zeile = seite.locator(".qd-zeile", { hasText: "Sommerfest" }).first();
//     await zeile.click();
//     await seite.keyboard.press("Delete");
//     await zeile.waitFor({ state: "detached" });
//   });
//
// `seite` is a page of Playwright. `p.rufe` calls a command of the program, and `p.steuere` tells the mail server what to
// do: deliver something, answer late, refuse. Each file has a program of its own, and its tests build upon each other. A
// test waits for what a person would see, never for a time. With GEDULD=10000 it fails after ten seconds, and with LAUT=1
// the programs' own messages are shown.
import { execFileSync, spawn } from "node:child_process";
import { mkdir, mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { createRequire } from "node:module";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";

const { chromium } = createRequire(new URL("../../ui/package.json", import.meta.url))("playwright-core");
/** The folder with the programs: BIN, seen from the project's folder, or else that of the build that the test is part of. */
export const BIN = resolve(
  new URL("../..", import.meta.url).pathname,
  process.env.BIN ?? process.env.BIN_OF_BUILD ?? "build/bin",
);

// The simulated colleagues live there; the programs and the browser inherit it.
process.env.TZ = "Europe/Berlin";

// So long a busy machine may take for what is instant elsewhere. After a kill the program itself waits half a minute for
// what a slow server may still be making.
const GEDULD = Number(process.env.GEDULD ?? 120_000);

/** Nobody hits a row in the moment in which it comes: such a press is meant for what stood there, in milliseconds. */
export const BEMERKT = 550;
/** Whoever clicks twice in one place and means no double click takes so long in between, in milliseconds. */
export const BEDACHT = 600;
function wieEineHand(seite) {
  const ort = Object.getPrototypeOf(seite.locator("html"));
  if (ort.istHand) return;
  ort.istHand = true;
  for (const tat of ["click", "dblclick"]) {
    const tu = ort[tat];
    ort[tat] = async function (...wie) {
      const geduld = { timeout: wie[0]?.timeout }; // it may be gone by now
      const pause = await this.evaluate(
        async (e, [bemerkt, bedacht]) => {
          if (e.closest("[role=option]")) return bemerkt;
          const { x, y, um } = globalThis.gedrueckt ?? {};
          const rest = () => um + bedacht - performance.now();
          if (!(rest() > 0)) return 0;
          e.scrollIntoViewIfNeeded(); // as the click would
          await new Promise((r) => requestAnimationFrame(() => requestAnimationFrame(r)));
          const { left, right, top, bottom } = e.getBoundingClientRect();
          return left <= x && x <= right && top <= y && y <= bottom ? rest() : 0;
        },
        [BEMERKT, BEDACHT],
        geduld,
      );
      if (pause > 0) await new Promise((weiter) => setTimeout(weiter, pause));
      // Until the screen shows a frame, the browser gives its clicks to the page around it.
      const trifft = () => parent === window || document.querySelector("html:hover") !== null;
      await bis(
        async () => (await this.evaluate(trifft, null, geduld)) || void (await this.hover(geduld)),
        `the mouse reaches ${this}`,
      );
      return tu.apply(this, wie);
    };
  }
}

/** Asks until there is an answer, and gives it back. */
export async function bis(frage, was = frage.toString()) {
  for (const ende = Date.now() + GEDULD; Date.now() < ende;) {
    const antwort = await frage();
    if (antwort) return antwort;
    await new Promise((weiter) => setTimeout(weiter, 50));
  }
  throw new Error(`It never came to: ${was}`);
}

/** Until the page has taken in what the mouse did. */
export const gezeichnet = (seite) =>
  seite.evaluate(() => new Promise((r) => requestAnimationFrame(() => requestAnimationFrame(() => r()))));

/** Keeps the page waiting for the answers to a command until the returned function is called. */
export async function halteAuf(seite, befehl) {
  const muster = `**/aufruf/${befehl}*`;
  let weiter;
  const frei = new Promise((los) => (weiter = los));
  await seite.route(muster, async (weg) => {
    await frei;
    await weg.continue().catch(() => undefined);
  });
  return async () => {
    weiter();
    await seite.unroute(muster);
  };
}

/** A press that comes now was made at this time (null: now). No machine is quick or slow enough for the right moment. */
export const druecktUm = (seite, ms) =>
  seite.evaluate((zeit) => {
    globalThis.echteZeit ??= Object.getOwnPropertyDescriptor(Event.prototype, "timeStamp");
    const gestellt = { configurable: true, get: () => zeit };
    Object.defineProperty(Event.prototype, "timeStamp", zeit === null ? globalThis.echteZeit : gestellt);
  }, ms);

/**
 * A button that says yes to what others have prepared has to stand still before it is pressed. Playwright would scroll
 * to it again and again while it waits.
 */
export const istBereit = (knopf) => knopf.and(knopf.page().locator(":not([aria-disabled])")).waitFor();

/** What offers to undo something stands for seconds only. From now on it stays long enough for a busy machine. */
export const angeboteBleiben = (seite) =>
  seite.evaluate(() => {
    const uhr = window.setTimeout;
    window.setTimeout = (tu, ms, ...mehr) => uhr(tu, ms === 5_000 || ms === 10_000 ? 120_000 : ms, ...mehr);
  });

/** Runs a program that talks in lines of JSON; each line goes to `hoere`. */
export function starte(name, argumente, umgebung, hoere) {
  const prozess = spawn(join(BIN, name), argumente, {
    env: { ...process.env, ...umgebung },
    stdio: ["pipe", "pipe", process.env.LAUT ? "inherit" : "ignore"],
  });
  const erste = new Promise((fertig, gescheitert) => {
    let da = false;
    createInterface(prozess.stdout).on("line", (zeile) => {
      const wert = JSON.parse(zeile);
      if (da) hoere?.(wert);
      else fertig(wert);
      da = true;
    });
    prozess.on("exit", (code) => gescheitert(new Error(`${name} ended with ${code}`)));
    prozess.on("error", gescheitert);
  });
  const ende = new Promise((fertig) => prozess.on("exit", (code, signal) => fertig(code ?? signal)));
  let sollEnden = false;
  return {
    erste,
    ende,
    solltEnden: () => sollEnden,
    pid: prozess.pid,
    schreibe: (wert) => prozess.stdin.write(`${JSON.stringify(wert)}\n`),
    async toete(signal = "SIGKILL") {
      sollEnden = true;
      prozess.kill(signal);
      await ende;
    },
    /** As a computer that sleeps. */
    async friere(ms) {
      prozess.kill("SIGSTOP");
      await new Promise((weiter) => setTimeout(weiter, ms));
      prozess.kill("SIGCONT");
    },
    async beende() {
      sollEnden = true;
      prozess.stdin.end();
      const uhr = setTimeout(() => prozess.kill("SIGKILL"), 60_000);
      await ende;
      clearTimeout(uhr);
    },
  };
}

/** Asks a program something, and fails when it ends by itself or never answers. `stelle` gets what to do with the answer. */
export function fragen(programm, was, stelle) {
  let uhr;
  return new Promise((fertig, gescheitert) => {
    uhr = setTimeout(() => gescheitert(new Error(`The program never answered: ${was}`)), GEDULD);
    void programm.ende.then((wie) => {
      clearTimeout(uhr);
      if (!programm.solltEnden()) gescheitert(new Error(`The program ended with ${wie}, asked for: ${was}`));
    });
    stelle(fertig);
  }).finally(() => clearTimeout(uhr));
}

// Tests that start at the same moment never try the same ports.
let versuch = process.pid;

/**
 * A free port among the 10,000 from `ab` on. Below 32,000 the system gives none to others, so that this one is still
 * free when the program starts again.
 */
export const freierPort = (ab) =>
  bis(() => {
    const port = ab + (versuch++ % 10_000);
    return new Promise((fertig) => {
      const frager = createServer();
      frager.once("error", () => fertig(null));
      frager.listen(port, "127.0.0.1", () => frager.close(() => fertig(port)));
    });
  }, "a free port");

export const starteBrowser = () =>
  chromium.launch({
    executablePath: execFileSync("sh", ["-c", "command -v chromium"], {
      encoding: "utf8",
    }).trim(),
    args: ["--no-sandbox", "--use-fake-device-for-media-stream"], // its microphone beeps every second
    // Users have them, and they take room.
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });

/**
 * `schneller`: by this factor the pauses of the program's background tasks are shorter.
 * `neben`: another program, whose servers this one uses, as on a second computer. It ends first.
 * `erinnert`: what is due stands in the bell, as users have it. It depends on the hour, and its title on the weekday.
 */
export async function starteProgramm({
  nachrichten = 60,
  kontakte = 70,
  schneller = 1,
  neben,
  erinnert = false,
} = {}) {
  const daten = await mkdtemp(join(tmpdir(), "tamrek-ui-"));
  const angebot = join(daten, "angebot");
  await mkdir(angebot);
  const server = neben
    ? null
    : starte("tamrek-gegenstellen", [
        ...["--nachrichten", nachrichten, "--kontakte", kontakte],
        ...["--dateien", angebot],
      ]);
  const gegenstellen = neben?.gegenstellen ?? (await server.erste);

  const seitenport = await freierPort(11_000);
  const agentenport = await freierPort(21_000);
  const offen = new Map();
  let nummer = 0;
  let endet = false;
  const starteKern = () =>
    starte(
      "tamrek-probe",
      [
        "--ca",
        gegenstellen.ca,
        "--graph",
        gegenstellen.graph,
        "--identity",
        gegenstellen.identity,
        "--faster",
        schneller,
        "--agents",
        agentenport,
        "--serve", // only at the same address do pages find what they have kept
        seitenport,
      ],
      { XDG_DATA_HOME: daten },
      (antwort) => {
        offen.get(antwort.id)?.(antwort);
        offen.delete(antwort.id);
      },
    );
  let programm = starteKern();
  const { serve } = await programm.erste;
  const frage = (zeile) =>
    fragen(programm, zeile.cmd ?? "events", (fertig) => {
      const id = ++nummer;
      offen.set(id, fertig);
      programm.schreibe({ id, ...zeile });
    });

  const alles = async (cmd, args) => (await frage({ cmd, args })).ok;

  const browser = await starteBrowser();
  const kontext = await browser.newContext({
    viewport: { width: 1440, height: 900 },
    locale: "de-DE",
  });
  kontext.setDefaultTimeout(GEDULD);
  // A window's calls arrive in their order, and those that it makes while it closes arrive, too. A browser's need numbers
  // for the one and `keepalive` for the other.
  await kontext.addInitScript(() => {
    const { fetch } = globalThis;
    const seite = Math.random().toString(36).slice(2);
    let nummer = 0;
    let keepalive = false;
    const schliesst = () => {
      keepalive = true;
      setTimeout(() => (keepalive = false)); // the user may stay
    };
    addEventListener("beforeunload", schliesst, true);
    globalThis.fetch = (wohin, optionen) => {
      if (!/^\/aufruf\//.test(wohin)) return fetch(wohin, optionen);
      const headers = { ...optionen?.headers, Folge: `${seite} ${++nummer}` };
      return fetch(wohin, { ...optionen, headers, keepalive });
    };
    const merke = ({ clientX: x, clientY: y }) => (globalThis.gedrueckt = { x, y, um: performance.now() });
    addEventListener("pointerdown", merke, true);
  });
  const klagen = [];
  kontext.on("page", (seite) => {
    wieEineHand(seite);
    seite.on("pageerror", (e) => klagen.push(String(e)));
  });

  // The servers' own certificate: only their control calls go this way.
  const steuere = async (was, inhalt, methode = inhalt ? "POST" : "GET", dienst = gegenstellen.ews) => {
    const stelle = was === "identity" ? gegenstellen.identity : dienst;
    const adresse = new URL(`/_control/${was}`, stelle).href;
    const antwort = await steuerung.request.fetch(adresse, {
      method: methode,
      data: inhalt,
      timeout: GEDULD,
    });
    return antwort.json();
  };
  const steuerung = await browser.newContext({ ignoreHTTPSErrors: true });

  return {
    gegenstellen,
    /** Where agents find the program once they may. */
    agentenport,
    /** The folder with the program's files. */
    daten: join(daten, "TAMREK"),
    /** The simulated servers give out what lies in it, at `gegenstellen.files`. */
    angebot,
    kontext,
    /** What went wrong in the pages without anybody catching it. */
    klagen,
    steuere,
    /** What the window would have shown or opened since the last call. */
    ereignisse: async () => (await frage({ events: true })).events,
    async rufe(cmd, args = {}) {
      const { ok, err } = await frage({ cmd, args });
      if (err !== undefined) throw new Error(`${cmd}: ${JSON.stringify(err)}`);
      return ok;
    },
    /** What the user would do in the system's browser, which the program has just opened. */
    async imBrowser() {
      const da = await bis(async () => (await this.ereignisse()).find((e) => e.art === "im_system"));
      const seite = await steuerung.newPage();
      await seite.goto(da.ziel);
      return seite;
    },
    friere: (ms) => programm.friere(ms),
    /** What was typed or ordered and isn't done yet, as far as a killed program leaves it: its sheets on the disk. */
    async hinterlassenes() {
      const ordner = join(daten, "TAMREK", "angefangen");
      const namen = (await readdir(ordner).catch(() => [])).filter((name) => name.endsWith(".json"));
      const blaetter = await Promise.all(
        namen.map((name) => readFile(join(ordner, name), "utf8").catch(() => "")),
      );
      return blaetter.filter(Boolean).map((blatt) => JSON.parse(blatt));
    },
    /** Until these words, typed in some window, are where a killed program leaves them; or until they are gone. */
    behalten(worte, da = true) {
      const hat = (blaetter) => JSON.stringify(blaetter).includes(worte);
      const steht = async () =>
        hat(await this.hinterlassenes()) || (!da && hat(await alles("angefangenes", { anfang: "" })));
      return bis(async () => (await steht()) === da, `${worte} ${da ? "kept" : "forgotten"}`);
    },
    /**
     * Ends the program with all its windows, as a power cut would, and starts it again on the same data. A page that
     * stayed would take the news from the one that stands in its window afterwards.
     */
    async starteNachAbsturz(dazwischen = async () => undefined) {
      await Promise.all(kontext.pages().map((seite) => seite.close()));
      await programm.toete();
      await dazwischen();
      programm = starteKern();
      await programm.erste;
    },
    async verbinde() {
      await this.rufe("exchange_verbinden", {
        server: gegenstellen.ews,
        adresse: gegenstellen.address,
        benutzer: gegenstellen.address,
        kennwort: gegenstellen.password,
        windowsAnmeldung: false,
        aufbewahrungTage: 0,
      });
      await this.holeErstmals();
    },
    async holeErstmals() {
      if (!erinnert) await this.rufe("erinnerung_einstellen", { minuten: -1 });
      await this.holeZubehoer();
    },
    /** Contacts, appointments, tasks and notes come after the mail. */
    holeZubehoer() {
      return this.rufe("sync_zubehoer", { konto: gegenstellen.address });
    },
    async oeffneHauptfenster() {
      const seite = await kontext.newPage();
      await seite.goto(serve);
      return seite;
    },
    /** The main window as soon as mail stands in it. */
    async oeffnePosteingang() {
      const seite = await this.oeffneHauptfenster();
      // It comes back with the view that was shown last.
      await seite
        .getByRole("navigation", { name: "Ansichten" })
        .getByRole("button", { name: "E-Mail" })
        .click();
      await seite.locator(".qd-zeile").first().waitFor();
      return seite;
    },
    /** The main window as soon as a new message of Jonas Weidner stands in it, and the message's row. */
    async oeffneMitMail(subject, text) {
      await this.steuere("deliver", {
        to: gegenstellen.address,
        from: "jonas.weidner@fremd.example",
        name: "Jonas Weidner",
        subject,
        text,
      });
      const seite = await this.oeffneHauptfenster();
      await seite.getByRole("button", { name: "Abgleichen" }).click();
      const zeile = seite.locator(".qd-zeile", { hasText: subject }).first();
      await zeile.waitFor();
      return { seite, zeile };
    },
    /** The window that `tu` makes the program open. `bereit`: from a page that was kept ready for it. */
    async neuesFenster(tu, { bereit = false, ...groesse } = {}) {
      await this.ereignisse();
      await tu();
      const da = await bis(async () => (await this.ereignisse()).find((e) => e.art === "fenster_offen"));
      const seite = await kontext.newPage();
      // As when the user closes it.
      seite.on("close", () => {
        if (!endet) void frage({ cmd: "fenster_schliessen", window: da.fenster });
      });
      await seite.setViewportSize({ width: 1080, height: 780, ...groesse });
      const zeige = (was) =>
        seite.goto(`${new URL(was, serve).href}&window=${encodeURIComponent(da.fenster)}`);
      if (!bereit) await zeige(da.seite);
      else {
        await zeige("index.html?fenster=vorrat");
        // What it draws at first is gone again a second later; this stays.
        await seite.locator(".qd-meldungen").waitFor({ state: "attached" });
        await seite.evaluate(async (was) => {
          const e = new CustomEvent("qd-fenster", { cancelable: true, detail: { seite: was } });
          document.dispatchEvent(e);
          await e.detail.steht;
        }, da.seite);
      }
      return seite;
    },
    async beende() {
      endet = true;
      await browser.close();
      await programm.beende();
      await server?.beende();
      await rm(daten, { recursive: true, force: true });
    },
  };
}

/** On the settings page for connections: the simulated customer register with one tool that reads a customer. */
export async function kundenregisterAnbinden(seite, gegenstellen) {
  const knopf = (name) => seite.getByRole("button", { name, exact: true });
  await knopf("Verbindung hinzufügen").click();
  await seite.getByRole("menuitem", { name: "Über eine REST-Schnittstelle" }).click();
  await seite.getByLabel("Name", { exact: true }).fill("Kunden");
  await seite.getByLabel("Basisadresse").fill(gegenstellen.customers);
  await seite.getByLabel("Zugangsschlüssel").fill(gegenstellen.customers_key);
  await knopf("Werkzeug hinzufügen").click();
  await seite.getByLabel("Beschreibung").fill("Liest einen Kunden.");
  await seite.getByLabel("Pfad", { exact: true }).fill("kunden/{nummer}");
  await knopf("Speichern").click();
}

/** Connecting the same mailbox over either kind of server. */
export const anmelden = {
  Exchange: (p) => p.verbinde(),
  async "Microsoft 365"(p) {
    const verbunden = p.rufe("konto_verbinden", {
      adresse: p.gegenstellen.address,
      aufbewahrungTage: 0,
    });
    await (await p.imBrowser()).close();
    await verbunden;
    await p.holeErstmals();
  },
};
