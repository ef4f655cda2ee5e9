// Ctrl+Z, Ctrl+Shift+Z and Ctrl+Y where text is typed. The window's engine binds no keys to them. Its own history is one
// for the whole page, and knows nothing of what the page puts into a field.

export interface Verlauf {
  zurueck: () => void;
  vor: () => void;
}

type Textfeld = HTMLInputElement | HTMLTextAreaElement;

const TEXTFELD =
  "textarea, input:not([type=checkbox], [type=radio], [type=file], [type=range], [type=color], [type=button], [type=submit])";

/** Whoever stops for so long begins a new step, in milliseconds. */
const PAUSE = 1000;
const TIPPEN = /^(insertText|insertCompositionText|deleteContent(Backward|Forward))$/;

/** Beyond so many letters the next word begins a step: who types without a pause takes back some words, and no page. */
const WORTE = 25;

/** Tells of typed text whether that is so. */
export function wortfolge(): (text: string) => boolean {
  let laenge = 0;
  return (text) => {
    laenge += text.length;
    if (laenge <= WORTE || !/\s/.test(text)) return false;
    laenge = 0;
    return true;
  };
}

/** Tells whether a change begins a step of its own: typing on in one place is one. */
export function schrittfolge(): (e: InputEvent) => boolean {
  let zuletzt = -Infinity;
  let art = "";
  const genugWorte = wortfolge();
  return (e) => {
    // For the window's engine a pasted piece of a page is text without letters.
    const jetzt = e.inputType === "insertText" && e.data === null ? "insertFromPaste" : e.inputType;
    const genug = genugWorte(e.data ?? "");
    const neu = genug || jetzt !== art || !TIPPEN.test(art) || e.timeStamp - zuletzt > PAUSE;
    art = jetzt;
    zuletzt = e.timeStamp;
    return neu;
  };
}

interface Stand {
  wert: string;
  von: number | null;
  bis: number | null;
}

/** Beyond so many letters in its steps a field forgets the oldest ones. */
const HOECHSTENS = 4_000_000;

/** What a field has said. Of all but the last text only what is different is kept: a text can be long. */
export class Staende {
  private readonly fruehere: { ab: number; laenge: number; stand: Stand }[] = [];
  private letzter: Stand | undefined;
  private summe = 0;

  get leer(): boolean {
    return !this.letzter;
  }

  lege(neu: Stand): void {
    const { letzter } = this;
    this.letzter = neu;
    if (!letzter) return;
    const [alt, jetzt] = [letzter.wert, neu.wert];
    const kurz = Math.min(alt.length, jetzt.length);
    let vorn = 0;
    while (vorn < kurz && alt[vorn] === jetzt[vorn]) vorn++;
    let hinten = 0;
    while (hinten < kurz - vorn && alt.at(-1 - hinten) === jetzt.at(-1 - hinten)) hinten++;
    // A copy: a piece of a string keeps the whole one.
    const wert = JSON.parse(JSON.stringify(alt.slice(vorn, alt.length - hinten))) as string;
    this.fruehere.push({ ab: vorn, laenge: jetzt.length - hinten - vorn, stand: { ...letzter, wert } });
    this.summe += wert.length;
    while (this.summe > HOECHSTENS) this.summe -= this.fruehere.shift()!.stand.wert.length;
  }

  nimm(): Stand | undefined {
    const { letzter } = this;
    const davor = this.fruehere.pop();
    this.letzter = undefined;
    if (letzter && davor) {
      const { ab, laenge, stand } = davor;
      this.summe -= stand.wert.length;
      const wert = letzter.wert.slice(0, ab) + stand.wert + letzter.wert.slice(ab + laenge);
      this.letzter = { ...stand, wert };
    }
    return letzter;
  }
}

/** What a field has said, by its whole text: the page may have changed it in between. */
class Feldverlauf implements Verlauf {
  private davor = new Staende();
  private danach = new Staende();
  private zuletzt: Stand;
  private sache: string | undefined;
  private readonly beginnt = schrittfolge();

