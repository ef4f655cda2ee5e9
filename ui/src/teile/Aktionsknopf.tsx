import { zweiteHaelfte } from "../grund/druck";
import { aktionssymbol, aktionstext, type Aktion, type Aktionen } from "./aktionen";
import { Knopf, Symbolknopf, type Knopfart } from "./Knopf";

interface Eigenschaften<T> {
  aktionen: Aktionen<T>;
  /** The name of the action in its list. */
  name: string;
  t: T;
  /** Why it can't be pressed, where the key says so itself. */
  hindernis?: string | false | null;
  gefuellt?: boolean;
  className?: string;
  /** With its text beside the symbol. */
  mitText?: boolean;
  art?: Knopfart;
}

/** What the last click was for. */
let geklickt = "";

/** A button for one of a list of actions. Shows nothing while the action is not there. */
export function Aktionsknopf<T>({
  aktionen,
  name,
  t,
  hindernis,
  mitText,
  art = "leise",
  gefuellt,
  className,
}: Eigenschaften<T>) {
  const a = aktionen.find((x): x is Aktion<T> => x !== "trenner" && x.name === name);
  if (!a || !(a.geht?.(t) ?? true)) return null;
  const text = aktionstext(a, t);
  hindernis ||= a.hindernis?.(t);
  const titel = hindernis || (a.taste ? `${text} (${a.taste})` : text);
  const gemeinsam = { symbol: aktionssymbol(a, t), className, disabled: Boolean(hindernis) };
  const tu = () => {
    // By now the next entry may stand there, or the way back. The second half of a double click isn't meant for that.
    const wofuer = `${text} ${(t as { id?: string }).id}`;
    if (zweiteHaelfte() && geklickt && wofuer !== geklickt) return undefined;
    geklickt = wofuer;
    return a.tu(t);
  };
  return mitText ? (
    <Knopf {...gemeinsam} mehrmals art={art} title={titel} aria-label={text} onClick={tu}>
      <span>{text}</span>
    </Knopf>
  ) : (
    <Symbolknopf
      {...gemeinsam}
      titel={text.replace(/ …$/, "")}
      title={titel}
      gefuellt={gefuellt}
      onClick={tu}
    />
  );
}
