import type { Editor } from "@tiptap/react";
import { useCallback, useEffect, useRef, useState, type RefObject } from "react";
import { befehle } from "../../befehle";
import { zwischenstand } from "../../teile/schreiben/ausgabe";
import { uebernimmInseln } from "../../teile/schreiben/insel";
import type { Anlage, Entwurf } from "../../typen";
import { vorgaenger } from "./bezug";
import { zerlege } from "./empfaenger";
import { alleEmpfaenger, type Empfaenger } from "./Empfaengerfeld";
import { briefe } from "./zwischenstand";

/** What is written beside the text itself. */
export interface Felder {
  konto: string;
  an: Empfaenger;
  cc: Empfaenger;
  bcc: Empfaenger;
  betreff: string;
  anlagen: readonly Anlage[];
  /** Names of files that the user attached and that never arrived. */
  fehlend: readonly string[];
  /** What the user has taken out of the attachments that the program fetches. */
  ohne: readonly string[];
}

export interface Briefstand {
  felder: Felder;
  /** The same as it is now, for whoever has waited. */
  jetzt: () => Felder;
  setze: (neu: Partial<Felder> | ((alt: Felder) => Partial<Felder>)) => void;
  editor: RefObject<Editor | null>;
  /** The field for the text has come, or goes. */
  nimmEditor: (editor: Editor | null) => void;
  /** Names of files that are still on their way. */
  kommend: RefObject<readonly string[]>;
  /** Whoever has taken away again what they wrote has changed nothing. */
  geaendert: () => boolean;
  /** The text was changed: it is kept a moment later. */
  merkeBald: () => void;
  /** Everything as it is now. */
  stand: () => Entwurf;
  /** A draft goes with the mailbox that it was saved in. What stands here is all that the user has left then. */
  pruefeAblage: () => Promise<void>;
  /** A version of it lies among the drafts, whatever becomes of this one. */
  istEntwurf: () => boolean;
  /** What it says now is being saved as a draft: only what is written from here on would be lost. */
  beginneSichern: () => void;
  /** Answers with the draft that it is now; null when that failed. */
  gesichert: (da: Gesichertes | null) => void;
  /** The letter is in other hands, or thrown away: nothing more is kept of it. */
  gibAb: () => void;
  abgegeben: () => boolean;
}

export interface Gesichertes {
  gespeichert: NonNullable<Entwurf["gespeichert"]>;
  /** What the program had fetched for it, when it is among its own files now. */
  uebernommen: readonly Anlage[] | null;
}

const feld = (text: string): Empfaenger => ({ fest: zerlege(text), text: "" });

/** The letter of a compose window. It is kept while it is written, so that no closed window loses it. */
export function useBriefstand(token: string, entwurf: Entwurf): Briefstand {
  const [felder, setFelder] = useState<Felder>(() => ({
    konto: entwurf.konto,
    an: feld(entwurf.an),
    cc: feld(entwurf.cc),
    bcc: feld(entwurf.bcc),
    betreff: entwurf.betreff,
    anlagen: entwurf.anlagen ?? [],
    fehlend: entwurf.fehlend ?? [],
    ohne: entwurf.ohne ?? [],
  }));
  const kommend = useRef<readonly string[]>([]);
  const editor = useRef<Editor>(null);
  const geaendert = useRef(entwurf.beruehrt ?? false);
  const abgegeben = useRef(false);
  const fassung = useRef({ gespeichert: entwurf.gespeichert, geholt: entwurf.geholt });
  const sichert = useRef(false);
  // What comes by itself is drawn a moment later, and may have been saved or sent until then.
  const jetzt = useRef(felder);
  const schreibe = useCallback((neu: Partial<Felder>) => {
    jetzt.current = { ...jetzt.current, ...neu };
    setFelder(jetzt.current);
  }, []);

  /** As nobody had touched it yet. Null when it came touched, or was saved since. */
  const anfang = useRef<{ felder: string; text: Editor["state"]["doc"] }>(null);
  const nimmEditor = useCallback((neuer: Editor | null) => {
    editor.current = neuer;
    if (neuer && !geaendert.current)
      anfang.current = { felder: JSON.stringify(jetzt.current), text: neuer.state.doc };
  }, []);
  const istWieAmAnfang = () => {
    uebernimmInseln();
    return (
      !kommend.current.length &&
      JSON.stringify(jetzt.current) === anfang.current?.felder &&
      Boolean(editor.current?.state.doc.eq(anfang.current.text))
    );
  };

  const stand = useCallback((): Entwurf => {
    const { an, cc, bcc, anlagen, fehlend, ohne, ...rest } = jetzt.current;
    const reihe = (e: Empfaenger) => alleEmpfaenger(e).join(", ");
    return {
      ...entwurf,
      ...rest,
      ...fassung.current,
      an: reihe(an),
      cc: reihe(cc),
      bcc: reihe(bcc),
      anlagen: [...anlagen],
      fehlend: [...fehlend, ...kommend.current],
      ohne: [...ohne],
      html: editor.current ? zwischenstand(editor.current) : entwurf.html,
      beruehrt: geaendert.current,
      weiter: sichert.current && geaendert.current,
      seit: undefined,
    };
  }, [entwurf]);
  const merkeBald = useCallback(() => {
    geaendert.current = true;
    if (token && !abgegeben.current) briefe.sichereBald(token, stand);
  }, [token, stand]);
  const setze = useCallback<Briefstand["setze"]>(
    (neu) => {
      schreibe(typeof neu === "function" ? neu(jetzt.current) : neu);
      merkeBald();
    },
    [merkeBald, schreibe],
  );

  useEffect(() => {
    if (!token) return;
    briefe.nimm(token);
    return () => briefe.lass(token);
  }, [token]);
  useEffect(() => {
    document.title = felder.betreff || "Neue Nachricht";
  }, [felder.betreff]);

  /** A letter that is saved has nothing to lose, but whoever opens its draft is led to this window. */
  const halteFest = useCallback(() => {
    if (token && !abgegeben.current) void briefe.sichere(token, stand());
  }, [stand, token]);
  const beginneSichern = useCallback(() => {
    sichert.current = true;
    geaendert.current = false;
    anfang.current = null;
  }, []);
  const gesichert = useCallback(
    (da: Gesichertes | null) => {
      sichert.current = false;
      if (!da) return merkeBald();
      const { gespeichert, uebernommen } = da;
      fassung.current = { gespeichert, geholt: fassung.current.geholt || uebernommen !== null };
      if (uebernommen?.length) schreibe({ anlagen: [...uebernommen, ...jetzt.current.anlagen] });
      halteFest();
    },
    [halteFest, merkeBald, schreibe],
  );

  const pruefeAblage = useCallback(async () => {
    const da = fassung.current.gespeichert;
    const konten = da && (await befehle.konten().catch(() => null));
    if (!konten || konten.some((k) => k.adresse === da.konto)) return;
    fassung.current = { ...fassung.current, gespeichert: undefined };
    merkeBald();
  }, [merkeBald]);

  return {
    felder,
    jetzt: () => jetzt.current,
    setze,
    editor,
    nimmEditor,
    kommend,
    geaendert: useCallback(() => geaendert.current && !istWieAmAnfang(), []),
    merkeBald,
    stand,
    pruefeAblage,
    istEntwurf: () => vorgaenger({ ...entwurf, ...fassung.current }) !== null,
    beginneSichern,
    gesichert,
    gibAb: () => void (abgegeben.current = true),
    abgegeben: useCallback(() => abgegeben.current, []),
  };
}
