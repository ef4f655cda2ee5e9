import { useEffect } from "react";
import { useSpeicher } from "../../grund/speicher";
import { zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import type { Menueeintrag } from "../../teile/Menue";
import type { Ordner, Rolle } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { weg, zeige } from "../../zustand/weg";
import { verschiebe, type Post } from "../post/aendern";
import { useAblegen } from "../baum/ablegen";
import { Baumzeile } from "../baum/Baumzeile";
import { istServerausgang } from "../baum/ordnerbaum";
import { waehleOrdner } from "../post/liste";
import { liste } from "../post/stand";
import { ausFavoriten, klappeOrdner, leereOrdner, setzeFavorit, zieheOrdnerNach } from "./ordnerTaten";
import type { Umstellen } from "../baum/umstellen";

const IKONEN: Record<Rolle, string> = {
  inbox: "tray",
  drafts: "pencil-simple-line",
  sent: "paper-plane-tilt",
  trash: "trash",
  junk: "prohibit",
  archive: "archive",
  other: "folder",
};

/** Asks for the name of a new folder, below `eltern` or at the top. */
export type Neu = (angaben: { konto: string; eltern: Ordner | null }) => void;

const WARTEZEIT = 600;

function warumNichtHierher(post: Post, o: Ordner): string | null {
  if (post.konto !== o.konto) return "In ein anderes Postfach lässt sich eine Nachricht nicht verschieben.";
  if (post.ordner === o.id) return `Die Nachricht liegt schon in „${o.name}“.`;
  // Whoever opens a letter among the drafts writes on in it, and what somebody else wrote is gone with the first
  // saving. A draft that was deleted may come back.
  const her = postfaecher.lies().ordner[o.konto]?.find(({ id }) => id === post.ordner);
  return istServerausgang(o) || (o.role === "drafts" && her?.role !== "trash")
    ? `Nach „${o.name}“ lässt sich eine Nachricht nicht verschieben.`
    : null;
}

interface ZeilenEigenschaften {
  ordner: Ordner;
  tiefe: number;
  /** Stands among the favourites. */
  favorit?: boolean;
  /** Undefined without subfolders. */
  auf?: boolean;
  /** The account, where folders of several accounts stand together. */
  beiwort?: string;
  onNeu: Neu;
  /** The rows among which this one can be put in order, itself included. */
  geschwister: readonly string[];
  sortiere?: Umstellen;
}

/** A folder: choose it, fold it, drop messages on it, put it in order. */
export function Ordnerzeile({
  ordner: o,
  tiefe,
  favorit = false,
  auf,
  beiwort,
  onNeu,
  geschwister,
  sortiere,
}: ZeilenEigenschaften) {
  const gewaehlt = useSpeicher(liste, (l) => l?.ordner === o.id && l.konto === o.konto);
  const hierGewaehlt = useSpeicher(ausFavoriten, (aus) => (aus && o.favorit) === favorit);
  const an = useSpeicher(weg, (w) => w.id === "mail") && gewaehlt && hierGewaehlt;
  const { ziel, sortierbar, umstellen, ziehbar } = useAblegen({
    id: o.id,
    name: o.name,
    geschwister,
    stelleUm: sortiere,
    aufnahme: (g) =>
      g.art === "nachricht"
        ? { warumNicht: warumNichtHierher(g.post, o), nimm: () => verschiebe(g.post, o.id) }
        : null,
  });

  // Whoever waits over a folder with a message wants to see what is in it.
  useEffect(() => {
    if (auf !== false || (ziel !== "hinein" && ziel !== "nicht")) return;
    const uhr = setTimeout(() => klappeOrdner(o.id, true), WARTEZEIT);
    return () => clearTimeout(uhr);
  }, [auf, ziel, o.id]);

  const waehle = () => {
    ausFavoriten.setze(favorit);
    zeige("mail");
    waehleOrdner(o.konto, o.id);
  };
  const leerbar = o.role === "trash" || o.role === "junk";
  const menue: Menueeintrag[] = [
    { text: "Neuer Ordner …", symbol: "folder-plus", tu: () => onNeu({ konto: o.konto, eltern: o }) },
    {
      text: o.favorit ? "Aus den Favoriten nehmen" : "Zu den Favoriten",
      symbol: "star",
      tu: () => setzeFavorit(o, !o.favorit),
    },
    ...umstellen(),
    { text: "Jetzt abgleichen", symbol: "arrows-clockwise", tu: () => zieheOrdnerNach(o) },
    ...(leerbar
      ? (["trenner", { text: "Leeren …", symbol: "trash", gefahr: true, tu: () => leereOrdner(o) }] as const)
      : []),
  ];
  // What was just sent or moved here is counted before the server tells its new number.
  const hier = o.total >= o.onlineTotal ? "" : `\n${zahl(o.total)} von ${zahl(o.onlineTotal)} hier`;
  return (
    <Baumzeile
      name={o.name}
      beiwort={beiwort}
      titel={`${beiwort ? `${o.name}\n${beiwort}` : o.name}${hier}`}
      symbol={IKONEN[o.role]}
      anzahl={o.unread}
      wovon="ungelesen"
      an={an}
      ebene={tiefe + 1}
      einzug={8 + tiefe * 14}
      auf={auf}
      klappe={
        <span
          className="qd-ordner-klappe"
          onClick={(e) => {
            if (auf === undefined) return;
            e.stopPropagation();
            klappeOrdner(o.id, !auf);
          }}
        >
          {auf !== undefined && <Ikone name={auf ? "caret-down" : "caret-right"} />}
        </span>
      }
      menue={menue}
      ziel={ziel}
      sortierbar={sortierbar}
      ziehbar={ziehbar}
      onWahl={waehle}
      onTaste={(e) => {
        if (e.key === "ArrowRight" && auf === false) klappeOrdner(o.id, true);
        else if (e.key === "ArrowLeft" && auf) klappeOrdner(o.id, false);
      }}
    />
  );
}
