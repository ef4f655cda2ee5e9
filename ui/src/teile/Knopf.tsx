import { useRef, useState, type ComponentPropsWithRef, type MouseEvent } from "react";
import { zweiteHaelfte } from "../grund/druck";
import { klassen } from "../grund/text";
import { Ikone } from "./Ikone";
import "./Knopf.css";

type Rest = Omit<ComponentPropsWithRef<"button">, "onClick">;

export type Knopfart = "haupt" | "normal" | "leise" | "gefahr";

interface Beschaeftigt {
  /** Work that was begun elsewhere, by the form around it: the button waits for its end and keeps the focus. */
  beschaeftigt?: boolean;
}

interface KnopfEigenschaften extends Rest, Beschaeftigt {
  art?: Knopfart;
  symbol?: string;
  klein?: boolean;
  /**
   * What returns a promise is done once, however often it is pressed for it. Until the promise ends the button does
   * nothing more, but keeps the focus: keys would have no place to go. Catch the promise's failure in here.
   */
  onClick?: (ereignis: MouseEvent<HTMLButtonElement>) => unknown;
  /** Each press is meant: the next one takes the first back, or is for the next thing. */
  mehrmals?: boolean;
}

/**
 * True while any of the work begun here still runs. Two quick keys do it once, and so does a double click, also when it
 * was done in between; unless each press is meant.
 */
export function useArbeit(mehrmals = false): [boolean, (tu: () => unknown) => void] {
  const [laufend, setLaufend] = useState(0);
  // Somebody may press again before the page is drawn anew.
  const arbeit = useRef({ laufend: 0, dauerte: false });
  const zaehle = (um: 1 | -1) => setLaufend((arbeit.current.laufend += um));
  return [
    laufend > 0,
    (tu) => {
      if (!mehrmals && (arbeit.current.laufend || (arbeit.current.dauerte && zweiteHaelfte()))) return;
      const ergebnis = tu();
      arbeit.current.dauerte = ergebnis instanceof Promise;
      if (!(ergebnis instanceof Promise)) return;
      zaehle(1);
      void ergebnis.finally(() => zaehle(-1));
    },
  ];
}

export function Knopf({
  art = "normal",
  symbol,
  klein,
  onClick,
  mehrmals,
  beschaeftigt,
  disabled,
  className,
  children,
  ...rest
}: KnopfEigenschaften) {
  const [laeuft, arbeite] = useArbeit(mehrmals);
  const arbeitet = laeuft || beschaeftigt;
  return (
    <button
      type="button"
      {...rest}
      className={klassen("qd-knopf", `qd-knopf-${art}`, klein && "qd-knopf-klein", className)}
      disabled={disabled}
      aria-disabled={arbeitet || rest["aria-disabled"] || undefined}
      aria-busy={arbeitet || undefined}
      onClick={(e) => {
        if (arbeitet) e.preventDefault();
        else if (onClick) arbeite(() => onClick(e));
      }}
    >
      {symbol && <Ikone name={symbol} />}
      {children}
    </button>
  );
}

interface SymbolknopfEigenschaften extends Rest, Beschaeftigt {
  symbol: string;
  titel: string;
  gefuellt?: boolean;
  /** For buttons that stay pressed. */
  an?: boolean;
  onClick?: (ereignis: MouseEvent<HTMLButtonElement>) => unknown;
  /** For who presses it again while it works. */
  onUngeduld?: () => unknown;
}

export function Symbolknopf({
  symbol,
  titel,
  gefuellt,
  an,
  onClick,
  onUngeduld,
  beschaeftigt,
  disabled,
  className,
  ...rest
}: SymbolknopfEigenschaften) {
  const [laeuft, arbeite] = useArbeit(true);
  const arbeitet = laeuft || beschaeftigt;
  return (
    <button
      type="button"
      title={titel}
      {...rest}
      className={klassen("qd-symbolknopf", an && "qd-an", className)}
      aria-label={titel}
      aria-pressed={an}
      disabled={disabled}
      aria-disabled={arbeitet || undefined}
      onClick={onClick && ((e) => (arbeitet ? zweiteHaelfte() || onUngeduld?.() : arbeite(() => onClick(e))))}
    >
      <Ikone name={symbol} gefuellt={gefuellt} />
    </button>
  );
}
