import type { KeyboardEvent, ReactNode } from "react";
import { flushSync } from "react-dom";
import { speicher, useSpeicher } from "../grund/speicher";
import { Knopf } from "./Knopf";
import { sendetasten, SICHERTASTEN } from "./sichertasten";
import { Ueberlage } from "./Ueberlage";
import { vergissRueckwege } from "./zurueck";
import "./Dialog.css";

/** The control with `data-fokus` has the focus first. */
interface DialogEigenschaften {
  titel: string;
  /** Esc and a click beside the dialogue. */
  onSchliessen: () => void;
  breite?: number;
  /** The buttons at the bottom, the main one last. */
  fuss?: ReactNode;
  /** Makes the content a form that Enter sends, and Ctrl+S and Ctrl+Enter by its main button. */
  onSenden?: () => void;
  /** Others get mail by that. Then Enter in a field is meant for the field, and only the button or Ctrl does it. */
  sendet?: boolean;
  /** No button has the focus: a key that was meant for something else answers nothing. */
  ruht?: boolean;
  /** Closes it for whoever types on: the words go where they would have gone without it. */
  onTippen?: () => void;
  children?: ReactNode;
}

/** With Ctrl they send a letter or save what is written. They are meant for that, not for the question over it. */
const BEFEHLSTASTE = /^(s|enter)$/i;

/** The question came while something was written: what writes, sends or saves there does so, and closes it. */
const schreibtWeiter = (onTippen: () => void) => (e: KeyboardEvent) => {
  const strg = e.ctrlKey || e.metaKey;
  if (e.altKey || !(strg ? BEFEHLSTASTE.test(e.key) && !e.shiftKey : e.key.length === 1)) return;
  // Who has gone to another button presses it with the blank.
  if (e.key === " " && !(e.target as Element).matches("[data-fokus]")) return;
  e.stopPropagation();
  // The focus is back in the text before the key writes.
  if (!strg) return flushSync(onTippen);
  e.preventDefault();
  if (e.repeat) return;
  const { key, ctrlKey, metaKey } = e;
  const taste = new KeyboardEvent("keydown", { key, ctrlKey, metaKey, bubbles: true, cancelable: true });
  flushSync(onTippen);
  // Whoever has asked hears the answer first.
  setTimeout(() => document.activeElement?.dispatchEvent(taste));
};

export function Dialog({
  titel,
  onSchliessen,
  breite = 440,
  fuss,
  onSenden,
  sendet,
  ruht,
  onTippen,
  children,
}: DialogEigenschaften) {
  return (
    <Ueberlage name={titel} klasse="qd-dialog" breite={breite} onSchliessen={onSchliessen}>
      <form
        method="dialog"
        {...(onSenden && (sendet ? sendetasten(onSchliessen) : SICHERTASTEN))}
        {...(onTippen && { onKeyDownCapture: schreibtWeiter(onTippen) })}
        onSubmit={(e) => {
          e.preventDefault();
          onSenden?.();
        }}
      >
        <h2 tabIndex={-1} data-fokus={ruht || undefined}>
          {titel}
        </h2>
        <div className="qd-dialog-inhalt">{children}</div>
        {fuss && <div className="qd-dialog-fuss">{fuss}</div>}
      </form>
    </Ueberlage>
  );
}

interface Frage {
  titel: string;
  text?: ReactNode;
  /** The verb that does it: "Endgültig löschen". */
  ja: string;
  nein?: string;
  /** A third way between the two, such as "Verwerfen" beside "Speichern". */
  sonst?: string;
  /** It deletes or blocks something, or shuts somebody out. */
  gefahr?: boolean;
  /** Others get mail by it. */
  sendet?: boolean;
  /** It came while something was written: who writes on has said "nein". */
  beimSchreiben?: boolean;
}

type Antwort = "ja" | "nein" | "sonst";

const offene = speicher<{ frage: Frage; nummer: number; antworte: (a: Antwort) => void }[]>([]);
let zaehler = 0;

/**
 * Asks in a dialogue. Esc counts as "nein", so make that the harmless answer. Tab leads to it first, in each question.
 */
export function frage(f: Frage): Promise<Antwort> {
  return new Promise((fertig) => {
    const eintrag = {
      frage: f,
      nummer: ++zaehler,
      antworte(a: Antwort) {
        offene.setze((alle) => alle.filter((e) => e !== eintrag));
        if (f.gefahr && a !== "nein") vergissRueckwege();
        fertig(a);
      },
    };
    offene.setze((alle) => [...alle, eintrag]);
  });
}

/** Shows the questions of `frage`, one after the other. */
export function Fragen() {
  const erste = useSpeicher(offene, (alle) => alle[0]);
  // With the buttons of the one before, a press meant for that one would answer this one, too.
  return erste && <Gestellte key={erste.nummer} {...erste} />;
}

function Gestellte({ frage: f, antworte }: { frage: Frage; antworte: (a: Antwort) => void }) {
  const nein = f.nein ?? "Abbrechen";
  const knoepfe = [f.sonst, nein, f.ja].join("");
  const harmlos = !f.gefahr && !f.sendet;
  return (
    <Dialog
      titel={f.titel}
      breite={knoepfe.length > 45 ? 580 : 440} // so that they stand in one row
      onSchliessen={() => antworte("nein")}
      ruht={!harmlos}
      onTippen={f.beimSchreiben ? () => antworte("nein") : undefined}
      fuss={
        <div className="qd-dialog-antworten">
          <Knopf onClick={() => antworte("nein")}>{nein}</Knopf>
          {f.sonst && (
            <Knopf className="qd-dialog-sonst" art="leise" onClick={() => antworte("sonst")}>
              {f.sonst}
            </Knopf>
          )}
          <Knopf
            data-fokus={harmlos || undefined}
            // Where no key answers, no button looks as if Enter did.
            art={f.gefahr ? "gefahr" : f.sendet ? "normal" : "haupt"}
            onClick={() => antworte("ja")}
          >
            {f.ja}
          </Knopf>
        </div>
      }
    >
      {f.text}
    </Dialog>
  );
}
