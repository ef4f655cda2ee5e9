import { createElement, type ComponentType } from "react";
import { verfasse } from "../../teile/fenster";
import { speicher, useSpeicher } from "../../grund/speicher";
import { ladeVor, mit, teil } from "../../teile/teil";
import type { Bestand } from "../../typen";
import { bestand } from "../../zustand/bestand";
import { postfaecher } from "../../zustand/postfach";
import { gleicheAb, gleicheZubehoerAb } from "../../zustand/takte";
import { neueAufgabe } from "../aufgaben/aufgaben";
import { Assistent } from "../assistent/Assistent";
import { Erinnerungen } from "../erinnerungen/Erinnerungen";
import { useAnstehende } from "../kalender/anstehend";
import { termineditor } from "../kalender/Editorort";
import { beginneKontakt } from "../kontakte/kontakte";
import { Mailinhalt } from "../mail/Mailinhalt";
import { Ordnerspalte } from "../mail/Ordnerspalte";
import { Suchfeld } from "../mail/Suchfeld";
import { neueNotiz } from "../notizen/blatt";
import { gaeste, type Gast } from "../plugins/gaeste";
import { Pluginrahmen, Plugintafel } from "../plugins/Pluginrahmen";
import { Postausgang } from "../postausgang/Postausgang";

export interface Zahl {
  /** 0 shows none. */
  anzahl: number;
  /** "neu" asks for attention, "bestand" only tells how much there is. */
  art: "neu" | "spaet" | "bestand";
  was?: string;
}

export interface Hauptansicht {
  id: string;
  titel: string;
  ikone: string;
  /** Goes to this view from everywhere. */
  taste?: string;
  /** Stands at the foot of the rail, apart from the others. */
  unten?: boolean;
  /** Is reached from this other view instead of the rail. */
  in?: string;
  /** What the main button and Strg+N make here. Without it they write a mail. */
  neu?: { text: string; symbol: string; tu: () => unknown };
  /** The view's own part of the top bar: a search field, a choice of days. */
  Kopf?: ComponentType;
  /** What "Abgleichen" fetches here. Null: nothing, the button is not there. */
  gleicheAb?: (() => Promise<unknown>) | null;
  /** The side bar: the folders, pages or filters of the view. */
  Spalte?: ComponentType;
  /** In a narrow window the side bar shows its symbols only, until the pointer comes. */
  faltet?: boolean;
  Inhalt: ComponentType;
  /** Once shown it stays in the page, hidden while others are shown, and comes back as it was painted. */
  bleibt?: boolean;
  /** The number at the symbol. A hook. */
  useZahl?: () => Zahl;
}

export const NEUE_NACHRICHT = {
  text: "Neue Nachricht",
  symbol: "pencil-simple-line",
  tu: () => verfasse({}),
};

function useUngelesene(): Zahl {
  const anzahl = useSpeicher(postfaecher, (p) =>
    Object.values(p.ordner)
      .flat()
      .reduce((summe, o) => summe + (o.role === "inbox" ? o.unread : 0), 0),
  );
  return { anzahl, art: "neu", was: "ungelesen" };
}

const anzahlVon = (teil: keyof Bestand) => (): Zahl => ({
  anzahl: useSpeicher(bestand, (b) => b[teil]),
  art: "bestand",
});

function useAufgaben(): Zahl {
  const { aufgabenOffen, aufgabenUeberfaellig } = useSpeicher(bestand);
  if (aufgabenUeberfaellig) return { anzahl: aufgabenUeberfaellig, art: "spaet", was: "fällig" };
  return { anzahl: aufgabenOffen, art: "bestand", was: "offen" };
}

const kalender = () => import("../kalender/index");
const kontakte = () => import("../kontakte/Kontakte");
const dateien = () => import("../dateien/Dateien");
const aufgaben = () => import("../aufgaben/Aufgaben");
const notizen = () => import("../notizen/Notizen");
const einstellungen = () => import("../einstellungen/Einstellungen");

/** Fetches the other views once the window stands. */
export function ladeAnsichten(): () => void {
  const uhr = setTimeout(() => {
    ladeVor([kalender, termineditor, kontakte, aufgaben, notizen, dateien, einstellungen]);
    void kalender().then((m) => m.ladeVoraus());
  }, 500);
  return () => clearTimeout(uhr);
}

