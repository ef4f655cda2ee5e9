// The message list of the chosen folder, and which message is open.

import { speicher } from "../../grund/speicher";
import type { Nachricht } from "../../typen";
import type { Einschaetzungsmarke } from "../../typenDienste";

export interface Liste {
  konto: string;
  ordner: string;
  /** Undefined until the first answer. */
  zeilen?: readonly Nachricht[];
  /** Messages with a prepared reply, and what the assistant thinks of those that it has looked at. */
  vermerkt: ReadonlySet<string>;
  marken: ReadonlyMap<string, Einschaetzungsmarke>;
  fehler: string | null;
  laedt: boolean;
}

/** A message as the page points at it. The rows carry no account, so it travels along. */
export interface Bezug {
  id: string;
  konto: string;
}

export const liste = speicher<Liste | null>(null);
export const offen = speicher<Bezug | null>(null);
