import { useCallback, useEffect, useRef, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Entwurf, Uebernahme } from "../../typen";
import { bezug } from "./bezug";

const PAUSE = 700;

export interface Uebernahmestand {
  wert: Uebernahme | null;
  fehler: string | null;
  /** Nothing is missing that the message should carry. */
  sendbar: boolean;
  /** Runs one of the commands that answer the new state. */
  tu: (was: () => Promise<Uebernahme>) => Promise<void>;
  /** There when nothing is known about the attachments: the message goes without them. */
  verzichte: (() => void) | null;
}

/** The attachments that the program fetches for a forwarded or continued message. */
export function useUebernahme(e: Entwurf): Uebernahmestand {
  const quelle = /weiterleiten|entwurf/.test(e.modus) ? bezug(e) : null;
  const noetig = Boolean(e.uebernahme) || quelle !== null;
  const [wert, setWert] = useState<Uebernahme | null>(null);
  const [fehler, setFehler] = useState<string | null>(null);
  const [ohne, setOhne] = useState(false);
  const lauf = useRef(0);

  const tu = useCallback(async (was: () => Promise<Uebernahme>) => {
    const meiner = ++lauf.current;
    try {
      const neu = await was();
      if (meiner !== lauf.current) return;
      setWert(neu);
      setFehler(null);
    } catch (grund) {
      if (meiner === lauf.current) setFehler(fehlertext(grund));
    }
  }, []);

  useEffect(() => {
    if (e.uebernahme) void tu(() => befehle.weiterleitung_stand({ marke: e.uebernahme! }));
    else if (quelle) void tu(() => befehle.weiterleitung_vorbereiten(quelle));
    // Once for each window.
  }, []);

  useEffect(() => {
    if (!wert?.laeuft) return;
    const uhr = setTimeout(() => void tu(() => befehle.weiterleitung_stand({ marke: wert.marke })), PAUSE);
    return () => clearTimeout(uhr);
  }, [wert, tu]);

  return {
    wert,
    fehler: ohne ? null : fehler,
    sendbar: !noetig || ohne || (wert?.sendbar ?? false),
    tu,
    verzichte: fehler && !wert && !ohne ? () => setOhne(true) : null,
  };
}
