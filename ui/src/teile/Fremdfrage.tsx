import { useId, useLayoutEffect, useState, type ReactNode } from "react";
import { speicher, useSpeicher } from "../grund/speicher";
import { Leiste } from "./Zustand";
import "./Fremdfrage.css";

/** One question at a time, in the order in which they came: none takes the place of another. */
const reihe = speicher<readonly symbol[]>([]);

/**
 * What somebody else wants to do and needs the user's yes for. It comes unasked, so it leaves the keyboard where it is,
 * and its buttons stand in the same place whatever it says. They are each an `Antwortknopf`.
 */
export function Fremdfrage({
  titel,
  fehler,
  fuss,
  onNein,
  children,
}: {
  titel: string;
  fehler?: string | null;
  /** The buttons, the yes last. */
  fuss: ReactNode;
  /** Esc, while the focus is in here. */
  onNein: () => unknown;
  children: ReactNode;
}) {
  const kennung = useId();
  const [ich] = useState(() => Symbol());
  useLayoutEffect(() => {
    reihe.setze((alle) => [...alle, ich]);
    return () => reihe.setze((alle) => alle.filter((jede) => jede !== ich));
  }, [ich]);
  if (!useSpeicher(reihe, (alle) => alle[0] === ich)) return null;
  return (
    <section
      className="qd-fremdfrage"
      role="alertdialog"
      aria-labelledby={kennung}
      data-frage
      onKeyDown={(e) => {
        e.stopPropagation(); // not for the lists behind it
        if (e.key === "Escape") void onNein();
      }}
    >
      <h2 id={kennung}>{titel}</h2>
      <div className="qd-fremdfrage-inhalt">{children}</div>
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      <footer>{fuss}</footer>
    </section>
  );
}