  constructor(private readonly feld: Textfeld) {
    this.zuletzt = this.jetzt();
    this.sache = feld.dataset.sache;
  }

  private jetzt(): Stand {
    const { value: wert, selectionStart: von, selectionEnd: bis } = this.feld;
    return { wert, von, bis };
  }

  /** Text that the page has put in is a step as well. What it has taken out is in use elsewhere, as in a sent order. */
  private sieh(): boolean {
    const { wert } = this.zuletzt;
    if (this.feld.value === wert && this.feld.dataset.sache === this.sache) return false;
    if (this.feld.value && this.feld.dataset.sache === this.sache) this.davor.lege(this.zuletzt);
    else this.davor = new Staende();
    this.danach = new Staende();
    this.sache = this.feld.dataset.sache;
    this.zuletzt = this.jetzt();
    return true;
  }

  vorAenderung(e: InputEvent): void {
    const fremd = this.sieh();
    const hier = this.jetzt();
    const anderswo = hier.von !== this.zuletzt.von || hier.von !== hier.bis;
    if (this.beginnt(e) || fremd || anderswo || this.davor.leer) this.davor.lege(hier);
    this.danach = new Staende();
  }
  nachAenderung(): void {
    this.zuletzt = this.jetzt();
  }

  zurueck(): void {
    this.sieh();
    this.gehe(this.davor, this.danach);
  }
  vor(): void {
    this.sieh();
    this.gehe(this.danach, this.davor);
  }
  private gehe(von: Staende, nach: Staende): void {
    const ziel = this.feld.readOnly ? undefined : von.nimm();
    if (!ziel) return;
    nach.lege(this.jetzt());
    // React hears only of what another one than itself has set.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(this.feld), "value")!.set!.call(
      this.feld,
      ziel.wert,
    );
    this.feld.dispatchEvent(new InputEvent("input", { bubbles: true, inputType: "historyUndo" }));
    if (ziel.von !== null && this.feld.value === ziel.wert) this.feld.setSelectionRange(ziel.von, ziel.bis);
    this.zuletzt = this.jetzt();
  }
}

const felder = new WeakMap<Element, Feldverlauf>();
const eigene = new WeakMap<Element, Verlauf>();

/** For what holds more than text and knows its steps itself. */
export function fuehreSchritte(stueck: HTMLElement, verlauf: Verlauf): void {
  eigene.set(stueck, verlauf);
}

function feldverlauf(ziel: EventTarget | null): Feldverlauf | undefined {
  if (!(ziel instanceof HTMLElement) || !ziel.matches(TEXTFELD)) return undefined;
  const da = felder.get(ziel) ?? new Feldverlauf(ziel as Textfeld);
  felder.set(ziel, da);
  return da;
}

/** For a field that the page may change before anybody has been in it. */
export function beginneSchritte(feld: HTMLInputElement | null): void {
  feldverlauf(feld);
}

function verlaufUm(ziel: EventTarget | null): Verlauf | undefined {
  for (let e = ziel instanceof Element ? ziel : null; e; e = e.parentElement) {
    const da = eigene.get(e);
    if (da) return da;
  }
  return feldverlauf(ziel);
}

/** Where the text itself keeps its steps, as the letter's does, its own keys hold. */
export function hueteSchritte(): void {
  addEventListener("focusin", (e) => void feldverlauf(e.target), true);
  addEventListener("beforeinput", (e) => feldverlauf(e.target)?.vorAenderung(e), true);
  addEventListener(
    "input",
    (e) => {
      if ((e as InputEvent).inputType !== "historyUndo") feldverlauf(e.target)?.nachAenderung();
    },
    true,
  );
  addEventListener(
    "keydown",
    (e) => {
      const taste = (e.ctrlKey || e.metaKey) && !e.altKey ? e.key.toLowerCase() : "";
      if (taste !== "z" && taste !== "y") return;
      const verlauf = verlaufUm(e.target);
      if (!verlauf) return;
      e.preventDefault();
      e.stopPropagation();
      if (taste === "y" || e.shiftKey) verlauf.vor();
      else verlauf.zurueck();
    },
    true,
  );
}
