// What an answer consists of: text, and fenced blocks whose content has a form of its own. All of it comes from
// the model: data without exactly the expected form is shown in words, and other blocks as the text that they are.

import { UMKEHR } from "../../grund/namen";
import { kurzzeit, ortsform, TAG_MS, tagesform } from "../../grund/zeit";
import { ganzeEintraege, unfertig } from "./unfertig";

export interface Kennzahl {
  titel: string;
  wert: string;
  hinweis: string;
}

export interface Diagramm {
  art: "balken" | "linie";
  titel: string;
  einheit: string;
  werte: { name: string; wert: number }[];
}

type Kartenart = "mail" | "kontakt" | "termin" | "dokument" | "notiz" | "anderes";

export interface Karte {
  art: Kartenart;
  kennung: string;
  konto: string;
  /** Web address of a document. */
  url: string | null;
  titel: string;
  /** Sender, company or place. */
  unter: string;
  text: string;
  zeit: string;
  anhang: boolean;
}

/** What the assistant did on its own when an answer told it. */
export interface Hintergrundstand {
  aktiv: boolean;
  proaktiv: boolean;
  aufrufe: number;
  tageslimit: number;
  /** Why it stands still; "": it doesn't. */
  steht: string;
  getan: { werkzeug: string; argumente: unknown; was: string; grund: string | null; zeit: number }[];
  offen: { id: number; werkzeug: string; argumente: unknown; was: string }[];
}

export type Block =
  | { art: "text"; text: string }
  | { art: "roh"; text: string }
  /** A block that is still being written. */
  | { art: "entsteht" }
  | { art: "kennzahlen"; werte: Kennzahl[] }
  | { art: "diagramm"; diagramm: Diagramm }
  | { art: "karten"; karten: Karte[] }
  | { art: "vorschlaege"; saetze: string[] }
  /** `ids`: those that there were then; null: as it is now. */
  | { art: "regeln"; ids: number[] | null }
  | { art: "hintergrund"; damals: Hintergrundstand | null };

type Angaben = Record<string, unknown>;

export function istObjekt(wert: unknown): wert is Angaben {
  return typeof wert === "object" && wert !== null && !Array.isArray(wert);
}

export function liesJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const text = (wert: unknown): string =>
  typeof wert === "string"
    ? wert.replace(UMKEHR, "").trim()
    : typeof wert === "number"
      ? wert.toLocaleString("de-DE")
      : "";

/** Models also put a number into quotes, and then often write it for people: "1.234,5 €". */
function zahl(wert: unknown): number | null {
  if (typeof wert === "number") return Number.isFinite(wert) ? wert : null;
  const ziffern = typeof wert === "string" ? /^[^\d.,-]*(-?\d[\d.,]*)[^\d]*$/.exec(wert)?.[1] : undefined;
  if (!ziffern) return null;
  const deutsch = ziffern.includes(",") || /^-?\d{1,3}(\.\d{3})+$/.test(ziffern);
  const gelesen = Number(deutsch ? ziffern.replaceAll(".", "").replace(",", ".") : ziffern);
  return Number.isFinite(gelesen) ? gelesen : null;
}

/** The entries, when there are some, not too many, and all of them can be read. */
function liste<T>(wert: unknown, hoechstens: number, lies: (e: unknown) => T | null): T[] | null {
  if (!Array.isArray(wert) || wert.length < 1 || wert.length > hoechstens) return null;
  const gelesen = wert.map(lies);
  return gelesen.includes(null) ? null : (gelesen as T[]);
}

function zeitpunkt(wert: unknown): number | null {
  const ms = typeof wert === "number" ? wert : typeof wert === "string" && wert ? Date.parse(wert) : NaN;
  return Number.isFinite(ms) && Math.abs(ms) < 8e15 ? ms : null;
}

/** A time as the list shows it; what is none stays as it was written. */
function zeit(wert: unknown): string {
  const ms = zeitpunkt(wert);
  return ms === null ? text(wert) : kurzzeit(ms);
}

const TAG = { weekday: "short", day: "numeric", month: "short" } as const;
const tag = ortsform(TAG);
const ganzerTag = tagesform(TAG);
const uhr = ortsform({ hour: "2-digit", minute: "2-digit" });

/** When an appointment is. Whole days lie between UTC midnights. */
function spanne(beginn: unknown, ende: unknown): string {
  const von = zeitpunkt(beginn);
  const bis = zeitpunkt(ende) ?? von;
  if (von === null || bis === null) return text(beginn);
  const ohneZeit = typeof beginn === "string" && !beginn.includes("T");
  if (ohneZeit || (bis > von && von % TAG_MS === 0 && bis % TAG_MS === 0)) {
    const tage = [von, Math.max(von, bis - 1)].map((ms) => ganzerTag.format(ms));
    return [...new Set(tage)].join(" – ");
  }
  const anfang = `${tag.format(von)}, ${uhr.format(von)}`;
  if (bis <= von) return anfang;
  return `${anfang} – ${(bis - von < TAG_MS ? uhr : tag).format(bis)}`;
}

