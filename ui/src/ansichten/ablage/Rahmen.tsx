import type { ReactNode } from "react";
import { holeListe } from "../../grund/platz";
import { useSpeicher } from "../../grund/speicher";
import { findeGezeigtes } from "../../grund/tasten";
import { klassen, zahl } from "../../grund/text";
import { Symbolknopf } from "../../teile/Knopf";
import { Listenkopf } from "../../teile/Listenkopf";
import { Teiler, useBreite } from "../../teile/Teiler";
import { Fehlerleiste, Ladebalken } from "../../teile/Zustand";
import type { Bestand } from "./bestand";
import type { Eintrag } from "./fach";
import "./Rahmen.css";

/**
 * A list and, beside it, what is chosen in it. Where there is room for one of them only, `offen` tells which;
 * `Zurueck` in the detail leads back.
 */
export function Rahmen({
  name,
  liste,
  detail,
  offen,
  breite: [sonst, min, max],
}: {
  /** For the page storage. */
  name: string;
  liste: ReactNode;
  detail: ReactNode;
  offen: boolean;
  breite: [sonst: number, min: number, max: number];
}) {
  const [breite, setBreite] = useBreite(`ansicht.${name}`, sonst, min, max);
  return (
    <div
      className="qd-rahmen"
      onKeyDown={(e) => {
        if (e.key !== "Escape" || e.defaultPrevented || !offen) return;
        holeListe();
        findeGezeigtes(".qd-rahmen-liste .qd-liste")?.focus();
      }}
    >
      <div className={klassen("qd-rahmen-teile", offen && "qd-rahmen-offen")}>
        <section className="qd-rahmen-liste" style={{ width: breite }}>
          {liste}
        </section>
        <Teiler breite={breite} onBreite={setBreite} name="Breite der Liste" />
        <section className="qd-rahmen-detail">{detail}</section>
      </div>
    </div>
  );
}

/**
 * Before something else takes the place of the detail. What can't be read there is refused where it stands; a form looks
 * after itself.
 */
export function detailIstKlar(): boolean {
  const felder = document.querySelectorAll<HTMLInputElement>(".qd-rahmen-detail input:not(form *)");
  return [...felder].every((f) => f.reportValidity());
}

export function Zurueck({ onZurueck }: { onZurueck: () => void }) {
  return (
    <Symbolknopf
      symbol="arrow-left"
      titel="Zur Liste"
      className="qd-rahmen-zurueck"
      onClick={() => detailIstKlar() && onZurueck()}
    />
  );
}

/** The heading over the list of a store, and how loading it goes. */
export function Bestandskopf<E extends Eintrag>({
  bestand,
  titel,
  anzahl,
  children,
}: {
  bestand: Bestand<E>;
  titel: string;
  anzahl: number | undefined;
  /** Buttons at the right. */
  children?: ReactNode;
}) {
  const fehler = useSpeicher(bestand.stand, (s) => s.fehler);
  return (
    <>
      <Listenkopf titel={titel} anzahl={anzahl === undefined ? null : zahl(anzahl)}>
        {children}
      </Listenkopf>
      <Ladebalken an={anzahl === undefined && !fehler} />
      <Fehlerleiste text={fehler} onErneut={bestand.lade} />
    </>
  );
}
