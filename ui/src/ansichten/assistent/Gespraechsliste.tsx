import { useEffect, useRef, useState } from "react";
import { fehlertext } from "../../aufruf";
import { useSpeicher } from "../../grund/speicher";
import { wandere } from "../../grund/tasten";
import { klassen } from "../../grund/text";
import { kurzzeit } from "../../grund/zeit";
import { menueAus } from "../../teile/aktionen";
import { Dialog } from "../../teile/Dialog";
import { Textfeld } from "../../teile/Feld";
import { Knopf, Symbolknopf, useArbeit } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import type { Gespraech } from "../../typenAssistent";
import { benenne, chat, waehle } from "./gespraech";
import { GESPRAECHSAKTIONEN, umzubenennen } from "./gespraechsaktionen";
import "./Gespraechsliste.css";

function Zeile({ g, an, onWahl }: { g: Gespraech; an: boolean; onWahl: () => void }) {
  const fragt = useSpeicher(chat, (c) => c.stand?.fragende.includes(g.id));
  const menue = (e: React.MouseEvent) => zeigeMenue(e, menueAus(GESPRAECHSAKTIONEN, g));
  return (
    <li className={klassen(an && "qd-an")} onContextMenu={menue}>
      <button type="button" data-halt aria-current={an || undefined} onClick={onWahl}>
        <span>{g.titel}</span>
        {fragt && <strong>Freigabe offen</strong>}
        {/* The first one is as old as the program. */}
        {g.zeit > 0 && <time>{kurzzeit(g.zeit)}</time>}
      </button>
      <Symbolknopf symbol="dots-three" titel={`Mehr zu „${g.titel}“`} onClick={menue} />
    </li>
  );
}

export function Gespraechsliste({ onSchliessen }: { onSchliessen: () => void }) {
  const gespraeche = useSpeicher(chat, (c) => c.stand?.gespraeche) ?? [];
  const aktuell = useSpeicher(chat, (c) => c.gespraech);
  const liste = useRef<HTMLElement>(null);
  useEffect(() => {
    liste.current?.querySelector<HTMLElement>("[aria-current]")?.focus();
  }, []);
  const zeile = (g: Gespraech) => (
    <Zeile
      key={g.id}
      g={g}
      an={g.id === aktuell}
      onWahl={() => {
        waehle(g.id);
        onSchliessen();
      }}
    />
  );
  const archivierte = gespraeche.filter((g) => g.archiviert);
  return (
    <nav
      ref={liste}
      className="qd-gespraeche"
      aria-label="Gespräche"
      onKeyDown={(e) => {
        if (e.key === "Escape") onSchliessen();
        else wandere(e);
      }}
    >
      <ul>{gespraeche.filter((g) => !g.archiviert).map(zeile)}</ul>
      {archivierte.length > 0 && (
        <details open={archivierte.some((g) => g.id === aktuell)}>
          <summary>Archiviert ({archivierte.length})</summary>
          <ul>{archivierte.map(zeile)}</ul>
        </details>
      )}
    </nav>
  );
}

export function Umbenennung() {
  const g = useSpeicher(umzubenennen);
  return g && <Titelfrage key={g.id} g={g} />;
}

function Titelfrage({ g }: { g: Gespraech }) {
  const [titel, setTitel] = useState(g.titel);
  const [fehler, setFehler] = useState<string | null>(null);
  const [arbeitet, arbeite] = useArbeit();
  const schliesse = () => umzubenennen.setze(null);
  const sichere = async () => {
    try {
      await benenne(g.id, titel.trim());
      schliesse();
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  return (
    <Dialog
      titel="Gespräch umbenennen"
      onSchliessen={schliesse}
      onSenden={() => titel.trim() && arbeite(sichere)}
      fuss={
        <>
          <Knopf onClick={schliesse}>Abbrechen</Knopf>
          <Knopf art="haupt" type="submit" disabled={!titel.trim()} beschaeftigt={arbeitet}>
            Umbenennen
          </Knopf>
        </>
      }
    >
      <Textfeld
        name="Titel"
        wert={titel}
        onWert={setTitel}
        fehler={fehler}
        maxLength={200}
        data-fokus
        onFocus={(e) => e.target.select()}
      />
    </Dialog>
  );
}
