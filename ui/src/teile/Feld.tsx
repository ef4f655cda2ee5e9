import {
  useId,
  useState,
  type FocusEvent,
  type InputHTMLAttributes,
  type MouseEvent,
  type ReactNode,
  type Ref,
  type SelectHTMLAttributes,
  type TextareaHTMLAttributes,
} from "react";
import { klassen } from "../grund/text";
import "./Feld.css";

/** A label above its control, with a hint or an error below. */
export function Feld({
  name,
  hinweis,
  fehler,
  children,
}: {
  name: string;
  hinweis?: ReactNode;
  fehler?: string | null;
  /** The control; it must carry the id that it is given. */
  children: (kennung: string) => ReactNode;
}) {
  const kennung = useId();
  return (
    <div className="qd-feld">
      <label htmlFor={kennung}>{name}</label>
      {children(kennung)}
      {fehler ? <p className="qd-feld-fehler">{fehler}</p> : hinweis && <p>{hinweis}</p>}
    </div>
  );
}

interface Beschriftet {
  name: string;
  hinweis?: ReactNode;
  fehler?: string | null;
}

type TextfeldEigenschaften = Beschriftet & {
  wert: string;
  onWert: (wert: string) => void;
} & Omit<InputHTMLAttributes<HTMLInputElement>, "name" | "value" | "onChange">;

export function Textfeld({ name, hinweis, fehler, wert, onWert, className, ...rest }: TextfeldEigenschaften) {
  return (
    <Feld name={name} hinweis={hinweis} fehler={fehler}>
      {(id) => (
        <input
          id={id}
          {...rest}
          className={klassen("qd-eingabe", className)}
          value={wert}
          onChange={(e) => onWert(e.target.value)}
        />
      )}
    </Feld>
  );
}

type TextblockEigenschaften = Beschriftet & {
  wert: string;
  onWert: (wert: string) => void;
  ref?: Ref<HTMLTextAreaElement>;
} & Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, "name" | "value" | "onChange">;

export function Textblock({
  name,
  hinweis,
  fehler,
  wert,
  onWert,
  className,
  ...rest
}: TextblockEigenschaften) {
  return (
    <Feld name={name} hinweis={hinweis} fehler={fehler}>
      {(id) => (
        <textarea
          id={id}
          {...rest}
          className={klassen("qd-eingabe", className)}
          value={wert}
          onChange={(e) => onWert(e.target.value)}
        />
      )}
    </Feld>
  );
}

/** So many characters stand in a field in a moment. */
const STUECK = 30_000;

/** Where the text goes on that is shown later. */
function stueckende(text: string): number {
  if (text.length <= STUECK) return text.length;
  return text.lastIndexOf("\n", STUECK) + 1 || text.lastIndexOf(" ", STUECK) + 1 || STUECK;
}

/** For texts that may be very long: only the beginning is there at first. What isn't shown stays as it is. */
export function Langtextblock({ wert, onWert, ...rest }: TextblockEigenschaften) {
  const [spaeter, setSpaeter] = useState(() => wert.slice(stueckende(wert)));
  return (
    <Textblock
      {...rest}
      wert={wert.slice(0, wert.length - spaeter.length)}
      onWert={(neu) => onWert(neu + spaeter)}
      hinweis={
        spaeter && (
          <>
            Dieser Text ist sehr lang. Hier steht sein Anfang.{" "}
            <button
              type="button"
              className="qd-verweis"
              onClick={() => setSpaeter(spaeter.slice(stueckende(spaeter)))}
            >
              Mehr zeigen
            </button>
          </>
        )
      }
    />
  );
}

/**
 * For fields whose content is typed anew rather than edited: it is selected when the focus comes, and stays so when
 * somebody clicks into it. Who wants to change a part of it uses the arrow keys or clicks twice.
 */
export const neuGetippt = {
  onFocus: (e: FocusEvent<HTMLInputElement>) => e.currentTarget.select(),
  // A press of the mouse puts the caret in afterwards, and then the new text would stand within the old one.
  onMouseDown: (e: MouseEvent<HTMLInputElement>) => {
    const feld = e.currentTarget;
    const { selectionStart: von, selectionEnd: bis, value } = feld; // null where the window's engine doesn't tell
    const teil = document.activeElement === feld && von !== null && bis! - von < value.length;
    if (e.button || e.detail > 1 || teil) return;
    e.preventDefault();
    feld.focus();
    feld.select();
  },
};

/** A whole number within limits. One that isn't keeps its form from being sent. Left empty, the last one stays. */
export function Zahlfeld({
  wert,
  onWert,
  von,
  bis,
  className,
  ...rest
}: {
  wert: number;
  onWert: (wert: number) => void;
  von: number;
  bis: number;
} & Omit<InputHTMLAttributes<HTMLInputElement>, "value" | "onChange" | "min" | "max" | "type">) {
  const [text, setText] = useState<string | null>(null);
  const [unklar, setUnklar] = useState(false);
  const nimm = (feld: HTMLInputElement, neu: string | null) => {
    const zahl = feld.valueAsNumber;
    const gut = neu === null || (Number.isInteger(zahl) && zahl >= von && zahl <= bis);
    feld.setCustomValidity(gut ? "" : `Hier steht eine ganze Zahl von ${von} bis ${bis}.`);
    setText(neu);
    setUnklar(!gut);
    if (gut && neu !== null) onWert(zahl);
  };
  return (
    <input
      {...rest}
      {...neuGetippt}
      type="number"
      className={klassen("qd-eingabe qd-zahlfeld", className)}
      min={von}
      max={bis}
      value={text ?? wert}
      aria-invalid={unklar}
      onChange={(e) => nimm(e.target, e.target.value)}
      onBlur={(e) => {
        const leer = !e.target.value && !e.target.validity.badInput;
        if (leer || !unklar) nimm(e.target, null);
      }}
    />
  );
}

type AuswahlEigenschaften<T extends string | number> = Beschriftet & {
  wert: T;
  wahl: readonly (readonly [wert: T, text: string])[];
  onWert: (wert: T) => void;
} & Omit<SelectHTMLAttributes<HTMLSelectElement>, "name" | "value" | "onChange">;

export function Auswahl<T extends string | number>({
  name,
  hinweis,
  fehler,
  wert,
  wahl,
  onWert,
  ...rest
}: AuswahlEigenschaften<T>) {
  return (
    <Feld name={name} hinweis={hinweis} fehler={fehler}>
      {(id) => (
        <select
          id={id}
          {...rest}
          className="qd-eingabe"
          value={wert}
          onChange={(e) => onWert(wahl[e.target.selectedIndex]![0])}
        >
          {wahl.map(([w, text]) => (
            <option key={w} value={w}>
              {text}
            </option>
          ))}
        </select>
      )}
    </Feld>
  );
}

/** A check box with its text beside it. */
export function Schalter({
  an,
  onAn,
  disabled,
  hinweis,
  children,
}: {
  an: boolean;
  onAn: (an: boolean) => void;
  disabled?: boolean;
  hinweis?: ReactNode;
  children: ReactNode;
}) {
  return (
    <label className="qd-schalter">
      <input type="checkbox" checked={an} disabled={disabled} onChange={(e) => onAn(e.target.checked)} />
      <span>
        {children}
        {hinweis && <small>{hinweis}</small>}
      </span>
    </label>
  );
}
