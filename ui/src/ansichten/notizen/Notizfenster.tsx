import { useEffect } from "react";
import { ladeKonten } from "../../zustand/postfach";
import { starteStandtakt } from "../../zustand/takte";
import { Notizen, Notizspalte } from "./Notizen";
import { hueteZettel } from "./sichern";

/** The notes in a window of their own. */
export function Notizfenster() {
  useEffect(() => {
    void ladeKonten();
    const ende = [starteStandtakt(), hueteZettel()];
    return () => ende.forEach((e) => e());
  }, []);
  return (
    <div className="qd-notizfenster">
      <aside>
        <Notizspalte />
      </aside>
      <Notizen />
    </div>
  );
}
