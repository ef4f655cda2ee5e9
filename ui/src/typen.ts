// The records that travel between the interface and the program.
// Times are milliseconds since 1970; `| null` members are always present.

export type Rolle = "inbox" | "drafts" | "sent" | "trash" | "junk" | "archive" | "other";

export interface Ordner {
  id: string;
  name: string;
  konto: string;
  parent: string | null;
  role: Rolle;
  total: number;
  unread: number;
  onlineTotal: number;
  onlineUnread: number;
  favorit: boolean;
}

export interface Anlass {
  art: "termin" | "aufgabe";
  start: number | null;
  ende: number | null;
  ort: string | null;
  einladung: "anfrage" | "aktualisierung" | "absage" | "antwort" | null;
  zusage: "offen" | "zugesagt" | "vorbehalt" | "abgesagt" | "organisator" | null;
  beantwortbar: boolean;
}

export type Antwortart = "geantwortet" | "allen" | "weitergeleitet";

export interface Nachricht {
  id: string;
  folder: string;
  thread: string;
  fromLabel: string;
  fromEmail: string;
  initials: string;
  an: string;
  subject: string;
  preview: string;
  receivedAt: number;
  isRead: boolean;
  isFlagged: boolean;
  hasAttachments: boolean;
  antwort: "" | Antwortart;
  anlass: Anlass | null;
  kategorien: string[];
}

export interface Adresse {
  name: string | null;
  email: string;
}

export interface Anhang {
  id: string;
  name: string;
  groesse: number;
  art: string;
}

export interface NachrichtVoll extends Nachricht {
  body: string[];
  html: string | null;
  anListe: Adresse[];
  ccListe: Adresse[];
  bccListe: Adresse[];
  anhaenge: Anhang[];
}

export interface Treffer {
  id: string;
  konto: string;
  ordner: string;
  ordnerName: string;
  subject: string;
  fromLabel: string;
  fromEmail: string;
  an: string;
  receivedAt: number;
  gelesen: boolean;
  ausschnitt: string;
  quelle: string;
  hatAnhang: boolean;
  anlass: Anlass | null;
}

export type Suchbereich = "ordner" | "postfach" | "alles";

export interface Suchanfrage {
  query: string;
  bereich: Suchbereich;
  konto?: string | null;
  ordner?: string | null;
  vonMs?: number | null;
  /** Exclusive: the midnight after the last day. */
  bisMs?: number | null;
  nurAnhang?: boolean | null;
  vonAdresse?: string | null;
  nurBetreff?: boolean | null;
  nachDatum?: boolean | null;
}

export interface Suchergebnis {
  treffer: Treffer[];
  gesamt: number;
  bedeutung: "unverfuegbar" | "nichts" | "beigetragen" | "besetzt" | "fehler";
  klage: string | null;
  aufbauOffen: number;
  bereich: string;
}

export interface UebernahmeAnhang {
  anhang: string;
  name: string;
  groesse: number;
  art: string;
  zustand: "offen" | "holt" | "bereit" | "fehler" | "verworfen";
  klage: string | null;
}

/** Attachments that the program fetches for a message being written. */
export interface Uebernahme {
  marke: string;
  anhaenge: UebernahmeAnhang[];
  laeuft: boolean;
  sendbar: boolean;
  klage: string | null;
}

export interface Termin {
  id: string;
  konto: string;
  titel: string;
  beginnMs: number;
  endeMs: number;
  ganztaegig: boolean;
  ort: string | null;
  nachricht: string | null;
  organisator: string | null;
  teilnehmer: string[];
  /** Belongs to a series, or is one. */
  serie: boolean;
  serienMaster: string | null;
  wiederholung: string | null;
  /** The user's answer to somebody else's meeting; null for what is their own. */
  zusage: Anlass["zusage"];
  /** Its organiser has called it off. */
  entfaellt: boolean;
}

export interface Anschrift {
  art: "privat" | "geschaeftlich" | "sonstige";
  strasse: string;
  plz: string;
  ort: string;
  region: string;
  land: string;
}

export interface Kontakt {
  id: string;
  konto: string;
  ordner: string;
  name: string;
  adressen: string[];
  telefone: string[];
  firma: string | null;
  anschrift: Anschrift | null;
  anrede: "" | "du" | "sie";
  anredeGesetzt: boolean;
  binIch: boolean;
  /** Of each number in `telefone`. */
  telefonarten: Nummernart[];
}

/** Empty where nothing says what kind of number it is. */
export type Nummernart = "geschaeftlich" | "mobil" | "privat" | "";

export interface Aufgabe {
  id: string;
  titel: string;
  /** A UTC midnight: format it in UTC. */
  faelligMs: number | null;
  erledigt: boolean;
  quelle: string | null;
  ordner: string;
  nurHier: boolean;
}

export interface Notiz {
  id: string;
  titel: string;
  text: string;
  html: string;
  erstelltMs: number;
  geaendertMs: number;
  ordner: string;
  nurHier: boolean;
}

export interface Sammlung {
  id: string;
  konto: string;
  name: string;
  standard: boolean;
  anzahl: number;
}

export interface Kontoangabe {
  adresse: string;
  name: string;
  ordner: number;
  nachrichten: number;
  verbunden: boolean;
  protokoll: string;
}

