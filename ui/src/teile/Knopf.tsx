import { useEffect, useRef, useState, type ButtonHTMLAttributes, type MouseEvent } from "react";
import { klassen } from "../grund/text";
import { Ikone } from "./Ikone";
import "./Knopf.css";

type Rest = Omit<ButtonHTMLAttributes<HTMLButtonElement>, "onClick">;

interface KnopfEigenschaften extends Rest {
  art?: "haupt" | "normal" | "leise" | "gefahr";
  symbol?: string;
  klein?: boolean;
  /** While a returned promise is open, the button is disabled. Catch its failure in here. */
  onClick?: (ereignis: MouseEvent<HTMLButtonElement>) => unknown;
}

export function useArbeit(): [boolean, (tu: () => unknown) => void] {
  const [arbeitet, setArbeitet] = useState(false);
  const da = useRef(true);
  useEffect(() => {
    da.current = true;
    return () => void (da.current = false);
  }, []);
  return [
    arbeitet,
    (tu) => {
      const ergebnis = tu();
      if (!(ergebnis instanceof Promise)) return;
      setArbeitet(true);
      void ergebnis.finally(() => da.current && setArbeitet(false));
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
      disabled={disabled || arbeitet}
      aria-busy={arbeitet || undefined}
      onClick={onClick && ((e) => arbeite(() => onClick(e)))}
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
      disabled={disabled || arbeitet}
      onClick={onClick && ((e) => arbeite(() => onClick(e)))}
    >
      <Ikone name={symbol} gefuellt={gefuellt} />
    </button>
  );
}
