// What contacts, tasks and notes have in common: entries in folders, of all accounts together.

import { fehlertext, nicht } from "../../aufruf";
import { behalte, einmal, speicher, type Speicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import { merkeFachkonto, postfaecher } from "../../zustand/postfach";
import { fuer, mitAenderungen, schluessel, zeigeBisGetan, type Aenderung } from "./aenderungen";
import { fachVon, gezaehlt, type Eintrag, type Fach } from "./fach";

interface Kontostand<E> {
  eintraege: readonly E[];
  faecher: readonly Fach[];
}

export interface Stand<E> {
  /** Undefined until the first answer. */
  je?: Readonly<Record<string, Kontostand<E>>>;
  /** The entries that match the search; null without one. */
  treffer: readonly E[] | null;
  fehler: string | null;
}

/** The commands behind one kind of entry. */
export interface Quelle<E> {
  eintraege(konto: string): Promise<E[]>;
  faecher(konto: string): Promise<Fach[]>;
  /** Only the newest entries come, so the program counts them. */
  nurNeueste?: boolean;
  suche?(text: string, konto: string, fach: string | null): Promise<E[]>;
  /** The order in which the entries of several accounts stand. */
  vergleiche(a: E, b: E): number;
  /** What the user knows an entry by. */
  name(e: E): string;
}

const SUCHPAUSE = 40;

function konten(): string[] {
  const alle = postfaecher.lies().konten?.map((k) => k.adresse) ?? [];
  // Without an account the program keeps tasks and notes all the same.
  return alle.length ? alle : [""];
}

export class Bestand<E extends Eintrag> {
  readonly stand: Speicher<Stand<E>> = speicher<Stand<E>>({ treffer: null, fehler: null });
  /** The folder that is shown; null: everything of all accounts. */
  readonly fach = speicher<Fach | null>(null);
  /** `schluessel` of the chosen entry. */
  readonly wahl = speicher<string | null>(null);
  readonly suchtext = speicher("");

  /** As the program has answered, and what was changed since. */
  private readonly geladen = speicher<Stand<E> & { aenderungen: readonly Aenderung<E>[] }>({
    treffer: null,
    fehler: null,
    aenderungen: [],
  });
  private lauf = 0;
  private neuester = Promise.resolve();
  private suchlauf = 0;

  /** Everything of all accounts in its order: with thousands of entries too slow for each showing. */
  readonly alle = einmal((je: NonNullable<Stand<E>["je"]>): readonly E[] => {
    const konten = Object.values(je);
    const alle = konten.flatMap((k) => k.eintraege);
    return konten.length > 1 ? alle.sort(this.quelle.vergleiche) : alle;
  });

  constructor(readonly quelle: Quelle<E>) {
    this.geladen.horche(() => this.stand.setze((s) => behalte(s, this.mitAenderungen())));
    this.fach.horche(() => {
      merkeFachkonto(this.fach.lies()?.konto);
      this.suche(this.suchtext.lies(), 0);
      this.lassFremdes();
    });
  }

  private mitAenderungen(): Stand<E> {
    const { je, treffer, fehler, aenderungen } = this.geladen.lies();
    const hier = (konto: string) =>
      aenderungen.map((a) => ({ ...a, neu: a.neu?.filter((e) => e.konto === konto) }));
    const mitNeuem = Object.entries(je ?? {}).map(([konto, k]) => {
      const eintraege = mitAenderungen(k.eintraege, hier(konto));
      const faecher = this.quelle.nurNeueste ? k.faecher : gezaehlt(k.faecher, eintraege);
      return [konto, { eintraege, faecher }] as const;
    });
    return {
      je: je && Object.fromEntries(mitNeuem),
      treffer: treffer && mitAenderungen(treffer, aenderungen),
      fehler,
    };
  }

  /** Ends when the entries are known as they are now, also when somebody else asks for them meanwhile. */
  lade = (): Promise<void> => (this.neuester = this.frage(++this.lauf));

  private async frage(lauf: number): Promise<void> {
    if (!postfaecher.lies().konten) return;
    const gefragt = konten();
    const antworten = await Promise.allSettled(
      gefragt.map(async (konto): Promise<Kontostand<E>> => {
        const [eintraege, faecher] = await Promise.all([
          this.quelle.eintraege(konto),
          this.quelle.faecher(konto),
        ]);
        return { eintraege, faecher };
      }),
    );
    if (lauf !== this.lauf) return this.neuester;
    this.geladen.setze((s) => {
      const je: Record<string, Kontostand<E>> = {};
      let fehler: string | null = null;
      antworten.forEach((a, i) => {
        const konto = gefragt[i]!;
        if (a.status === "rejected") fehler = fehlertext(a.reason);
        const wert = a.status === "fulfilled" ? a.value : s.je?.[konto];
        if (wert) je[konto] = wert;
      });
      return { ...s, je: Object.keys(je).length ? je : s.je, fehler };
    });
    this.lassFehlendesFach();
    if (this.suchtext.lies().trim()) await this.suche(this.suchtext.lies(), 0);
  }

  suche = async (text: string, pause = SUCHPAUSE): Promise<void> => {
    this.suchtext.setze(text);
    const lauf = ++this.suchlauf;
    const gesucht = text.trim();
    const zeige = (neu: Partial<Stand<E>>) =>
      lauf === this.suchlauf && this.geladen.setze((s) => ({ ...s, ...neu }));
    if (!gesucht || !this.quelle.suche) return void zeige({ treffer: null });
    await new Promise((weiter) => setTimeout(weiter, pause));
    if (lauf !== this.suchlauf) return;
    const fach = this.fach.lies();
    const antworten = (fach ? [fach.konto] : konten()).map((k) =>
      this.quelle.suche!(gesucht, k, fach?.id || null),
    );
    await Promise.all(antworten).then(
      (je) => zeige({ treffer: je.flat(), fehler: null }),
      (e: unknown) => zeige({ fehler: fehlertext(e) }),
    );
  };

  /** A folder goes with its account, or on another device. An empty list would look as if all entries were lost. */
  private lassFehlendesFach(): void {
    const { je } = this.stand.lies();
    this.fach.setze((f) => {
      const faecher = f && je?.[f.konto]?.faecher;
      if (!f || !je || faecher?.some(({ id }) => id === f.id)) return f;
      if (f.id || !faecher) return null;
      // What lay in none belongs to the default one as soon as there is one.
      return faecher.find((x) => x.standard) ?? f;
    });
  }

  /** What lies elsewhere is no longer chosen when a folder is. */
  private lassFremdes(): void {
    const fach = this.fach.lies();
    if (!fach || this.wahl.lies() === null) return;
    if (!this.liegtIn(fach, this.finde(this.wahl.lies()))) this.wahl.setze(null);
  }

  liegtIn(fach: Fach, e: E | undefined): boolean {
    const faecher = this.stand.lies().je?.[fach.konto]?.faecher ?? [];
    return e?.konto === fach.konto && (fachVon(e, faecher)?.id ?? "") === fach.id;
  }

  /** By its `schluessel`. */
  finde(name: string | null): E | undefined {
    if (name === null) return undefined;
    const { je, treffer } = this.stand.lies();
    const passt = (e: E) => schluessel(e) === name;
    for (const k of Object.values(je ?? {})) {
      const da = k.eintraege.find(passt);
      if (da) return da;
    }
    return treffer?.find(passt);
  }

  /**
   * Shows a change at once (null: the entry goes). The program does what `tu` asks for, one change of an entry after
   * the other. False when it was refused: the old state comes back then.
   */
  schreibe(e: E, neu: Partial<E> | null, tu: (id: string) => Promise<unknown>): Promise<boolean> {
    const misslungen = (nicht: string) => `ließ sich ${nicht} ${neu === null ? "löschen" : "ändern"}`;
    return this.versuche(this.finde(schluessel(e)) ?? e, { wirkt: fuer(e, neu) }, tu(e.id), misslungen);
  }

  /** Shows a new entry at once, under an id of its own until the program has given it one. */
  lege(neu: E, getan: Promise<string>): Promise<boolean> {
    const misslungen = (nicht: string) => `ist ${nicht} gespeichert`;
    return this.versuche(neu, { wirkt: fuer(neu, null), neu: [neu] }, getan, misslungen);
  }

  /** `misslungen`: what is said of the entry when the program refuses. */
  private async versuche(
    e: E,
    aenderung: Aenderung<E>,
    getan: Promise<unknown>,
    misslungen: (nicht: string) => string,
  ): Promise<boolean> {
    try {
      await zeigeBisGetan(this.geladen, aenderung, e, getan, this.lade);
      return true;
    } catch (grund) {
      // It may come a minute later, when something else is shown.
      meldeFehler(grund, `„${this.quelle.name(e)}“ ${misslungen(nicht(grund))}.`);
      return false;
    }
  }

  /** Puts the folders of an account in order. */
  async ordne(konto: string, kennungen: string[], tu: (konto: string, ids: string[]) => Promise<unknown>) {
    const platz = (f: Fach) => kennungen.indexOf(f.id);
    this.geladen.setze((s) => {
      const k = s.je?.[konto];
      if (!k) return s;
      return {
        ...s,
        je: { ...s.je, [konto]: { ...k, faecher: k.faecher.toSorted((a, b) => platz(a) - platz(b)) } },
      };
    });
    await tu(konto, kennungen).catch((e: unknown) => meldeFehler(e));
    await this.lade();
  }
}
