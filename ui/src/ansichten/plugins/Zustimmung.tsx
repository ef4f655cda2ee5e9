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

export const offene = speicher<readonly Offene[]>([]);
let nummer = 0;

/** After a no a plugin has to leave the user the time to go elsewhere, more each time that it insists. */
const RUHE = { anfangs: 1000, hoechstens: 30_000, vergessenNach: 60_000 };
const ruhende = new Map<string, { dauer: number; bis: number }>();

function lassInRuhe({ kennung }: Plugin): void {
  const jetzt = performance.now();
  const letzte = ruhende.get(kennung);
  const draengt = letzte && jetzt - letzte.bis <= RUHE.vergessenNach;
  const dauer = draengt ? Math.min(2 * letzte.dauer, RUHE.hoechstens) : RUHE.anfangs;
  ruhende.set(kennung, { dauer, bis: jetzt + dauer });
}

/** So long pages wait for an answer (public/_tamrek/sdk.js). A later yes would do what they have given up. */
const GEDULD = 330_000;

/** Whether the user allows this one call. */
export function bitteZustimmen(anfrage: Anfrage): Promise<boolean> {
  if (performance.now() < (ruhende.get(anfrage.plugin.kennung)?.bis ?? 0)) return Promise.resolve(false);
  return new Promise((antworte) => {
    const offen = { ...anfrage, nummer: ++nummer, antworte };
    offene.setze((alle) => [...alle, offen]);
    setTimeout(() => {
      offene.setze((alle) => alle.filter((a) => a !== offen));
      antworte(false);
    }, GEDULD);
  });
}

export function entscheide(anfrage: Offene, ja: boolean): void {
  // A no holds for everything that this plugin asks right now.
  const gilt = (a: Offene) => a === anfrage || (!ja && a.plugin.kennung === anfrage.plugin.kennung);
  const erledigt = offene.lies().filter(gilt);
  if (!ja) lassInRuhe(anfrage.plugin);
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
