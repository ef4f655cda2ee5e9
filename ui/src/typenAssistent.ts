// Records of the assistant and its memory. What the program keeps as JSON stands here in full.

import type * as P from "../programm";

export interface Gespraech {
  id: number;
  titel: string;
  zeit: number;
  archiviert: boolean;
}

export interface Chatnachricht {
  id: number;
  rolle: "nutzer" | "assistent" | "fortschritt" | "zusammenfassung" | "quellen" | "freigabe" | "aktion";
  text: string;
  zeit: number;
  /** The model's own words, even where they read like the program's. */
  vomModell?: boolean;
}

export interface Aktion {
  id: number;
  werkzeug: string;
  argumente: unknown;
  zeit: number;
  status: string;
  ergebnis: unknown;
}

export type Kontexteinstellungen = P.KontextEinstellungen;

export type Thema = P.Thema;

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
  /** What is stored of them can't be read; `einstellungen` are those of the beginning. */
  einstellungenDefekt: boolean;
  einstellungen: {
    aktiv: boolean;
    proaktiv: boolean;
    persoenlichkeit: string;
    tageslimit: number;
    kontext: Kontexteinstellungen;
  };
  entstehend: { arbeit: number; frage: number; text: string } | null;
  /** Conversations with a card that waits for the user. Work on the side puts its own into the first one. */
  fragende: number[];
  gespraech: number;
  gespraeche: Gespraech[];
  /**
   * Why the work on the side stands still, and the newest of what it has said that nobody has seen. `vermerk`: what the
   * program has to say to that.
   */
  hintergrund: { steht: string | null; neues: (Chatnachricht & { vermerk: string | null }) | null };
  kontext: Kontextbericht | null;
  modell: string | null;
  nachrichten: Chatnachricht[];
  status: string;
  /** What the user has asked for in this conversation and isn’t done. */
  wartend: number;
  wissen: { id: number; art: string; text: string; quelle: string; zeit: number }[];
}

export interface Referenz extends P.Fachreferenz {
  argumente: Record<string, unknown>;
  erwarteterWert: string | number | boolean;
}

export interface Pflege extends P.Pflege {
  referenz: Referenz | null;
  zustand: "aus_chat" | "abgelaufen" | "pruefen" | "feld_bestaetigt";
}

/** `hinweis` says when it should not be relied on. */
export interface Gedaechtniseintrag extends P.Gedaechtniszeile {
  pflege: Pflege;
}

/** `beleg` is the message that the quotation is from. */
export type Erinnerungsversion = P.Version;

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

export interface Intelligenz extends P.Intelligenz {
  erinnerungen: Gedaechtniseintrag[];
}

export type Aufbewahrung = P.Aufbewahrung;

export interface Gedaechtnistreffer {
  suchHinweis: string;
  originale: { nachricht: number; gespraech: number; rolle: string; auszug: string; zeit: number }[];
  verdichtungen: Abschnitt[];
  erinnerungen: Fakt[];
}

export interface Gedaechtnisstand extends P.Gedaechtnisstand {
  abschnitte: (Abschnitt & { gesperrt: boolean })[];
  kontext: Kontextbericht | null;
  intelligenz: Intelligenz;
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
