import { useRef, useState } from "react";
import { befehle } from "../../befehle";
import { wirdDiktiert } from "../../teile/diktat/Diktat";
import { verlasseFormular } from "../../teile/formularende";
import { melde } from "../../teile/Meldungen";
import type { Briefstand } from "./useBriefstand";
import { gibFrei } from "./dateien";
import { alleEmpfaenger } from "./Empfaengerfeld";
import { achteAufAndere, frageNachBetreff, schliesse, verschicke, type Versandweg } from "./verschicken";

export const UNVOLLSTAENDIG = "Die Anhänge sind noch nicht vollständig.";

export interface Versand {
  /** What is being done with the letter. Until then it is written on. */
  laeuft: Versandweg | null;
  /** It has been handed over. Its window closes; while it does not, nothing goes out again. */
  fort: Versandweg | null;
  fehler: string | null;
  gib: (weg: Versandweg) => Promise<void>;
  brichAb: () => Promise<void>;
}

/** Time to paint. Waiting for a frame would never end in a window that nobody sees. */
const MALZEIT = 30;

export interface Anhangstand {
  /** Of the attachments that the program fetches for this letter. */
  marke?: string;
  /** Nothing is missing that the letter should carry. */
  sendbar: boolean;
}

/** The ways in which a letter leaves its window: sent, saved or thrown away. */
export function useVersand(token: string, brief: Briefstand, { marke, sendbar }: Anhangstand): Versand {
  const [lage, setLage] = useState<Pick<Versand, "laeuft" | "fort" | "fehler">>({
    laeuft: null,
    fort: null,
    fehler: null,
  });
  // The state above is seen only after the next rendering: two quick keys would both find it free.
  const belegt = useRef(false);
  const allein = async (tu: () => Promise<void>) => {
    if (belegt.current) return;
    belegt.current = true;
    try {
      await tu();
    } finally {
      belegt.current = false;
    }
  };

  const uebergib = async (weg: Versandweg) => {
    if (lage.fort) return;
    if (!sendbar) return setLage({ ...lage, fehler: UNVOLLSTAENDIG });
    if (wirdDiktiert())
      return void melde("Dein Diktat steht noch nicht im Text. Warte kurz oder brich es ab.");
    const { an, cc, bcc, betreff } = brief.jetzt();
    if (weg === "senden" && !betreff.trim() && !(await frageNachBetreff())) return;
    setLage({ laeuft: weg, fort: null, fehler: null });
    // That it goes out shows first, whatever takes a moment afterwards.
    await new Promise((weiter) => setTimeout(weiter, MALZEIT));
    if (!(await achteAufAndere(brief.stand(), weg)))
      return setLage({ laeuft: null, fort: null, fehler: null });
    const fehler = await verschicke(
      {
        token,
        entwurf: { ...brief.stand(), uebernahme: marke },
        editor: brief.editor.current!,
        empfaenger: { an: alleEmpfaenger(an), cc: alleEmpfaenger(cc), bcc: alleEmpfaenger(bcc) },
      },
      weg,
    );
    if (!fehler) brief.gibAb();
    setLage({ laeuft: null, fort: fehler ? null : weg, fehler });
    if (!fehler) await schliesse(token);
  };

  const gib = (weg: Versandweg) => allein(() => uebergib(weg));
  const brichAb = () =>
    allein(async () => {
      await verlasseFormular({
        was: "Entwurf",
        geaendert: brief.geaendert(),
        speichere: async () => {
          await uebergib("entwurf");
          return brief.abgegeben();
        },
        verwirf: async () => {
          brief.gibAb();
          const { anlagen, html } = brief.stand();
          gibFrei(anlagen, html);
          if (marke) await befehle.weiterleitung_freigeben({ marke }).catch(() => undefined);
          await schliesse(token);
        },
      });
    });
  return { ...lage, gib, brichAb };
}