const reihe = (...teile: unknown[]) => teile.map(text).filter(Boolean).join(" · ");

const KARTEN: Record<Kartenart, (k: Angaben) => Partial<Karte>> = {
  mail: (k) => ({
    titel: text(k.betreff) || "(ohne Betreff)",
    unter: text(k.von),
    zeit: zeit(k.datum),
    text: text(k.vorschau),
    anhang: k.anhang === true,
  }),
  kontakt: (k) => ({
    titel: text(k.name) || text(k.email),
    unter: text(k.firma),
    text: reihe(k.email, k.telefon),
  }),
  termin: (k) => ({ titel: text(k.titel), unter: spanne(k.beginn, k.ende), text: text(k.ort) }),
  // The model names the address, and may have put into it what it has read. So the card says who gets that.
  dokument: (k) => {
    const url = webadresse(k.url);
    return { titel: text(k.name), unter: reihe(k.typ, k.groesse, url && new URL(url).host), url };
  },
  notiz: (k) => ({ titel: text(k.titel) || "(ohne Titel)", text: text(k.text), zeit: zeit(k.datum) }),
  // Models also make cards of tasks and the like. They say what they are, and lead nowhere.
  anderes: (k) => ({ titel: text(k.titel) || text(k.name), unter: text(k.faellig), kennung: "" }),
};

export function webadresse(wert: unknown): string | null {
  if (typeof wert !== "string") return null;
  const url = URL.canParse(wert) ? new URL(wert) : null;
  return url && (url.protocol === "https:" || url.protocol === "http:") ? url.href : null;
}

function karte(k: unknown): Karte | null {
  if (!istObjekt(k) || typeof k.art !== "string") return null;
  const art = Object.hasOwn(KARTEN, k.art) ? (k.art as Kartenart) : "anderes";
  if (art === "anderes" && !text(k.titel) && !text(k.name)) return null;
  return {
    art,
    kennung: typeof k.kennung === "string" ? k.kennung : "",
    konto: typeof k.konto === "string" ? k.konto : "",
    url: null,
    titel: "",
    unter: "",
    text: "",
    zeit: "",
    anhang: false,
    ...KARTEN[art](k),
  };
}

/** What the program needs to find an entry. */
const NUR_TECHNISCH = new Set(["art", "kennung", "konto"]);

/** A line for each entry, with all that it says. */
function inWorten(wert: unknown): string[] {
  if (Array.isArray(wert)) return wert.flatMap(inWorten);
  if (!istObjekt(wert)) return [text(wert)].filter(Boolean);
  const teile = Object.entries(wert).flatMap(([name, w]) => (NUR_TECHNISCH.has(name) ? [] : [w]));
  return [reihe(...teile), ...teile.filter((w) => typeof w === "object").flatMap(inWorten)].filter(Boolean);
}

