// The tools of the assistant and their arguments in the words of the user. Unknown ones keep their names.

import type { Argumentname, Werkzeugname } from "../../../programm";
import { istObjekt } from "./bloecke";

const WERKZEUGE: Record<Werkzeugname, string> = {
  "mail.senden": "E-Mail senden",
  "mail.verschieben": "E-Mail verschieben",
  "mail.entfernen": "E-Mail löschen",
  "kalender.anlegen": "Termin anlegen",
  "kalender.erinnern": "Erinnerung anlegen",
  "kalender.speichern": "Termin ändern",
  "kalender.absagen": "Termin löschen",
  "kalender.einladung_beantworten": "Einladung beantworten",
  "kontakte.speichern": "Kontakt ändern",
  "kontakte.entfernen": "Kontakt löschen",
  "aufgaben.entfernen": "Aufgabe löschen",
  "aufgaben.ordner_entfernen": "Aufgabenordner löschen",
  "notizen.entfernen": "Notiz löschen",
  "notizen.ordner_entfernen": "Notizordner löschen",
  "gedaechtnis.aendern": "Gemerktes ändern",
  "gedaechtnis.vergessen": "Gemerktes vergessen",
  "gedaechtnis.merken": "Etwas merken",
  "auftrag.merken": "Regel für Neues merken",
  "aufgaben.speichern": "Aufgabe ändern",
  "notizen.speichern": "Notiz ändern",
  "mail.entwurf": "Entwurf speichern",
  "mail.markieren": "E-Mail markieren",
  "mail.kategorien": "Kategorien der E-Mail ändern",
  "mail.ordner_anlegen": "E-Mail-Ordner anlegen",
  "kontakte.verschieben": "Kontakt verschieben",
  "aufgaben.verschieben": "Aufgabe verschieben",
  "aufgaben.ordner_anlegen": "Aufgabenordner anlegen",
  "notizen.verschieben": "Notiz verschieben",
  "notizen.ordner_anlegen": "Notizordner anlegen",
  "mail.anhang_speichern": "Anhang speichern",
  "quarantaene.anmelden": "Mit dem Spamfilter verbinden",
  "quarantaene.verbinden": "Mit dem Spamfilter verbinden",
  "quarantaene.trennen": "Vom Spamfilter trennen",
  "quarantaene.freigeben": "Zurückgehaltene E-Mail zustellen",
  "quarantaene.whitelisten": "Absender immer zustellen",
  "quarantaene.spam": "Als Spam melden",
  "quarantaene.blockieren": "Absender blockieren",
  "mitarbeiter.einstellen": "Verhalten des Assistenten ändern",
};

/** What those that change an entry do when none is named. */
const NEUES: Partial<Record<string, string>> = {
  "kontakte.speichern": "Kontakt anlegen",
  "aufgaben.speichern": "Aufgabe anlegen",
  "notizen.speichern": "Notiz anlegen",
};

export function werkzeugname(name: string, argumente?: unknown): string {
  if (istObjekt(argumente) && !argumente.kennung && NEUES[name]) return NEUES[name];
  // The user has named both himself, as far as ids can be names.
  const angebunden = /^anbindung\.([^.]+)\.([^.]+)$/.exec(name);
  if (angebunden) return `${angebunden[1]} · ${angebunden[2]!.replace(/_/g, " ")}`;
  return Object.hasOwn(WERKZEUGE, name) ? WERKZEUGE[name as Werkzeugname] : name;
}

const ARGUMENTE: Record<Argumentname, string> = {
  konto: "Postfach",
  kennung: "Eintrag",
  id: "Eintrag",
  an: "An",
  kopie: "Cc",
  blindkopie: "Bcc",
  betreff: "Betreff",
  titel: "Titel",
  beginnMs: "Beginn",
  endeMs: "Ende",
  faelligMs: "Fällig",
  ganztaegig: "Ganztägig",
  ort: "Ort",
  teilnehmer: "Eingeladen",
  serie: "Wiederholung",
  text: "Text",
  anhaenge: "Anhänge",
  antwortAuf: "Antwort auf",
  weiterleitungVon: "Weiterleitung von",
  ausEntwurf: "Aus Entwurf",
  quelle: "Anlass",
  ordner: "Ordner",
  eltern: "Im Ordner",
  erledigt: "Erledigt",
  gelesen: "Gelesen",
  markiert: "Markiert",
  kategorien: "Kategorien",
  kommentar: "Kommentar",
  antwort: "Antwort",
  senden: "Antwort senden",
  name: "Name",
  adressen: "E-Mail-Adressen",
  telefone: "Telefon",
  firma: "Firma",
  anschrift: "Anschrift",
  anhang: "Anhang",
  dateiname: "Dateiname",
  nurLokal: "Nur auf diesem Rechner",
  ergaenzen: "Ergänzt",
  persoenlichkeit: "Persönlichkeit",
  aktiv: "Arbeitet im Hintergrund",
  proaktiv: "Macht Vorschläge",
  tageslimit: "Anfragen am Tag",
  server: "Server",
  verbindung: "Verbindung",
  token: "Zugangsschlüssel",
};

export function argumentname(name: string): string {
  return Object.hasOwn(ARGUMENTE, name) ? ARGUMENTE[name as Argumentname] : name;
}

const REIHENFOLGE = Object.keys(ARGUMENTE);

/** The order in which a reader looks at them; unknown ones stand at the end. */
export function rang(name: string): number {
  const ort = REIHENFOLGE.indexOf(name);
  return ort < 0 ? REIHENFOLGE.length : ort;
}
