import { useEffect, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { wandere } from "../../grund/tasten";
import { initialen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { Gerippe, Leiste } from "../../teile/Zustand";
import type { Kontoangabe, Ordner } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { baumzeilen, favoriten, istServerausgang, umgestellt, vorfahren } from "../baum/ordnerbaum";
import { waehleEingang, waehleLetztenEingang } from "../post/liste";
import { liste } from "../post/stand";
import { Postausgangszeile } from "../postausgang/Postausgangszeile";
import { NeuerOrdner } from "./NeuerOrdner";
import {
  aufgeklappt,
  ausFavoriten,
  eingeklappt,
  favoritenreihe,
  klappe,
  klappeOrdner,
  ladeEingeklappt,
  ladeFavoritenreihe,
  ordneFavoriten,
  ordneOrdner,
} from "./ordnerTaten";
import { Ordnerzeile, type Neu } from "./Ordnerzeile";
import "../../teile/Seitenliste.css";
import "../baum/Ordnerspalte.css";

export function Ordnerspalte() {
  const { konten, aktuell, ordner, fehler } = useSpeicher(postfaecher);
  const reihe = useSpeicher(favoritenreihe);
  const [neu, setNeu] = useState<{ konto: string; eltern: Ordner | null } | null>(null);

  useEffect(() => void ladeFavoritenreihe(), []);
  useEffect(() => void ladeEingeklappt(), [aktuell]);
  useEffect(waehleLetztenEingang, []);
  useEffect(waehleEingang, [aktuell, konten, ordner]);

  if (!konten) return fehler ? <Leiste art="fehler">{fehler}</Leiste> : <Gerippe />;
  const beliebt = favoriten(
    konten.flatMap((k) => ordner[k.adresse] ?? []),
    reihe,
  );
  const reiheJetzt = beliebt.map((o) => o.id);
  return (
    <>
      <div className="qd-ordnerspalte" onKeyDown={wandere}>
        {beliebt.length > 0 && (
          <section>
            <h2 className="qd-spaltentitel qd-postfach" data-kuerzel="★">
              Favoriten
            </h2>
            <div role="tree" aria-label="Favoriten">
              {beliebt.map((o) => (
                <Ordnerzeile
                  key={`${o.konto}/${o.id}`}
                  ordner={o}
                  tiefe={0}
                  favorit
                  beiwort={konten.length > 1 ? o.konto : undefined}
                  onNeu={setNeu}
                  sortiere={(was, ziel, dahinter) =>
                    void ordneFavoriten(umgestellt(reiheJetzt, was, ziel, dahinter))
                  }
                  geschwister={reiheJetzt}
                />
              ))}
            </div>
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
        {fehler && <Leiste art="fehler">{fehler}</Leiste>}
        {neu && <NeuerOrdner {...neu} onSchliessen={() => setNeu(null)} />}
      </div>
      <Postausgangszeile />
    </>
  );
}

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
    if (gewaehlt && ordner && !ausFavoriten.lies())
      vorfahren(ordner, gewaehlt).forEach((id) => klappeOrdner(id, true));
    // Only on a new choice: the user may fold it afterwards.
  }, [gewaehlt, ordner === undefined]);

  const kennungen = ordner?.map((o) => o.id) ?? [];
  return (
    <section>
      <h2
        className="qd-spaltentitel qd-postfach"
        aria-label={konto.name || konto.adresse}
        data-kuerzel={initialen(konto.name || konto.adresse)}
      >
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
          <div role="tree" aria-label={`Ordner von ${konto.name || konto.adresse}`}>
            {baumzeilen(ordner.filter(sichtbar), (id) => auf.has(id)).map((z) => (
              <Ordnerzeile
                key={z.ordner.id}
                ordner={z.ordner}
                tiefe={z.tiefe}
                auf={z.hatKinder ? auf.has(z.ordner.id) : undefined}
                onNeu={onNeu}
                geschwister={z.geschwister.map((o) => o.id)}
                sortiere={
                  sortierbar
                    ? (was, ziel, dahinter) =>
                        void ordneOrdner(konto.adresse, umgestellt(kennungen, was, ziel, dahinter))
                    : undefined
                }
              />
            ))}
          </div>
        ) : (
          <Gerippe zeilen={5} />
        ))}
    </section>
  );
}

const sichtbar = (o: Ordner) => o.total > 0 || !istServerausgang(o);
