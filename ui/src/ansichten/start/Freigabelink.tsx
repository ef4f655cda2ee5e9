import { Knopf } from "../../teile/Knopf";
import { kopiere } from "../../teile/kopieren";

/** The way on when a company hasn't admitted the program: its administrator does, here or on another computer. */
export function Freigabelink({ adresse, onErteilen }: { adresse: string; onErteilen: () => void }) {
  return (
    <div className="qd-freigabe">
      <p>Mit diesem Link erlaubt ein Administrator den Zugriff für die ganze Firma:</p>
      <code>{adresse}</code>
      <div>
        <Knopf symbol="copy" onClick={() => kopiere(adresse, "Link kopiert.")}>
          Link kopieren
        </Knopf>
        <Knopf onClick={onErteilen}>Freigabe erteilen</Knopf>
      </div>
    </div>
  );
}
