// Records of the assistant and its memory.

export interface Gespraech {
  id: number;
  titel: string;
  zeit: number;
  archiviert: boolean;
}

export interface Chatnachricht {
  id: number;
  rolle: "nutzer" | "assistent" | "fortschritt" | "zusammenfassung" | "quellen" | "freigabe";
  text: string;
  zeit: number;
}

export interface Aktion {
  id: number;
  werkzeug: string;
  argumente: unknown;
  zeit: number;
  status: string;
  ergebnis: unknown;
}

export interface Kontexteinstellungen {
  fensterToken: number;
  antwortToken: number;
  erinnerungToken: number;
  verdichtenAbProzent: number;
  letzteRunden: number;
  automatisch: boolean;
  themenAutomatisch: boolean;
  semantischeSuche: boolean;
}

export interface Thema {
  id: number;
  titel: string;
}

export interface Kontextbericht {
  genutzt: number;
  grenze: number;
  antwortReserve: number;
  sicherheitReserve: number;
  geschaetzt: boolean;
  zeit: number;
  thema: Thema;
  ausgelassen: number;
  geladeneErinnerungen: { id: number; thema: string | null; belege: unknown[]; grund: string }[];
}

export interface Assistentenstand {
  aktionen: Aktion[];
  anbindungen: { kennung: string; name: string; art: string; aktiv: boolean }[];
  aufrufe: number;
  einstellungen: {
    aktiv: boolean;
    proaktiv: boolean;
    persoenlichkeit: string;
    tageslimit: number;
    kontext: Kontexteinstellungen;
  };
  entstehend: { arbeit: number; frage: number; text: string } | null;
  gespraech: number;
  gespraeche: Gespraech[];
  kontext: Kontextbericht | null;
  modell: string | null;
  nachrichten: Chatnachricht[];
  status: string;
  wartend: number;
  wissen: { id: number; art: string; text: string; quelle: string; zeit: number }[];
}

export interface Referenz {
  anbindung: string;
  werkzeug: string;
  mandant: string;
  konto: string;
  objekttyp: string;
  kennung: string;
  argumente: Record<string, unknown>;
  kennungArgument: string;
  mandantArgument: string;
  kontoArgument: string;
  kennungPfad: string;
  mandantPfad: string;
  kontoPfad: string;
  wertPfad: string;
  erwarteterWert: string | number | boolean;
}

export interface Pflege {
  wichtig: boolean;
  gueltigBis: number | null;
  intervallTage: number;
  referenz: Referenz | null;
  geprueftAm: number | null;
  gepruefteVersion: number;
  pruefstatus: string;
  hinweis: string;
  zustand: "aus_chat" | "abgelaufen" | "pruefen" | "feld_bestaetigt";
  erneutPruefen: boolean;
}

export interface Gedaechtniseintrag {
  id: number;
  schluessel: string;
  aktuell: number;
  gesperrt: boolean;
  thema: string;
  offeneKonflikte: number;
  faden: number;
  text: string; // what it says
  pflege: Pflege;
  hinweis: string | null; // when it should not be relied on
}

export interface Erinnerungsversion {
  version: number;
  nummer: number;
  text: string;
  beleg: number; // the message that the quotation is from
  zitat: string;
  quelle: string;
  zeit: number;
}

// A version in play: the one in force, or the other side of an open contradiction.
export interface Fakt {
  erinnerung: number;
  schluessel: string;
  thema: string;
  aktuell: number;
  version: number;
  nummer: number;
  text: string;
  beleg: number;
  zitat: string;
  quelle: string;
  zeit: number;
  widerspruch: boolean;
  hinweis: string;
  pflege: Omit<Pflege, "zustand"> & { zustand: Pflege["zustand"] | "gegenbehauptung" };
}

// A compacted part of a conversation; null when it is damaged.
export interface Abschnitt {
  id: number;
  gespraech: number;
  von: number;
  bis: number;
  inhalt: {
    zusammenfassung: string;
    behandelteNachrichten: number[];
    notizen: { art: "fakt" | "entscheidung" | "offen" | "widerspruch"; text: string; belege: number[] }[];
  } | null;
  zeit: number;
}

export interface Intelligenz {
  revision: number;
  faeden: { id: number; titel: string; nachrichten: number }[];
  erinnerungen: Gedaechtniseintrag[];
  manuell: {
    id: number;
    version: number;
    art: string;
    text: string;
    quelle: string;
    zeit: number;
    vorgang: string;
  }[];
  pflegeProtokoll: { id: number; art: string; zeit: number; rueckgaengigMoeglich: boolean }[];
  hinweis: string | null;
}

export interface Aufbewahrung {
  regel: { aktiv: boolean; tage: number };
  revision: number;
  thema: Thema;
  gespraeche: { id: number; titel: string }[];
  zuletzt: number; // 0: never
  fruehestens: number;
  moeglich: boolean;
  schutzgruende: string[];
  umfang: {
    erinnerungen: number;
    versionen: number;
    manuell: number;
    abschnitte: number;
    objekte: number;
    vektoren: number;
  };
  erhalten: { originale: number; aktionsprotokolle: number };
  hinweis: string;
}

export interface Gedaechtnistreffer {
  suchHinweis: string;
  originale: { nachricht: number; gespraech: number; rolle: string; auszug: string; zeit: number }[];
  verdichtungen: Abschnitt[];
  erinnerungen: Fakt[];
}

export interface Gedaechtnisstand {
  einstellungen: Kontexteinstellungen;
  thema: Thema;
  themen: Thema[];
  abschnitte: (Abschnitt & { gesperrt: boolean })[];
  kontext: Kontextbericht | null;
  intelligenz: Intelligenz;
  aufbewahrung: Aufbewahrung;
}

export type Pflegebefehl =
  | {
      art: "einstellen";
      id: number;
      einstellung: {
        wichtig: boolean;
        gueltigBis: number | null;
        intervallTage: number;
        referenz: Referenz | null;
      };
    }
  | { art: "umbenennen"; faden: number; titel: string }
  | { art: "zusammenfuehren"; quelle: number; ziel: number }
  | { art: "zuordnen"; id: number; ziel: number }
  | { art: "abtrennen"; id: number; titel: string }
  | { art: "rueckgaengig"; id: number }
  | { art: "index_leeren" };
