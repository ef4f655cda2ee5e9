import { useEffect, useState, type ReactNode } from "react";
import { klassen } from "../grund/text";
import { Ikone } from "./Ikone";
import { Knopf } from "./Knopf";
import "./Zustand.css";

/** A bar with something to know, over the content it concerns. */
export function Leiste({
  art = "hinweis",
  symbol,
  tat,
  children,
}: {
  art?: "hinweis" | "fehler" | "warnung";
  symbol?: string;
  /** Buttons at the right. */
  tat?: ReactNode;
  children: ReactNode;
}) {
  return (
    <div className={klassen("qd-leiste", `qd-leiste-${art}`)} role={art === "fehler" ? "alert" : undefined}>
      <Ikone name={symbol ?? (art === "hinweis" ? "info" : "warning-circle")} />
      <div className="qd-leiste-text">{children}</div>
      {tat}
    </div>
  );
}

/** A failure in plain words; what the program knows of it is there for who wants to read it. */
export function Erklaerung({ satz, einzelheiten }: { satz: string; einzelheiten: string | null }) {
  return (
    <Leiste art="fehler">
      {satz}
      {einzelheiten && (
        <details className="qd-einzelheiten">
          <summary>Einzelheiten</summary>
          {einzelheiten}
        </details>
      )}
    </Leiste>
  );
}

/** What went wrong, with the way to try it again. Shows nothing without a text. */
export function Fehlerleiste({ text, onErneut }: { text: string | null; onErneut: () => unknown }) {
  return (
    text && (
      <Leiste
        art="fehler"
        tat={
          <Knopf klein onClick={onErneut}>
            Noch einmal versuchen
          </Knopf>
        }
      >
        {text}
      </Leiste>
    )
  );
}

/** One sentence where nothing is, and the next step when there is one. */
export function Leer({ symbol, tat, children }: { symbol?: string; tat?: ReactNode; children: ReactNode }) {
  return (
    <div className="qd-leer">
      {symbol && <Ikone name={symbol} />}
      <p>{children}</p>
      {tat}
    </div>
  );
}

/** A search without a hit, the same words in every view. */
export function NichtsGefunden({ text, ohne, tat }: { text: string; ohne?: string; tat?: ReactNode }) {
  return (
    <Leer symbol="magnifying-glass" tat={tat}>
      Nichts gefunden zu „{text.trim()}“.
      {ohne && <small>{ohne}</small>}
    </Leer>
  );
}

/** True once `an` has held for 300 ms: short waits show nothing. */
export function useVerzoegert(an: boolean): boolean {
  const [lang, setLang] = useState(false);
  useEffect(() => {
    if (!an) return;
    const uhr = setTimeout(() => setLang(true), 300);
    return () => {
      clearTimeout(uhr);
      setLang(false);
    };
  }, [an]);
  return an && lang;
}

/** Thin moving bar at the top of a pane that loads anew. The pane must be positioned. */
export function Ladebalken({ an }: { an: boolean }) {
  return useVerzoegert(an) ? (
    <div className="qd-ladebalken" role="progressbar" aria-label="Wird geladen" />
  ) : null;
}

/** Grey lines in the place of a first load. */
export function Gerippe({ zeilen = 8, hoch = false }: { zeilen?: number; hoch?: boolean }) {
  if (!useVerzoegert(true)) return null;
  return (
    <div className={klassen("qd-gerippe", hoch && "qd-gerippe-hoch")} aria-hidden="true">
      {Array.from({ length: zeilen }, (_, i) => (
        <span key={i} style={{ width: `${92 - ((i * 37) % 40)}%` }} />
      ))}
    </div>
  );
}
