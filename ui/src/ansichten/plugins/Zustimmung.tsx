import { argumenttext, unverdreht } from "../../grund/argumente";
import { speicher, useSpeicher } from "../../grund/speicher";
import { Fremdfrage } from "../../teile/Fremdfrage";
import { Antwortknopf } from "../../teile/Antwortknopf";
import type { Plugin } from "../../typenDienste";
import { Rufangaben } from "../assistent/Rufangaben";

interface Anfrage {
  plugin: Plugin;
  werkzeug: string;
  text: string;
  argumente: unknown;
}
type Offene = Anfrage & { nummer: number; antworte: (ja: boolean) => void };

const offene = speicher<readonly Offene[]>([]);
let nummer = 0;

/** After a no a page has to leave the user the time to go elsewhere, more each time that it insists. */
const RUHE = { anfangs: 1000, hoechstens: 30_000, vergessenNach: 60_000 };
let ruhe = RUHE.anfangs;
let ruheBis = -RUHE.vergessenNach;

function lassInRuhe(): void {
  const jetzt = performance.now();
  ruhe = jetzt - ruheBis > RUHE.vergessenNach ? RUHE.anfangs : Math.min(2 * ruhe, RUHE.hoechstens);
  ruheBis = jetzt + ruhe;
}

/** So long pages wait for an answer (public/_tamrek/sdk.js). A later yes would do what they have given up. */
const GEDULD = 330_000;

/** Whether the user allows this one call. */
export function bitteZustimmen(anfrage: Anfrage): Promise<boolean> {
  if (performance.now() < ruheBis) return Promise.resolve(false);
  return new Promise((antworte) => {
    const offen = { ...anfrage, nummer: ++nummer, antworte };
    offene.setze((alle) => [...alle, offen]);
    setTimeout(() => {
      offene.setze((alle) => alle.filter((a) => a !== offen));
      antworte(false);
    }, GEDULD);
  });
}

function entscheide(anfrage: Offene, ja: boolean): void {
  // A no holds for everything that this plugin asks right now.
  const gilt = (a: Offene) => a === anfrage || (!ja && a.plugin.kennung === anfrage.plugin.kennung);
  const erledigt = offene.lies().filter(gilt);
  if (!ja) lassInRuhe();
  offene.setze((alle) => alle.filter((a) => !gilt(a)));
  for (const a of erledigt) a.antworte(ja);
}

/** Shows what the plugins' pages ask for, one after the other. */
export function Zustimmungen() {
  const erste = useSpeicher(offene, (alle) => alle[0]);
  return erste && <Frage key={erste.nummer} anfrage={erste} />;
}

function Frage({ anfrage }: { anfrage: Offene }) {
  const { plugin, werkzeug, text, argumente } = anfrage;
  const lehneAb = () => entscheide(anfrage, false);
  return (
    <Fremdfrage
      titel="Das braucht deine Zustimmung"
      onNein={lehneAb}
      fuss={
        <>
          <span />
          <Antwortknopf onClick={lehneAb}>Ablehnen</Antwortknopf>
          <Antwortknopf art="haupt" onClick={() => entscheide(anfrage, true)}>
            Einmal erlauben
          </Antwortknopf>
        </>
      }
    >
      <p>{unverdreht(text)}</p>
      <Rufangaben argumente={argumente} />
      <details>
        <summary>Aufruf im Wortlaut</summary>
        <pre>{argumenttext(argumente)}</pre>
      </details>
      <small>
        {plugin.name} ({plugin.kennung}) · {werkzeug}
      </small>
    </Fremdfrage>
  );
}
