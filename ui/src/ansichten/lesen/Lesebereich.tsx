import { useEffect, useRef, type KeyboardEvent } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Mailrahmen } from "../../teile/Mailrahmen";
import { zeigeMenue } from "../../teile/Menue";
import { Gerippe, Leer, Leiste } from "../../teile/Zustand";
import type { NachrichtVoll } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { archiviere, loesche, loeschbar, setzeGelesen, setzeMerker } from "../mail/aendern";
import { antworte, nachrichttaste, useNachrichttaten, type Zeilenpost } from "../mail/nachrichtmenue";
import { Anhaenge } from "./Anhaenge";
import { Antwortsuche } from "./Antwortsuche";
import { AufgabenDazu } from "./AufgabenDazu";
import { detail, oeffneDetail } from "./detail";
import { Einladung } from "./Einladung";
import { Nachrichtkopf } from "./Nachrichtkopf";
import { Vermerk } from "./Vermerk";
import "./Lesebereich.css";

/** The open message. `nachWeg` runs after it has left its folder. */
export function Lesebereich({ nachWeg }: { nachWeg?: () => void }) {
  const { id, konto, wert, fehler, veraltet } = useSpeicher(detail);
  if (fehler && !wert) {
    return (
      <Leer
        symbol="warning-circle"
        tat={<Knopf onClick={() => oeffneDetail(id, konto)}>Noch einmal versuchen</Knopf>}
      >
        {fehler}
      </Leer>
    );
  }
  if (wert === undefined) return <Gerippe key={id} />;
  if (wert === null) return <Leer symbol="envelope-simple-open">Die Nachricht liegt hier nicht mehr.</Leer>;
  return <Nachricht key={id} n={wert} konto={konto} fehler={fehler} nachWeg={nachWeg} veraltet={veraltet} />;
}

function Nachricht({
  n,
  konto,
  fehler,
  nachWeg,
  veraltet,
}: {
  n: NachrichtVoll;
  konto: string;
  fehler: string | null;
  nachWeg?: () => void;
  veraltet?: boolean;
}) {
  const taten = useNachrichttaten(nachWeg);
  const entwurf = useSpeicher(
    postfaecher,
    (p) => p.ordner[konto]?.find((o) => o.id === n.folder)?.role === "drafts",
  );
  const suchen = useRef<() => void>(null);
  const post: Zeilenpost = { ...n, konto, ordner: n.folder };
  const geht = (weg: Promise<boolean>) => weg.then((ja) => ja && nachWeg?.());

  const taste = (e: KeyboardEvent) => {
    if (e.target instanceof HTMLInputElement || e.target instanceof HTMLTextAreaElement) return;
    if (nachrichttaste(e, post, { ...taten, nachWeg })) e.preventDefault();
  };
  return (
    <article className="qd-lesen" onKeyDown={taste} tabIndex={-1} inert={veraltet}>
      <div className="qd-lesen-taten" role="toolbar" aria-label="Nachricht">
        {entwurf ? (
          <Knopf art="haupt" symbol="pencil-simple-line" onClick={() => antworte(post, "entwurf")}>
            Weiterschreiben
          </Knopf>
        ) : (
          <>
            <Knopf
              art="leise"
              symbol="arrow-bend-up-left"
              title="Antworten (Strg+R)"
              onClick={() => antworte(post, "antwort")}
            >
              Antworten
            </Knopf>
            <Knopf
              art="leise"
              symbol="arrow-bend-double-up-left"
              className="qd-kuerzbar"
              title="Allen antworten (Strg+Umschalt+R)"
              aria-label="Allen antworten"
              onClick={() => antworte(post, "allen")}
            >
              <span>Allen antworten</span>
            </Knopf>
            <Knopf
              art="leise"
              symbol="arrow-bend-up-right"
              className="qd-kuerzbar"
              title="Weiterleiten (Strg+Umschalt+F)"
              aria-label="Weiterleiten"
              onClick={() => antworte(post, "weiterleiten")}
            >
              <span>Weiterleiten</span>
            </Knopf>
          </>
        )}
        <span className="qd-luecke" />
        <Symbolknopf
          symbol={n.isRead ? "envelope-simple" : "envelope-simple-open"}
          titel={n.isRead ? "Als ungelesen markieren" : "Als gelesen markieren"}
          onClick={() => setzeGelesen(post, !n.isRead)}
        />
        <Symbolknopf
          symbol="flag"
          gefuellt={n.isFlagged}
          className={n.isFlagged ? "qd-gemerkt" : undefined}
          titel={n.isFlagged ? "Merker entfernen" : "Merker setzen"}
          onClick={() => setzeMerker(post, !n.isFlagged)}
        />
        <Symbolknopf symbol="tag" titel="Kategorien" onClick={() => taten.waehleKategorien(post)} />
        <Symbolknopf symbol="folder" titel="Verschieben" onClick={() => taten.waehleZiel(post)} />
        <Symbolknopf symbol="archive" titel="Archivieren" onClick={() => geht(archiviere(post))} />
        {loeschbar(post) && (
          <Symbolknopf symbol="trash" titel="Löschen" onClick={() => geht(loesche(post))} />
        )}
        <Symbolknopf
          symbol="dots-three"
          titel="Mehr"
          onClick={(e) =>
            zeigeMenue(e, [
              { text: "Antwort suchen", symbol: "magnifying-glass", tu: () => suchen.current?.() },
              ...taten.menue(post).slice(3),
            ])
          }
        />
      </div>
      <div className="qd-lesen-rollen" tabIndex={0} aria-label="Nachricht lesen">
        {fehler && <Leiste art="fehler">{fehler}</Leiste>}
        <Nachrichtkopf n={n} konto={konto} />
        {n.anlass?.art === "termin" && <Einladung anlass={n.anlass} id={n.id} konto={konto} />}
        <Antwortsuche id={n.id} konto={konto} ref={suchen} />
        <Vermerk n={n} konto={konto} />
        <Anhaenge n={n} konto={konto} />
        <Text n={n} />
        <AufgabenDazu id={n.id} konto={konto} />
      </div>
      {taten.dialog}
    </article>
  );
}

function Text({ n }: { n: NachrichtVoll }) {
  const rahmen = useRef<HTMLDivElement>(null);
  // A new message starts at its beginning, also when the pane is reused.
  useEffect(() => void rahmen.current?.parentElement?.scrollTo(0, 0), [n.id]);
  return (
    <div ref={rahmen} className={n.html ? "qd-lesen-html" : "qd-lesen-text"}>
      {n.html ? (
        <Mailrahmen html={n.html} />
      ) : n.body.length ? (
        n.body.map((absatz, i) => <p key={i}>{absatz}</p>)
      ) : (
        <p className="qd-schwach">(kein Text)</p>
      )}
    </div>
  );
}
