import { useSpeicher } from "../../grund/speicher";
import { klassen, zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { weg, zeige } from "../../zustand/weg";
import { postausgang } from "./auftraege";

/** The outbox at the foot of the folders. It always stands there, so that nothing moves when mail goes out. */
export function Postausgangszeile() {
  const an = useSpeicher(weg, (w) => w.id === "postausgang");
  const anzahl = useSpeicher(postausgang, (p) => p.auftraege?.length ?? 0);
  const klemmt = useSpeicher(postausgang, (p) => p.auftraege?.some((a) => a.haengt) ?? false);
  return (
    <div className="qd-spaltenfuss">
      <button
        type="button"
        className={klassen("qd-ordner", an && "qd-an", klemmt && "qd-klemmt")}
        aria-current={an ? "page" : undefined}
        onClick={() => zeige("postausgang")}
      >
        <span className="qd-ordner-klappe" />
        <Ikone name="paper-plane-tilt" gefuellt={an} />
        <span className="qd-ordner-name">Postausgang</span>
        {anzahl > 0 && <span className="qd-ordner-zahl">{zahl(anzahl)}</span>}
      </button>
    </div>
  );
}
