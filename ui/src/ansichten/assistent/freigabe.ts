// What an approval card shows: everything that will be done, in the words of the user.

import { groesse } from "../../grund/text";
import { utcTag, vollesDatum } from "../../grund/zeit";
import { istObjekt, liesJson } from "./bloecke";
import { argumentname, rang, werkzeugname } from "./werkzeuge";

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

/** "E-Mail senden: „Angebot“" */
export function kartenname({ werkzeug, argumente: a }: Freigabe): string {
  const worum = istObjekt(a) ? [a._vemraEintrag, a.betreff, a.titel, a.name] : [];
  const titel = worum.find((w) => typeof w === "string" && w.trim());
  return werkzeugname(werkzeug) + (titel ? `: „${titel as string}“` : "");
}

/** What the outcome of an action says to the user. */
export function hinweisVon(ergebnis: unknown): string | null {
  if (!istObjekt(ergebnis)) return typeof ergebnis === "string" ? ergebnis : null;
  const text = ergebnis.fehler ?? ergebnis.hinweis;
  return typeof text === "string" ? text : null;
}

export interface Angabe {
  name: string;
  /** One line for each entry of a list. */
  zeilen: string[];
  /** Running text, which needs the whole width. */
  lang: boolean;
}

/** Anything as text; objects keep the names of their members. */
function alsText(wert: unknown): string {
  if (wert === null || wert === undefined || wert === "") return "–";
  if (typeof wert === "boolean") return wert ? "ja" : "nein";
  if (typeof wert === "object") return JSON.stringify(wert, null, 2);
  return String(wert);
}

const liste = (wert: unknown) => (Array.isArray(wert) ? (wert as unknown[]) : []);

/**
 * Every argument. Ids of messages and files say nothing to the user: the program adds to the call what they stand
 * for, in members of its own.
 */
export function angaben(argumente: unknown): Angabe[] {
  if (!istObjekt(argumente)) return [{ name: "Angaben", zeilen: [alsText(argumente)], lang: true }];
  const { _vemraAnhaenge, _vemraBezug, _vemraEintrag, _vemraOrdner } = argumente;
  const ganztaegig = argumente.ganztaegig === true;
  const eine = (name: string, wert: unknown): string[] => {
    if (name === "anhaenge") {
      const dateien = liste(_vemraAnhaenge);
      return liste(wert).map((a, i) => {
        const datei = dateien[i];
        return istObjekt(datei) && typeof datei.name === "string" && typeof datei.bytes === "number"
          ? `${datei.name} (${groesse(datei.bytes)})`
          : alsText(a);
      });
    }
    if ((name === "antwortAuf" || name === "weiterleitungVon") && wert && istObjekt(_vemraBezug))
      return [`„${alsText(_vemraBezug.betreff)}“`];
    if ((name === "kennung" || name === "id") && typeof _vemraEintrag === "string")
      return [`„${_vemraEintrag}“`];
    if (name === "ordner" && typeof _vemraOrdner === "string") return [`„${_vemraOrdner}“`];
    // Beyond these no calendar counts.
    if (name.endsWith("Ms") && typeof wert === "number" && Math.abs(wert) < 8e15)
      // The end of whole days is the midnight after the last one.
      return [
        ganztaegig || name === "faelligMs" ? utcTag(name === "endeMs" ? wert - 1 : wert) : vollesDatum(wert),
      ];
    return Array.isArray(wert) ? wert.map(alsText) : [alsText(wert)];
  };
  return Object.entries(argumente)
    .filter(([name]) => !name.startsWith("_vemra"))
    .sort(([a], [b]) => rang(a) - rang(b))
    .map(([name, wert]) => {
      const zeilen = eine(name, wert);
      return {
        name: argumentname(name),
        zeilen: zeilen.length ? zeilen : ["–"],
        lang: name === "text" || zeilen.some((z) => z.includes("\n") || z.length > 160),
      };
    });
}
