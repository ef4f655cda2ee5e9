import { flushSync } from "react-dom";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { melde } from "../../teile/Meldungen";
import type { Plugin, Pluginbeitrag } from "../../typenDienste";

/** A page that a plugin brings along, and where it is shown. */
export interface Gast extends Omit<Pluginbeitrag, "ort"> {
  /** "spamfilter": instead of the program's own page in the settings. */
  ort: Pluginbeitrag["ort"] | "spamfilter";
  /** The id of the plugin; the page's own is only unique there. */
  plugin: string;
  ursprung: string;
  /** More for the page's address. */
  angaben?: Record<string, string>;
}

const SPAMFILTER = "sperr-werk";

/** Over HTTP, where a browser shows the program, each plugin has a host name of its own instead of a scheme. */
export function ursprungHier(ursprung: string): string {
  if (!location.protocol.startsWith("http")) return ursprung;
  return ursprung.replace(/^(\w+):\/\/localhost$/, `http://$1.localhost:${location.port}`);
}

/** The spam filter's plugin comes without a list of its pages. */
function spamfilterseiten({ kennung, ui, ursprung }: Plugin): Gast[] {
  if (kennung !== SPAMFILTER || ui) return [];
  const seite = { plugin: kennung, ursprung, titel: "Quarantäne", icon: "shield-check", seite: "index.html" };
  return [
    { ...seite, id: "quarantaene", ort: "sidebar" },
    { ...seite, id: "spamfilter", ort: "spamfilter", angaben: { ansicht: "einstellungen" } },
  ];
}

function seitenVon(plugin: Plugin): Gast[] {
  const eigene = plugin.ui?.beitraege ?? [];
  const { kennung, ursprung } = plugin;
  return [...eigene.map((b) => ({ ...b, plugin: kennung, ursprung })), ...spamfilterseiten(plugin)];
}

/** The plugins whose pages can be shown. Pages of one origin that two claim belong to neither. */
export function gastgeberliste(alle: readonly Plugin[]): Plugin[] {
  const brauchbar = alle
    .filter((p) => p.ursprung && !p.klage)
    .map((p) => ({ ...p, ursprung: ursprungHier(p.ursprung) }));
  return brauchbar.filter((p) => brauchbar.every((q) => q === p || q.ursprung !== p.ursprung));
}

export const plugins = speicher<readonly Plugin[]>([]);
export const gaeste = speicher<readonly Gast[]>([]);

/** Plugins name icons that the program itself doesn't use. The style sheet knows only those; see vite.config.ts. */
function holeAlleIkonen(): void {
  if (!import.meta.env.PROD || document.getElementById("qd-ikonen")) return;
  const blatt = document.createElement("link");
  Object.assign(blatt, { id: "qd-ikonen", rel: "stylesheet", href: "./ikonen.css" });
  document.head.append(blatt);
}

export async function ladeGaeste(): Promise<void> {
  const alle = gastgeberliste(await befehle.plugin_liste().catch(() => []));
  if (alle.length) holeAlleIkonen();
  plugins.setze(alle);
  gaeste.setze(alle.flatMap(seitenVon));
}

/** Shows the pages of these plugins no longer, and says why: „Name“ has done something. */
export function weiseAb(fort: readonly string[], warum: string): void {
  flushSync(() => gaeste.setze((alle) => alle.filter((g) => !fort.includes(g.plugin))));
  for (const { kennung, name } of plugins.lies())
    if (fort.includes(kennung)) melde(`„${name}“ ${warum} und wird nicht mehr gezeigt.`, "fehler");
}
