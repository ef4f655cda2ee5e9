// What an approval card shows: everything that will be done, in the words of the user.

import type { Aktion } from "../../typenAssistent";
import { groesse } from "../../grund/text";
import { mitternacht, uhrzeit, utcTag, vollesDatum, zeitraum } from "../../grund/zeit";
import { tageVon } from "../kalender/tage";
import { ausRegel, beschreibe } from "../kalender/wiederholung";
import { istObjekt, liesJson } from "./bloecke";
import { benenne } from "./protokoll";
import { argumentname, rang } from "./werkzeuge";

const liste = (wert: unknown) => (Array.isArray(wert) ? (wert as unknown[]) : []);
const istText = (wert: unknown) => typeof wert === "string" && wert.trim() !== "";

export interface Freigabe {
  id: number;
  werkzeug: string;
  argumente: unknown;
  zeit: number;
}

/** So long after its preview an action can be approved. */
export const FREIGABEZEIT = 15 * 60_000;

export const ZUSTAENDE: Record<string, { text: string; symbol: string; art?: "gut" | "schlecht" }> = {
  freigabe: { text: "wartet auf deine Freigabe", symbol: "hand-palm" },
  bestaetigt: { text: "bestätigt", symbol: "check" },
  laeuft: { text: "läuft", symbol: "circle-notch" },
  versendet: { text: "läuft", symbol: "circle-notch" },
  erledigt: { text: "ausgeführt", symbol: "check-circle", art: "gut" },
  abgelehnt: { text: "abgelehnt", symbol: "x-circle" },
  abgelaufen: { text: "abgelaufen", symbol: "clock" },
  nicht_ausgefuehrt: { text: "nicht ausgeführt", symbol: "x-circle" },
  ausgang_pruefen: { text: "Ausgang unklar — bitte prüfen", symbol: "warning-circle", art: "schlecht" },
  ausgang_unbekannt: { text: "Ausgang unklar — bitte prüfen", symbol: "warning-circle", art: "schlecht" },
};

/** Null: no card but a text, such as after a clean-up. */
export function liesFreigabe(text: string): Freigabe | null {
  const f = liesJson(text);
  if (!istObjekt(f) || !Number.isInteger(f.id) || typeof f.werkzeug !== "string") return null;
  return {
    id: f.id as number,
    werkzeug: f.werkzeug,
    argumente: f.argumente,
    zeit: typeof f.zeit === "number" ? f.zeit : 0,
  };
}

/** "E-Mail senden: „Angebot“ an eva@hafen.example" */
export function kartenname({ werkzeug, argumente: a }: Freigabe): string {
  const worum = istObjekt(a) ? [a._vemraEintrag, a.betreff, a.titel, a.name] : [];
  const titel = worum.find((w) => typeof w === "string" && w.trim());
  const an = istObjekt(a) && werkzeug.startsWith("mail.") ? [a.an].flat().filter(istText) : [];
  return benenne(werkzeug, titel, a) + (an.length ? ` an ${an.join(", ")}` : "");
}

/** What the outcome of an action says to the user. */
function hinweisVon(ergebnis: unknown): string | null {
  if (!istObjekt(ergebnis)) return typeof ergebnis === "string" ? ergebnis : null;
  // What a company's system answers comes with a hint for the model.
  const text = ergebnis.fehler ?? ("anbindung" in ergebnis ? null : ergebnis.hinweis);
  return typeof text === "string" ? text : null;
}

/** … or at least who has heard of it by mail. */
export function ausgangVon(
  { argumente: a }: Freigabe,
  aktion?: Pick<Aktion, "status" | "ergebnis">,
): string | null {
  const hinweis = hinweisVon(aktion?.ergebnis);
  if (hinweis || aktion?.status !== "erledigt" || !istObjekt(a) || !Array.isArray(a._vemraEmpfaenger))
    return hinweis;
  return `Post ging an ${a._vemraEmpfaenger.map(alsText).join(", ") || "niemanden"}.`;
}

export interface Angabe {
  name: string;
  /** As the tool calls it; "" for what the program has added. */
  argument: string;
  /** One line for each entry of a list. */
  zeilen: string[];
  /** What the entry says so far, and won't any more. */
  weg: string[];
  /** Running text, which needs the whole width. */
  lang: boolean;
}

