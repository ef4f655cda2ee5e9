// Every command of the program, once. Call them as `befehle.folders({ konto })`.
// `?` members may be left out or null. `konto` null means the current account.

import { invoke } from "./aufruf";
import type * as T from "./typen";
import type * as A from "./typenAssistent";
import type * as D from "./typenDienste";

export interface Befehle {
  // Frame, clocks, windows
  sync_now(): T.Abgleichsbericht;
  sync_fortschritt(): T.Fortschritt;
  sync_bericht(): T.Selbstabgleich;
  /** Whether the mailbox's server answers right now. */
  erreichbar(args: { konto?: string | null }): boolean;
  sync_zubehoer(args: { konto?: string | null }): T.Zubehoerbericht;
  sync_stand(): number;
  hinweis(): string | null;
  status(): T.Status;
  fenster_oeffnen(args: {
    pfad: string;
    titel: string;
    art: "mail" | "verfassen" | "bearbeiten" | "notizen";
  }): null;
  fenster_schliessen(): null;
  link_oeffnen(args: { url: string }): null;
  bestand(args: { konto?: string | null }): T.Bestand;

  // Accounts
  konten(): T.Kontoangabe[];
  konto_aktuell(): string | null;
  konto_verbinden(args: { adresse?: string | null; aufbewahrungTage: number }): string;
  /** For an account whose sign-in is no longer valid; the password only of an Exchange account. */
  neu_anmelden(args: { adresse: string; kennwort?: string | null }): null;
  exchange_verbinden(args: {
    server: string;
    adresse: string;
    benutzer: string;
    kennwort: string;
    windowsAnmeldung?: boolean | null;
    aufbewahrungTage: number;
  }): string;
  freigabe_starten(args: { adresse: string }): null;
  windows_identitaet(): T.WindowsIdentitaet;
  geteiltes_postfach(args: { adresse: string; hauptkonto?: string | null }): string;
  trennen_verlust(): T.Verlust[];
  konto_entfernen(args: { adresse: string }): null;
  konto_trennen(): null;
  aufbewahrung(): number;
  /** How many messages here are older. */
  aufbewahrung_loescht(args: { vorMs: number }): number;
  set_aufbewahrung(args: { tage: number }): null;
  eigene_adressen(): string[];
  bin_ich_setzen(args: { adressen: string[]; wert: boolean }): null;

  // Folders and mail list
  folders(args: { konto?: string | null }): T.Ordner[];
  eingeklappt(): boolean;
  set_eingeklappt(args: { ja: boolean }): null;
  folder_favorit(args: { folder: string; favorit: boolean; konto?: string | null }): null;
  folder_reihenfolge(args: { kennungen: string[] }): null;
  favoriten_reihe(): string[];
  favoriten_reihe_setzen(args: { reihe: string[] }): null;
  ordner_anlegen(args: { name: string; eltern?: string | null; konto?: string | null }): T.Ordner;
  ordner_leeren(args: { ordner: string; konto?: string | null }): number;
  ordner_nachziehen(args: { ordner: string; konto?: string | null }): number;
  /** The newest 10,000, or `anzahl` of them after the first `ab`. */
  messages(args: {
    folder?: string | null;
    konto?: string | null;
    ab?: number | null;
    anzahl?: number | null;
  }): T.Nachricht[];
  entwuerfe_vorhanden(args: { folder: string; konto?: string | null }): string[];
  assist_marken(args: { folder: string; konto?: string | null }): D.Einschaetzungsmarke[];
  assist_vorhanden(args: { folder: string; konto?: string | null }): string[];
  kategorie_farben(): T.Kategorie[];
  kategorie_farbe_setzen(args: { name: string; farbe: string }): null;
  kategorie_vergessen(args: { name: string }): null;
  klick_liest(): boolean;
  klick_liest_setzen(args: { an: boolean }): null;
  gelesen(args: { id: string; konto?: string | null; gelesen: boolean }): null;
  markiert(args: { id: string; konto?: string | null; markiert: boolean }): null;
  kategorien_setzen(args: { id: string; konto?: string | null; kategorien: string[] }): null;
  verschieben(args: { id: string; konto?: string | null; ziel: string }): string;
  loeschen(args: { id: string; konto?: string | null }): string;
  auftrag_verwerfen(args: { marke: string }): boolean;
  auftrag_stand(args: { marke: string }): { vorhanden: boolean; erledigt: boolean; kennung: string };
  nachricht_zurueckholen(args: { id: string; konto?: string | null }): boolean;
  regel_anlegen(args: { konto?: string | null; name: string; von: string; ziel: string }): null;
  smtp_mail_feedback(args: {
    id: string;
    konto?: string | null;
    action: "report-spam" | "block-sender";
  }): unknown;