/** Data that has another form than was asked for, or whose end is missing. Nobody wants to read JSON. */
function ohneForm(inhalt: string): Block {
  const ganzes = liesJson(inhalt) ?? liesJson(ganzeEintraege(inhalt) ?? "");
  if (ganzes !== undefined)
    return {
      art: "text",
      text: inWorten(ganzes)
        .map((z) => `- ${z}`)
        .join("\n"),
    };
  const abgerissen = /^\s*[[{]/.test(inhalt);
  return { art: "text", text: abgerissen ? "(Hier fehlt etwas: Die Antwort brach ab.)" : inhalt };
}

/** A click must never be the yes to something: approvals have buttons of their own, below what they allow. */
const FREIGABE =
  /freigabe[\s!,.:]*[-+]?\d|^[\s!,.:]*((ja|bitte|senden|freigeben|bestätigen|ausführen)([\s!,.:]+|$))+$/i;

const FORMEN: Record<string, (inhalt: string) => Block | null> = {
  kennzahlen: (inhalt) => {
    const werte = liste(liesJson(inhalt), 6, (k): Kennzahl | null =>
      istObjekt(k) && text(k.wert)
        ? { titel: text(k.titel), wert: text(k.wert), hinweis: text(k.hinweis) }
        : null,
    );
    return werte && { art: "kennzahlen", werte };
  },
  diagramm: (inhalt) => {
    const d = liesJson(inhalt);
    if (!istObjekt(d) || (d.art !== "balken" && d.art !== "linie")) return null;
    const werte = liste(d.werte, 12, (w) => {
      const wert = istObjekt(w) ? zahl(w.wert) : null;
      return istObjekt(w) && wert !== null ? { name: text(w.name), wert } : null;
    });
    return (
      werte && {
        art: "diagramm",
        diagramm: { art: d.art, titel: text(d.titel), einheit: text(d.einheit), werte },
      }
    );
  },
  karten: (inhalt) => {
    // Asked for are eight at most. Whoever has eleven appointments tomorrow has to see all of them.
    const karten = liste(liesJson(inhalt), 50, karte);
    return karten && { art: "karten", karten };
  },
  vorschlaege: (inhalt) => {
    const saetze = [liesJson(inhalt)]
      .flat()
      .filter((s): s is string => typeof s === "string" && s.trim() !== "");
    return { art: "vorschlaege", saetze: saetze.filter((s) => !FREIGABE.test(s)).slice(0, 4) };
  },
  // The program has filled these two when it stored the answer.
  regeln: (inhalt) => {
    if (!inhalt.trim()) return { art: "regeln", ids: null };
    const ids = liesJson(inhalt);
    return Array.isArray(ids) && ids.every(Number.isInteger) ? { art: "regeln", ids: ids as number[] } : null;
  },
  hintergrund: (inhalt) => {
    if (!inhalt.trim()) return { art: "hintergrund", damals: null };
    const s = liesJson(inhalt);
    if (!istObjekt(s) || !Array.isArray(s.getan) || !Array.isArray(s.offen)) return null;
    return {
      art: "hintergrund",
      damals: {
        aktiv: s.aktiv === true,
        proaktiv: s.proaktiv === true,
        aufrufe: Number(s.aufrufe) || 0,
        tageslimit: Number(s.tageslimit) || 0,
        steht: text(s.steht),
        getan: s.getan.filter(istObjekt).map((g) => ({
          werkzeug: text(g.werkzeug),
          argumente: { kennung: g.neues !== true },
          was: text(g.was),
          grund: text(g.grund) || null,
          zeit: zeitpunkt(g.zeit) ?? 0,
        })),
        offen: s.offen.filter(istObjekt).map((o) => ({
          id: Number(o.id) || 0,
          werkzeug: text(o.werkzeug),
          argumente: { kennung: o.neues !== true },
          was: text(o.was),
        })),
      },
    };
  },
};

/** Splits an answer at its fenced blocks. `entsteht`: more of it is to come. */
export function bloecke(antwort: string, entsteht = false): Block[] {
  const fertig: Block[] = [];
  const schreibe = (zeilen: string[]) => {
    const t = zeilen.join("\n");
    if (t.trim()) fertig.push({ art: "text", text: t });
  };
  let zeilen: string[] = [];
  let zaun: { name: string; marke: string } | null = null;
  const schliesse = (offen: boolean) => {
    const inhalt = zeilen.join("\n");
    const form = Object.hasOwn(FORMEN, zaun!.name) ? FORMEN[zaun!.name] : undefined;
    if (form && offen) {
      // Cards come one by one, the other kinds all at once: their parts share the place.
      const ganze = zaun!.name === "karten" ? ganzeEintraege(inhalt) : null;
      const karten = ganze && form(ganze);
      if (karten) fertig.push(karten);
      fertig.push({ art: "entsteht" });
    } else fertig.push(form ? (form(inhalt) ?? ohneForm(inhalt)) : { art: "roh", text: inhalt });
    zaun = null;
    zeilen = [];
  };
  const alle = antwort.replaceAll("\r\n", "\n").split("\n");
  for (const [i, zeile] of alle.entries()) {
    const marke = /^ {0,3}(`{3,}|~{3,}(?!~))([^`]*)$/.exec(zeile);
    if (zaun) {
      const zu = /^ {0,3}(`{3,}|~{3,})\s*$/.exec(zeile)?.[1];
      if (zu?.startsWith(zaun.marke)) schliesse(false);
      else zeilen.push(zeile);
      // The empty blocks also come in one line.
    } else if (/^ {0,3}```(regeln|hintergrund)\s*```\s*$/.test(zeile)) {
      schreibe(zeilen);
      zeilen = [];
      fertig.push(FORMEN[zeile.includes("regeln") ? "regeln" : "hintergrund"]!("")!);
      // The name of a block may still grow.
    } else if (marke && !(entsteht && i === alle.length - 1)) {
      schreibe(zeilen);
      zeilen = [];
      zaun = { name: marke[2]!.trim().toLowerCase(), marke: marke[1]! };
    } else zeilen.push(zeile);
  }
  if (zaun) schliesse(entsteht);
  else schreibe(entsteht ? unfertig(zeilen) : zeilen);
  return fertig;
}