/** The views in the order of the rail. A new view is one entry here. */
export const ANSICHTEN: readonly Hauptansicht[] = [
  {
    id: "mail",
    titel: "E-Mail",
    ikone: "envelope-simple",
    taste: "Strg+1",
    Kopf: Suchfeld,
    gleicheAb,
    Spalte: Ordnerspalte,
    faltet: true,
    Inhalt: Mailinhalt,
    bleibt: true,
    useZahl: useUngelesene,
  },
  {
    id: "kalender",
    titel: "Kalender",
    ikone: "calendar-blank",
    taste: "Strg+2",
    neu: {
      text: "Neuer Termin",
      symbol: "calendar-plus",
      tu: () => mit(kalender, (m) => m.neuerTerminHier()),
    },
    Kopf: teil(kalender, "Kalenderkopf"),
    gleicheAb: gleicheZubehoerAb,
    Spalte: teil(kalender, "Kalenderspalte"),
    Inhalt: teil(kalender, "Kalender"),
    bleibt: true,
    useZahl: () => ({ anzahl: useAnstehende(), art: "bestand", was: "heute" }),
  },
  {
    id: "kontakte",
    titel: "Kontakte",
    ikone: "address-book",
    taste: "Strg+3",
    neu: { text: "Neuer Kontakt", symbol: "user-plus", tu: beginneKontakt },
    Kopf: teil(kontakte, "Kontaktsuche"),
    gleicheAb: gleicheZubehoerAb,
    Spalte: teil(kontakte, "Kontaktspalte"),
    Inhalt: teil(kontakte, "Kontakte"),
    bleibt: true,
    useZahl: anzahlVon("kontakte"),
  },
  {
    id: "aufgaben",
    titel: "Aufgaben",
    ikone: "check-square",
    taste: "Strg+4",
    neu: { text: "Neue Aufgabe", symbol: "plus", tu: neueAufgabe },
    gleicheAb: gleicheZubehoerAb,
    Spalte: teil(aufgaben, "Aufgabenspalte"),
    Inhalt: teil(aufgaben, "Aufgaben"),
    bleibt: true,
    useZahl: useAufgaben,
  },
  {
    id: "notizen",
    titel: "Notizen",
    ikone: "note",
    taste: "Strg+5",
    neu: { text: "Neue Notiz", symbol: "note-pencil", tu: () => neueNotiz() },
    Kopf: teil(notizen, "Notizsuche"),
    gleicheAb: gleicheZubehoerAb,
    Spalte: teil(notizen, "Notizspalte"),
    Inhalt: teil(notizen, "Notizen"),
    useZahl: anzahlVon("notizen"),
  },
  {
    id: "dateien",
    titel: "Dateien",
    ikone: "folder-open",
    taste: "Strg+6",
    gleicheAb: null,
    Spalte: teil(dateien, "Dateiorte"),
    Inhalt: teil(dateien, "Dateien"),
  },
  {
    id: "postausgang",
    titel: "Postausgang",
    ikone: "paper-plane-tilt",
    in: "mail",
    Kopf: Suchfeld,
    gleicheAb,
    Spalte: Ordnerspalte,
    faltet: true,
    Inhalt: Postausgang,
  },
  {
    id: "einstellungen",
    titel: "Einstellungen",
    ikone: "gear-six",
    taste: "Strg+,",
    unten: true,
    gleicheAb: null,
    Spalte: teil(einstellungen, "Seitenliste"),
    Inhalt: teil(einstellungen, "Seiteninhalt"),
  },
];

const ausGast = (gast: Gast): Hauptansicht => ({
  id: `${gast.plugin} ${gast.id}`,
  titel: gast.titel,
  ikone: gast.icon,
  gleicheAb: null,
  Inhalt: () => createElement(Pluginrahmen, { gast }),
});

/** The views of the program and, before the last of them, those of plugins. */
export const alleAnsichten = speicher(ANSICHTEN);
gaeste.horche(() => {
  const eigene = gaeste.lies().filter((g) => g.ort === "sidebar");
  alleAnsichten.setze([...ANSICHTEN.slice(0, -1), ...eigene.map(ausGast), ...ANSICHTEN.slice(-1)]);
});

/** Panels at the right edge of the window. They stay there whatever view is shown, and take no room while empty. */
export const RECHTS: readonly ComponentType[] = [Plugintafel, Assistent];

/** What lies over the upper right corner of the view, one below the other. */
export const OBEN_RECHTS: readonly ComponentType[] = [Erinnerungen];
