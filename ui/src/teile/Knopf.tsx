import { useState, type ButtonHTMLAttributes, type MouseEvent } from "react";
import { klassen } from "../grund/text";
import { Ikone } from "./Ikone";
import "./Knopf.css";

type Rest = Omit<ButtonHTMLAttributes<HTMLButtonElement>, "onClick">;

export type Knopfart = "haupt" | "normal" | "leise" | "gefahr";

interface KnopfEigenschaften extends Rest {
  art?: Knopfart;
  symbol?: string;
  klein?: boolean;
  /**
   * While a returned promise is open, the button does nothing more, but keeps the focus: keys would have no
   * place to go. Catch the promise's failure in here.
   */
  onClick?: (ereignis: MouseEvent<HTMLButtonElement>) => unknown;
}

/** True while any of the work begun here still runs. */
export function useArbeit(): [boolean, (tu: () => unknown) => void] {
  const [laufend, setLaufend] = useState(0);
  return [
    laufend > 0,
    (tu) => {
      const ergebnis = tu();
      if (!(ergebnis instanceof Promise)) return;
      setLaufend((n) => n + 1);
      void ergebnis.finally(() => setLaufend((n) => n - 1));
    },
  ];
}

export function Knopf({
  art = "normal",
  symbol,
  klein,
  onClick,
  disabled,
  className,
  children,
  ...rest
}: KnopfEigenschaften) {
  const [arbeitet, arbeite] = useArbeit();
  return (
    <button
      type="button"
      {...rest}
      className={klassen("qd-knopf", `qd-knopf-${art}`, klein && "qd-knopf-klein", className)}
      disabled={disabled}
      aria-disabled={arbeitet || undefined}
      aria-busy={arbeitet || undefined}
      onClick={onClick && ((e) => !arbeitet && arbeite(() => onClick(e)))}
    >
      {symbol && <Ikone name={symbol} />}
      {children}
    </button>
  );
}

interface SymbolknopfEigenschaften extends Rest {
  symbol: string;
  titel: string;
  gefuellt?: boolean;
  /** For buttons that stay pressed. */
  an?: boolean;
  onClick?: (ereignis: MouseEvent<HTMLButtonElement>) => unknown;
}

export function Symbolknopf({
  symbol,
  titel,
  gefuellt,
  an,
  onClick,
  disabled,
  className,
  ...rest
}: SymbolknopfEigenschaften) {
  const [arbeitet, arbeite] = useArbeit();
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
      onClick={onClick && ((e) => !arbeitet && arbeite(() => onClick(e)))}
    >
      <Ikone name={symbol} gefuellt={gefuellt} />
    </button>
  );
}
