import { useEffect, useState, type DragEvent, type KeyboardEvent } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen, zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue, type Menueeintrag } from "../../teile/Menue";
import { Gerippe, Leiste } from "../../teile/Zustand";
import type { Kontoangabe, Ordner, Rolle } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { verschiebe } from "./aendern";
import { liste, waehleEingang, waehleOrdner } from "./liste";
import { NeuerOrdner } from "./NeuerOrdner";
import { baumzeilen, favoriten, umgestellt, vorfahren } from "./ordnerbaum";
import {
  aufgeklappt,
  eingeklappt,
  favoritenreihe,
  klappe,
  klappeOrdner,
  ladeEingeklappt,
  ladeFavoritenreihe,
  leereOrdner,
  ordneFavoriten,
  ordneOrdner,
  setzeFavorit,
  zieheOrdnerNach,
} from "./ordnerTaten";
import { gezogen, ziehe } from "./ziehen";
import "./Ordnerspalte.css";

const IKONEN: Record<Rolle, string> = {
  inbox: "tray",
  drafts: "pencil-simple-line",
  sent: "paper-plane-tilt",
  trash: "trash",
  junk: "prohibit",
  archive: "archive",
  other: "folder",
};

export function Ordnerspalte() {
  const { konten, aktuell, ordner, fehler } = useSpeicher(postfaecher);
  const reihe = useSpeicher(favoritenreihe);
  const [neu, setNeu] = useState<{ konto: string; eltern: Ordner | null } | null>(null);

  useEffect(() => void ladeFavoritenreihe(), []);
  useEffect(() => void ladeEingeklappt(), [aktuell]);
  useEffect(waehleEingang, [aktuell, konten, ordner]);

  if (!konten) return fehler ? <Leiste art="fehler">{fehler}</Leiste> : <Gerippe />;
  const beliebt = favoriten(
    konten.flatMap((k) => ordner[k.adresse] ?? []),
    reihe,
  );
  return (
    <div className="qd-ordnerspalte" role="tree" aria-label="Ordner" onKeyDown={wandere}>
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      {beliebt.length > 0 && (
        <section>
          <h2 className="qd-postfach">Favoriten</h2>
          {beliebt.map((o) => (
            <Ordnerzeile
              key={`${o.konto}/${o.id}`}
              ordner={o}
              tiefe={0}
              beiwort={konten.length > 1 ? o.konto : undefined}
              onNeu={setNeu}
              sortiere={(was, ziel, dahinter) =>
                void ordneFavoriten(
                  umgestellt(
                    beliebt.map((x) => x.id),
                    was,
                    ziel,
                    dahinter,
                  ),
                )
              }
              bereich="favorit"
            />
          ))}
        </section>
      )}
      {konten.map((k) => (
        <Postfach
          key={k.adresse}
          konto={k}
          ordner={ordner[k.adresse]}
          sortierbar={k.adresse === aktuell}
          onNeu={setNeu}
        />
      ))}
      {neu && <NeuerOrdner {...neu} onSchliessen={() => setNeu(null)} />}
    </div>
  );
}

type Neu = (angaben: { konto: string; eltern: Ordner | null }) => void;

