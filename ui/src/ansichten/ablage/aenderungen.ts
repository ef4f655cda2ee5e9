// What entries are called in this window, and what the user has changed in them. Contacts, appointments, tasks and notes
// share this.

import type { Speicher } from "../../grund/speicher";
import { holeNachFehlschlag } from "../../zustand/takte";

interface Ort {
  konto: string;
  id: string;
  /** Of a date: the series to which it belongs. */
  serienMaster?: string | null;
}

const ersteNamen = new Map<string, string>();

/** How often series were given other dates, by their names. */
const fassungen = new Map<string, number>();

/** An entry keeps its first name for as long as the window is open, whatever its mailbox calls it meanwhile. */
export const gleichbleibend = (name: string): string => ersteNamen.get(name) ?? name;

/** Some mailboxes number the dates of a series: after a change one has the id that another had. */
export function kennung({ konto, id, serienMaster }: Ort): string {
  const fassung = serienMaster && fassungen.get(schluessel({ konto, id: serienMaster }));
  return fassung ? `${konto}/${id} ${fassung}` : `${konto}/${id}`;
}

export const schluessel = (e: Ort): string => gleichbleibend(kennung(e));

/** The program knows former ids, too: only what is shown has to stay the same thing. */
export function benenneUm(e: Ort, id: string): void {
  const [hier, neu] = [schluessel(e), kennung({ ...e, id })];
  if (neu !== hier) ersteNamen.set(neu, hier);
}

/** From now on the ids of its dates are others', and only those for which `name` has one keep a former name. */
export function benenneSerie<T extends Ort>(
  serie: Ort,
  termine: readonly T[],
  name: (t: T) => string | undefined,
): void {
  const ihr = schluessel(serie);
  fassungen.set(ihr, (fassungen.get(ihr) ?? 0) + 1);
  for (const t of termine) ersteNamen.set(kennung(t), name(t) ?? kennung(t));
}

/** Works on every entry; null takes one away. */
export interface Aenderung<E> {
  wirkt: (e: E) => E | null;
  neu?: readonly E[];
}

export function fuer<E extends Ort>(eines: Ort, neu: Partial<E> | null): Aenderung<E>["wirkt"] {
  return (e) => (schluessel(e) === schluessel(eines) ? neu && { ...e, ...neu } : e);
}

export const mitAenderungen = <E>(alle: readonly E[], aenderungen: readonly Aenderung<E>[]): readonly E[] =>
  aenderungen.reduce((da, { wirkt, neu = [] }) => [...neu, ...da.flatMap((e) => wirkt(e) ?? [])], alle);

/**
 * Shows a change over what the program has, until it is done and `lade` has brought it. When it is refused, it is taken
 * back and the promise fails.
 */
export async function zeigeBisGetan<E, S extends { aenderungen: readonly Aenderung<E>[] }>(
  stand: Speicher<S>,
  aenderung: Aenderung<E>,
  e: Ort,
  getan: Promise<unknown>,
  lade: () => Promise<unknown>,
): Promise<void> {
  stand.setze((s) => ({ ...s, aenderungen: [...s.aenderungen, aenderung] }));
  try {
    const id = await getan;
    if (typeof id === "string" && id) benenneUm(e, id);
    await lade();
  } catch (grund) {
    void holeNachFehlschlag(grund, e.konto);
    throw grund;
  } finally {
    stand.setze((s) => ({ ...s, aenderungen: s.aenderungen.filter((a) => a !== aenderung) }));
  }
}
