import { lazy, type ComponentType } from "react";
import { verfasse } from "../../grund/fenster";
import { useSpeicher } from "../../grund/speicher";
import { postfaecher } from "../../zustand/postfach";
import { gleicheAb } from "../../zustand/takte";
import { liste } from "../mail/liste";
import { Mailinhalt } from "../mail/Mailinhalt";
import { Ordnerspalte } from "../mail/Ordnerspalte";
import { Suchfeld } from "../mail/Suchfeld";
import { Postausgang } from "../postausgang/Postausgang";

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
  Inhalt: ComponentType;
  /** The number at the symbol. A hook; 0 shows none. */
  useZahl?: () => number;
}

/** The account that the user works in right now. */
export function arbeitskonto(): string {
  return liste.lies()?.konto ?? postfaecher.lies().aktuell ?? "";
}

export const NEUE_NACHRICHT = {
  text: "Neue Nachricht",
  symbol: "pencil-simple-line",
  tu: () => verfasse({ konto: arbeitskonto() }),
};

function useUngelesene(): number {
  return useSpeicher(postfaecher, (p) =>
    Object.values(p.ordner)
      .flat()
      .reduce((summe, o) => summe + (o.role === "inbox" ? o.unread : 0), 0),
  );
}

// Loaded when they are first shown.
const kontakte = () => import("../kontakte/Kontakte");
const aufgaben = () => import("../aufgaben/Aufgaben");
const notizen = () => import("../notizen/Notizen");
const einstellungen = () => import("../einstellungen/Einstellungen");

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
    Inhalt: Mailinhalt,
    useZahl: useUngelesene,
  },
  {
    id: "kontakte",
    titel: "Kontakte",
    ikone: "address-book",
    Spalte: lazy(() => kontakte().then((m) => ({ default: m.Kontaktspalte }))),
    Inhalt: lazy(() => kontakte().then((m) => ({ default: m.Kontakte }))),
  },
  {
    id: "aufgaben",
    titel: "Aufgaben",
    ikone: "check-square",
    Spalte: lazy(() => aufgaben().then((m) => ({ default: m.Aufgabenspalte }))),
    Inhalt: lazy(() => aufgaben().then((m) => ({ default: m.Aufgaben }))),
  },
  {
    id: "notizen",
    titel: "Notizen",
    ikone: "note",
    Spalte: lazy(() => notizen().then((m) => ({ default: m.Notizspalte }))),
    Inhalt: lazy(() => notizen().then((m) => ({ default: m.Notizen }))),
  },
  {
    id: "postausgang",
    titel: "Postausgang",
    ikone: "paper-plane-tilt",
    in: "mail",
    Kopf: Suchfeld,
    gleicheAb,
    Spalte: Ordnerspalte,
    Inhalt: Postausgang,
  },
  {
    id: "einstellungen",
    titel: "Einstellungen",
    ikone: "gear-six",
    taste: "Strg+,",
    unten: true,
    gleicheAb: null,
    Spalte: lazy(() => einstellungen().then((m) => ({ default: m.Seitenliste }))),
    Inhalt: lazy(() => einstellungen().then((m) => ({ default: m.Seiteninhalt }))),
  },
];

/** Panels at the right edge of the window. They stay there whatever view is shown, and take no room while empty. */
export const RECHTS: readonly ComponentType[] = [];

/** What lies over the upper right corner of the view, one below the other. */
export const OBEN_RECHTS: readonly ComponentType[] = [];
