import type { CSSProperties, PointerEvent } from "react";
import { klassen } from "../../grund/text";
import { uhrzeit } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import type { Termin } from "../../typen";
import { mitTrennstellen } from "./silben";
import { zeitraum } from "./tage";
import { schluessel } from "../ablage/aenderungen";
import { findetStatt } from "./termine";

export function titelVon(t: { titel: string }): string {
  return t.titel.trim() || "(ohne Titel)";
}

const ZUSAGE = {
  offen: "Noch nicht beantwortet",
  zugesagt: "Zugesagt",
  vorbehalt: "Unter Vorbehalt zugesagt",
  abgesagt: "Von dir abgesagt",
  organisator: "",
} as const;

/** What has become of somebody else's meeting; "" for what is the user's own. */
export function lage(t: Termin): string {
  return t.entfaellt ? "Entfällt" : t.zusage ? ZUSAGE[t.zusage] : "";
}

export interface Blockeigenschaften {
  termin: Termin;
  farbe: string;
  /** Of several calendars: said to who cannot see the colour. */
  kalender?: string | undefined;
  fokussierbar: boolean;
  /** Its card is open and says it all. */
  offen: boolean;
  onOeffne: (t: Termin, anker: HTMLElement) => void;
  onMenue: (t: Termin, e: React.MouseEvent<HTMLElement>) => void;
  onZiehe: (e: PointerEvent, t: Termin, griff: "anfang" | "ende" | "ganz") => void;
}

/** An appointment in any of the grids. */
export function Terminblock({
  termin: t,
  farbe,
  kalender,
  fokussierbar,
  offen,
  onOeffne,
  onMenue,
  onZiehe,
  art,
  kurz,
  seitGestern,
  vorbei,
  zieht,
  griffe,
  stil,
}: Blockeigenschaften & {
  /** "block" among the hours, "balken" over whole days, "zeile" in the month. */
  art: "block" | "balken" | "zeile";
  /** There is room for one line. */
  kurz?: boolean;
  /** The part after midnight: now its end counts. */
  seitGestern?: boolean;
  vorbei: boolean;
  /** It is being dragged: this is where it was. */
  zieht: boolean;
  griffe: readonly ("anfang" | "ende")[];
  stil?: CSSProperties;
}) {
  const name = [
    titelVon(t),
    lage(t),
    zeitraum(t),
    t.ort,
    t.serie && "Serientermin",
    kalender && `Kalender ${kalender}`,
  ].filter(Boolean);
  const zeit = !t.ganztaegig && (seitGestern ? `bis ${uhrzeit(t.endeMs)}` : uhrzeit(t.beginnMs));
  return (
    <button
      type="button"
      className={klassen(
        "qd-termin",
        `qd-termin-${art}`,
        kurz && "qd-kurz",
        vorbei && "qd-vorbei",
        !findetStatt(t) && "qd-faellt-aus",
        findetStatt(t) && (t.zusage === "offen" || t.zusage === "vorbehalt") && "qd-ungewiss",
        zieht && "qd-zieht",
      )}
      style={{ ...stil, "--farbe": farbe } as CSSProperties}
      aria-label={name.join(", ")}
      title={offen ? undefined : [titelVon(t), zeitraum(t), t.ort, lage(t)].filter(Boolean).join("\n")}
      tabIndex={fokussierbar ? 0 : -1}
      data-termin={schluessel(t)}
      onPointerDown={(e) => {
        e.stopPropagation();
        onZiehe(e, t, "ganz");
      }}
      onClick={(e) => onOeffne(t, e.currentTarget)}
      onContextMenu={(e) => onMenue(t, e)}
    >
      {art === "block" ? (
        <span className="qd-termin-text">
          <strong>{mitTrennstellen(titelVon(t))}</strong>
          <span>
            <time>{zeit}</time> {/* the blank lets the place begin a line */}
            {!kurz && t.ort && mitTrennstellen(t.ort)}
            {t.serie && !kurz && <Ikone name="repeat" />}
          </span>
        </span>
      ) : (
        <>
          {zeit && art === "zeile" && <time>{zeit}</time>}
          <strong>{titelVon(t)}</strong>
        </>
      )}
      {t.serie && art === "balken" && <Ikone name="repeat" />}
      {griffe.map((g) => (
        <i
          key={g}
          className={`qd-griff qd-griff-${g}`}
          onPointerDown={(e) => {
            e.stopPropagation();
            onZiehe(e, t, g);
          }}
        />
      ))}
    </button>
  );
}