  // Reading pane
  message(args: { id: string; konto?: string | null }): T.NachrichtVoll | null;
  antwort_suchen(args: { id: string; konto?: string | null }): {
    treffer: T.Antworttreffer[];
    hinweis: string;
  };
  entwurf_vermerk(args: {
    id: string;
    konto?: string | null;
  }): { betreff: string; text: string; wannMs: number } | null;
  entwurf_vermerken(args: { id: string; konto?: string | null; betreff: string; text: string }): null;
  einladung_beantworten(args: {
    id: string;
    antwort: "zusagen" | "vorbehalt" | "absagen";
    kommentar?: string | null;
    senden: boolean;
    konto?: string | null;
  }): null;
  anrede(args: { adresse: string; konto?: string | null }): T.Anrede | null;
  anrede_setzen(args: { adresse: string; anrede: "du" | "sie"; konto?: string | null }): null;
  anrede_vergessen(args: { adresse: string; konto?: string | null }): boolean;
  anreden(args: { konto?: string | null }): T.Anrede[];
  kontakt_zu_adresse(args: { adresse: string; konto?: string | null }): T.Kontakt | null;
  aufgaben_zu_nachricht(args: { nachricht: string; konto?: string | null }): T.Aufgabe[];
  anhang_ansehen(args: {
    id: string;
    konto?: string | null;
    anhang: string;
    name: string;
  }): D.Dokumentansicht;
  anhang_oeffnen(args: { id: string; konto?: string | null; anhang: string; name: string }): null;
  anhang_ablegen(args: {
    id: string;
    konto?: string | null;
    anhang: string;
    name: string;
    ordner: string;
    wunschname?: string | null;
    ueberschreiben: boolean;
  }): string;
  anhang_bereitstellen(args: { id: string; konto?: string | null; anhang: string; name: string }): string;
  anhang_ziehen(args: { pfad: string }): null;

  // Message help
  has_model(): boolean;
  assist(args: { id: string; konto?: string | null; erzwingen?: boolean | null }): D.Einschaetzung;
  assist_task(args: { id: string; task: D.Hilfsauftrag; konto?: string | null }): D.Hilfsergebnis;
  signaturkontakt_abgleich(args: {
    id?: string | null;
    kontakt: D.Signaturkontakt;
    konto?: string | null;
  }): D.Signaturabgleich;
  signaturkontakt_uebernehmen(args: {
    id?: string | null;
    kontakt: D.Signaturkontakt;
    ordner?: string | null;
    konto?: string | null;
  }): D.Signaturuebernahme;

