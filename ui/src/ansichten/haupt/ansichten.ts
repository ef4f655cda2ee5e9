import { lazy, type ComponentType } from "react";
import { Mailinhalt } from "../mail/Mailinhalt";
import { Ordnerspalte } from "../mail/Ordnerspalte";
import { Postausgang } from "../postausgang/Postausgang";
import { postausgang } from "../postausgang/auftraege";
import { useSpeicher } from "../../grund/speicher";
import { abgleich } from "../../zustand/takte";

export interface Hauptansicht {
  id: string;
  titel: string;
  ikone: string;
  /** Upper part of the side bar: the folders, pages or filters of the view. */
  Spalte?: ComponentType;
  Inhalt: ComponentType;
  /** The number beside the name. A hook; null shows none. */
  useZahl?: () => number | null;
  /** A hook: the entry is shown only while this holds. */
  useSichtbar?: () => boolean;
}

/** Jobs that have not reached the provider; the stuck ones of other accounts are known by number only. */
function usePostausgang(): number {
  const hier = useSpeicher(postausgang, (p) => p.auftraege?.length ?? 0);
  return Math.max(
    hier,
    useSpeicher(abgleich, (a) => a.haengt),
  );
}

// Loaded when they are first shown.
const einstellungen = () => import("../einstellungen/Einstellungen");

/** The view switch, in this order. A new view is one entry here. */
export const ANSICHTEN: readonly Hauptansicht[] = [
  { id: "mail", titel: "E-Mail", ikone: "envelope-simple", Spalte: Ordnerspalte, Inhalt: Mailinhalt },
  {
    id: "postausgang",
    titel: "Postausgang",
    ikone: "paper-plane-tilt",
    Spalte: Ordnerspalte,
    Inhalt: Postausgang,
    useZahl: usePostausgang,
    useSichtbar: () => usePostausgang() > 0,
  },
  {
    id: "einstellungen",
    titel: "Einstellungen",
    ikone: "gear-six",
    Spalte: lazy(() => einstellungen().then((m) => ({ default: m.Seitenliste }))),
    Inhalt: lazy(() => einstellungen().then((m) => ({ default: m.Seiteninhalt }))),
  },
];