function Postfach({
  konto,
  ordner,
  sortierbar,
  onNeu,
}: {
  konto: Kontoangabe;
  ordner: Ordner[] | undefined;
  sortierbar: boolean;
  onNeu: Neu;
}) {
  const zu = useSpeicher(eingeklappt, (alle) => alle.has(konto.adresse));
  const auf = useSpeicher(aufgeklappt);
  const gewaehlt = useSpeicher(liste, (l) => (l?.konto === konto.adresse ? l.ordner : null));

  // The chosen folder must not hide in a folded parent.
  useEffect(() => {
    if (gewaehlt && ordner) vorfahren(ordner, gewaehlt).forEach((id) => klappeOrdner(id, true));
    // Only on a new choice: the user may fold it afterwards.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [gewaehlt, ordner === undefined]);

  const kennungen = ordner?.map((o) => o.id) ?? [];
  return (
    <section>
      <h2 className="qd-postfach">
        <button
          type="button"
          data-halt
          aria-expanded={!zu}
          title={konto.adresse}
          onClick={() => klappe(konto.adresse)}
        >
          <span>{konto.name || konto.adresse}</span>
          <Ikone name={zu ? "caret-right" : "caret-down"} />
        </button>
        <Symbolknopf
          symbol="plus"
          titel={`Neuer Ordner in ${konto.name || konto.adresse}`}
          onClick={() => onNeu({ konto: konto.adresse, eltern: null })}
        />
      </h2>
      {!zu &&
        (ordner ? (
          baumzeilen(ordner, (id) => auf.has(id)).map((z) => (
            <Ordnerzeile
              key={z.ordner.id}
              ordner={z.ordner}
              tiefe={z.tiefe}
              auf={z.hatKinder ? auf.has(z.ordner.id) : undefined}
              onNeu={onNeu}
              bereich={z.ordner.parent ?? "oben"}
              sortiere={
                sortierbar
                  ? (was, ziel, dahinter) =>
                      void ordneOrdner(konto.adresse, umgestellt(kennungen, was, ziel, dahinter))
                  : undefined
              }
            />
          ))
        ) : (
          <Gerippe zeilen={5} />
        ))}
    </section>
  );
}

interface ZeilenEigenschaften {
  ordner: Ordner;
  tiefe: number;
  /** Undefined without subfolders. */
  auf?: boolean;
  /** The account, where folders of several accounts stand together. */
  beiwort?: string;
  onNeu: Neu;
  /** Folders are put in order among those of the same area only. */
  bereich: string;
  sortiere?: (was: string, ziel: string, dahinter: boolean) => void;
}

function Ordnerzeile({ ordner: o, tiefe, auf, beiwort, onNeu, bereich, sortiere }: ZeilenEigenschaften) {
  const an = useSpeicher(liste, (l) => l?.ordner === o.id && l.konto === o.konto);
  const [ziel, setZiel] = useState<"hinein" | "davor" | "dahinter" | null>(null);

  const darueber = (e: DragEvent) => {
    const g = gezogen();
    if (g?.art === "nachricht" && g.post.konto === o.konto && g.post.ordner !== o.id) {
      setZiel("hinein");
    } else if (
      g?.art === "ordner" &&
      sortiere &&
      g.bereich === bereich &&
      g.konto === o.konto &&
      g.id !== o.id
    ) {
      const r = e.currentTarget.getBoundingClientRect();
      setZiel(e.clientY < r.top + r.height / 2 ? "davor" : "dahinter");
    } else return;
    e.preventDefault();
  };
  const ablegen = (e: DragEvent) => {
    e.preventDefault();
    const g = gezogen();
    if (g?.art === "nachricht") void verschiebe(g.post, o.id);
    else if (g?.art === "ordner") sortiere?.(g.id, o.id, ziel === "dahinter");
    setZiel(null);
  };

  const leerbar = o.role === "trash" || o.role === "junk";
  const menue: Menueeintrag[] = [
    { text: "Neuer Ordner …", symbol: "folder-plus", tu: () => onNeu({ konto: o.konto, eltern: o }) },
    {
      text: o.favorit ? "Aus den Favoriten nehmen" : "Zu den Favoriten",
      symbol: "star",
      tu: () => setzeFavorit(o, !o.favorit),
    },
    { text: "Jetzt abgleichen", symbol: "arrows-clockwise", tu: () => zieheOrdnerNach(o) },
    ...(leerbar
      ? (["trenner", { text: "Leeren …", symbol: "trash", gefahr: true, tu: () => leereOrdner(o) }] as const)
      : []),
  ];
  const hier = o.total === o.onlineTotal ? "" : `\n${zahl(o.total)} von ${zahl(o.onlineTotal)} hier`;
  return (
    <div
      className={klassen("qd-ordner", an && "qd-an", ziel && `qd-ziel-${ziel}`)}
      role="treeitem"
      aria-level={tiefe + 1}
      aria-selected={an}
      aria-expanded={auf}
      tabIndex={an ? 0 : -1}
      data-halt
      title={`${beiwort ? `${o.name}\n${beiwort}` : o.name}${hier}`}
      style={{ paddingLeft: 8 + tiefe * 14 }}
      draggable={Boolean(sortiere)}
      onDragStart={(e) => ziehe(e, { art: "ordner", id: o.id, konto: o.konto, bereich })}
      onDragOver={darueber}
      onDragLeave={() => setZiel(null)}
      onDrop={ablegen}
      onClick={() => waehleOrdner(o.konto, o.id)}
      onContextMenu={(e) => zeigeMenue(e, menue)}
      onKeyDown={(e) => {
        if (e.target !== e.currentTarget) return;
        if (e.key === "Enter" || e.key === " ") {
          e.preventDefault();
          waehleOrdner(o.konto, o.id);
        } else if (e.key === "ArrowRight" && auf === false) klappeOrdner(o.id, true);
        else if (e.key === "ArrowLeft" && auf) klappeOrdner(o.id, false);
        else if (e.key === "ContextMenu" || (e.shiftKey && e.key === "F10")) zeigeMenue(e, menue);
      }}
    >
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
      <Ikone name={IKONEN[o.role]} gefuellt={an} />
      <span className="qd-ordner-name">
        {o.name}
        {beiwort && <small>{beiwort}</small>}
      </span>
      {o.unread > 0 && <span className="qd-ordner-zahl">{zahl(o.unread)}</span>}
      <button
        type="button"
        className="qd-ordner-menue"
        tabIndex={-1}
        aria-label={`Menü zu ${o.name}`}
        onClick={(e) => zeigeMenue(e, menue)}
      >
        <Ikone name="dots-three" />
      </button>
    </div>
  );
}

/** Up and down go through everything that is visible, across the accounts. */
function wandere(e: KeyboardEvent<HTMLElement>): void {
  if (e.key !== "ArrowDown" && e.key !== "ArrowUp") return;
  const halte = [...e.currentTarget.querySelectorAll<HTMLElement>("[data-halt]")];
  const hier = halte.indexOf(document.activeElement as HTMLElement);
  if (hier < 0) return;
  e.preventDefault();
  halte[hier + (e.key === "ArrowDown" ? 1 : -1)]?.focus();
}
