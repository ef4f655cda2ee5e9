import { useCallback, useEffect, useRef, useState } from "react";
import { fehlertext, fehltHier } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Entwurf, Uebernahme } from "../../typen";
import { bezug } from "./bezug";

const PAUSE = 700;

export interface Uebernahmestand {
  wert: Uebernahme | null;
  fehler: string | null;
  /** Nothing is missing that the message should carry. */
  sendbar: boolean;
  /** Runs one of the commands that answer the new state; null when it failed. */
  tu: (was: () => Promise<Uebernahme>) => Promise<Uebernahme | null>;
  /** The mark of what goes along, if anything does, once all of it is there. Null when something is missing. */
  vollstaendig: () => Promise<{ marke?: string } | null>;
  /** The attachment in this place doesn't go along. */
  verwirf: (stelle: number) => Promise<void>;
  /** It does after all; null where there is nothing to fetch it from. */
  nimmDoch: ((stelle: number) => Promise<void>) | null;
  /** The letter has them among its own files now. */
  vergiss: () => void;
  /** There when nothing is known about the attachments: the message goes without them. */
  verzichte: (() => void) | null;
}

/** Tells an attachment also when the message was filed meanwhile, which gives it another id. */
const stelle = ({ name }: { name: string }, i: number) => `${i} ${name}`;

/**
 * The attachments that the program fetches for a forwarded or continued message. `merke` keeps with the letter what the
 * user has taken out: it must not come back when the letter goes on in another window.
 */
export function useUebernahme(e: Entwurf, merke: (ohne: string[]) => void): Uebernahmestand {
  const quelle = /weiterleiten|entwurf/.test(e.modus) ? bezug(e) : null;
  const noetig = !e.geholt && (Boolean(e.uebernahme) || quelle !== null);
  const [wert, setWert] = useState<Uebernahme | null>(null);
  const [fehler, setFehler] = useState<string | null>(null);
  const [ohne, setOhne] = useState(false);
  const lauf = useRef(0);
  const heraus = useRef(e.ohne ?? []);

  const tu = useCallback(async (was: () => Promise<Uebernahme>) => {
    const meiner = ++lauf.current;
    try {
      let neu = await was();
      for (const [i, a] of neu.anhaenge.entries())
        if (a.zustand !== "verworfen" && heraus.current.includes(stelle(a, i)))
          neu = await befehle.weiterleitung_verwerfen({ marke: neu.marke, anhang: a.anhang });
      if (meiner === lauf.current) {
        setWert(neu);
        setFehler(null);
      }
      return neu;
    } catch (grund) {
      if (meiner === lauf.current) setFehler(fehlertext(grund));
      return null;
    }
  }, []);

  /** When a letter stays open for very long the program forgets what it has fetched. Then it does so once more. */
  const frage = (marke: string) =>
    befehle.weiterleitung_stand({ marke }).catch((grund: unknown) => {
      if (!fehltHier(grund) || e.uebernahme || !quelle) throw grund;
      return befehle.weiterleitung_vorbereiten(quelle);
    });

  const vollstaendig = async () => {
    if (!wert) return {};
    let da = await tu(() => frage(wert.marke));
    while (da?.laeuft) {
      const { marke } = da;
      await new Promise((weiter) => setTimeout(weiter, PAUSE));
      da = await tu(() => frage(marke));
    }
    return da?.sendbar ? { marke: da.marke } : null;
  };

  useEffect(() => {
    if (!noetig) return;
    if (e.uebernahme) void tu(() => befehle.weiterleitung_stand({ marke: e.uebernahme! }));
    else if (quelle) void tu(() => befehle.weiterleitung_vorbereiten(quelle));
    // Once for each window.
  }, []);

  useEffect(() => {
    if (!wert?.laeuft) return;
    const uhr = setTimeout(() => void tu(() => frage(wert.marke)), PAUSE);
    return () => clearTimeout(uhr);
  }, [wert, tu]);

  const setzeHeraus = (neu: string[]) => merke((heraus.current = neu));
  const verwirf = async (i: number) => {
    const a = wert?.anhaenge[i];
    if (!a) return;
    setzeHeraus([...heraus.current, stelle(a, i)]);
    await tu(() => frage(wert.marke));
  };
  /** The program has let go of it, and fetches all of them once more. */
  const nimmDoch = async (i: number) => {
    const a = wert?.anhaenge[i];
    if (!a || !quelle) return;
    const bisher = heraus.current;
    setzeHeraus(bisher.filter((s) => s !== stelle(a, i)));
    if (!(await tu(() => befehle.weiterleitung_vorbereiten(quelle)))) return setzeHeraus(bisher);
    await befehle.weiterleitung_freigeben({ marke: wert.marke }).catch(() => undefined);
  };

  return {
    wert,
    fehler: ohne ? null : fehler,
    sendbar: !noetig || ohne || (wert?.sendbar ?? false),
    tu,
    vollstaendig,
    verwirf,
    nimmDoch: quelle && !e.uebernahme ? nimmDoch : null,
    vergiss: useCallback(() => {
      lauf.current++;
      setWert(null);
      setOhne(true);
    }, []),
    verzichte: fehler && !wert && !ohne ? () => setOhne(true) : null,
  };
}