  // Compose and outbox
  adressen(): T.Adresse[];
  signaturen(): T.Signatur[];
  anlage_von_platte(args: { pfad: string }): T.Anlage;
  /** Begins a file when there is no mark yet, and answers the mark. `daten` is Base64. */
  anlage_anfuegen(args: { marke: string; daten: string }): string;
  anlage_freigeben(args: { marke: string }): null;
  anlage_ansehen(args: { anlage: T.Anlage }): D.Dokumentansicht;
  senden(args: T.Sendung): null;
  entwurf_speichern(args: T.Sendung): null;
  beantwortet(args: { id: string; konto?: string | null; art: T.Antwortart }): null;
  schreibhilfe(args: {
    hilfe: D.Schreibhilfe;
    text: string;
    betreff?: string | null;
    empfaenger?: string | null;
    konto?: string | null;
  }): { kind: "betreff"; betreff: string } | { kind: "text"; text: string };
  diktat_lage(): { hier: boolean; name: string };
  diktat_hier(args: { aufnahme: number[] }): string;
  mcp_fensterinhalt(args: { token: string }): T.Entwurf;
  weiterleitung_vorbereiten(args: { id: string; konto?: string | null }): T.Uebernahme;
  weiterleitung_stand(args: { marke: string }): T.Uebernahme;
  weiterleitung_erneut(args: { marke: string }): T.Uebernahme;
  weiterleitung_verwerfen(args: { marke: string; anhang: string }): T.Uebernahme;
  weiterleitung_freigeben(args: { marke: string }): null;
  postausgang(): T.Ausgangsauftrag[];
  postausgang_anstossen(): number;
  postausgang_erneut(args: { marke: string }): null;
  postausgang_verwerfen(args: { marke: string }): null;
  suche(args: T.Suchanfrage): T.Suchergebnis;

  // Calendar and reminders
  termine(args: { vonMs: number; bisMs: number; konto?: string | null }): T.Termin[];
  termin_holen(args: { id: string; konto?: string | null }): T.Termin | null;
  termin_speichern(args: {
    id?: string | null;
    titel: string;
    beginnMs: number;
    endeMs: number;
    ganztaegig: boolean;
    ort?: string | null;
    nachricht?: string | null;
    teilnehmer?: string[] | null;
    serie?: string | null;
    /** As the user saw it: what is still the same is not changed. */
    vorher?: Pick<T.Termin, "titel" | "beginnMs" | "endeMs" | "ganztaegig" | "ort"> | null;
    /** Stays the same when it is saved again, so that nothing is done twice after a lost answer. */
    formular?: string | null;
    konto?: string | null;
  }): string;
  termin_entfernen(args: { id: string; konto?: string | null }): null;
  kalender_farben(): Record<string, string>;
  kalender_farbe_setzen(args: { adresse: string; farbe?: string | null }): null;
  erinnerungen(): T.Erinnerung[];
  erinnerung_quittieren(args: { konto: string; schluessel: string; schlummerMinuten?: number | null }): null;
  erinnerung_vorlauf(args: { konto?: string | null }): number;
  erinnerung_einstellen(args: { konto?: string | null; minuten: number }): null;

  // Contacts
  kontakte(args: { ordner?: string | null; konto?: string | null }): T.Kontakt[];
  kontakte_suchen(args: { suche: string; ordner?: string | null; konto?: string | null }): T.Kontakt[];
  kontaktordner(args: {
    konto?: string | null;
  }): { id: string; konto: string; name: string; standard: boolean }[];
  kontaktordner_rang(args: { kennungen: string[]; konto?: string | null }): null;
  kontakt_speichern(args: {
    id?: string | null;
    name: string;
    firma?: string | null;
    adressen: string[];
    telefone: string[];
    telefonarten?: T.Nummernart[];
    anschrift?: T.Anschrift | null;
    ordner?: string | null;
    vorher?: Pick<T.Kontakt, "name" | "firma" | "adressen" | "telefone" | "anschrift"> | null;
    formular?: string | null;
    konto?: string | null;
  }): string;
  kontakt_entfernen(args: { id: string; konto?: string | null }): null;
  kontakt_verschieben(args: { id: string; nach: string; konto?: string | null }): string;
  telefon_waehlt(): boolean;
  telefon_waehlt_setzen(args: { an: boolean }): null;

