// Records of the document viewer, the settings and the plugins.

import type { Kontakt } from "./typen";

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

/** The content of a document as the viewer shows it. */
export type Dokumentansicht = { name: string } & (
  | { art: "text"; dokument: { bloecke: (Absatz | Tabelle)[]; warnungen: Warnung[] } }
  | { art: "mappe"; mappe: { blaetter: { name: string; zeilen: Zelle[][] }[]; warnungen: Warnung[] } }
  | { art: "klartext"; klartext: { text: string; kodierung: string; warnungen: Warnung[] } }
  | { art: "bild"; bild: { art: string; daten: string; bytes: number } }
  | { art: "pdf"; pdf: { daten: string; bytes: number } }
  | { art: "video"; video: { art: string; daten: string; bytes: number; url: string } }
);

export interface Dateieintrag {
  name: string;
  pfad: string;
  ordner: boolean;
  groesse: number | null;
  geaendert: number | null;
  zeigbar: boolean;
}

export interface Verzeichnis {
  pfad: string;
  name: string;
  aufwaerts: string | null;
  eintraege: Dateieintrag[];
  gekuerzt: boolean;
}

export interface Editorangaben {
  da: boolean;
  klage: string;
  name: string;
  fassung: string;
  lizenz: string;
  quelltext: string;
  ursprung: string;
  einstieg: string;
  endungen: string[];
  vorlagen: string[];
  kann: string[];
}

export interface Bearbeitung {
  schluessel: string;
  name: string;
  art: string;
  gespeichert: boolean;
  groesse: number;
  nachricht: string | null;
  konto: string | null;
  /** Outlives the program. */
  gesichert: boolean;
  /** The same for all documents that were opened from one place. */
  quelle: string | null;
  /** Of the user's own file. */
  pfad: string | null;
}

export interface Schriftenstand {
  da: boolean;
  familien: number;
  dateien: number;
  quellen: string[];
  ordner: string;
  klagen: string[];
}

export interface Einschaetzung {
  priority: string;
  bullets: string[];
  needsReply: boolean;
  model: string;
  uebergangen: string | null;
  ausAblage: boolean;
}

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
  | { kind: "reply"; subject: string; text: string }
  | { kind: "drafts"; drafts: { title: string; preview: string }[] }
  | { kind: "tasks"; tasks: { title: string; due: string }[] }
  | { kind: "meeting"; title: string; note: string; slots: string[] }
  | { kind: "context"; note: string; points: string[] }
  | { kind: "translation"; text: string }
  | { kind: "contact"; kontakt: Signaturkontakt };

export interface Signaturabgleich {
  kontakt: Kontakt | null;
  felder: { schluessel: string; wert: string; vorhanden: string; lage: "neu" | "vorhanden" | "kein" }[];
}

export interface Signaturuebernahme {
  angelegt: boolean;
  kontakt: Kontakt;
  ergaenzt: string[];
  uebergangen: string[];
}

export type Schreibhilfe =
  | { art: "betreff" | "kuerzen" | "rechtschreibung" }
  | { art: "ausformulieren"; laenge: Laenge }
  | { art: "ton"; ton: "freundlicher" | "sachlicher" };

export type Laenge = "kurz" | "mittel" | "lang";

export interface Modellangaben {
  url: string;
  modell: string;
  hatSchluessel: boolean;
  bereit: boolean;
  denken: boolean;
  einbettModell: string;
  einbettBreite: number;
  einbettRueckstand: number;
  /** Tokens that the model can hold; 0 when it doesn't tell. */
  fenster: number;
}

export interface Modellvariante {
  name: string;
  denken: boolean;
  dauerMs: number;
  eingabeToken: number;
  ausgabeToken: number;
  probe: string | null;
  fehler: string | null;
}

/** What the list shows of an assessment. */
export interface Einschaetzungsmarke {
  id: string;
  priority: string;
  needsReply: boolean;
}

/** What a language model gets by itself as soon as it is set up. */
export interface Modellreichweite {
  vonSelbst: boolean;
  /** Messages in the inbox that nobody has assessed, and all that the search by meaning would learn. */
  posteingang: number;
  alle: number;
}

export interface Verbrauchszeile {
  konto: string;
  anlass: string;
  eingabeToken: number;
  ausgabeToken: number;
  aufrufe: number;
  /** The service did not tell all of it. */
  geschaetzt: boolean;
}

export interface Verbrauch {
  eingabeToken: number;
  ausgabeToken: number;
  aufrufe: number;
  zeilen: Verbrauchszeile[];
  geschaetzt: boolean;
}

export interface Quellen {
  liste: string;
  text: string;
  titel?: string;
  url?: string;
  kennung?: string;
  stelle?: string;
  aktualisiert?: string;
}

export interface Anbindungswerkzeug {
  kennung: string;
  beschreibung: string;
  aktiv: boolean;
  wirkung: "lesen" | "schreiben";
  schema: Record<string, unknown>;
  methode: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  pfad: string;
  parameter: Record<string, string>;
  rumpf: unknown;
  ergebnisPfad: string;
  quellen: Quellen | null;
  remoteName: string;
  remoteStand: string;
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

export interface McpEinstellung {
  aktiv: boolean;
  rechte: string[];
  automatisch: string[];
}

export interface McpStand {
  config: McpEinstellung;
  laeuft: boolean;
  url: string;
  fehler: string | null;
  rechte: [name: string, text: string][];
  werkzeuge: { name: string; beschreibung: string; recht: string; bestaetigung: boolean }[];
  auto_optionen: [name: string, text: string][];
}

/** What the ids among a call's arguments stand for. */
export interface Betrifft {
  eintrag: string | null;
  ordner: string | null;
}

export interface McpFrage extends Betrifft {
  marke: string;
  werkzeug: string;
  text: string;
  argumente: Record<string, unknown>;
  /** As it calls itself. */
  agent: string;
}

export interface Pluginbeitrag {
  id: string;
  ort: "sidebar" | "mail-kontext" | "einstellungen" | "werkzeugleiste";
  titel: string;
  icon: string;
  seite: string;
}

export interface Plugin {
  ui: { vertrag: number; beitraege: Pluginbeitrag[] } | null;
  kennung: string;
  name: string;
  fassung: string;
  lizenz: string;
  quelltext: string;
  endungen: string[];
  ordner: string;
  laeuft: boolean;
  klage: string;
  lizenzdateien: string[];
  nachschub: string;
  ursprung: string;
  rechte: [name: string, text: string][];
}

export interface Pluginbezug {
  laeuft: boolean;
  phase: string;
  geholt: number;
  gesamt: number;
  text: string;
  klage: string;
  fassung: string;
  neustart: boolean;
  /** Phase "fragt": what this package wants beyond the installed version. */
  quelle: string;
  rechte: [name: string, text: string][];
}

export interface Pluginwerkzeug {
  name: string;
  beschreibung: string;
  recht: string;
  folgenreich: boolean;
  /** JSON text. */
  schema: string;
}

export interface Werkzeugantwort {
  ergebnis: unknown;
  rueckfrage: ({ marke: string; werkzeug: string; text: string } & Betrifft) | null;
}

export interface Rueckmeldungsumstaende {
  fassung: string;
  system: string;
  postfaecher: string;
  protokoll: string;
  ziel: string;
}

export interface Fassungsstand {
  verfuegbar: boolean;
  jetzige: string;
  neue: string | null;
  hinweise: string | null;
  eingerichtet: boolean;
}
