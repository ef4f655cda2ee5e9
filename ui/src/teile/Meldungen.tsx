import { fehlertext } from "../aufruf";
import { speicher, useSpeicher } from "../grund/speicher";
import { klassen } from "../grund/text";
import { sobaldErreichbar } from "../grund/wiederda";
import { useAendertSichVonSelbst } from "../grund/zielen";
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
}

const meldungen = speicher<Meldung[]>([]);
let zaehler = 0;

function schliesse(nummer: number): void {
  meldungen.setze((alle) => alle.filter((m) => m.nummer !== nummer));
}

/**
 * Says something at the lower edge: good news for a few seconds, failures until they are closed.
 * Returns the way to take it away earlier. `verzichte`: the user has closed it instead of taking what it offers.
 * `zurueck` takes back what it tells of, as Strg+Z does while it stands there.
 */
export function melde(
  text: string,
  art: Meldung["art"] = "gut",
  {
    zurueck,
    tat = zurueck && { text: "Rückgängig", tu: zurueck },
    verzichte,
    bleibt,
    dauerMs = art === "gut" ? 5000 : 0,
  }: Pick<Meldung, "tat" | "verzichte" | "bleibt"> & { zurueck?: () => void; dauerMs?: number } = {},
): () => void {
  const nummer = ++zaehler;
  if (zurueck)
    bieteRueckweg(
      () => {
        schliesse(nummer);
        zurueck();
      },
      () => meldungen.lies().some((m) => m.nummer === nummer),
    );
  meldungen.setze((alle) => [
    // What failed and can be mended stays, however many follow.
    ...alle
      .filter((m) => m.tat || m.text !== text)
      .filter((m, i, da) => m.bleibt || (m.tat && m.art === "fehler") || i >= da.length - 2),
    { nummer, text, art, tat, verzichte, bleibt },
  ]);
  if (dauerMs) setTimeout(() => schliesse(nummer), dauerMs);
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
  const nimmWeg = melde(`${was} ${fehlertext(fehler)}`.trim(), "fehler", {
    tat,
    verzichte: () => {
      vergiss();
      verzichte?.();
    },
  });
  const nummer = zaehler;
  const vergiss = sobaldErreichbar(fehler, () => {
    if (!was) return nimmWeg();
    meldungen.setze((alle) => alle.map((m) => (m.nummer === nummer ? { ...m, text: was } : m)));
  });
}

/** What a failure said of something that has worked after all. */
export function vergissFehler(was: string): void {
  meldungen.setze((alle) => alle.filter((m) => m.art !== "fehler" || m.tat || !m.text.startsWith(was)));
}

export function Meldungen() {
  const alle = useSpeicher(meldungen);
  useAendertSichVonSelbst(alle);
  return (
    <div className="qd-meldungen" role="status">
      {alle.map((m) => (
        <div key={m.nummer} className={klassen("qd-meldung", m.art === "fehler" && "qd-meldung-fehler")}>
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
      ))}
    </div>
  );
}