  // Tasks and notes
  aufgaben(args: { nurOffene: boolean; konto?: string | null }): T.Aufgabe[];
  aufgabe_merken(args: {
    id?: string | null;
    titel: string;
    faelligMs?: number | null;
    erledigt: boolean;
    quelle?: string | null;
    ordner?: string | null;
    vorher?: Pick<T.Aufgabe, "titel" | "faelligMs" | "erledigt"> | null;
    formular?: string | null;
    konto?: string | null;
  }): string;
  aufgabe_loeschen(args: { id: string; konto?: string | null }): boolean;
  aufgabe_ablegen(args: { id: string; ordner: string; konto?: string | null }): string;
  aufgabenordner(args: { konto?: string | null }): T.Sammlung[];
  aufgabenordner_anlegen(args: { name: string; konto?: string | null }): T.Sammlung;
  aufgabenordner_entfernen(args: { id: string; konto?: string | null }): null;
  aufgabenordner_rang(args: { kennungen: string[]; konto?: string | null }): null;
  /** At most 200, the last changed ones. A search looks through all folders. */
  notizen(args: { suche?: string | null; ordner?: string | null; konto?: string | null }): T.Notiz[];
  notiz_merken(args: {
    id?: string | null;
    titel: string;
    text: string;
    html?: string | null;
    konto?: string | null;
    nurLokal?: boolean | null;
  }): string;
  notiz_loeschen(args: { id: string; konto?: string | null }): { weg: boolean; hinweis: string | null };
  notiz_ablegen(args: { id: string; ordner: string; konto?: string | null }): string;
  notizordner(args: { konto?: string | null }): T.Sammlung[];
  notizordner_anlegen(args: { name: string; konto?: string | null }): T.Sammlung;
  notizordner_entfernen(args: { id: string; konto?: string | null }): null;
  notizordner_rang(args: { kennungen: string[]; konto?: string | null }): null;

  // Assistant (main window only)
  agent_stand(args: { gespraech?: number | null }): A.Assistentenstand;
  agent_senden(args: {
    text: string;
    gespraech?: number | null;
    kontext?: Record<string, string> | null;
    /** The last message that the user had before his eyes: a bare "ja" can only mean that one. */
    gesehen?: number | null;
  }): null;
  agent_abbrechen(args: { gespraech?: number | null }): null;
  agent_gespraech_neu(args: { titel: string }): number;
  agent_gespraech_aendern(args: { id: number; titel: string; archiviert: boolean }): null;
  agent_export(args: { gespraech?: number | null }): { aktionen: A.Aktion[]; nachrichten: A.Chatnachricht[] };
  agent_entscheiden(args: { id: number; erlauben: boolean }): null;
  agent_merken(args: { art: string; text: string }): null;
  agent_vergessen(args: { id: number }): null;
  agent_einstellen(args: { einstellungen: Record<string, unknown> }): null;
  agent_gedaechtnis_stand(args: { gespraech: number; erste?: number }): A.Gedaechtnisstand;
  agent_kontext_einstellen(args: { einstellungen: A.Kontexteinstellungen }): null;
  agent_thema_verbinden(args: { gespraech: number; thema: number }): null;
  agent_gedaechtnis_suchen(args: { gespraech: number; frage: string }): A.Gedaechtnistreffer;
  agent_gedaechtnis_lesen(args: { gespraech: number; nachricht: number; start: number }): {
    text: string;
    start: number;
    gesamtZeichen: number;
    weiterAb: number | null;
  };
  agent_gedaechtnis_pflegen(args: { gespraech: number; revision: number; befehl: A.Pflegebefehl }): null;
  agent_abschnitt_sperren(args: { id: number; gesperrt: boolean }): null;
  agent_erinnerung_verlauf(args: { gespraech: number; id: number }): {
    versionen: A.Erinnerungsversion[];
    konflikte: { id: number; alt: number; neu: number; grund: string; status: string }[];
  };
  agent_erinnerung_entscheiden(args: {
    gespraech: number;
    id: number;
    erwartet: number;
    revision: number;
    version: number;
    sperren: boolean;
  }): null;
  agent_erinnerung_pruefen(args: { gespraech: number; id: number }): {
    erinnerung: number;
    revision: number;
    pflege: A.Pflege;
    hinweis: string;
  };
  agent_aufbewahrung_einstellen(args: {
    gespraech: number;
    revision: number;
    regel: { aktiv: boolean; tage: number };
  }): null;
  agent_bereinigung_vorschau(args: { gespraech: number }): A.Aufbewahrung & { marke: string; ablauf: number };
  agent_bereinigung_ausfuehren(args: { gespraech: number; marke: string }): {
    bereinigt: boolean;
    thema: number;
    umfang: A.Aufbewahrung["umfang"];
    zeit: number;
    revision: number;
  };

