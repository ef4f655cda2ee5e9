// What the window says in its corner. Callers only tell what has happened: how long that stands there is decided here.
//
// Good news goes after a few seconds. A failure belongs to the view and to the try that it tells of: it goes with that
// view, when the same is tried again, and when somebody has worked on beside it for so long that it was read. What
// offers a way out holds until it is taken or closed. Nothing moves that stands there: the next one comes above the
// others, and one that goes leaves its place empty until those above it have gone as well.

import { useEffect } from "react";
import { Ablehnung, fehlertext, setzeBeiVersuch } from "../aufruf";
import { gesehen } from "../grund/gesehen";
import { speicher, useSpeicher } from "../grund/speicher";
import { klassen } from "../grund/text";
import { sobaldErreichbar } from "../grund/wiederda";
import { weg } from "../zustand/weg";
import { Knopf, Symbolknopf } from "./Knopf";
import { bieteRueckweg } from "./zurueck";
import "./Meldungen.css";

interface Meldung {
  nummer: number;
  text: string;
  art: "gut" | "fehler";
  tat?: { text: string; tu: () => void };
  verzichte?: () => void;
  /** It holds until somebody takes it away, and other messages don't push it out. */
  bleibt?: boolean;
  /** What was tried, as an `Ablehnung` names it. */
  versuch?: string | null;
  seit: number;
  /** Since when somebody works beside it. */
  gesehen?: number;
}

/** The place of one that has gone. */
interface Luecke {
  nummer: number;
  hoehe: number;
}

const GUTES_MS = 5000;
/** Whoever has worked beside a failure for so long has read it. */
const GELESEN_MS = 10_000;

const stapel = speicher<readonly (Meldung | Luecke)[]>([]);
const istDa = (m: Meldung | Luecke): m is Meldung => "text" in m;
const stehende = () => stapel.lies().filter(istDa);
let zaehler = 0;

/** Where the next one is drawn, and those that go are measured. */
let ort: HTMLElement | null = null;

function nimmWeg(welche: (m: Meldung) => boolean): void {
  const gehen = stehende().filter(welche);
  if (!gehen.length) return;
  const hoehe = ({ nummer }: Meldung) =>
    ort?.querySelector<HTMLElement>(`[data-nummer="${nummer}"]`)?.offsetHeight ?? 0;
  const danach = stapel
    .lies()
    .map((m) => (istDa(m) && gehen.includes(m) ? { nummer: m.nummer, hoehe: hoehe(m) } : m));
  stapel.setze(danach.slice(0, danach.findLastIndex(istDa) + 1));
}

const schliesse = (nummer: number) => nimmWeg((m) => m.nummer === nummer);

/** Failures that tell of something which is over. */
function erledige(welche: (m: Meldung) => boolean): void {
  const jetzt = Date.now();
  nimmWeg((m) => m.art === "fehler" && !m.tat && !m.bleibt && gesehen(m.seit, jetzt) && welche(m));
}

weg.horche(() => erledige(() => true));
setzeBeiVersuch((versuch) => erledige((m) => m.versuch === versuch));

/** Is called with every key and click. */
function arbeitetWeiter(): void {
  const jetzt = Date.now();
  for (const m of stehende()) m.gesehen ??= jetzt;
  erledige((m) => jetzt - m.gesehen! > GELESEN_MS);
}

/**
 * Says something in the corner. Returns the way to take it away earlier. `verzichte`: the user has closed it instead of
 * taking what it offers. `zurueck` takes back what it tells of, as Strg+Z does while it stands there.
 */
export function melde(
  text: string,
  art: Meldung["art"] = "gut",
  {
    zurueck,
    tat = zurueck && { text: "Rückgängig", tu: zurueck },
    verzichte,
    bleibt,
    versuch,
    dauerMs = art === "gut" ? GUTES_MS : 0,
  }: Pick<Meldung, "tat" | "verzichte" | "bleibt" | "versuch"> & {
    zurueck?: () => void;
    dauerMs?: number;
  } = {},
): () => void {
  const nummer = ++zaehler;
  if (zurueck)
    bieteRueckweg(
      () => {
        schliesse(nummer);
        zurueck();
      },
      () => stehende().some((m) => m.nummer === nummer),
    );
  const da = stehende();
  const zuAlt = da.slice(0, -2);
  // What failed and can be mended stays, however many follow.
  nimmWeg(
    (m) => (!m.tat && m.text === text) || (zuAlt.includes(m) && !m.bleibt && !(m.tat && m.art === "fehler")),
  );
  stapel.setze((alle) => [...alle, { nummer, text, art, tat, verzichte, bleibt, versuch, seit: Date.now() }]);
  // Somebody may be about to press it.
  const geh = () =>
    ort?.querySelector(`[data-nummer="${nummer}"]:hover`) ? void setTimeout(geh, 1000) : schliesse(nummer);
  if (dauerMs) setTimeout(geh, dauerMs);
  return () => schliesse(nummer);
}

/**
 * Says why something failed, after `was` it is that did. That the server is out of reach stands there only until it
 * answers again.
 */
export function meldeFehler(
  fehler: unknown,
  was = "",
  { tat, verzichte }: Pick<Meldung, "tat" | "verzichte"> = {},
): void {
  const schliesseSie = melde(`${was} ${fehlertext(fehler)}`.trim(), "fehler", {
    versuch: fehler instanceof Ablehnung ? fehler.versuch : null,
    tat,
    verzichte: () => {
      vergiss();
      verzichte?.();
    },
  });
  const nummer = zaehler;
  const vergiss = sobaldErreichbar(fehler, () => {
    if (!was) return schliesseSie();
    stapel.setze((alle) => alle.map((m) => (m.nummer === nummer && istDa(m) ? { ...m, text: was } : m)));
  });
}

/** What a failure said of something that has worked after all. */
export function vergissFehler(was: string): void {
  nimmWeg((m) => m.art === "fehler" && !m.tat && m.text.startsWith(was));
}

export function Meldungen() {
  const alle = useSpeicher(stapel);
  useEffect(() => {
    const wann = ["keydown", "pointerdown"];
    for (const w of wann) addEventListener(w, arbeitetWeiter, true);
    return () => wann.forEach((w) => removeEventListener(w, arbeitetWeiter, true));
  }, []);
  return (
    <div ref={(e) => void (ort = e)} className="qd-meldungen" role="status">
      {alle.map((m) =>
        istDa(m) ? (
          <div
            key={m.nummer}
            data-nummer={m.nummer}
            className={klassen("qd-meldung", m.art === "fehler" && "qd-meldung-fehler")}
          >
            <span>{m.text}</span>
            {m.tat && (
              <Knopf
                klein
                onClick={() => {
                  schliesse(m.nummer);
                  m.tat?.tu();
                }}
              >
                {m.tat.text}
              </Knopf>
            )}
            <Symbolknopf
              symbol="x"
              titel="Schließen"
              onClick={() => {
                schliesse(m.nummer);
                m.verzichte?.();
              }}
            />
          </div>
        ) : (
          <div key={m.nummer} style={{ height: m.hoehe }} />
        ),
      )}
    </div>
  );
}
