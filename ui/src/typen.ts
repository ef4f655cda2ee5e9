// The pages' names for the program's records, and what is known of them more exactly than the program prints.
// Times are milliseconds since 1970; `| null` members are always present.

import type * as P from "../programm";

/** What the command of this name takes, and what it answers. */
export type Argumente<Name extends keyof P.Programm> = NonNullable<Parameters<P.Programm[Name]>[0]>;
export type Antwort<Name extends keyof P.Programm> = ReturnType<P.Programm[Name]>;

export type Rolle = "inbox" | "drafts" | "sent" | "trash" | "junk" | "archive" | "other";

export interface Ordner extends P.FolderDto {
  role: Rolle;
}

export interface Anlass extends P.AnlassDto {
  art: "termin" | "aufgabe";
  einladung: "anfrage" | "aktualisierung" | "absage" | "antwort" | null;
  zusage: "offen" | "zugesagt" | "vorbehalt" | "abgesagt" | "organisator" | null;
}

export type Antwortart = "geantwortet" | "allen" | "weitergeleitet";

export interface Nachricht extends P.MessageDto {
  antwort: "" | Antwortart;
  anlass: Anlass | null;
}

export interface NachrichtVoll extends P.MessageDetailDto {
  antwort: "" | Antwortart;
  anlass: Anlass | null;
}

/** As it is read: its text is one part of so many, nearly always the only one. */
export interface Nachrichtansicht extends NachrichtVoll {
  teile: number;
  /** Long pictures that `html` names "qd:0", "qd:1" and so on. */
  bilder: string[];
  /** Other programs file letters among the drafts, too. */
  entwurf: boolean;
}

/** As a letter quotes it. */
export interface Zitat extends Nachrichtansicht {
  /** The lines above it when it is forwarded. */
  kopf: string;
}

export type Adresse = P.AdresseDto;
export type Nachrichtenstelle = P.Nachrichtenstelle;
/** Somebody the user has had mail with. `vertraut`: the name is one that the user has given or written to. */
export type BekannteAdresse = P.BekannteAdresse;
export type Anhang = P.AnhangDto;

export interface Treffer extends P.SuchtrefferDto {
  anlass: Anlass | null;
}

export type Suchbereich = "ordner" | "postfach" | "alles";

export interface Suchergebnis extends P.SuchergebnisDto {
  treffer: Treffer[];
  bedeutung: "unverfuegbar" | "nichts" | "beigetragen" | "besetzt" | "fehler";
}

export interface UebernahmeAnhang extends P.UebernahmeAnhangDto {
  zustand: "offen" | "holt" | "bereit" | "fehler" | "verworfen";
}

/** Attachments that the program fetches for a message being written. */
export interface Uebernahme extends P.UebernahmeStandDto {
  anhaenge: UebernahmeAnhang[];
}

/** `zusage` is null for what nobody is invited to. */
export interface Termin extends P.TerminDto {
  zusage: Anlass["zusage"];
}

export type Anschrift = P.Anschrift;

/** Empty where nothing says what kind of number it is. */
export type Nummernart = "geschaeftlich" | "mobil" | "privat" | "";

export interface Kontakt extends P.KontaktDto {
  anrede: "" | "du" | "sie";
  telefonarten: Nummernart[];
}

/** `faelligMs` is a UTC midnight: format it in UTC. */
export type Aufgabe = P.AufgabeDto;
export type Notiz = P.NotizDto;
export type Kontoangabe = P.KontoDto;
export type Status = P.StatusDto;
export type Abgleichsbericht = P.SyncResultDto;
export type Fortschritt = P.FortschrittDto;
export type Bestand = P.BestandDto;
export type Verlust = P.VerlustDto;
export type Kategorie = P.KategorieDto;

export interface Antworttreffer extends P.AntwortTrefferDto {
  woher: "gesendet" | "eigen";
}

export type Anrede = P.AnredeDto;
export type Signatur = P.SignaturDto;
/** A file that the program keeps for a message that is being written. */
export type Anlage = P.Anlage;
/** `kennung` names the letter: the program takes each one for sending once. */
export type Sendung = Argumente<"senden">;
export type Ausgangsauftrag = P.PostausgangDto;
export type Regel = Antwort<"regeln">[number];

export interface Abwesenheit extends P.AbwesenheitDto {
  stand: "aus" | "an" | "geplant";
  aussenkreis: "niemand" | "bekannte" | "alle";
}

export type Signaturangaben = P.SignaturAngabenDto;
/** `beginnMs` is the local midnight for an all-day appointment. */
export type Erinnerung = P.Erinnerung;

/** What a compose window starts with. It travels through the page storage. */
export interface Entwurf {
  an: string;
  cc: string;
  bcc: string;
  betreff: string;
  html: string;
  /** The message that is answered, forwarded or continued; else empty. */
  mailId: string;
  /** Where that message lies. The letter itself may leave from another account. */
  mailKonto?: string;
  /** The conversation that it goes on with, also when another device deletes its message meanwhile. */
  verweise?: string[];
  /** What the continued draft said then, as the program notes it. */
  mailFassung?: string;
  /** The message that the continued draft answers. */
  beantwortet?: Nachrichtenstelle | null;
  /** The draft as which it was saved last: the next version takes its place. */
  gespeichert?: { id: string; konto: string; fassung: string };
  /** The draft of a prepared answer that this one began with. While it says `text`, this one takes its place. */
  vorbereitet?: { id: string; konto: string; fassung: string; text: string };
  /** It was written on while that version was being saved. */
  weiter?: boolean;
  konto: string;
  modus: "neu" | "antwort" | "allen" | "weiterleiten" | "entwurf";
  uebernahme?: string;
  /** What the program has fetched for it is among `anlagen`. */
  geholt?: boolean;
  anlagen?: Anlage[];
  /** Names of files that were still on their way when the window was closed. */
  fehlend?: string[];
  /** Attachments of the forwarded message or the continued draft that the user has taken out, by `stelle`. */
  ohne?: string[];
  /** Paths of files on this computer that are attached as soon as the window opens. */
  dateien?: string[];
  /** The text is complete: signature and quotation are in it. */
  fertig?: boolean;
  /** The user has written something. */
  beruehrt?: boolean;
  /** When its window was asked for. */
  seit?: number;
  /** Another program has filled it in, which calls itself so. */
  vorbereitetVon?: string;
}
