import type { Editor } from "@tiptap/react";
import { useEffect, useState, type RefObject } from "react";
import { befehle } from "../../befehle";
import { beginneSchritte } from "../../grund/schritte";
import { Knopf } from "../../teile/Knopf";
import { schreibeAb } from "../../teile/schreiben/Schreibfeld";
import type { BekannteAdresse, Kontoangabe } from "../../typen";
import { Anredewahl } from "../kontakte/Adresskarte";
import { adresseVon } from "./empfaenger";
import { Empfaengerfeld } from "./Empfaengerfeld";
import type { Briefstand } from "./useBriefstand";

interface Eigenschaften extends Pick<Briefstand, "felder" | "setze"> {
  konten: readonly Kontoangabe[];
  onKonto: (konto: string) => void;
  editor: RefObject<Editor | null>;
}

/** From whom, to whom and about what. */
export function Briefkopf({ felder, setze, konten, onKonto, editor }: Eigenschaften) {
  const { konto, an, cc, bcc, betreff } = felder;
  const [adressen, setAdressen] = useState<BekannteAdresse[] | null>(null);
  const [mitCc, setMitCc] = useState(cc.fest.length > 0);
  const [mitBcc, setMitBcc] = useState(bcc.fest.length > 0);
  useEffect(() => {
    befehle.adressen().then(setAdressen, () => setAdressen([]));
  }, []);
  const gibtEs = konten.some((k) => k.adresse === konto);
  const einer = an.fest.length === 1 && !an.text && !cc.fest.length ? adresseVon(an.fest[0]!) : null;
  return (
    <div className="qd-briefkopf">
      {/* Its mailbox may have been removed since the letter was begun: then there is a choice even of one. */}
      {(konten.length > 1 || (konten.length > 0 && !gibtEs)) && (
        <div className="qd-briefzeile">
          <label htmlFor="qd-von">Von</label>
          <select
            id="qd-von"
            value={konto}
            onChange={(e) => onKonto(e.target.value)}
            onKeyDown={(e) => {
              if (e.key !== "Tab" || e.shiftKey || e.ctrlKey || e.altKey || e.metaKey) return;
              // What is typed next is meant for the recipients, not for the buttons that come before them.
              e.preventDefault();
              e.currentTarget
                .closest(".qd-briefkopf")!
                .querySelector<HTMLElement>("[role=combobox]")!
                .focus();
            }}
          >
            {!gibtEs && <option value={konto}>{konto}</option>}
            {konten.map((k) => (
              <option key={k.adresse} value={k.adresse}>
                {k.name && k.name !== k.adresse ? `${k.name} <${k.adresse}>` : k.adresse}
              </option>
            ))}
          </select>
        </div>
      )}
      <Empfaengerfeld
        name="An"
        wert={an}
        onWert={(neu) => setze({ an: neu })}
        adressen={adressen}
        autoFocus={!an.fest.length}
      >
        {einer && <Anredewahl key={einer} adresse={einer} konto={konto} knapp />}
        {!mitCc && (
          <Knopf klein art="leise" onClick={() => setMitCc(true)}>
            Cc
          </Knopf>
        )}
        {!mitBcc && (
          <Knopf klein art="leise" onClick={() => setMitBcc(true)}>
            Bcc
          </Knopf>
        )}
      </Empfaengerfeld>
      {mitCc && (
        <Empfaengerfeld
          name="Cc"
          wert={cc}
          onWert={(neu) => setze({ cc: neu })}
          adressen={adressen}
          autoFocus={!cc.fest.length}
        />
      )}
      {mitBcc && (
        <Empfaengerfeld
          name="Bcc"
          wert={bcc}
          onWert={(neu) => setze({ bcc: neu })}
          adressen={adressen}
          autoFocus={!bcc.fest.length}
        />
      )}
      <div className="qd-briefzeile">
        <label htmlFor="qd-betreff">Betreff</label>
        <input
          id="qd-betreff"
          ref={beginneSchritte}
          value={betreff}
          onChange={(e) => setze({ betreff: e.target.value })}
          onKeyDown={(e) => {
            if (e.key !== "Enter" || e.ctrlKey || e.metaKey) return;
            e.preventDefault();
            if (editor.current) schreibeAb(editor.current);
          }}
        />
      </div>
    </div>
  );
}
