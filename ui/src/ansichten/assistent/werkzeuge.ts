// The tools of the assistant and their arguments in the words of the user. Unknown ones keep their names.

import type { Werkzeugname } from "../../../programm";

const WERKZEUGE: Record<Werkzeugname, string> = {
  "mail.senden": "E-Mail senden",
  "mail.verschieben": "E-Mail verschieben",
  "mail.entfernen": "E-Mail löschen",
  "kalender.anlegen": "Termin anlegen",
  "kalender.speichern": "Termin speichern",
  "kalender.absagen": "Termin absagen",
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
  "auftrag.merken": "Regel merken",
  "aufgaben.speichern": "Aufgabe speichern",
  "notizen.speichern": "Notiz speichern",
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

export function werkzeugname(name: string): string {
  // The user has named both himself, as far as ids can be names.
  const angebunden = /^anbindung\.([^.]+)\.([^.]+)$/.exec(name);
  if (angebunden) return `${angebunden[1]} · ${angebunden[2]!.replace(/_/g, " ")}`;
  return Object.hasOwn(WERKZEUGE, name) ? WERKZEUGE[name as Werkzeugname] : name;
}

const ARGUMENTE: Record<string, string> = {
  konto: "Postfach",
  an: "An",
  kopie: "Cc",
  blindkopie: "Bcc",
  betreff: "Betreff",
  text: "Text",
  anhaenge: "Anhänge",
  antwortAuf: "Antwort auf",
  weiterleitungVon: "Weiterleitung von",
  titel: "Titel",
  beginnMs: "Beginn",
  endeMs: "Ende",
  faelligMs: "Fällig",
  ganztaegig: "Ganztägig",
  ort: "Ort",
  teilnehmer: "Teilnehmer",
  serie: "Wiederholung",
  kennung: "Eintrag",
  id: "Eintrag",
  ordner: "Ordner",
  kommentar: "Kommentar",
  antwort: "Antwort",
  name: "Name",
  adressen: "E-Mail-Adressen",
  telefone: "Telefonnummern",
  firma: "Firma",
  anschrift: "Anschrift",
  persoenlichkeit: "Persönlichkeit",
  aktiv: "Arbeitet im Hintergrund",
  proaktiv: "Macht Vorschläge",
  tageslimit: "Anfragen am Tag",
};

export function argumentname(name: string): string {
  return Object.hasOwn(ARGUMENTE, name) ? ARGUMENTE[name]! : name;
}

const REIHENFOLGE = Object.keys(ARGUMENTE);

/** The order in which a reader looks at them; unknown ones stand at the end. */
export function rang(name: string): number {
  const ort = REIHENFOLGE.indexOf(name);
  return ort < 0 ? REIHENFOLGE.length : ort;
}
