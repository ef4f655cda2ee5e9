import { useLaden } from "../../grund/laden";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import "../../teile/Seitenliste.css";
import { Fehlerleiste } from "../../teile/Zustand";
import { holeOrte, type Ort } from "./ordner";
import "./Dateiwahl.css";

const IKONEN: Record<string, string> = {
  Desktop: "desktop",
  Dokumente: "files",
  Downloads: "download-simple",
  Bilder: "image",
  "Persönlicher Ordner": "house",
};

/** The places of this computer to begin with, drives below. */
export function Orte({ pfad, onPfad }: { pfad: string | null; onPfad: (pfad: string) => void }) {
  const { wert: orte, fehler, neu } = useLaden("orte", holeOrte);
  const gruppe = (titel: string, liste: Ort[] | undefined) =>
    liste &&
    liste.length > 0 && (
      <>
        <h2 className="qd-spaltentitel">{titel}</h2>
        {liste.map((o) => (
          <button
            key={o.pfad}
            type="button"
            className={klassen(o.pfad === pfad && "qd-an")}
            aria-current={o.pfad === pfad || undefined}
            title={o.pfad}
            onClick={() => onPfad(o.pfad)}
          >
            <Ikone name={o.laufwerk ? "hard-drives" : (IKONEN[o.name] ?? "folder")} />
            <span>{o.name}</span>
          </button>
        ))}
      </>
    );
  return (
    <nav className="qd-seitenliste qd-orte" aria-label="Orte">
      <Fehlerleiste text={fehler} onErneut={neu} />
      {gruppe(
        "Orte",
        orte?.filter((o) => !o.laufwerk),
      )}
      {gruppe(
        "Laufwerke",
        orte?.filter((o) => o.laufwerk),
      )}
    </nav>
  );
}