  // Files, viewer, editor
  datei_ansehen(args: { name: string; inhalt: number[] }): D.Dokumentansicht;
  dokument_lesen(args: { pfad: string }): D.Dokumentansicht;
  medien_sperren(args: { url: string }): null;
  dateiorte(): { name: string; pfad: string; laufwerk: boolean }[];
  ordner_lesen(args: { pfad: string }): D.Verzeichnis;
  anhang_von_platte(args: { pfad: string }): T.Dateiinhalt;
  ordner_zeigen(args: { pfad: string }): null;
  plugin_editor(): D.Editorangaben;
  bearbeitung_beginnen(args: {
    id: string;
    konto?: string | null;
    anhang: string;
    name: string;
  }): D.Bearbeitung;
  bearbeitung_datei(args: { pfad: string }): D.Bearbeitung;
  bearbeitung_neu(args: { endung: string; name?: string | null }): D.Bearbeitung;
  bearbeitung_stand(args: { schluessel: string }): D.Bearbeitung;
  bearbeitungen_offen(): D.Bearbeitung[];
  bearbeitung_ablegen(args: {
    schluessel: string;
    ordner: string;
    name: string;
    ueberschreiben: boolean;
  }): string;
  bearbeitung_abschliessen(args: { schluessel: string }): string;
  bearbeitung_verwerfen(args: { schluessel: string }): null;
  schreibwunsch(args: { anweisung: string; vorlage?: string | null; konto?: string | null }): {
    text: string;
    ungedeckteZahlen: string[];
  };

