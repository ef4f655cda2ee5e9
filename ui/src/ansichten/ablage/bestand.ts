// What contacts, tasks and notes have in common: entries in folders, of all accounts together.

import { fehlertext } from "../../aufruf";
import { behalte, einmal, speicher, type Speicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import { ladeBestand } from "../../zustand/bestand";
import { postfaecher } from "../../zustand/postfach";
import { holeNachFehlschlag } from "../../zustand/takte";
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
  suche?(text: string, konto: string, fach: string | null): Promise<E[]>;
  /** The order in which the entries of several accounts stand. */
  vergleiche(a: E, b: E): number;
  /** What the user knows an entry by. */
  name(e: E): string;
}

export const schluessel = (e: { konto: string; id: string }) => `${e.konto}/${e.id}`;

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

  private lauf = 0;
  private suchlauf = 0;
  private suchuhr: ReturnType<typeof setTimeout> | undefined;
  private offen = 0;
  /** What entries are called since, for whoever still has them by an earlier name. */
  private readonly namen = new Map<string, string>();

  /** Everything of all accounts in its order: with thousands of entries too slow for each showing. */
  readonly alle = einmal((je: NonNullable<Stand<E>["je"]>): readonly E[] => {
    const konten = Object.values(je);
    const alle = konten.flatMap((k) => k.eintraege);
    return konten.length > 1 ? alle.sort(this.quelle.vergleiche) : alle;
  });

  constructor(readonly quelle: Quelle<E>) {
    this.fach.horche(() => {
      this.suche(this.suchtext.lies(), 0);
      this.lassFremdes();
    });
  }

  /** While changes are under way the program would still answer the old state: then it waits for them. */
  lade = async (): Promise<void> => {
    if (this.offen || !postfaecher.lies().konten) return;
    const lauf = ++this.lauf;
    const gefragt = konten();
    const antworten = await Promise.allSettled(
      gefragt.map(async (konto): Promise<Kontostand<E>> => {
        const [eintraege, faecher] = await Promise.all([
          this.quelle.eintraege(konto),
          this.quelle.faecher(konto),
        ]);
        return { eintraege, faecher: gezaehlt(faecher, eintraege) };
      }),
    );
    if (lauf !== this.lauf) return;
    const alt = this.stand.lies().je;
    const je: Record<string, Kontostand<E>> = {};
    let fehler: string | null = null;
    antworten.forEach((a, i) => {
      const konto = gefragt[i]!;
      if (a.status === "rejected") fehler = fehlertext(a.reason);
      const wert = a.status === "fulfilled" ? a.value : alt?.[konto];
      if (wert) je[konto] = wert;
    });
    this.stand.setze((s) => {
      const neu = Object.keys(je).length ? behalte(s.je, je) : s.je;
      return neu === s.je && fehler === s.fehler ? s : { ...s, je: neu, fehler };
    });
    this.lassFehlendesFach();
    if (this.suchtext.lies().trim()) this.suche(this.suchtext.lies(), 0);
  };

  suche = (text: string, pause = SUCHPAUSE): void => {
    this.suchtext.setze(text);
    clearTimeout(this.suchuhr);
    const lauf = ++this.suchlauf;
    const gesucht = text.trim();
    if (!gesucht || !this.quelle.suche) {
      this.stand.setze((s) => (s.treffer ? { ...s, treffer: null } : s));
      return;
    }
    this.suchuhr = setTimeout(() => {
      const fach = this.fach.lies();
      const antworten = (fach ? [fach.konto] : konten()).map((k) =>
        this.quelle.suche!(gesucht, k, fach?.id || null),
      );
      Promise.all(antworten).then(
        (je) =>
          lauf === this.suchlauf && this.stand.setze((s) => ({ ...s, treffer: je.flat(), fehler: null })),
        (e: unknown) => lauf === this.suchlauf && this.stand.setze((s) => ({ ...s, fehler: fehlertext(e) })),
      );
    }, pause);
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
    const e = this.finde(this.wahl.lies());
    const faecher = this.stand.lies().je?.[fach.konto]?.faecher ?? [];
    if (e?.konto !== fach.konto || (fachVon(e, faecher)?.id ?? "") !== fach.id) this.wahl.setze(null);
  }

  private heute(kennung: string): string {
    const neu = this.namen.get(kennung);
    return neu === undefined ? kennung : this.heute(neu);
  }

  finde(kennung: string | null): E | undefined {
    if (kennung === null) return undefined;
    const { je, treffer } = this.stand.lies();
    const heute = this.heute(kennung);
    const passt = (e: E) => schluessel(e) === heute;
    for (const k of Object.values(je ?? {})) {
      const da = k.eintraege.find(passt);
      if (da) return da;
    }
    return treffer?.find(passt);
  }

  /**
   * Shows a change at once (null: the entry goes). The program does what `tu` asks for, one change of an entry after
   * the other, and may answer a new id. False when it was refused: the old state comes back then.
   */
  schreibe(e: E, neu: Partial<E> | null, tu: (id: string) => Promise<unknown>): Promise<boolean> {
    const vorher = this.finde(schluessel(e)) ?? e;
    this.setze(schluessel(vorher), neu);
    const misslungen = neu === null ? "ließ sich nicht löschen" : "ließ sich nicht ändern";
    return this.begleite(vorher, tu(vorher.id), misslungen, (kennung) => {
      if (neu === null) return this.fuegeEin(vorher);
      const felder = Object.keys(neu) as (keyof E)[];
      this.setze(kennung, Object.fromEntries(felder.map((f) => [f, vorher[f]])) as Partial<E>);
    });
  }

  /** Shows a new entry at once, under an id of its own until the program has given it one. */
  lege(neu: E, getan: Promise<string>): Promise<boolean> {
    this.fuegeEin(neu);
    return this.begleite(neu, getan, "ist nicht gespeichert", (kennung) => this.setze(kennung, null));
  }

  /** `misslungen`: what is said of the entry when the program refuses. */
  private async begleite(
    e: E,
    getan: Promise<unknown>,
    misslungen: string,
    nimmZurueck: (kennung: string) => void,
  ): Promise<boolean> {
    // A load that is under way knows nothing of this change.
    this.lauf++;
    this.offen++;
    const gut = await getan.then(
      (antwort) => {
        if (typeof antwort === "string") this.benenneUm(e.konto, e.id, antwort);
        return true;
      },
      (grund: unknown) => {
        nimmZurueck(this.heute(schluessel(e)));
        // It may come a minute later, when something else is shown.
        meldeFehler(grund, `„${this.quelle.name(e)}“ ${misslungen}.`);
        void holeNachFehlschlag(grund, e.konto);
        return false;
      },
    );
    if (!--this.offen) {
      void this.lade();
      ladeBestand();
    }
    return gut;
  }

  /** Puts the folders of an account in order. */
  async ordne(konto: string, kennungen: string[], tu: (konto: string, ids: string[]) => Promise<unknown>) {
    const platz = (f: Fach) => kennungen.indexOf(f.id);
    this.lauf++;
    this.stand.setze((s) => {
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

  private fuegeEin(e: E): void {
    this.stand.setze((s) => {
      // What was never loaded comes whole when it is.
      if (!s.je) return s;
      const k = s.je[e.konto] ?? { eintraege: [], faecher: [] };
      return { ...s, je: { ...s.je, [e.konto]: { ...k, eintraege: [e, ...k.eintraege] } } };
    });
  }

  /** Ids can change when an entry is saved or moved. */
  benenneUm(konto: string, alt: string, neu: string): void {
    const [von, nach] = [this.heute(schluessel({ konto, id: alt })), schluessel({ konto, id: neu })];
    if (von === nach) return;
    this.namen.delete(nach); // it can come back to a name that it had before
    this.namen.set(von, nach);
    this.setze(von, { id: neu } as Partial<E>);
    if (this.wahl.lies() === von) this.wahl.setze(nach);
  }

  private setze(kennung: string, neu: Partial<E> | null): void {
    const wende = (alle: readonly E[]) =>
      alle.flatMap((e) => (schluessel(e) !== kennung ? [e] : neu ? [{ ...e, ...neu }] : []));
    this.stand.setze((s) => ({
      ...s,
      je:
        s.je &&
        Object.fromEntries(
          Object.entries(s.je).map(([konto, k]) => [konto, { ...k, eintraege: wende(k.eintraege) }]),
        ),
      treffer: s.treffer && wende(s.treffer),
    }));
  }
}
