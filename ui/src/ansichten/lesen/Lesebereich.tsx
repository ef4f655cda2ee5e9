import { Fragment, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { menueAus, tasteAus } from "../../teile/aktionen";
import { Aktionsknopf } from "../../teile/Aktionsknopf";
import { Auffang } from "../../teile/Auffang";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Mailrahmen } from "../../teile/Mailrahmen";
import { meldeFehler } from "../../teile/Meldungen";
import { zeigeMenue } from "../../teile/Menue";
import { Teilwahl } from "../../teile/Teilwahl";
import { Gerippe, Leer, Leiste } from "../../teile/Zustand";
import type { Nachrichtansicht } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { Nachrichtenhilfe } from "../hilfe/Nachrichtenhilfe";
import { Pluginauskunft } from "../plugins/Pluginrahmen";
import { detail, oeffneDetail } from "../post/detail";
import { Anhaenge } from "./Anhaenge";
import { Antwortsuche } from "./Antwortsuche";
import { AufgabenDazu } from "./AufgabenDazu";
import { Einladung } from "./Einladung";
import { Fliesstext } from "./Fliesstext";
import { antworte, NACHRICHTAKTIONEN, type Zeilenpost } from "./nachrichtaktionen";
import { Nachrichtkopf } from "./Nachrichtkopf";
import { Vermerk } from "./Vermerk";
import "./Lesebereich.css";

/** The open message. */
export function Lesebereich({ vorn }: { vorn?: ReactNode }) {
  const { id, zuerst, konto, wert, fehler, veraltet } = useSpeicher(detail);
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
  return (
    <Nachricht was={zuerst ?? id} n={wert} konto={konto} fehler={fehler} veraltet={veraltet} vorn={vorn} />
  );
}

const ANTWORTEN = ["antworten", "allen", "weiterleiten"];
const TATEN = ["gelesen", "merker", "kategorien", "verschieben", "archivieren", "loeschen"];
const WEITERE = NACHRICHTAKTIONEN.filter(
  (a) => a === "trenner" || ![...ANTWORTEN, ...TATEN].includes(a.name),
);

interface Eigenschaften {
  /** Tells one message from another, also when it gets another id. */
  was: string;
  n: Nachrichtansicht;
  konto: string;
  fehler: string | null;
  veraltet?: boolean;
  /** Before the buttons. */
  vorn?: ReactNode;
}

/** The paper stays: with another one all of it would be painted, not only what is written on it. */
function Nachricht({ was, n, konto, fehler, veraltet, vorn }: Eigenschaften) {
  const papier = useRef<HTMLElement>(null);
  const rollt = useRef<HTMLDivElement>(null);
  const zuletzt = useRef(was);
  useLayoutEffect(() => {
    if (zuletzt.current === was) return; // the view has come back with it
    zuletzt.current = was;
    rollt.current!.scrollTop = 0;
    const mitFokus = document.activeElement as HTMLElement | null;
    if (papier.current!.contains(mitFokus)) mitFokus!.blur(); // its keys were for the message before
  }, [was]);
  const entwurf = useSpeicher(
    postfaecher,
    (p) => n.entwurf && p.ordner[konto]?.find((o) => o.id === n.folder)?.role === "drafts",
  );
  const post: Zeilenpost = { ...n, konto, ordner: n.folder };
  const aktion = { aktionen: NACHRICHTAKTIONEN, t: post };
  return (
    <article
      ref={papier}
      className="qd-lesen"
      onKeyDown={(e) => tasteAus(e, NACHRICHTAKTIONEN, post)}
      tabIndex={-1}
      inert={veraltet}
    >
      <div
        className="qd-lesen-taten"
        role="toolbar"
        aria-label="Nachricht"
        // The next key is for the list, or for the text that is being read.
        onMouseDown={(e) => e.preventDefault()}
      >
        <Fragment key={was}>
          {vorn}
          {entwurf ? (
            <Knopf art="haupt" symbol="pencil-simple-line" onClick={() => antworte(post, "entwurf")}>
              Weiterschreiben
            </Knopf>
          ) : (
            ANTWORTEN.map((name, i) => (
              <Aktionsknopf
                key={name}
                {...aktion}
                name={name}
                mitText
                className={i ? "qd-kuerzbar" : undefined}
              />
            ))
          )}
          <span className="qd-luecke" />
          {TATEN.map((name) => (
            <Aktionsknopf
              key={name}
              {...aktion}
              name={name}
              gefuellt={name === "merker" && n.isFlagged}
              className={name === "merker" && n.isFlagged ? "qd-gemerkt" : undefined}
            />
          ))}
          <Symbolknopf
            symbol="dots-three"
            titel="Mehr"
            onClick={(e) => zeigeMenue(e, menueAus(WEITERE, post))}
          />
        </Fragment>
      </div>
      <div
        ref={rollt}
        className="qd-lesen-rollen"
        tabIndex={0}
        aria-label="Nachricht lesen"
        onKeyDown={waehleText}
      >
        <Fragment key={was}>
          {fehler && <Leiste art="fehler">{fehler}</Leiste>}
          <Nachrichtkopf n={n} konto={konto} />
          {n.anlass?.art === "termin" && (
            <Einladung anlass={n.anlass} betreff={n.subject} id={n.id} konto={konto} />
          )}
          <Antwortsuche id={n.id} konto={konto} />
          <Vermerk n={n} konto={konto} />
          {!entwurf && <Nachrichtenhilfe n={n} konto={konto} />}
          <Anhaenge n={n} konto={konto} />
          <div className="qd-lesen-inhalt">
            <Auffang text="Der Text dieser Nachricht lässt sich nicht zeigen.">
              <Text n={n} konto={konto} />
            </Auffang>
          </div>
          <AufgabenDazu id={n.id} konto={konto} />
          <Pluginauskunft id={n.id} konto={konto} />
        </Fragment>
      </div>
    </article>
  );
}

/** A text in a frame of its own is selected there, also by who has clicked beside it. */
function waehleText(e: KeyboardEvent<HTMLElement>): void {
  const rahmen = e.currentTarget.querySelector<HTMLIFrameElement>(".qd-mailrahmen");
  const text = rahmen?.contentDocument?.body;
  if (!text || e.target !== e.currentTarget || !e.ctrlKey || e.key.toLowerCase() !== "a") return;
  e.preventDefault();
  rahmen.focus({ preventScroll: true });
  text.ownerDocument.getSelection()?.selectAllChildren(text);
}

/** All of the text, or a part of one that would hold the window, with a way to the others. */
function Text({ n, konto }: { n: Nachrichtansicht; konto: string }) {
  const [anderer, setAnderer] = useState<{ teil: number; text: Nachrichtansicht } | null>(null);
  const zeige = async (teil: number) => {
    try {
      const text = teil ? await befehle.message({ id: n.id, konto, teil }) : n;
      setAnderer(text && { teil, text });
    } catch (fehler) {
      meldeFehler(fehler);
    }
  };
  const { html, bilder, body } = anderer?.text ?? n;
  return (
    <>
      <Teilwahl teil={anderer?.teil ?? 0} teile={n.teile} onTeil={zeige} />
      {html ? (
        <Mailrahmen html={html} bilder={bilder} />
      ) : body.length ? (
        <Fliesstext absaetze={body} />
      ) : (
        <p className="qd-schwach">(kein Text)</p>
      )}
    </>
  );
}
