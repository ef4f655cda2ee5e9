import { useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { wandere } from "../../grund/tasten";
import { Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue, type Menueeintrag } from "../../teile/Menue";
import { Namensfrage } from "../../teile/Namensfrage";
import { Gerippe } from "../../teile/Zustand";
import { postfaecher } from "../../zustand/postfach";
import { useAblegen } from "../baum/ablegen";
import { Baumzeile } from "../baum/Baumzeile";
import { umgestellt } from "../baum/ordnerbaum";
import type { Stand } from "./bestand";
import { faecherMitRest, type Eintrag, type Fach } from "./fach";
import { detailIstKlar } from "./Rahmen";
import { entferneFach, legeFachAn, nimmtNeue, warumNichtHierher, type Fachart } from "./faecher";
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
  const echte = geschwister.filter((f) => f.id).map((f) => f.id);
  const { ordne } = art;
  const { ziel, sortierbar, umstellen, ziehbar } = useAblegen({
    id: fach.id,
    name: fach.name,
    geschwister: echte,
    stelleUm:
      ordne && fach.id && echte.length > 1
        ? (was, wohin, dahinter) =>
            void art.bestand.ordne(fach.konto, umgestellt(echte, was, wohin, dahinter), ordne)
        : undefined,
    aufnahme: (g) => {
      const e = g.art === "eintrag" && g.bestand === art.bestand ? art.bestand.finde(g.kennung) : undefined;
      return e ? { warumNicht: warumNichtHierher(art, e, fach), nimm: () => art.ablegen(e, fach) } : null;
    },
  });

  const menue: Menueeintrag[] = [
    ...(fach.konto && nimmtNeue(art, fach.konto)
      ? [{ text: "Neuer Ordner …", symbol: "folder-plus", tu: onNeu }]
      : []),
    ...umstellen(),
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
      ziehbar={ziehbar}
    />
  );
}
