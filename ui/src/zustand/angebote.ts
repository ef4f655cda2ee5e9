// What the user has begun and not finished, and no view shows: the main window offers all of it in one line.

import { speicher } from "../grund/speicher";

export interface Angebot {
  schluessel: string;
  /** "Nicht gesendeter Entwurf: Sommerfest" */
  text: string;
  weiter: () => unknown;
  /** After a question, and then it is gone. */
  verwirf: () => unknown;
}

export const angebote = speicher<readonly Angebot[]>([]);

export function nimmZurueck(schluessel: string): void {
  angebote.setze((alle) =>
    alle.some((a) => a.schluessel === schluessel) ? alle.filter((a) => a.schluessel !== schluessel) : alle,
  );
}

export function biete(neu: Angebot): void {
  angebote.setze((alle) => [...alle.filter((a) => a.schluessel !== neu.schluessel), neu]);
}
