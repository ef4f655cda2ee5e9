import { useEffect, useRef } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen, zahl } from "../../grund/text";
import { useHeute } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import { ladeBestand } from "../../zustand/bestand";
import { postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";
import { absehbar, weg, zeige } from "../../zustand/weg";
import { alleAnsichten, type Hauptansicht, type Zahl } from "./ansichten";
import "./Ansichtsleiste.css";

/** The rail at the left edge: goes from one main view to another. */
export function Ansichtsleiste() {
  const ansichten = useSpeicher(alleAnsichten);
  const gezeigt = useSpeicher(weg, (w) => ansichten.find((a) => a.id === w.id));
  const hier = gezeigt?.in ?? gezeigt?.id;
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const heute = useHeute(); // a new day brings tasks that are due
  useEffect(() => {
    ladeBestand();
    return beiAenderung(ladeBestand);
  }, [konten, heute]);
  return (
    <nav className="qd-ansichten" aria-label="Ansichten">
      {ansichten
        .filter((a) => !a.in)
        .map((a) => (
          <Eintrag key={a.id} ansicht={a} an={a.id === hier} />
        ))}
    </nav>
  );
}

const keineZahl = (): Zahl => ({ anzahl: 0, art: "bestand" });

const HOECHSTENS = { neu: 99, spaet: 99, bestand: 999 };

function Eintrag({ ansicht: a, an }: { ansicht: Hauptansicht; an: boolean }) {
  const { anzahl, art, was } = (a.useZahl ?? keineZahl)();
  const uhr = useRef<ReturnType<typeof setTimeout>>(undefined);
  const name = anzahl ? `${a.titel}: ${zahl(anzahl)} ${was ?? ""}`.trim() : a.titel;
  return (
    <button
      type="button"
      className={klassen("qd-ansicht", an && "qd-an", a.unten && "qd-unten")}
      aria-label={name}
      aria-current={an ? "page" : undefined}
      title={a.taste ? `${name} (${a.taste})` : name}
      onPointerEnter={() => (uhr.current = setTimeout(() => absehbar.setze(a.id), 40))}
      onPointerLeave={(e) => {
        clearTimeout(uhr.current);
        absehbar.setze(null);
        if (e.buttons) e.currentTarget.blur(); // there will be no click
      }}
      // Like a tab: nobody has to let go of the mouse first.
      onPointerDown={(e) => e.pointerType === "mouse" && e.button === 0 && zeige(a.id)}
      onClick={(e) => {
        // Whoever comes with the mouse goes on with the keys of the view.
        if (e.detail) e.currentTarget.blur();
        zeige(a.id);
      }}
    >
      <Ikone name={a.ikone} gefuellt={an} />
      <span>{a.titel}</span>
      {anzahl > 0 && (
        <small className={`qd-zahl-${art}`}>
          {anzahl > HOECHSTENS[art] ? `${zahl(HOECHSTENS[art])}+` : zahl(anzahl)}
        </small>
      )}
    </button>
  );
}
