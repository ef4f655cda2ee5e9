import type { CSSProperties, DOMAttributes, KeyboardEvent, ReactNode } from "react";
import { klassen, zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { zeigeMenue, type Menueeintrag } from "../../teile/Menue";
import { nenneGanz } from "../../teile/nenneGanz";
import type { Ablageziel } from "./umstellen";
import "./Ordnerspalte.css";

interface Eigenschaften {
  name: string;
  /** Smaller, behind the name. */
  beiwort?: string;
  titel: string;
  symbol: string;
  anzahl?: number;
  /** What is counted, for who only hears the number. */
  wovon?: string;
  an: boolean;
  ebene?: number;
  einzug: number;
  auf?: boolean;
  /** Before the symbol. */
  klappe?: ReactNode;
  menue?: Menueeintrag[];
  ziel?: Ablageziel;
  sortierbar?: boolean;
  ziehbar?: Pick<DOMAttributes<HTMLElement>, "onDragStart" | "onDragOver" | "onDragLeave" | "onDrop">;
  onWahl: () => void;
  /** Keys beside those for choosing. */
  onTaste?: (ereignis: KeyboardEvent) => void;
}

/** A row of a folder column, of mail as of contacts, tasks and notes. */
export function Baumzeile(p: Eigenschaften) {
  const menue = p.menue?.length ? p.menue : undefined;
  return (
    <div
      className={klassen("qd-ordner", p.an && "qd-an", p.ziel && `qd-ziel-${p.ziel}`)}
      role="treeitem"
      aria-level={p.ebene ?? 1}
      aria-selected={p.an}
      aria-expanded={p.auf}
      tabIndex={p.an ? 0 : -1}
      data-halt
      title={p.titel === p.name ? undefined : p.titel}
      style={{ "--qd-einzug": `${p.einzug}px` } as CSSProperties}
      draggable={p.sortierbar}
      {...p.ziehbar}
      onClick={p.onWahl}
      onContextMenu={menue && ((e) => zeigeMenue(e, menue))}
      onKeyDown={(e) => {
        if (e.target !== e.currentTarget) return;
        if (e.key === "Enter" || e.key === " ") {
          e.preventDefault();
          p.onWahl();
        } else p.onTaste?.(e);
      }}
    >
      {p.klappe}
      <Ikone name={p.symbol} gefuellt={p.an} />
      <span className="qd-ordner-name" onPointerEnter={nenneGanz}>
        {p.name}
        {p.beiwort && <small>{p.beiwort}</small>}
      </span>
      {Boolean(p.anzahl) && (
        <span className="qd-ordner-zahl">
          {zahl(p.anzahl!)}
          {p.wovon && <span className="qd-gesprochen"> {p.wovon}</span>}
        </span>
      )}
      {menue && (
        <button
          type="button"
          className="qd-ordner-menue"
          tabIndex={-1}
          // The menu key does the same, and a tree holds nothing but its items.
          aria-hidden="true"
          title="Menü"
          onClick={(e) => zeigeMenue(e, menue)}
        >
          <Ikone name="dots-three" />
        </button>
      )}
    </div>
  );
}
