import { Ikone } from "../../teile/Ikone";
import type { Karte } from "./bloecke";
import { oeffneKarte } from "./oeffnen";

const SYMBOLE: Record<Karte["art"], string> = {
  mail: "envelope-simple",
  kontakt: "user",
  termin: "calendar-blank",
  dokument: "file-text",
  notiz: "note",
  anderes: "list-bullets",
};

export function Karten({ karten }: { karten: Karte[] }) {
  return (
    <ul className="qd-karten">
      {karten.map((k, i) => {
        const fest = k.art === "dokument" ? !k.url : !k.kennung;
        return (
          <li key={i}>
            <button
              type="button"
              disabled={fest}
              title={k.url ?? undefined}
              onClick={(e) => void oeffneKarte(k, e.currentTarget.getBoundingClientRect())}
            >
              <Ikone name={SYMBOLE[k.art]} />
              <span className="qd-karte-kopf">
                <strong>{k.titel}</strong>
                {k.anhang && <Ikone name="paperclip" />}
                {k.zeit && <time>{k.zeit}</time>}
              </span>
              {k.unter && <span>{k.unter}</span>}
              {k.text && <span className="qd-karte-text">{k.text}</span>}
            </button>
          </li>
        );
      })}
    </ul>
  );
}
