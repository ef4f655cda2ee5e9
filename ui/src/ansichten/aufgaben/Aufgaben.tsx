import { useMemo, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { useHerrenloseTasten } from "../../grund/tasten";
import { klassen, zahl } from "../../grund/text";
import { tasteAus, type Aktionen } from "../../teile/aktionen";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import { Liste } from "../../teile/Liste";
import { Gerippe, Leer } from "../../teile/Zustand";
import type { Aufgabe } from "../../typen";
import { eigenesKonto, postfaecher } from "../../zustand/postfach";
import { weg } from "../../zustand/weg";
import { schluessel } from "../ablage/aenderungen";
import { fachVon, type Fach } from "../ablage/fach";
import { useBestand } from "../ablage/useBestand";
import { Fachspalte } from "../ablage/Fachspalte";
import { Bestandskopf, detailIstKlar, Rahmen } from "../ablage/Rahmen";
import { zeilentaten } from "../ablage/zeilentaten";
import { Aufgabenblatt } from "./Aufgabenblatt";
import {
  angelegt,
  AUFGABENAKTIONEN,
  aufgaben,
  aufgabenordner,
  beginneAufgabe,
  gruppiert,
  hakeAb,
  leereZeile,
  lege,
  NEUE_AUFGABE,
  neueAufgabe,
  schreibeZeile,
  zeile,
  zielVon,
  type Bleibende,
  type Ueberschrift,
} from "./aufgaben";
import { fristtext, heute } from "../../grund/frist";
import { useHeute } from "../../grund/zeit";
import { Fristfeld } from "../../teile/Fristfeld";
import { gruppeVon } from "./frist";
import { Zeilenhaken } from "./Haken";
import "../../teile/Feld.css";
import "./Aufgaben.css";

/** The program lists as many of each account, open ones first. */
const HOECHSTENS = 500;

const TATEN = zeilentaten(aufgabenordner, AUFGABENAKTIONEN, (a) => a.titel);

export function Aufgabenspalte() {
  return <Fachspalte art={aufgabenordner} />;
}

const istUeberschrift = (z: Aufgabe | Ueberschrift): z is Ueberschrift => "gruppe" in z;
const nurAufgabe =
  <A extends unknown[]>(tu: (a: Aufgabe, ...rest: A) => unknown) =>
  (z: Aufgabe | Ueberschrift, ...rest: A) =>
    void (istUeberschrift(z) || tu(z, ...rest));

/**
 * The chosen task. Another device may move or delete it while somebody writes in its sheet: the sheet stays then, or
 * the next words would be keys of the list and tick off its tasks.
 */
function useOffene(gewaehlt: string | null): Aufgabe | undefined {
  const da = aufgaben.finde(gewaehlt);
  const [zuletzt, setZuletzt] = useState(da);
  if (da && da !== zuletzt) setZuletzt(da);
  const bleibt = () =>
    zuletzt && schluessel(zuletzt) === gewaehlt && document.activeElement?.closest(".qd-aufgabenblatt");
  return da ?? (bleibt() ? zuletzt : undefined);
}

export function Aufgaben() {
  const { eintraege, stand, fach, gewaehlt } = useBestand(aufgaben);
  useHerrenloseTasten(".qd-rahmen-liste .qd-liste");
  const aufgabe = useOffene(gewaehlt);
  const neueste = useSpeicher(angelegt);
  const ab = heute(useHeute());
  // Whoever ticks off one after the other finds the next where they saw it: rows move once the mouse is gone, and the
  // chosen one when another is.
  const [bleibende, setBleibende] = useState<Bleibende>(new Map());
  const platz = useMemo(
    (): Bleibende => new Map(aufgabe && [[schluessel(aufgabe), { erledigt: aufgabe.erledigt }]]),
    [gewaehlt, !aufgabe],
  );
  const zeilen = useMemo(
    () => gruppiert(eintraege ?? [], ab, new Map([...platz, ...bleibende])),
    [eintraege, ab, platz, bleibende],
  );
  const mehrOffene = Object.values(stand.je ?? {}).some(
    ({ eintraege: alle }) => alle.length >= HOECHSTENS && !alle.at(-1)!.erledigt,
  );
  return (
    <Rahmen
      name="aufgaben"
      breite={[620, 380, 900]}
      offen={Boolean(aufgabe)}
      liste={
        <>
          <Bestandskopf
            bestand={aufgaben}
            titel={fach?.name ?? aufgabenordner.alle}
            anzahl={eintraege?.filter((a) => !a.erledigt).length}
          />
          <NeueAufgabe fach={fach} />
          {!eintraege ? (
            !stand.fehler && <Gerippe />
          ) : eintraege.length ? (
            <Liste<Aufgabe | Ueberschrift>
              ort={["aufgaben", fach?.id ?? ""]}
              name="Aufgaben"
              eintraege={zeilen}
              kennung={(z) => (istUeberschrift(z) ? z.gruppe : schluessel(z))}
              istUeberschrift={istUeberschrift}
              zeilenhoehe={38}
              gewaehlt={gewaehlt}
              neuester={neueste}
              onWahl={nurAufgabe((a) => detailIstKlar() && aufgaben.wahl.setze(schluessel(a)))}
              onHaken={nurAufgabe((a) => {
                setBleibende((alle) => new Map([[schluessel(a), { erledigt: a.erledigt }], ...alle]));
                void hakeAb(a);
              })}
              onVerlassen={() => setBleibende(new Map())}
              onOeffnen={() => document.querySelector<HTMLElement>(".qd-aufgabenblatt textarea")?.focus()}
              onTaste={(e, z) => istUeberschrift(z) || TATEN.onTaste(e, z)}
              onMenue={(e, z) => istUeberschrift(z) || TATEN.onMenue(e, z)}
              onZiehen={(e, z) => istUeberschrift(z) || TATEN.onZiehen(e, z)}
              zeile={(z) =>
                istUeberschrift(z) ? (
                  <div className={`qd-listengruppe qd-gruppe-${z.gruppe}`}>
                    {z.name} <small>{zahl(z.anzahl)}</small>
                  </div>
                ) : (
                  <Zeile
                    a={z}
                    ab={ab}
                    ordner={fach ? undefined : ordnername(z, stand.je?.[z.konto]?.faecher)}
                  />
                )
              }
              fuss={
                mehrOffene && (
                  <p className="qd-listenende">
                    Hier stehen die dringendsten Aufgaben. Erledigte machen Platz für weitere.
                  </p>
                )
              }
            />
          ) : (
            <Leer symbol="check-square">
              {mehrOffene
                ? "Unter den dringendsten Aufgaben ist keine aus diesem Ordner."
                : "Keine Aufgaben."}
            </Leer>
          )}
        </>
      }
      detail={
        aufgabe ? (
          <Aufgabenblatt key={gewaehlt} aufgabe={aufgabe} />
        ) : (
          <Leer symbol="check-square">Keine Aufgabe gewählt.</Leer>
        )
      }
    />
  );
}

/** Worth saying only where it is not the usual one. */
function ordnername(a: Aufgabe, faecher: readonly Fach[] = []): string | undefined {
  const f = fachVon(a, faecher);
  return f && !f.standard ? f.name : undefined;
}

function Zeile({ a, ab, ordner }: { a: Aufgabe; ab: number; ordner?: string }) {
  return (
    <div className={klassen("qd-aufgabe qd-zeile-trennt", a.erledigt && "qd-erledigt")}>
      <Zeilenhaken />
      {a.erledigt && <span className="qd-gesprochen">Erledigt: </span>}
      <span className="qd-aufgabe-titel">{a.titel}</span>
      {a.quelle && <Ikone name="envelope-simple" />}
      {a.nurHier && (
        <span title="nur auf diesem Rechner" aria-label="nur auf diesem Rechner" role="img">
          <Ikone name="laptop" />
        </span>
      )}
      {ordner && <small>{ordner}</small>}
      {a.faelligMs !== null && (
        <time className={klassen(gruppeVon(a, ab) === "ueberfaellig" && "qd-ueberfaellig")}>
          {fristtext(a.faelligMs, ab)}
        </time>
      )}
    </div>
  );
}

const ANLEGEN: Aktionen<null> = [
  { name: "anlegen", text: "Anlegen", symbol: "plus", taste: "Strg+S", tu: neueAufgabe },
];

/** One line for the next thing to do: title, due date, Enter. */
function NeueAufgabe({ fach }: { fach: Fach | null }) {
  const neue = useSpeicher(zeile);
  const { titel, faelligMs } = neue;
  // While it is written, accounts come and go, and the user looks into others.
  useSpeicher(postfaecher);
  useSpeicher(weg);
  const hier = () => ({ konto: fach?.konto ?? eigenesKonto(), ordner: fach?.id ?? "" });
  const { konto } = zielVon(neue, hier());
  return (
    <form
      className="qd-feldkasten qd-neue-aufgabe"
      onKeyDown={(e) => tasteAus(e, ANLEGEN, null)}
      onSubmit={(e) => {
        e.preventDefault();
        if (!titel.trim()) return;
        const neu = { ...zeile.lies(), titel: titel.trim() };
        zeile.setze(leereZeile());
        // The date field goes with the title. Without the focus here, the next words would be keys of the list.
        beginneAufgabe();
        void lege(neu, zielVon(neu, hier()));
      }}
    >
      <Ikone name="plus" />
      <input
        id={NEUE_AUFGABE}
        aria-label="Neue Aufgabe"
        placeholder="Neue Aufgabe"
        value={titel}
        onChange={(e) => schreibeZeile(e.target.value, (e.nativeEvent as InputEvent).data, hier())}
      />
      {titel.trim() && (
        <>
          {konto !== hier().konto && <small>Postfach {konto}</small>}
          <Fristfeld wert={faelligMs} onWert={(ms) => zeile.setze((z) => ({ ...z, faelligMs: ms }))} />
          <Knopf klein art="haupt" type="submit">
            Anlegen
          </Knopf>
        </>
      )}
    </form>
  );
}
