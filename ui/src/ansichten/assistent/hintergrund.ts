// What the assistant does by itself speaks in the first conversation. The main window says so, whatever is open there.

import { befehle } from "../../befehle";
import { zeige } from "../../zustand/weg";
import { hebeHinweisAuf, hinweisAus, zeigeHinweis } from "../../zustand/hinweise";
import type { Chatnachricht } from "../../typenAssistent";
import { bloecke } from "./bloecke";
import { kartenname, liesFreigabe } from "./freigabe";
import { ALLGEMEIN, chat, gibPlatz, offen, waehle, zeigeAssistent } from "./gespraech";
import { liesGetanes } from "./protokoll";

const LAENGSTES = 160;

/** The beginning of what was said, as one line. */
function kurz({ rolle, text }: Chatnachricht): string {
  const karte = rolle === "freigabe" ? liesFreigabe(text) : null;
  if (karte) return `${kartenname(karte)} wartet auf deine Freigabe`;
  const g = rolle === "aktion" ? liesGetanes(text) : null;
  const erster = bloecke(text).find((b) => b.art === "text");
  const zeile = (g ? `${g.name}: ${g.grund ?? ""}` : erster?.art === "text" ? erster.text : "")
    .replace(/^Auftrag \d+: /, "")
    .replace(/\s+/g, " ")
    .trim();
  return zeile.length > LAENGSTES ? `${zeile.slice(0, LAENGSTES).replace(/\s+\S*$/, "")} …` : zeile;
}

let gesehen = 0;

function melde(): void {
  const { gespraech, stand } = chat.lies();
  if (!stand) return;
  const { steht, neues } = stand.hintergrund;
  const einstellungen = () => {
    zeige("einstellungen", "assistent");
    gibPlatz();
  };
  if (steht)
    zeigeHinweis({
      quelle: "vemra:steht",
      text: steht,
      worum: steht.split(". ")[0], // how many mails wait stands behind it
      taten: [{ text: "Einstellungen", tu: einstellungen }],
    });
  else hebeHinweisAuf("vemra:steht");
  const liestEs = offen.lies() && gespraech === ALLGEMEIN && !document.hidden;
  if (neues && liestEs && neues.id > gesehen) {
    gesehen = neues.id;
    void befehle.agent_gelesen({ bis: neues.id }).catch(() => (gesehen = 0));
  }
  const meldung = neues && [`Vemra meldet: ${kurz(neues)}`, neues.vermerk].filter(Boolean).join(" · ");
  hinweisAus("vemra:neues", liestEs ? null : meldung, {
    text: "Ansehen",
    tu: () => {
      waehle(ALLGEMEIN);
      zeigeAssistent(true);
    },
  });
}

export function meldeHintergrund(): () => void {
  const enden = [chat.horche(melde), offen.horche(melde)];
  return () => enden.forEach((ende) => ende());
}
