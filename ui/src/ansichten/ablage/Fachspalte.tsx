import { useState, type DragEvent } from "react";
import { useSpeicher } from "../../grund/speicher";
import { wandere } from "../../grund/tasten";
import { Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue, type Menueeintrag } from "../../teile/Menue";
import { Namensfrage } from "../../teile/Namensfrage";
import { Gerippe } from "../../teile/Zustand";
import { postfaecher } from "../../zustand/postfach";
import { Baumzeile } from "../baum/Baumzeile";
import { umgestellt } from "../baum/ordnerbaum";
import { haelfte, umstellmenue, type Ablageziel } from "../baum/umstellen";
import { gezogen, ziehe } from "../baum/ziehen";
import type { Stand } from "./bestand";
import { faecherMitRest, type Eintrag, type Fach } from "./fach";
import { detailIstKlar } from "./Rahmen";
import { entferneFach, legeFachAn, nimmtNeue, type Fachart } from "./faecher";
import "../../teile/Seitenliste.css";
import "../baum/Ordnerspalte.css";

type Je<E> = NonNullable<Stand<E>["je"]>;

/** Beside other accounts one without folders needs a row, too: new entries go where the chosen one is. */
function gezeigteFaecher<E extends Eintrag>(art: Fachart<E>, je: Je<E>, konto: string): readonly Fach[] {
  const k = je[konto]!;
  const mehrere = Object.keys(je).length > 1;
  return faecherMitRest(konto, k, k.faecher.length ? art.auchOhne : mehrere);
}

/** The folders of all accounts: choose one, drop entries on it, put them in order. */
export function Fachspalte<E extends Eintrag>({ art }: { art: Fachart<E> }) {
  const stand = useSpeicher(art.bestand.stand);
  const gewaehlt = useSpeicher(art.bestand.fach);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const [neuIn, setNeuIn] = useState<string | null>(null);
  if (!stand.je) return stand.fehler ? null : <Gerippe />;
  return (
    <div className="qd-ordnerspalte qd-fachspalte" onKeyDown={wandere}>
      <section role="tree" aria-label={art.name}>
        <Baumzeile
          name={art.alle}
          titel={art.alle}
          einzug={10}
          symbol={art.symbol}
          an={gewaehlt === null}
          onWahl={() => detailIstKlar() && art.bestand.fach.setze(null)}
        />
      </section>
      {Object.keys(stand.je).map((konto) => {
        const name = konten?.find((x) => x.adresse === konto)?.name || konto;
        const faecher = gezeigteFaecher(art, stand.je!, konto);
        return (
          <section key={konto}>
            {konto && (
              <h2 className="qd-spaltentitel qd-postfach" title={konto} aria-label={name}>
                <span>{name}</span>
                {nimmtNeue(art, konto) && (
                  <Symbolknopf
                    symbol="plus"
                    titel={`Neuer Ordner in ${name}`}
                    onClick={() => setNeuIn(konto)}
                  />
                )}
              </h2>
            )}
            <div role="tree" aria-label={`${art.name}: ${name || "auf diesem Rechner"}`}>
              {faecher.map((f) => (
                <Fachzeile
                  key={f.id}
                  art={art}
                  fach={f}
                  geschwister={faecher}
                  onNeu={() => setNeuIn(konto)}
                />
              ))}
            </div>
          </section>
        );
      })}
      {neuIn !== null && (
        <Namensfrage
          titel="Neuer Ordner"
          lege={(name) => legeFachAn(art, neuIn, name)}
          onSchliessen={() => setNeuIn(null)}
        />
      )}
    </div>
  );
}

/** The same choice where there is no room for the column. */
export function Fachknopf<E extends Eintrag>({ art }: { art: Fachart<E> }) {
  const je = useSpeicher(art.bestand.stand, (s) => s.je) ?? {};
  const hier = useSpeicher(art.bestand.fach);
  const waehle = (f: Fach | null) => () => art.bestand.fach.setze(f);
  return (
    <Symbolknopf
      symbol="folder-simple"
      titel={`${art.name} wählen`}
      className="qd-fachknopf"
      onClick={(e) =>
        zeigeMenue(e, [
          { text: art.alle, an: hier === null, tu: waehle(null) },
          ...Object.keys(je).flatMap((konto) => [
            ...(konto ? [{ ueberschrift: konto }] : []),
            ...gezeigteFaecher(art, je, konto).map((f) => ({
              text: f.name,
              an: hier?.konto === konto && hier.id === f.id,
              tu: waehle(f),
            })),
          ]),
        ])
      }
    />
  );
}

function Fachzeile<E extends Eintrag>({
  art,
  fach,
  geschwister,
  onNeu,
}: {
  art: Fachart<E>;
  fach: Fach;
  geschwister: readonly Fach[];
  onNeu: () => void;
}) {
  const an = useSpeicher(art.bestand.fach, (f) => f?.konto === fach.konto && f.id === fach.id);
  const [ziel, setZiel] = useState<Ablageziel>(null);
  const echte = geschwister.filter((f) => f.id).map((f) => f.id);
  const sortierbar = Boolean(art.ordne && fach.id && echte.length > 1);

  const ordne = (was: string, wohin: string, dahinter: boolean) =>
    void art.bestand.ordne(fach.konto, umgestellt(echte, was, wohin, dahinter), art.ordne!);
  const hierher = (): E | undefined => {
    const g = gezogen();
    if (g?.art !== "eintrag" || g.bestand !== art.bestand) return undefined;
    const e = art.bestand.finde(g.kennung);
    return e?.konto === fach.konto && e.ordner !== fach.id ? e : undefined;
  };
  const darueber = (e: DragEvent) => {
    const g = gezogen();
    if (hierher()) setZiel("hinein");
    else if (g?.art === "ordner" && sortierbar && g.id !== fach.id && echte.includes(g.id)) {
      setZiel(haelfte(e));
    } else return;
    e.preventDefault();
  };
  const ablegen = (e: DragEvent) => {
    e.preventDefault();
    const g = gezogen();
    const eintrag = hierher();
    if (eintrag) void art.ablegen(eintrag, fach);
    else if (g?.art === "ordner") ordne(g.id, fach.id, ziel === "dahinter");
    setZiel(null);
  };

  const menue: Menueeintrag[] = [
    ...(fach.konto && nimmtNeue(art, fach.konto)
      ? [{ text: "Neuer Ordner …", symbol: "folder-plus", tu: onNeu }]
      : []),
    ...(sortierbar ? umstellmenue(echte, fach.id, ordne) : []),
    ...(art.entferne && fach.id && !fach.standard
      ? [
          "trenner" as const,
          { text: "Ordner löschen …", symbol: "trash", gefahr: true, tu: () => entferneFach(art, fach) },
        ]
      : []),
  ];
  return (
    <Baumzeile
      name={fach.name}
      titel={fach.name}
      einzug={10}
      symbol={fach.standard ? art.symbol : "folder"}
      anzahl={fach.anzahl}
      an={an}
      onWahl={() => detailIstKlar() && art.bestand.fach.setze(fach)}
      menue={menue}
      ziel={ziel}
      sortierbar={sortierbar}
      ziehbar={{
        onDragStart: (e) => ziehe(e, { art: "ordner", id: fach.id, geschwister: echte }, fach.name),
        onDragOver: darueber,
        onDragLeave: () => setZiel(null),
        onDrop: ablegen,
      }}
    />
  );
}
