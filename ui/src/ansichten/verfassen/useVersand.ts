import { useRef, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { wirdDiktiert } from "../../teile/diktat/Diktat";
import { halteTasten } from "../../teile/fenster";
import { verlasseFormular } from "../../teile/formularende";
import { melde } from "../../teile/Meldungen";
import { allesEingefuegt, wirdEingefuegt } from "../../teile/schreiben/unterwegs";
import type { Uebernahmestand } from "./uebernahme";
import type { Briefstand, Felder } from "./useBriefstand";
import { anderswo } from "./bezug";
import { gibFrei } from "./dateien";
import { alleEmpfaenger } from "./Empfaengerfeld";
import {
  frageNachBetreff,
  frageTrotzdem,
  schliesse,
  sichere,
  verschicke,
  type Versandweg,
} from "./verschicken";
import { sageImHauptfenster } from "./zwischenstand";

/** True also when what was missing has come since: a letter that waits must not look like one that went. */
export const zuFrueh = (weg: Versandweg, ehe = "alle Anhänge da sind") =>
  `Noch nicht ${weg === "senden" ? "gesendet" : "gespeichert"}: Das geht erst, wenn ${ehe}.`;

export interface Versand {
  /** What is being done with the letter. Until then it is written on. */
  laeuft: Versandweg | null;
  /** Nothing can be written: the letter leaves as it was when that was wanted. */
  haelt: boolean;
  /** It has been handed over. Its window closes; while it does not, nothing goes out again. */
  fort: "senden" | "entwurf" | null;
  fehler: string | null;
  gib: (weg: Versandweg) => Promise<void>;
  brichAb: () => Promise<void>;
}

const GESICHERT = "Der Entwurf ist gespeichert.";

/** Time to paint. Waiting for a frame would never end in a window that nobody sees. */
const MALZEIT = 30;

/** So long a letter waits for what is on its way into it: a file may lie on a drive that doesn't answer. */
const GEDULD = 10_000;
const bisEingefuegt = () =>
  Promise.race([allesEingefuegt(), new Promise<null>((fertig) => setTimeout(fertig, GEDULD, null))]);

interface Lage extends Pick<Versand, "laeuft" | "fort" | "fehler"> {
  /** Recipients with whom the letter was refused. Perhaps for one of them: with others it may go. */
  an?: string;
}

const wer = ({ an, cc, bcc }: Felder) => [an, cc, bcc].map((feld) => alleEmpfaenger(feld).join()).join(";");

export interface Anhangstand {
  /** Of the attachments that the program fetches for this letter. */
  marke?: string;
  /** Nothing is missing that the letter should carry. */
  sendbar: boolean;
  vollstaendig: Uebernahmestand["vollstaendig"];
  /** They are among the letter's own files now. */
  vergiss: () => void;
}

/** The ways in which a letter leaves its window: sent, saved or thrown away. */
export function useVersand(
  token: string,
  brief: Briefstand,
  { marke, sendbar, vollstaendig, vergiss }: Anhangstand,
): Versand {
  const [lage, setLage] = useState<Lage>({
    laeuft: null,
    fort: null,
    fehler: null,
  });
  const [halte, setHalte] = useState(0);
  /** Keys that come after the one to send are meant for the next window, however long the sending takes to begin. */
  const haltend = async <T>(tu: () => Promise<T>, um: 1 | -1 = 1): Promise<T> => {
    const gib = halteTasten(um);
    setHalte((n) => n + um);
    try {
      return await tu();
    } finally {
      gib();
      setHalte((n) => n - um);
    }
  };
  const sichernd = useRef<Promise<void>>(undefined);
  // The state above is seen only after the next rendering: two quick keys would both find it free.
  const belegt = useRef(false);
  const allein = async (tu: () => Promise<void>) => {
    await sichernd.current; // what is done meanwhile comes after it
    if (belegt.current) return;
    belegt.current = true;
    try {
      await tu();
    } finally {
      belegt.current = false;
    }
  };

  /** Once a version was saved they are the letter's own files, also for what was ordered before that. */
  const anhaengeDa: Anhangstand["vollstaendig"] = async () => (brief.stand().geholt ? {} : vollstaendig());
  const hatNeues = () => brief.geaendert() || wirdEingefuegt();
  const istBereit = (weg: Versandweg) => {
    if (brief.abgegeben()) return false;
    if (sendbar && !wirdDiktiert()) return true;
    setLage({
      ...lage,
      an: undefined,
      fehler: zuFrueh(weg, sendbar ? "dein Diktat im Text steht" : undefined),
    });
    return false;
  };
  const fertiges = (uebernahme?: string) => {
    const { an, cc, bcc } = brief.jetzt();
    const entwurf = brief.stand();
    return {
      token,
      // A version may have been saved since this was drawn.
      entwurf: { ...entwurf, uebernahme: entwurf.geholt ? undefined : uebernahme },
      editor: brief.editor.current!,
      empfaenger: { an: alleEmpfaenger(an), cc: alleEmpfaenger(cc), bcc: alleEmpfaenger(bcc) },
    };
  };

  const uebergib = async (weg: "senden" | "entwurf") => {
    if (!istBereit(weg)) return;
    await brief.pruefeAblage();
    const { betreff } = brief.jetzt();
    if (weg === "senden" && !betreff.trim() && !(await haltend(frageNachBetreff, -1))) return;
    setLage({ laeuft: weg, fort: null, fehler: null });
    // That it goes out shows first, whatever takes a moment afterwards.
    const eingefuegt = await bisEingefuegt();
    await new Promise((weiter) => setTimeout(weiter, MALZEIT));
    const anhaenge = eingefuegt !== null && (await anhaengeDa());
    if (!anhaenge) return setLage({ laeuft: null, fort: null, fehler: zuFrueh(weg) });
    const neues = eingefuegt ? await anderswo(brief.stand()) : null;
    const zurueck = neues && weg === "senden" && !(await haltend(() => frageTrotzdem(neues), -1));
    if (!eingefuegt || zurueck) return setLage({ laeuft: null, fort: null, fehler: null });
    if (neues && weg === "entwurf") sageImHauptfenster(neues);
    const fehler = await verschicke(fertiges(anhaenge.marke), weg);
    if (!fehler) brief.gibAb();
    setLage({ laeuft: null, fort: fehler ? null : weg, fehler, an: wer(brief.jetzt()) });
    if (!fehler) await schliesse(token);
  };

  /** The letter is written on meanwhile. */
  const sichereJetzt = async () => {
    if (!istBereit("sichern")) return;
    await brief.pruefeAblage();
    if (!hatNeues() && brief.stand().gespeichert) return void melde(GESICHERT);
    setLage({ laeuft: "sichern", fort: null, fehler: null });
    const eingefuegt = await bisEingefuegt();
    let fehler: string | null = null;
    const anhaenge = eingefuegt !== null && (await anhaengeDa());
    if (!anhaenge) return setLage({ laeuft: null, fort: null, fehler: zuFrueh("sichern") });
    try {
      const neues = await anderswo(brief.stand());
      if (neues) melde(neues);
      const jetziges = fertiges(anhaenge.marke);
      brief.beginneSichern();
      const da = await sichere(jetziges);
      brief.gesichert(da);
      if (da.uebernommen) vergiss();
      melde(GESICHERT);
    } catch (grund) {
      brief.gesichert(null);
      fehler = fehlertext(grund);
    }
    setLage({ laeuft: null, fort: null, fehler });
  };

  const gib = (weg: Versandweg) => {
    if (weg !== "sichern") return haltend(() => allein(() => uebergib(weg)));
    const lauf = allein(sichereJetzt);
    return (sichernd.current = lauf);
  };
  const brichAb = async () => {
    const geschrieben = () => [brief.editor.current?.state.doc, brief.jetzt().betreff];
    const davor = geschrieben();
    await sichernd.current;
    // Who writes on while it is saved stays: the question would come in the middle of a word.
    if (geschrieben().some((teil, i) => teil !== davor[i])) return;
    await allein(async () => {
      await brief.pruefeAblage();
      await verlasseFormular({
        was: "Entwurf",
        geaendert: hatNeues(),
        speichere: async () => {
          await haltend(() => uebergib("entwurf"));
          return brief.abgegeben();
        },
        verwirf: () =>
          haltend(async () => {
            brief.gibAb();
            const { anlagen, html } = brief.stand();
            gibFrei(anlagen, html);
            if (marke) await befehle.weiterleitung_freigeben({ marke }).catch(() => undefined);
            await schliesse(token);
          }),
      });
    });
  };
  const gilt = lage.an === undefined || lage.an === wer(brief.felder);
  return { ...lage, fehler: gilt ? lage.fehler : null, haelt: halte > 0, gib, brichAb };
}