/** Anything as text; objects keep the names of their members, and whatever is in them stands further in. */
function benannt(wert: unknown, heisst: (name: string) => string): string {
  const tiefer = (w: unknown) => benannt(w, heisst).replaceAll("\n", "\n  ");
  if (wert === null || wert === undefined || wert === "") return "–";
  if (typeof wert === "boolean") return wert ? "ja" : "nein";
  if (Array.isArray(wert)) return wert.map((w) => `- ${tiefer(w)}`).join("\n") || "–";
  if (istObjekt(wert))
    return Object.entries(wert)
      .map(([name, w]) => `${heisst(name)}:${istObjekt(w) || Array.isArray(w) ? "\n  " : " "}${tiefer(w)}`)
      .join("\n");
  return String(wert);
}

const alsText = (wert: unknown) => benannt(wert, argumentname);

const istLang = (zeilen: string[]) => zeilen.some((z) => z.includes("\n") || z.length > 160);

/** What a company's system gets, exactly so: its arguments mean something else than ours of the same name. */
function fremdeAngaben(argumente: Record<string, unknown>): Angabe[] {
  return Object.entries(argumente)
    .filter(([name]) => !name.startsWith("_vemra"))
    .map(([name, wert]) => {
      const zeilen = [benannt(wert, (n) => n)];
      return { name, argument: name, zeilen, weg: [], lang: istLang(zeilen) };
    });
}

const ANTWORTEN = new Map<unknown, string>([
  ["zusagen", "Zusagen"],
  ["vorlaeufig", "Mit Vorbehalt zusagen"],
  ["absagen", "Absagen"],
]);

/** "Jede Woche am Montag" */
function rhythmus(regel: string, { beginnMs, ganztaegig }: Record<string, unknown>): string {
  const gelesen = ausRegel(regel);
  if (!gelesen || typeof beginnMs !== "number") return regel;
  return beschreibe(gelesen, tageVon({ beginnMs, endeMs: beginnMs, ganztaegig: ganztaegig === true })[0]);
}

const ANSCHRIFTEN = new Map<unknown, string>([
  ["geschaeftlich", "Geschäftlich:"],
  ["privat", "Privat:"],
  ["sonstige", "Sonstige:"],
]);

function anschrift(a: Record<string, unknown>): string[] {
  const ort = [a.plz, a.ort].filter(Boolean).join(" ");
  return [ANSCHRIFTEN.get(a.art), a.strasse, ort, a.region, a.land].filter(Boolean).map(alsText);
}

/**
 * Every argument, and what it takes the place of. Ids of messages and files say nothing to the user: the program
 * adds to the call what they stand for, in members of its own.
 */
