import type { ReactNode } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { initialen, klassen } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import { Scheibe } from "../../teile/Scheibe";
import type { Anlass } from "../../typen";
import { adresseVon, nameVon, zerlege } from "../verfassen/empfaenger";
import "./Postzeile.css";

/** The lists show more messages with less of each. */
export const dicht = speicher(liesSeite("ansicht.dicht", false));
dicht.horche(() => merkeSeite("ansicht.dicht", dicht.lies()));

/** Headings between the messages. */
export const GRUPPENHOEHE = 32;

export function useZeilenhoehe(): number {
  return useSpeicher(dicht) ? 46 : 64;
}

/** Whom a message is from, as its row shows it. */
export function absenderZeile(n: { fromLabel: string; fromEmail: string; initials?: string }) {
  return {
    wer: n.fromLabel,
    adresse: n.fromEmail || n.fromLabel,
    kuerzel: n.initials ?? initialen(n.fromLabel),
  };
}

/** The same for own messages, which are known by whom they went to. */
export function empfaengerZeile(an: string, bekannt: (email: string) => string | undefined) {
  const namen = zerlege(an).map((e) => {
    const name = nameVon(e); // servers repeat the address where they know none
    return name.includes("@") ? (bekannt(adresseVon(e)) ?? name) : name;
  });
  return {
    wer: namen.join(", ") || "(ohne Empfänger)",
    adresse: adresseVon(zerlege(an)[0] ?? ""),
    kuerzel: initialen(namen[0] ?? ""),
  };
}

interface Eigenschaften {
  wer: string;
  /** Gives the disc its colour. */
  adresse: string;
  kuerzel: string;
  zeit: number;
  gelesen: boolean;
  betreff: string;
  anlass: Anlass | null;
  /** Marks beside the time. */
  marken?: ReactNode;
  vorschau: ReactNode;
}

/** A message in a list or among the hits of a search. */
export function Postzeile(p: Eigenschaften) {
  const eng = useSpeicher(dicht);
  return (
    <div className={klassen("qd-post", !p.gelesen && "qd-ungelesen", eng && "qd-dicht")}>
      {!eng && <Scheibe kuerzel={p.kuerzel} name={p.adresse} />}
      <div className="qd-post-text">
        <div className="qd-post-kopf">
          {!p.gelesen && <span className="qd-gesprochen">Ungelesen: </span>}
          <span className="qd-post-wer">{p.wer}</span>
          {p.marken}
          <time title={vollesDatum(p.zeit)}>{kurzzeit(p.zeit)}</time>
        </div>
        <div className="qd-post-inhalt">
          <div className="qd-post-betreff">
            {p.anlass && (
              <Marke
                ikone={p.anlass.art === "termin" ? "calendar-blank" : "check-square"}
                titel={p.anlass.art === "termin" ? "Termin" : "Aufgabe"}
              />
            )}
            <span>{p.betreff || "(ohne Betreff)"}</span>
          </div>
          <div className="qd-post-vorschau">{p.vorschau}</div>
        </div>
      </div>
    </div>
  );
}

export function Marke({ ikone, titel, gefuellt }: { ikone: string; titel: string; gefuellt?: boolean }) {
  return (
    <span
      className={klassen("qd-marke", gefuellt && "qd-marke-voll")}
      role="img"
      aria-label={titel}
      title={titel}
    >
      <Ikone name={ikone} gefuellt={gefuellt} />
    </span>
  );
}
