import { useEffect, useRef } from "react";
import { flushSync } from "react-dom";
import { useSpeicher } from "../../grund/speicher";
import { Diktat, eingepasst } from "../../teile/diktat/Diktat";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import type { Aktion, Chatnachricht } from "../../typenAssistent";
import { zeige } from "../../zustand/weg";
import { liesFreigabe } from "./freigabe";
import {
  archiviere,
  bezug,
  chat,
  eingabeRuf,
  gibPlatz,
  entwuerfe,
  fuegeEin,
  schreibe,
  sendeEntwurf,
  stoppe,
  zuLang,
} from "./gespraech";
import "../../teile/Feld.css";
import "./Eingabe.css";

function Bezug() {
  const mail = useSpeicher(bezug);
  if (!mail) return null;
  return (
    <div className="qd-bezug">
      <Ikone name="envelope-simple" />
      <span title={mail.betreff}>{mail.betreff || "(ohne Betreff)"}</span>
      <Symbolknopf symbol="x" titel="Bezug entfernen" onClick={() => bezug.setze(null)} />
    </div>
  );
}

/**
 * An approval that a restart has overtaken still holds up the job that asked for it, until the user stops it or goes
 * on.
 */
function wartetAufFreigabe(aktionen: readonly Aktion[], letzte: Chatnachricht | undefined): boolean {
  const gezeigt = letzte?.rolle === "freigabe" ? liesFreigabe(letzte.text)?.id : undefined;
  return aktionen.some((a) => a.status === "freigabe" || (a.status === "abgelaufen" && a.id === gezeigt));
}

/** Where the user writes, or why that is not possible now. */
export function Eingabe() {
  const { gespraech, stand, nachrichten } = useSpeicher(chat);
  const text = useSpeicher(entwuerfe, (e) => e[gespraech] ?? "");
  const ruf = useSpeicher(eingabeRuf);
  const feld = useRef<HTMLTextAreaElement>(null);
  const hier = stand?.gespraeche.find((g) => g.id === gespraech);

  useEffect(() => {
    const f = feld.current;
    // At the start of the window nobody has asked for it.
    if (!f || !ruf || document.querySelector("dialog[open]")) return;
    // Without a model the way to one has it, or what is typed would go on into whatever was open before.
    if (f.disabled) return f.closest(".qd-chateingabe")?.querySelector("button")?.focus();
    f.focus({ preventScroll: true });
    f.setSelectionRange(f.value.length, f.value.length);
  }, [ruf]);
  if (hier?.archiviert)
    return (
      <Leiste
        symbol="archive"
        tat={
          <Knopf klein onClick={() => archiviere(hier, false)}>
            Wieder öffnen
          </Knopf>
        }
      >
        Dieses Gespräch ist archiviert.
      </Leiste>
    );
  /** Remembers where the cursor stands, and writes there later, whatever is typed until then. */
  const merkeStelle = () => {
    const damals = entwuerfe.lies()[gespraech] ?? "";
    const cursor = feld.current?.selectionEnd ?? damals.length;
    return (gesagtes: string) => {
      const bisher = entwuerfe.lies()[gespraech] ?? "";
      const dahinter = bisher.length - (damals.length - cursor);
      const stelle = bisher.startsWith(damals.slice(0, cursor)) ? cursor : Math.max(0, dahinter);
      const neu = eingepasst(bisher.slice(0, stelle), gesagtes, bisher.slice(stelle));
      // The user may have gone on to another conversation.
      const f = chat.lies().gespraech === gespraech ? feld.current : null;
      const wahl = f && [f.selectionStart, f.selectionEnd];
      flushSync(() => schreibe(gespraech, bisher.slice(0, stelle) + neu + bisher.slice(stelle)));
      if (!f || !wahl) return;
      const [von, bis] = wahl.map((ort) => (ort < stelle ? ort : ort + neu.length));
      f.setSelectionRange(von!, bis!);
      // A press by key took the focus away, and the button lost it while it was disabled.
      if (document.activeElement === document.body) f.focus();
    };
  };
  const ohneModell = stand !== null && stand.modell === null;
  const lang = zuLang(text);
  const zuletzt = nachrichten.findLast((n) => n.rolle === "nutzer" || n.rolle === "freigabe");
  const arbeitet = Boolean(stand?.wartend) || wartetAufFreigabe(stand?.aktionen ?? [], zuletzt);
  return (
    <div className="qd-chateingabe">
      {ohneModell && (
        <Leiste
          symbol="plugs"
          tat={
            <Knopf
              klein
              onClick={() => {
                zeige("einstellungen", "ki");
                gibPlatz();
              }}
            >
              Einstellungen → KI
            </Knopf>
          }
        >
          Vemra braucht ein Sprachmodell.
        </Leiste>
      )}
      <Bezug />
      <div className="qd-chatfeld">
        <div className="qd-waechst qd-chattext" data-text={text}>
          <textarea
            ref={feld}
            rows={1}
            value={text}
            data-sache={gespraech}
            disabled={ohneModell}
            aria-label="Nachricht an Vemra"
            placeholder="Frag Vemra …"
            onChange={(e) => {
              const kamFertig = /^insertFrom/.test((e.nativeEvent as InputEvent).inputType);
              (kamFertig ? fuegeEin : schreibe)(gespraech, e.target.value);
            }}
            onKeyDown={(e) => {
              if (e.key !== "Enter" || e.shiftKey || e.nativeEvent.isComposing) return;
              e.preventDefault();
              void sendeEntwurf();
            }}
          />
        </div>
        {!ohneModell && <Diktat merkeStelle={merkeStelle} />}
        {arbeitet && <Symbolknopf symbol="stop" gefuellt titel="Stopp" onClick={stoppe} />}
        <Symbolknopf
          symbol="paper-plane-right"
          gefuellt
          titel="Senden (Eingabe)"
          className="qd-chatsenden"
          disabled={!text.trim() || lang || ohneModell}
          onClick={() => void sendeEntwurf().then(() => feld.current?.focus())}
        />
      </div>
      {lang && <p className="qd-fehlertext">Der Text ist zu lang für eine Nachricht.</p>}
    </div>
  );
}