export function angaben(argumente: unknown): Angabe[] {
  if (!istObjekt(argumente))
    return [{ name: "Angaben", argument: "", zeilen: [alsText(argumente)], weg: [], lang: true }];
  if ("_vemraAnbindungStand" in argumente) return fremdeAngaben(argumente);
  const { _vemraAbsender, _vemraAnhaenge, _vemraBezug, _vemraBleibt, _vemraEmpfaenger } = argumente;
  const { _vemraEntwurf, _vemraOrganisator, _vemraTermin, _vemraUmfang, _vemraWortlaut } = argumente;
  const bisher = istObjekt(argumente._vemraBisher) ? argumente._vemraBisher : {};
  /** What ids stand for. */
  const namen = new Map([
    ["kennung", argumente._vemraEintrag],
    ["id", argumente._vemraEintrag],
    ["ordner", argumente._vemraOrdner],
    ["eltern", argumente._vemraEltern],
    ["quelle", argumente._vemraQuelle],
    ["antwortAuf", istObjekt(_vemraBezug) ? _vemraBezug.betreff : undefined],
    ["weiterleitungVon", istObjekt(_vemraBezug) ? _vemraBezug.betreff : undefined],
    ["ausEntwurf", istObjekt(_vemraEntwurf) ? _vemraEntwurf.betreff : undefined],
  ]);
  const eine = (name: string, wert: unknown, ganztaegig: boolean, genannt = namen.get(name)): string[] => {
    if (name === "anhaenge") {
      const dateien = liste(_vemraAnhaenge);
      return liste(wert).map((a, i) => {
        const datei = typeof a === "string" ? a : dateien[i]; // what was there is named already
        return istObjekt(datei) && typeof datei.name === "string" && typeof datei.bytes === "number"
          ? `${datei.name} (${groesse(datei.bytes)})`
          : alsText(a);
      });
    }
    if (wert && typeof genannt === "string") return [`„${genannt}“`];
    if (name === "serie" && typeof wert === "string" && wert) return [rhythmus(wert, argumente)];
    if (name === "antwort") return [ANTWORTEN.get(wert) ?? alsText(wert)];
    if (name === "anschrift" && istObjekt(wert)) return anschrift(wert);
    // Beyond these no calendar counts.
    if (name.endsWith("Ms") && typeof wert === "number" && Math.abs(wert) < 8e15)
      // The end of whole days is the midnight after the last one.
      return [
        ganztaegig || name === "faelligMs" ? utcTag(name === "endeMs" ? wert - 1 : wert) : vollesDatum(wert),
      ];
    return Array.isArray(wert) ? wert.map(alsText) : [alsText(wert)];
  };
  const angabe = (name: string, wert: unknown): Angabe => {
    const davor = bisher[name];
    const ganz = istObjekt(wert) && istObjekt(davor) ? { ...davor, ...wert } : wert;
    const neu = eine(name, ganz, (argumente.ganztaegig ?? bisher.ganztaegig) === true);
    const zeilen = neu.length ? neu : ["–"];
    const alt =
      davor === undefined || davor === null || davor === ""
        ? []
        : eine(
            name,
            davor,
            (bisher.ganztaegig ?? argumente.ganztaegig) === true,
            name === "ordner" ? davor : null,
          );
    const bleibt = new Set(zeilen.flatMap((z) => z.split("\n")).map((z) => z.trim()));
    const dazu = argumente.ergaenzen === true && ERGAENZBAR.has(name);
    return {
      name: argumentname(name) + (dazu ? " (kommt dazu)" : ""),
      argument: name,
      zeilen,
      weg: alt.flatMap((z) => z.split("\n")).filter((z) => z.trim() && !bleibt.has(z.trim())),
      lang: name === "text" || istLang(zeilen),
    };
  };
  const alle = Object.entries(argumente)
    .filter(([name]) => !name.startsWith("_vemra") && !sagtNichts(name, argumente))
    .sort(([a], [b]) => rang(a) - rang(b))
    .map(([name, wert]) => angabe(name, name === "text" ? (_vemraWortlaut ?? wert) : wert));
  const dazu = (name: string, zeilen: string[]) =>
    alle.push({ name, argument: "", zeilen, weg: [], lang: false });
  if (istObjekt(_vemraTermin) && typeof _vemraTermin.start === "number")
    dazu("Termin", [zeitraum(_vemraTermin.start, (_vemraTermin.ende as number | null) ?? null)]);
  if (istText(_vemraUmfang)) dazu("Betrifft", [alsText(_vemraUmfang)]);
  if (Array.isArray(_vemraEmpfaenger))
    dazu("Post bekommt", _vemraEmpfaenger.length ? _vemraEmpfaenger.map(alsText) : ["niemand"]);
  if (istText(_vemraOrganisator))
    dazu("Eingeladen hat", [`${alsText(_vemraOrganisator)}, erfährt davon nichts`]);
  if (liste(_vemraAbsender).length) dazu("Geht nicht an den Absender", liste(_vemraAbsender).map(alsText));
  if (liste(_vemraBleibt).length) dazu("Geht nicht mit", liste(_vemraBleibt).map(alsText));
  if (argumente._vemraVorbei) dazu("Achtung", ["Diese Zeit ist schon vorbei"]);
  if (argumente._vemraSchon) dazu("Achtung", ["Eine solche E-Mail ging hier schon hinaus"]);
  return alle;
}

