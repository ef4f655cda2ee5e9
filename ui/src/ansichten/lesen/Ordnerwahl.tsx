import { useEffect, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { wortsuche } from "../../grund/wortsuche";
import { Dialog } from "../../teile/Dialog";
import { Liste } from "../../teile/Liste";
import { Leer } from "../../teile/Zustand";
import type { Ordner } from "../../typen";
import { ladeOrdner, postfaecher } from "../../zustand/postfach";
import { baumzeilen, istServerausgang, ordnerpfad } from "../baum/ordnerbaum";
import "./Ordnerwahl.css";

const KEINE: Ordner[] = [];

/** Where the last message of an account went: the next one mostly follows. */
const zuletzt = new Map<string, string>();

/** Finds a folder by typing a part of its path. Mail is filed in the user's own ones, so these stand first. */
export function Ordnerwahl({
  titel,
  konto,
  ausser,
  onWahl,
  onSchliessen,
}: {
  titel: string;
  konto: string;
  ausser?: string;
  onWahl: (ordner: Ordner) => void;
  onSchliessen: () => void;
}) {
  const alle = useSpeicher(postfaecher, (p) => p.ordner[konto]);
  const [text, setText] = useState("");
  const [gewaehlt, setGewaehlt] = useState(() => zuletzt.get(konto) ?? null);
  useEffect(() => {
    if (!alle) void ladeOrdner(konto);
  }, [alle, konto]);

  const sucht = wortsuche(text);
  const ordner = alle ?? KEINE;
  const passend = baumzeilen(ordner, () => true)
    .map((z) => z.ordner)
    .filter((o) => o.id !== ausser && o.role !== "drafts" && !istServerausgang(o))
    .toSorted((a, b) => Number(a.role !== "other") - Number(b.role !== "other"))
    .map((o) => ({ o, pfad: ordnerpfad(ordner, o.id) }))
    .filter(({ pfad }) => sucht(pfad));
  // Enter alone takes nothing that the user has not chosen, now or the last time.
  const aktuell = passend.find((p) => p.o.id === gewaehlt) ?? (text.trim() ? passend[0] : undefined);
  const nimm = (o: Ordner) => {
    zuletzt.set(konto, o.id);
    onWahl(o);
  };
  const gehe = (schritt: number) => {
    const i = aktuell ? passend.indexOf(aktuell) : -1;
    setGewaehlt(passend[Math.max(0, Math.min(passend.length - 1, i + schritt))]?.o.id ?? null);
  };
  return (
    <Dialog
      titel={titel}
      breite={460}
      onSchliessen={onSchliessen}
      onSenden={() => aktuell && nimm(aktuell.o)}
    >
      <input
        className="qd-eingabe"
        aria-label="Ordner suchen"
        placeholder="Ordner suchen"
        data-fokus
        value={text}
        onChange={(e) => {
          setText(e.target.value);
          setGewaehlt(null);
        }}
        onKeyDown={(e) => {
          if (e.key !== "ArrowDown" && e.key !== "ArrowUp") return;
          e.preventDefault();
          gehe(e.key === "ArrowDown" ? 1 : -1);
        }}
      />
      <div className="qd-ordnerwahl">
        {passend.length ? (
          <Liste
            name="Ordner"
            eintraege={passend}
            kennung={(p) => p.o.id}
            zeilenhoehe={30}
            gewaehlt={aktuell?.o.id ?? null}
            onWahl={(p) => setGewaehlt(p.o.id)}
            onKlick={(p) => nimm(p.o)}
            onOeffnen={(p) => nimm(p.o)}
            zeile={(p) => <span title={p.pfad}>{p.pfad}</span>}
          />
        ) : (
          <Leer>Kein Ordner passt dazu.</Leer>
        )}
      </div>
    </Dialog>
  );
}
