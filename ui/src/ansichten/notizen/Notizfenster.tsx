import { useEffect } from "react";
import { useTasten, type Aktionen } from "../../teile/aktionen";
import { folgeKonten, ladeKonten } from "../../zustand/postfach";
import { beiAenderung, starteStandtakt } from "../../zustand/takte";
import { Notizen, Notizspalte } from "./Notizen";
import { neueNotiz } from "./blatt";
import { hueteZettel } from "./sichern";

const AKTIONEN: Aktionen<null> = [
  { name: "neu", text: "Neue Notiz", symbol: "note-pencil", taste: "Strg+N", tu: () => neueNotiz() },
];

/** The notes in a window of their own. */
export function Notizfenster() {
  useEffect(() => {
    void ladeKonten();
    const ende = [starteStandtakt(), beiAenderung(() => void folgeKonten()), hueteZettel()];
    return () => ende.forEach((e) => e());
  }, []);
  useTasten(AKTIONEN, null);
  return (
    <div className="qd-notizfenster">
      <aside>
        <Notizspalte />
      </aside>
      <Notizen eigenesFenster />
    </div>
  );
}