export interface Status {
  account: string | null;
  messageCount: number;
  embedBacklog: number;
  volltextOffen: number;
  indexedDocuments: number;
  indexedVectors: number;
  semanticReady: boolean;
  /** "Platte" or "Arbeitsspeicher". */
  storage: string;
  vectorStart: string;
  encrypted: boolean;
}

export interface Abgleichsbericht {
  upserted: number;
  deleted: number;
  embedded: number;
  embedBacklog: number;
  restored: number;
  versandt: number;
  haengtImPostausgang: number;
  teilFehler: string | null;
}

/** What came of the last sync that the program did by itself; number 0: none yet. */
export interface Selbstabgleich {
  nummer: number;
  ergebnis: Abgleichsbericht | null;
  fehler: string | null;
  zubehoer: { konto: string; klagen: string[] }[];
}

export interface Fortschritt {
  laeuft: boolean;
  ordner: string;
  ordnerFertig: number;
  ordnerGesamt: number;
  geholt: number;
  erwartet: number;
  dauerMs: number;
  restMs: number | null;
}

export interface Zubehoerbericht {
  kontakte: number;
  termine: number;
  aufgaben: number;
  notizen: number;
  adressenVerworfen: number;
  klagen: string[];
}

export interface Bestand {
  kontakte: number;
  termine: number;
  aufgabenOffen: number;
  aufgabenUeberfaellig: number;
  notizen: number;
}

export interface WindowsIdentitaet {
  benutzer: string;
  adresse: string | null;
  domaene: string | null;
  ewsServer: string | null;
  windows: boolean;
}

export interface Verlust {
  konto: string;
  notizen: number;
  aufgaben: number;
  notizenBeimAnbieter: boolean;
  aufgabenBeimAnbieter: boolean;
  /** Of a shared mailbox: the account that it goes with. */
  haupt: string | null;
  notizenNurHier: number;
  aufgabenNurHier: number;
  ungesendet: number;
}

export interface Kategorie {
  name: string;
  farbe: string;
  gewaehlt: boolean;
}

export interface Antworttreffer {
  id: string;
  folder: string;
  folderName: string;
  subject: string;
  an: string;
  receivedAt: number;
  woher: "gesendet" | "eigen";
}

export interface Anrede {
  adresse: string;
  anrede: "du" | "sie";
  gesetzt: boolean;
}

export interface Signatur {
  name: string;
  html: string;
  konto: string | null;
  standard: boolean;
  standardAntwort: boolean;
}

/** A file that the program keeps for a message that is being written. */
export interface Anlage {
  marke: string;
  name: string;
  art: string;
  groesse: number;
}

/** A file with its content. */
export interface Dateiinhalt {
  name: string;
  art: string;
  /** Strict Base64 without prefix and line breaks. */
  daten: string;
  groesse: number;
}

export interface Sendung {
  an: string[];
  cc?: string[] | null;
  bcc?: string[] | null;
  betreff: string;
  html: string;
  anlagen?: Anlage[] | null;
  /** Names the letter: the program takes each one for sending once. */
  kennung?: string;
  konto?: string | null;
  uebernahme?: string | null;
}

export interface Ausgangsauftrag {
  marke: string;
  konto: string;
  text: string;
  betreff: string;
  an: string;
  versuche: number;
  fehler: string | null;
  /** All attempts used up: nothing more happens by itself. */
  haengt: boolean;
  eingereihtMs: number;
}

export interface Regel {
  id: string;
  name: string;
  aktiv: boolean;
  von: string[];
  ziel: string | null;
}

export interface Abwesenheit {
  stand: "aus" | "an" | "geplant";
  vonMs: number | null;
  bisMs: number | null;
  innen: string;
  aussen: string;
  aussenkreis: "niemand" | "bekannte" | "alle";
}

export interface Signaturangaben {
  name: string;
  rolle: string;
  firma: string;
  email: string;
  telefon: string;
  mobil: string;
  webseite: string;
  strasse: string;
  plz: string;
  ort: string;
  pflicht: boolean;
  sitz: string;
  gericht: string;
  hrnummer: string;
  geschaeftsfuehrer: string;
  aufsichtsrat: string;
  ustid: string;
  farbe: string;
  logo: string;
  logoHoehe: number;
  logoBreiteNatur: number;
  logoHoeheNatur: number;
}

export interface Erinnerung {
  schluessel: string;
  konto: string;
  titel: string;
  /** Local midnight for an all-day appointment. */
  beginnMs: number;
  ganztaegig: boolean;
  ort: string | null;
  gemeldet: boolean;
}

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
  konto: string;
  modus: "neu" | "antwort" | "allen" | "weiterleiten" | "entwurf";
  uebernahme?: string;
  anlagen?: Anlage[];
  /** Names of files that were still on their way when the window was closed. */
  fehlend?: string[];
  /** Paths of files on this computer that are attached as soon as the window opens. */
  dateien?: string[];
  /** The text is complete: signature and quotation are in it. */
  fertig?: boolean;
  /** The user has written something. */
  beruehrt?: boolean;
  /** When its window was asked for. */
  seit?: number;
}
