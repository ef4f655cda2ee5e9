// Records of the document viewer, the settings and the plugins.

import type * as P from "../programm";
import type { Antwort, Kontakt } from "./typen";

export interface Warnung {
  art: string;
  anzahl: number;
  text: string;
}

export interface Lauf {
  text: string;
  fett: boolean;
  kursiv: boolean;
  unterstrichen: boolean;
  durchgestrichen: boolean;
}

export interface Absatz {
  art: "absatz";
  stil:
    | { art: "standard" | "zitat" }
    | { art: "ueberschrift"; grad: number }
    | { art: "liste"; tiefe: number; nummeriert: boolean };
  laeufe: Lauf[];
}

export interface Tabelle {
  art: "tabelle";
  zeilen: { absaetze: Absatz[] }[][];
}

export interface Zelle {
  text: string;
  zahl: boolean;
  formel: boolean;
}
/** Null: an empty cell before a filled one. */
export type Tabellenzeile = readonly (Zelle | null)[];

/** The content of a document as the viewer shows it. */
export type Dokumentansicht = { name: string } & (
  | { art: "text"; dokument: { bloecke: (Absatz | Tabelle)[]; warnungen: Warnung[] } }
  | { art: "mappe"; mappe: { blaetter: { name: string; zeilen: Tabellenzeile[] }[]; warnungen: Warnung[] } }
  | { art: "klartext"; klartext: { text: string; kodierung: string; warnungen: Warnung[] } }
  | { art: "bild"; bild: { art: string; daten: string; bytes: number } }
  | { art: "pdf"; pdf: { daten: string; bytes: number } }
  | { art: "video"; video: { art: string; daten: string; bytes: number; url: string } }
);

export type Dateieintrag = P.Eintrag;
export type Verzeichnis = P.Ordnerinhalt;
export type Editorangaben = P.PluginEditorDto;
export type Bearbeitung = P.BearbeitungStandDto;
export type Schriftenstand = P.SchriftenStandDto;
export type Einschaetzung = P.AssistDto;

export type Hilfsauftrag =
  | { art: "options" | "tasks" | "meeting" | "context" | "contact" }
  | { art: "reply"; choice: string; details: string; length: string }
  | { art: "drafts"; tone: "freundlich" | "sachlich" }
  | { art: "translation"; target: string };

export interface Signaturkontakt {
  name?: string;
  firma?: string;
  rolle?: string;
  telefon?: string;
  mobil?: string;
  fax?: string;
  email?: string;
  strasse?: string;
  plz?: string;
  ort?: string;
  land?: string;
  webseite?: string;
}

export type Hilfsergebnis =
  | {
      kind: "options";
      request: string;
      options: { kind: string; title: string; effect: string; needs: string[] }[];
    }
  | { kind: "reply"; subject: string; text: string; zuPruefen?: string[] }
  | { kind: "drafts"; drafts: { title: string; preview: string }[] }
  | { kind: "tasks"; tasks: { title: string; due: string }[] }
  | { kind: "meeting"; title: string; note: string; slots: string[] }
  | { kind: "context"; note: string; points: string[] }
  | { kind: "translation"; text: string; zuPruefen?: string[] }
  | { kind: "contact"; kontakt: Signaturkontakt };

export interface Signaturabgleich extends P.SignaturAbgleichDto {
  kontakt: Kontakt | null;
}

export interface Signaturuebernahme extends P.KontaktUebernahmeDto {
  kontakt: Kontakt;
}

export type Schreibhilfe =
  | { art: "betreff" | "kuerzen" | "rechtschreibung" }
  | { art: "ausformulieren"; laenge: Laenge }
  | { art: "ton"; ton: "freundlicher" | "sachlicher" };

export type Laenge = "kurz" | "mittel" | "lang";
export type Modellangaben = P.ModellDto;
export type Modellvariante = P.VarianteDto;
export type Einschaetzungsmarke = P.AssistMarkeDto;
export type Verbrauch = P.VerbrauchDto;

/** Where the answer of a company system names its sources. */
export type Quellen = P.Quellen;

export interface Anbindungswerkzeug extends P.Werkzeug {
  schema: Record<string, unknown>;
  methode: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
}

export interface Verbindung {
  kennung: string;
  name: string;
  art: "rag" | "crm" | "sonstige";
  protokoll: "rest" | "mcp";
  basisUrl: string;
  aktiv: boolean;
  httpErlaubt: boolean;
  schluesselHeader: string;
  bearer: boolean;
  werkzeuge: Anbindungswerkzeug[];
  revision: number;
}

export type McpEinstellung = P.Konfig;
/** What a plugin or an agent may do. */
export type Recht = P.Werkzeugangabe["recht"];

export interface McpStand extends Antwort<"mcp_stand"> {
  rechte: [name: Recht, text: string][];
}

export interface McpFrage extends P.Frage {
  argumente: Record<string, unknown>;
}

export interface Pluginbeitrag extends P.UiBeitrag {
  ort: "sidebar" | "mail-kontext" | "einstellungen" | "werkzeugleiste";
}

export interface Plugin extends P.PluginListeDto {
  ui: { vertrag: number; beitraege: Pluginbeitrag[] } | null;
}

/** In phase "fragt", `rechte` is what this package wants beyond the installed version. */
export interface Pluginbezug extends P.PluginHolStand {
  rechte: [name: Recht, text: string][];
}
export type Rueckmeldungsumstaende = P.RueckmeldungUmstaendeDto;
