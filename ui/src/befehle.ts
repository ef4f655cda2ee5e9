// Every command of the program, as `befehle.folders({ konto })`. The program prints their names and types when it is
// built (../programm.ts), so a new one can be called at once. `konto` null means the current account.

import type { Programm } from "../programm";
import { invoke } from "./aufruf";
import type * as T from "./typen";
import type * as A from "./typenAssistent";
import type * as D from "./typenDienste";

/** Rows for commands of the program: arguments and an answer that fit what it prints. */
type Zeilen<
  Tabelle extends {
    [Name in keyof Tabelle]: Name extends keyof Programm
      ? { nimmt?: Partial<T.Argumente<Name>>; gibt?: T.Antwort<Name> }
      : never;
  },
> = Tabelle;

/** What is known more exactly than the program prints: the words that a text can be, and what JSON holds. */
type Genauer = Zeilen<{
  // Frame
  fenster_oeffnen: { nimmt: { art: "mail" | "verfassen" | "bearbeiten" | "notizen" } };
  rueckmeldung_senden: { nimmt: { art: "fehler" | "wunsch" | "frage" } };

  // Mail
  folders: { gibt: T.Ordner[] };
  ordner_anlegen: { gibt: T.Ordner };
  messages_neu: { gibt: { reihe: number[]; neue: T.Nachricht[]; staende: number[] } };
  message: { gibt: T.Nachrichtansicht | null };
  nachricht_zitieren: { gibt: T.Zitat | null };
  suche: { nimmt: { bereich: T.Suchbereich }; gibt: T.Suchergebnis };
  antwort_suchen: { gibt: { treffer: T.Antworttreffer[]; hinweis: string } };
  entwurf_oeffnen: {
    gibt: {
      nachricht: T.NachrichtVoll;
      fassung: string;
      beantwortet: T.Nachrichtenstelle | null;
      verweise: string[];
      geaendert: boolean;
    };
  };
  beantwortet: { nimmt: { art: T.Antwortart } };
  smtp_mail_feedback: { nimmt: { action: "report-spam" | "block-sender" } };
  anrede_setzen: { nimmt: { anrede: "du" | "sie" } };
  weiterleitung_vorbereiten: { gibt: T.Uebernahme };
  weiterleitung_stand: { gibt: T.Uebernahme };
  weiterleitung_erneut: { gibt: T.Uebernahme };
  weiterleitung_verwerfen: { gibt: T.Uebernahme };
  abwesenheit: { gibt: T.Abwesenheit };
  abwesenheit_setzen: { nimmt: { neu: T.Abwesenheit } };
  mcp_fensterinhalt: { gibt: T.Entwurf };

  // Calendar and contacts
  termine: { gibt: T.Termin[] };
  termin_holen: { gibt: T.Termin | null };
  einladung_beantworten: { nimmt: { antwort: "zusagen" | "vorbehalt" | "absagen" } };
  kontakte: { gibt: T.Kontakt[] };
  kontakte_suchen: { gibt: T.Kontakt[] };
  kontakt_zu_adresse: { gibt: T.Kontakt | null };
  kontakt_speichern: { nimmt: { telefonarten?: T.Nummernart[] } };
  signaturkontakt_abgleich: { nimmt: { kontakt: D.Signaturkontakt }; gibt: D.Signaturabgleich };
  signaturkontakt_uebernehmen: { nimmt: { kontakt: D.Signaturkontakt }; gibt: D.Signaturuebernahme };

  // Files
  anhang_ansehen: { gibt: D.Dokumentansicht };
  anlage_ansehen: { gibt: D.Dokumentansicht };
  datei_ansehen: { gibt: D.Dokumentansicht };
  dokument_lesen: { gibt: D.Dokumentansicht };

  // Language models
  assist_task: { nimmt: { task: D.Hilfsauftrag }; gibt: D.Hilfsergebnis };
  schreibhilfe: {
    nimmt: { hilfe: D.Schreibhilfe };
    gibt: { kind: "betreff"; betreff: string } | { kind: "text"; text: string };
  };
  ki_laenge_setzen: { nimmt: { laenge: D.Laenge } };
  ki_umfang_setzen: { nimmt: { umfang?: "aus" | "knopf" | "voll" | null } };

  // Assistant (main window only). `gesehen` is the last message that the user had before his eyes: a yes is to no
  // later one. Null with the card's own button.
  agent_stand: { gibt: A.Assistentenstand };
  agent_senden: { nimmt: { kontext?: Record<string, string> | null } };
  agent_export: { gibt: { aktionen: A.Aktion[]; nachrichten: A.Chatnachricht[] } };
  agent_gedaechtnis_stand: { gibt: A.Gedaechtnisstand };
  agent_gedaechtnis_suchen: { gibt: A.Gedaechtnistreffer };
  agent_gedaechtnis_lesen: {
    gibt: { text: string; start: number; gesamtZeichen: number; weiterAb: number | null };
  };
  agent_gedaechtnis_pflegen: { nimmt: { befehl: A.Pflegebefehl } };
  agent_erinnerung_pruefen: {
    gibt: { erinnerung: number; revision: number; pflege: A.Pflege; hinweis: string };
  };
  agent_bereinigung_vorschau: { gibt: A.Aufbewahrung & { marke: string; ablauf: number } };
  agent_bereinigung_ausfuehren: {
    gibt: {
      bereinigt: boolean;
      thema: number;
      umfang: A.Aufbewahrung["umfang"];
      zeit: number;
      revision: number;
    };
  };

  // Connections, agents and plugins
  anbindungen_stand: {
    gibt: { verbindungen: { verbindung: D.Verbindung; hatSchluessel: boolean; klage?: string }[] };
  };
  anbindung_speichern: { nimmt: { verbindung: D.Verbindung } };
  anbindung_entdecken: { gibt: { werkzeuge: D.Anbindungswerkzeug[] } };
  anbindung_pruefen: { nimmt: { argumente: Record<string, unknown> } };
  mcp_stand: { gibt: D.McpStand };
  mcp_fragen: { gibt: D.McpFrage[] };
  plugin_hol_stand: { gibt: D.Pluginbezug };
  plugin_liste: { gibt: D.Plugin[] };
  werkzeug_rufen: { nimmt: { argumente: Record<string, unknown> } };
}>;

type Zeile<Name> = Name extends keyof Genauer ? Genauer[Name] : unknown;
type Nimmt<Name extends keyof Programm> =
  Zeile<Name> extends { nimmt: infer Enger }
    ? [args: Omit<T.Argumente<Name>, keyof Enger> & Enger]
    : Parameters<Programm[Name]>;
type Gibt<Name extends keyof Programm> = Zeile<Name> extends { gibt: infer Enger } ? Enger : T.Antwort<Name>;

export type Gerufen = {
  readonly [Name in keyof Programm]: (...args: Nimmt<Name>) => Promise<Gibt<Name>>;
};

// The names live in the types alone: a misspelt one does not compile.
export const befehleUeber = (rufe: typeof invoke): Gerufen =>
  new Proxy({} as Gerufen, { get: (_, name) => (args?: object) => rufe(String(name), args) });

export const befehle = befehleUeber(invoke);