function zeitangabe({ beginnMs, endeMs, ganztaegig }: Record<string, unknown>): string {
  if (typeof beginnMs !== "number") return "";
  if (ganztaegig !== true) return vollesDatum(beginnMs);
  return [...new Set([beginnMs, Number(endeMs) - 1 || beginnMs].map(utcTag))].join(" – ");
}

/** "Donnerstag, 7. Mai 2026 um 15:00 statt 14:00" */
function zeitwechsel(argumente: Record<string, unknown>, bisher: Record<string, unknown>): string {
  const neu = zeitangabe(argumente);
  const alt = neu && zeitangabe({ ganztaegig: argumente.ganztaegig, ...bisher });
  const [b, davor] = [argumente.beginnMs, bisher.beginnMs];
  const selberTag =
    typeof b === "number" && typeof davor === "number" && mitternacht(b) === mitternacht(davor);
  if (!alt || alt === neu) return neu;
  return `${neu} statt ${selberTag && alt.includes(":") ? uhrzeit(davor as number) : alt}`;
}

/** Arguments that are told in other words. */
const ANDERS = new Set(["beginnMs", "titel", "erledigt", "gelesen", "serie", "nurLokal"]);
/** Those that say what it is about, or follow from others: they count where something else was there before. */
const WORUM = new Set([
  ...["konto", "kennung", "id", "betreff", "name", "anhang", "endeMs", "ganztaegig"],
  ...["antwortAuf", "weiterleitungVon", "ausEntwurf", "quelle"],
]);

/** So much of a text is seen before the line is opened. */
const ANFANG = 300;
const anfang = (text: string) => (text.length > ANFANG ? `${text.slice(0, ANFANG).trimEnd()} …` : text);

/** All that a change says, and what was there before, so that it can be taken back; of long texts the beginning. */
export function wesentliches(argumente: unknown): string {
  if (!istObjekt(argumente)) return "";
  const { beginnMs, endeMs, serie, erledigt, gelesen, titel, _vemraUmfang } = argumente;
  const bisher = istObjekt(argumente._vemraBisher) ? argumente._vemraBisher : {};
  const dauertGleich = Number(endeMs) - Number(beginnMs) === Number(bisher.endeMs) - Number(bisher.beginnMs);
  return [
    zeitwechsel(argumente, bisher),
    istText(_vemraUmfang) && `Betrifft ${_vemraUmfang}`,
    argumente._vemraVorbei === true && "Diese Zeit ist schon vorbei",
    typeof serie === "string" && serie && rhythmus(serie, argumente),
    erledigt === true && "Abgehakt",
    erledigt === false && bisher.erledigt === true && "Wieder offen",
    typeof gelesen === "boolean" && (gelesen ? "Gelesen" : "Ungelesen"),
    argumente.nurLokal === true && argumentname("nurLokal"),
    bisher.titel !== undefined && bisher.titel !== titel && `Heißt jetzt „${alsText(titel)}“`,
    ...angaben(argumente)
      .filter(({ argument, zeilen, weg }) => {
        if (!argument || ANDERS.has(argument) || (argument === "endeMs" && dauertGleich)) return false;
        return weg.length > 0 || (!WORUM.has(argument) && zeilen.join("") !== "–");
      })
      .map(
        (a) =>
          `${a.name}: ${anfang(a.zeilen.join(", "))}${a.weg.length ? ` statt ${anfang(a.weg.join(", "))}` : ""}`,
      ),
  ]
    .filter(Boolean)
    .join(" · ");
}

/** The mailbox of a new entry, which may not be the one that the user had in mind. */
export function neuIn(argumente: unknown): string {
  if (!istObjekt(argumente) || argumente.kennung || argumente.titel === undefined) return "";
  return typeof argumente.konto === "string" ? argumente.konto : "";
}

const ERGAENZBAR = new Set(["text", "adressen", "telefone", "kategorien"]);

/** What other lines of the card say in words. */
const sagtNichts = (name: string, argumente: Record<string, unknown>) =>
  name === "ergaenzen" ||
  (name === "anhang" && "dateiname" in argumente) ||
  (name === "senden" && "_vemraEmpfaenger" in argumente);
