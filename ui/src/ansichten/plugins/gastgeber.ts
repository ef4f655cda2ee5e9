import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { engpass } from "../../grund/engpass";
import type { Plugin } from "../../typenDienste";
import { arbeitskonto } from "../../zustand/postfach";
import { merkeSpamfilter } from "../post/spamfilter";
import { bewacheFokus } from "./fokuswache";
import { ladeGaeste, plugins, weiseAb } from "./gaeste";
import { bitteZustimmen } from "./Zustimmung";

// What the pages of plugins can ask for. They talk to the window by messages and reach nothing else of the
// program. Their side of it is public/_tamrek/sdk.js.

interface Bitte {
  tamrek: 1;
  marke: string;
  art: unknown;
  name: unknown;
  argumente: unknown;
}

const FARBEN = "bg0 bg1 bg2 sel fg fg2 fg3 fgPostfach fgOrdner fgOrdnerAn bd bdS hover ac bad".split(" ");
const MASSE = ["rowPy", "colPx", "secGap", "sideW", "fsList"];

function gestaltung() {
  const wurzel = document.documentElement;
  const stil = getComputedStyle(wurzel);
  const lies = (namen: string[]) =>
    Object.fromEntries(namen.map((name) => [name, stil.getPropertyValue(`--${name}`).trim()]));
  const farben = lies(FARBEN);
  return {
    art: "tamrek-design",
    farben: { ...farben, bg: farben.bg0 },
    masse: lies(MASSE),
    theme: wurzel.dataset.theme === "light" ? "light" : "dark",
  };
}

/** Gives a page the colours and sizes of the program. */
export function gestalte(rahmen: HTMLIFrameElement): void {
  const plugin = plugins.lies().find((p) => p.kennung === rahmen.dataset.tamrekPlugin);
  if (plugin) rahmen.contentWindow?.postMessage(gestaltung(), plugin.ursprung);
}

const alleRahmen = () => [...document.querySelectorAll<HTMLIFrameElement>("iframe[data-tamrek-plugin]")];

let gemeldet = "[]";

/** Tells the program whom this window shows, so that it can name who keeps the window from answering. */
export function meldeGezeigte(): void {
  const gezeigt = [...new Set(alleRahmen().map((r) => r.dataset.tamrekPlugin ?? ""))].sort();
  if (JSON.stringify(gezeigt) === gemeldet) return;
  gemeldet = JSON.stringify(gezeigt);
  befehle.plugin_gezeigt({ plugins: gezeigt }).catch(() => (gemeldet = ""));
}

/** By plugin: one that calls in a loop waits for itself, and nobody else for it. */
const durchlaesse = new Map<string, ReturnType<typeof engpass>>();
const RUFE_ZUGLEICH = 6;

function durchlass({ kennung }: Plugin): ReturnType<typeof engpass> {
  const da = durchlaesse.get(kennung) ?? engpass(RUFE_ZUGLEICH);
  durchlaesse.set(kennung, da);
  return da;
}

async function rufe(plugin: Plugin, rahmen: HTMLIFrameElement, name: unknown, argumente: unknown) {
  if (typeof name !== "string") throw new Error("Ohne Werkzeugnamen geht das nicht.");
  const ruf = {
    plugin: plugin.kennung,
    werkzeug: name,
    argumente: (argumente ?? {}) as Record<string, unknown>,
    postfach: arbeitskonto(),
  };
  let { ergebnis, rueckfrage } = await durchlass(plugin)(() => befehle.werkzeug_rufen(ruf));
  if (rueckfrage) {
    const { marke, text, argumente: gezeigt } = rueckfrage;
    // Who has left the page meanwhile has not asked for it.
    const ja =
      rahmen.isConnected && (await bitteZustimmen({ plugin, werkzeug: name, text, argumente: gezeigt }));
    ({ ergebnis } = await befehle.werkzeug_freigeben({ marke, ja }));
  }
  if (name.startsWith("quarantaene.")) merkeVerbindung(name, ergebnis);
  return ergebnis;
}

/** Whether mail can be reported to the spam filter is up to its page, too. */
function merkeVerbindung(werkzeug: string, ergebnis: unknown): void {
  if (werkzeug === "quarantaene.trennen") merkeSpamfilter("");
  else if (typeof ergebnis === "object" && ergebnis && "server" in ergebnis)
    merkeSpamfilter(String(ergebnis.server));
}

function antworte(plugin: Plugin, rahmen: HTMLIFrameElement, { art, name, argumente }: Bitte): unknown {
  switch (art) {
    case "ansicht":
      return gestaltung();
    case "kontext":
      return plugin.rechte.some(([recht]) => recht === "mail-lesen")
        ? JSON.parse(rahmen.dataset.pluginContext ?? "{}")
        : {};
    case "werkzeuge":
      return durchlass(plugin)(() => befehle.werkzeug_liste({ plugin: plugin.kennung }));
    case "rufen":
      return rufe(plugin, rahmen, name, argumente);
    default:
      throw new Error("Das gibt es hier nicht.");
  }
}

function istBitte(daten: unknown): daten is Bitte {
  return (
    typeof daten === "object" &&
    daten !== null &&
    "tamrek" in daten &&
    daten.tamrek === 1 &&
    "marke" in daten &&
    typeof daten.marke === "string"
  );
}

/** By plugin, how many requests wait for their answer. Who goes on asking all the same leaves the window no time. */
const offene = new Map<string, number>();
const OFFENE_HOECHSTENS = 5000;

function zaehle({ kennung }: Plugin, mehr: 1 | -1): number {
  const offen = (offene.get(kennung) ?? 0) + mehr;
  offene.set(kennung, offen);
  return offen;
}

async function beiNachricht({ source, origin, data }: MessageEvent<unknown>): Promise<void> {
  const plugin = plugins.lies().find((p) => p.ursprung === origin);
  if (!plugin || !istBitte(data)) return;
  // A page can lead its frame to a page of another plugin, which then is not at its place.
  const rahmen = alleRahmen().find((r) => r.contentWindow === source);
  if (!rahmen || rahmen.dataset.tamrekPlugin !== plugin.kennung) return;
  if (zaehle(plugin, 1) > OFFENE_HOECHSTENS)
    return weiseAb([plugin.kennung], "hat QXV Vemra mit Anfragen überhäuft");
  const sende = (antwort: object) =>
    (source as Window).postMessage({ tamrek: 1, marke: data.marke, ...antwort }, origin);
  try {
    sende({ ok: true, wert: await antworte(plugin, rahmen, data) });
  } catch (e) {
    const eigener = e instanceof Error && e.constructor === Error;
    sende({ ok: false, fehler: eigener ? e.message : fehlertext(e) });
  } finally {
    setTimeout(() => zaehle(plugin, -1)); // after the messages that are there already
  }
}

/** Shows the plugins' pages in this window and answers them. */
export function starteGastgeber(): () => void {
  void ladeGaeste();
  const hoere = (e: MessageEvent<unknown>) => void beiNachricht(e);
  const waechter = new MutationObserver(() => alleRahmen().forEach(gestalte));
  addEventListener("message", hoere);
  waechter.observe(document.documentElement, { attributes: true });
  const fokusEnde = bewacheFokus();
  return () => {
    fokusEnde();
    removeEventListener("message", hoere);
    waechter.disconnect();
  };
}
