import { verfasse } from "../../grund/fenster";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Knopf } from "../../teile/Knopf";
import { abgleich, gleicheAb } from "../../zustand/takte";
import { postfaecher } from "../../zustand/postfach";
import { liste } from "../mail/liste";
import { Suchfeld } from "../mail/Suchfeld";
import { Fortschrittszeile } from "./Fortschrittszeile";
import "./Kopf.css";

/** The account that the user works in right now. */
function arbeitskonto(): string {
  return liste.lies()?.konto ?? postfaecher.lies().aktuell ?? "";
}

export function neueNachricht(): void {
  void verfasse({ konto: arbeitskonto() });
}

export function Kopf() {
  const laeuft = useSpeicher(abgleich, (a) => a.laeuft);
  const mitKonto = useSpeicher(postfaecher, (p) => Boolean(p.konten?.length));
  return (
    <header className="qd-kopf">
      <div className="qd-kopf-links">
        <Knopf
          art="haupt"
          symbol="pencil-simple-line"
          disabled={!mitKonto}
          title="Neue Nachricht (Strg+N)"
          onClick={neueNachricht}
        >
          Neue Nachricht
        </Knopf>
      </div>
      <Suchfeld />
      <Fortschrittszeile />
      <Knopf
        art="leise"
        symbol="arrows-clockwise"
        className={klassen("qd-kopf-abgleich", laeuft && "qd-dreht")}
        disabled={laeuft || !mitKonto}
        onClick={() => void gleicheAb()}
      >
        Abgleichen
      </Knopf>
    </header>
  );
}
