import { lazy, Suspense, useState, type KeyboardEvent } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen, mehrzahl } from "../../grund/text";
import { menueAus } from "../../teile/aktionen";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { Teiler, useBreite } from "../../teile/Teiler";
import { postfaecher } from "../../zustand/postfach";
import { zeige } from "../../zustand/weg";
import { useFarben } from "../kalender/farben";
import { Eingabe } from "./Eingabe";
import { BEREIT, chat, gibPlatz, neuesGespraech, zeigeAssistent } from "./gespraech";
import { GESPRAECHSAKTIONEN } from "./gespraechsaktionen";
import { Gespraechsliste, Umbenennung } from "./Gespraechsliste";
import { gezeigterTermin } from "./oeffnen";
import { Verlauf } from "./Verlauf";
import "./Tafel.css";

const Terminkarte = lazy(async () => ({ default: (await import("../kalender/Terminkarte")).Terminkarte }));

function Terminplatz() {
  const gezeigt = useSpeicher(gezeigterTermin);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const farbe = useFarben();
  if (!gezeigt) return null;
  const { konto } = gezeigt.termin;
  return (
    <Suspense>
      <Terminkarte
        {...gezeigt}
        farbe={farbe(konto)}
        kalender={konten?.find((k) => k.adresse === konto)?.name || konto}
        onSchliessen={() => gezeigterTermin.setze(null)}
      />
    </Suspense>
  );
}

/** The systems that the assistant can ask. */
function Anbindungen() {
  const aktive = useSpeicher(chat, (c) => c.stand?.anbindungen)?.filter((a) => a.aktiv) ?? [];
  if (!aktive.length) return null;
  return (
    <button
      type="button"
      className="qd-tafel-anbindungen"
      title={aktive.map((a) => a.name).join(", ")}
      onClick={() => {
        zeige("einstellungen", "anbindungen");
        gibPlatz();
      }}
    >
      <Ikone name="plugs-connected" />
      {mehrzahl(aktive.length, "Anbindung", "Anbindungen")}
    </button>
  );
}

/** What the program reports beside the conversation. */
function Status() {
  const { stand, nachrichten } = useSpeicher(chat);
  const status = stand?.status ?? BEREIT;
  const bekannt = stand?.wartend || status === BEREIT || nachrichten.at(-1)?.text.includes(status);
  return <span title={status}>{bekannt ? "" : status}</span>;
}

/** Keys that lead elsewhere; all others must not reach the lists behind the panel. */
const NACH_AUSSEN = /^[\d,nj]$/i;

/** The panel of the assistant. */
export function Tafel() {
  const [breite, setBreite] = useBreite("assistent.breite", 400, 320, 720);
  const [liste, setListe] = useState(false);
  const { gespraech, stand } = useSpeicher(chat);
  const hier = stand?.gespraeche.find((g) => g.id === gespraech);
  const woanders = stand?.fragende.some((id) => id !== gespraech);
  const taste = (e: KeyboardEvent) => {
    if (!((e.ctrlKey || e.metaKey) && NACH_AUSSEN.test(e.key))) e.stopPropagation();
  };
  return (
    <>
      <Teiler breite={-breite} onBreite={(b) => setBreite(-b)} name="Breite des Assistenten" />
      <aside className="qd-tafel" aria-label="Vemra" style={{ width: breite }} onKeyDown={taste}>
        <header>
          <button
            type="button"
            className={klassen("qd-tafel-titel", liste && "qd-an")}
            aria-expanded={liste}
            title={woanders ? "Gespräche: In einem anderen wartet eine Freigabe" : "Gespräche"}
            onClick={() => setListe(!liste)}
          >
            <strong>Vemra</strong>
            <span>{hier?.titel}</span>
            <Ikone name={liste ? "caret-up" : "caret-down"} />
            {woanders && <b className="qd-woanders" />}
          </button>
          <Symbolknopf
            symbol="note-pencil"
            titel="Neues Gespräch"
            onClick={async () => {
              await neuesGespraech();
              setListe(false);
            }}
          />
          {hier && (
            <Symbolknopf
              symbol="dots-three"
              titel="Mehr"
              onClick={(e) => zeigeMenue(e, menueAus(GESPRAECHSAKTIONEN, hier))}
            />
          )}
          <Symbolknopf symbol="x" titel="Assistent schließen" onClick={() => zeigeAssistent(false)} />
        </header>
        {liste ? <Gespraechsliste onSchliessen={() => setListe(false)} /> : <Verlauf key={gespraech} />}
        <Eingabe />
        <footer>
          <Status />
          <Anbindungen />
        </footer>
      </aside>
      <Terminplatz />
      <Umbenennung />
    </>
  );
}
