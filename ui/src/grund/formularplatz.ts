// Half-filled forms. What stands in them outlives their view, its window and the program: whoever looks something up
// elsewhere, or starts the program again, goes on where they were.

import { imHauptfenster } from "./hauptfenster";
import { frueheres, geladen, liesEines, merke, merkeBald } from "./angefangenes";
import { speicher, useSpeicher, type Speicher } from "./speicher";

/** What an earlier run has left in forms that nobody has gone on with, saved or thrown away yet, by their names. */
export const liegengebliebene = speicher<ReadonlyMap<string, unknown>>(new Map());
void geladen.then(() => liegengebliebene.setze(frueheres));

/** The user has seen it where it stands. */
export function vergissLiegengebliebenes(name: string): void {
  liegengebliebene.setze((alle) =>
    alle.has(name) ? new Map([...alle].filter(([anderer]) => anderer !== name)) : alle,
  );
}

const plaetze = new Map<string, () => void>();

/** Throws away what stands in the form. */
export function leere(name: string): void {
  plaetze.get(name)?.();
  void merke(`formular/${name}`, null);
  vergissLiegengebliebenes(name);
}

function platz<T>(name: string, leer: T, hatNeues: (wert: T) => boolean): Speicher<T> {
  const inhalt = speicher((frueheres.get(name) as T | undefined) ?? leer);
  const nimm = (wert: unknown) => {
    if (wert !== undefined && inhalt.lies() === leer) inhalt.setze(wert as T);
  };
  void geladen.then(() => nimm(frueheres.get(name)));
  plaetze.set(name, () => inhalt.setze(leer));
  let voll = inhalt.lies() !== leer;
  inhalt.horche(() => {
    if (hatNeues(inhalt.lies())) {
      voll = true;
      merkeBald(`formular/${name}`, inhalt.lies);
    } else if (voll) {
      voll = false;
      void merke(`formular/${name}`, null);
      vergissLiegengebliebenes(name);
    }
  });
  return inhalt;
}

/** The one form of its kind in the main window. Starts as it was left, or as `leer`. `hatNeues`: something would be lost. */
export function formularplatz<T>(name: string, leer: T, hatNeues: (wert: T) => boolean): Speicher<T> {
  return imHauptfenster() ? platz(name, leer, hatNeues) : speicher(leer);
}

const felder = new Map<string, Speicher<object>>();

function felderVon(formular: string): Speicher<object> {
  const name = `felder ${formular}`;
  let da = felder.get(name);
  if (!da) {
    const neu = platz<object>(name, {}, (f) => Object.keys(f).length > 0);
    felder.set(name, (da = neu));
    // Another window may have gone on with it.
    void liesEines<object>(`formular/${name}`).then((dort) => {
      if (dort && !Object.keys(neu.lies()).length) neu.setze(dort);
    });
  }
  return da;
}

/**
 * The changed fields of a form; the others show what the program knows by then. `name` says which form it is.
 */
export function useUnfertig<T extends object>(name: string, anfang: T) {
  const inhalt = felderVon(name) as Speicher<Partial<T>>;
  const neu = useSpeicher(inhalt);
  return {
    wert: { ...anfang, ...neu },
    /** Something waits to be saved. */
    offen: Object.keys(neu).length > 0,
    aendere(geaendert: Partial<T>): void {
      inhalt.setze((alt) => {
        const jetzt = { ...alt, ...geaendert };
        for (const feld of Object.keys(geaendert) as (keyof T)[])
          if (jetzt[feld] === anfang[feld]) delete jetzt[feld];
        return jetzt;
      });
    },
    verwirf: () => inhalt.setze({}),
    /** The fields have been saved as they stand here. What was typed since then still waits. */
    gesichert: () =>
      inhalt.setze((jetzt) => {
        const spaeter = { ...jetzt };
        for (const feld of Object.keys(jetzt) as (keyof T)[])
          if (jetzt[feld] === neu[feld]) delete spaeter[feld];
        return spaeter;
      }),
  };
}