  // Settings
  meldungen_an(): boolean;
  meldungen_setzen(args: { an: boolean }): null;
  meldungen_postfaecher(): { adresse: string; name: string; an: boolean }[];
  meldungen_fuer_setzen(args: { adresse: string; an: boolean }): null;
  signaturen_setzen(args: { liste: T.Signatur[] }): null;
  signatur_angaben(): T.Signaturangaben;
  signatur_angaben_setzen(args: { angaben: T.Signaturangaben }): null;
  regeln(args: { konto?: string | null }): T.Regel[];
  regel_loeschen(args: { konto?: string | null; id: string }): null;
  kann_abwesenheit(args: { konto?: string | null }): boolean;
  abwesenheit(args: { konto?: string | null }): T.Abwesenheit;
  abwesenheit_setzen(args: { neu: T.Abwesenheit; konto?: string | null }): null;
  modell_lesen(): D.Modellangaben;
  modell_reichweite(): D.Modellreichweite;
  modell_setzen(args: { url: string; modell: string; schluessel?: string | null }): null;
  modell_pruefen(): string;
  modell_vergleichen(): D.Modellvariante[];
  modell_denkmodus_setzen(args: { denken: boolean }): null;
  einbett_modell_setzen(args: { modell: string }): { breite: number; verworfen: number };
  ki_automatisch(): boolean;
  ki_automatisch_setzen(args: { an: boolean }): null;
  ki_laenge(): D.Laenge;
  ki_laenge_setzen(args: { laenge: D.Laenge }): null;
  ki_umfaenge(): { konto: string; wirksam: "aus" | "knopf" | "voll"; eigen: boolean }[];
  ki_umfang_setzen(args: { konto: string; umfang?: "aus" | "knopf" | "voll" | null }): null;
  ki_gesperrt(): string[];
  ki_gesperrt_setzen(args: { liste: string[] }): null;
  verbrauch(args: { abMs: number }): D.Verbrauch;
  anbindungen_stand(): { verbindungen: { verbindung: D.Verbindung; hatSchluessel: boolean }[] };
  anbindung_speichern(args: {
    verbindung: D.Verbindung;
    schluessel?: string | null;
    schluesselLoeschen: boolean;
  }): null;
  anbindung_entfernen(args: { kennung: string }): null;
  anbindung_entdecken(args: { kennung: string }): { werkzeuge: D.Anbindungswerkzeug[] };
  anbindung_pruefen(args: { kennung: string; werkzeug: string; argumente: Record<string, unknown> }): unknown;
  mcp_stand(): D.McpStand;
  mcp_einstellen(args: { config: D.McpEinstellung; neuerSchluessel: boolean }): null;
  mcp_schluessel(): string;
  mcp_fragen(): D.McpFrage[];
  mcp_antworten(args: { marke: string; ja: boolean }): null;
  plugin_liste(): D.Plugin[];
  plugin_einspielen(args: { quelle: string; zugestimmt?: string[] }): null;
  plugin_abbrechen(): null;
  /** Those whose pages this window shows. One that keeps the window from answering can then be named. */
  plugin_gezeigt(args: { plugins: string[] }): null;
  plugin_hol_stand(): D.Pluginbezug;
  plugin_entfernen(args: { kennung: string }): { kennung: string; fassungen: string[]; bytes: number };
  plugin_pruefen(args: { kennung: string }): string;
  plugin_lizenzdatei(args: { kennung: string; datei: string }): string;
  plugin_nachschub(args: { kennung: string }): {
    da: boolean;
    fassung: string;
    paket: string;
    hinweise: string;
  };
  schriften_stand(): D.Schriftenstand;
  schriften_bauen(): D.Schriftenstand;
  schriften_verwerfen(): D.Schriftenstand;
  datenschutz_stand(): { aktiv: boolean; angefordert: boolean; fehler: string | null };
  datenschutz_anfordern(): null;
  protokoll_stand(): { pfad: string; zeilen: number; laengsteBlockadeMs: number };
  protokoll_marke(args: { text: string }): null;
  protokoll_zeigen(): null;
  rueckmeldung_umstaende(): D.Rueckmeldungsumstaende;
  rueckmeldung_ziel_setzen(args: { ziel: string }): null;
  rueckmeldung_senden(args: {
    titel: string;
    text: string;
    art: "fehler" | "wunsch" | "frage";
    mitProtokoll: boolean;
    /** As the user saw it: nothing else leaves. */
    protokoll?: string | null;
  }): { url: string; nummer: number };
  update_pruefen(): D.Fassungsstand;
  update_einspielen(): null;
  ueber(): { fassung: string; herausgeber: string; pluginordner: string };
  fassung(): string;

  // Plugin host
  werkzeug_liste(args: { plugin: string }): D.Pluginwerkzeug[];
  werkzeug_rufen(args: {
    plugin: string;
    werkzeug: string;
    argumente: Record<string, unknown>;
  }): D.Werkzeugantwort;
  werkzeug_freigeben(args: { marke: string; ja: boolean }): D.Werkzeugantwort;
}

export type Gerufen = {
  readonly [Name in keyof Befehle]: (
    ...args: Parameters<Befehle[Name]>
  ) => Promise<ReturnType<Befehle[Name]>>;
};

// The names live in the types alone: a misspelt one does not compile.
export const befehleUeber = (rufe: typeof invoke): Gerufen =>
  new Proxy({} as Gerufen, { get: (_, name) => (args?: object) => rufe(String(name), args) });

export const befehle = befehleUeber(invoke);
