import { useEffect, useId, useRef, type ReactNode } from "react";
import { createPortal } from "react-dom";
import { speicher, useSpeicher } from "../grund/speicher";
import { Fokuskreis } from "./Fokuskreis";
import { Knopf } from "./Knopf";
import "./Dialog.css";

/** The control with `data-fokus` has the focus first. */
interface DialogEigenschaften {
  titel: string;
  /** Esc and a click beside the dialogue. */
  onSchliessen: () => void;
  breite?: number;
  /** The buttons at the bottom, the main one last. */
  fuss?: ReactNode;
  /** Makes the content a form that Enter sends. */
  onSenden?: () => void;
  children?: ReactNode;
}

export function Dialog({ titel, onSchliessen, breite = 440, fuss, onSenden, children }: DialogEigenschaften) {
  const dialog = useRef<HTMLDialogElement>(null);
  const kennung = useId();

  useEffect(() => {
    const vorher = document.activeElement;
    dialog.current?.showModal();
    dialog.current?.querySelector<HTMLElement>("[data-fokus]")?.focus();
    return () => {
      if (vorher instanceof HTMLElement) vorher.focus({ preventScroll: true });
    };
  }, []);

  // In the body, so that no style of the place it is opened from reaches it.
  return createPortal(
    <dialog
      ref={dialog}
      className="qd-dialog"
      aria-labelledby={kennung}
      style={{ width: breite }}
      onCancel={(e) => {
        e.preventDefault();
        onSchliessen();
      }}
      // Keys inside a dialogue are not for the lists behind it.
      onKeyDown={(e) => e.stopPropagation()}
      onPointerDown={(e) => {
        if (e.target === dialog.current) onSchliessen();
      }}
    >
      <Fokuskreis>
        <form
          method="dialog"
          onSubmit={(e) => {
            e.preventDefault();
            onSenden?.();
          }}
        >
          <h2 id={kennung}>{titel}</h2>
          <div className="qd-dialog-inhalt">{children}</div>
          {fuss && <div className="qd-dialog-fuss">{fuss}</div>}
        </form>
      </Fokuskreis>
    </dialog>,
    document.body,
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
  gefahr?: boolean;
}

type Antwort = "ja" | "nein" | "sonst";

const offene = speicher<{ frage: Frage; antworte: (a: Antwort) => void }[]>([]);

/** Asks in a dialogue. Esc counts as "nein", so make that the harmless answer. */
export function frage(f: Frage): Promise<Antwort> {
  return new Promise((fertig) => {
    const eintrag = {
      frage: f,
      antworte(a: Antwort) {
        offene.setze((alle) => alle.filter((e) => e !== eintrag));
        fertig(a);
      },
    };
    offene.setze((alle) => [...alle, eintrag]);
  });
}

/** Shows the questions of `frage`, one after the other. */
export function Fragen() {
  const erste = useSpeicher(offene, (alle) => alle[0]);
  if (!erste) return null;
  const { frage: f, antworte } = erste;
  return (
    <Dialog
      titel={f.titel}
      onSchliessen={() => antworte("nein")}
      fuss={
        <>
          {f.sonst && (
            <Knopf className="qd-dialog-sonst" art="leise" onClick={() => antworte("sonst")}>
              {f.sonst}
            </Knopf>
          )}
          <Knopf data-fokus={f.gefahr || undefined} onClick={() => antworte("nein")}>
            {f.nein ?? "Abbrechen"}
          </Knopf>
          <Knopf
            data-fokus={!f.gefahr || undefined}
            art={f.gefahr ? "gefahr" : "haupt"}
            onClick={() => antworte("ja")}
          >
            {f.ja}
          </Knopf>
        </>
      }
    >
      {f.text}
    </Dialog>
  );
}
