import { kann } from "../../zustand/postfach";
import type { Aktionen } from "../../teile/aktionen";
import { zweiteHaelfte } from "../../grund/druck";
import { imHauptfenster } from "../../grund/hauptfenster";
import { mitDenTasten, oeffneNachricht, verfasse } from "../../teile/fenster";
import { speicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import type { Nachricht } from "../../typen";
import { machAufgabe } from "../aufgaben/ausNachricht";
import { frageZu } from "../assistent/gespraech";
import { antwortsuche } from "./Antwortsuche";
import { detail } from "../post/detail";
import { nimmAuf } from "../verfassen/zwischenstand";
import {
  archiviere,
  loesche,
  setzeGelesen,
  setzeMerker,
  warumNichtLoeschbar,
  type Post,
} from "../post/aendern";
import { meldeSpam, spamfilter } from "../post/spamfilter";

export type Zeilenpost = Post &
  Pick<Nachricht, "subject" | "fromEmail" | "isRead" | "isFlagged" | "kategorien">;

/** What is being asked about a message, see `Nachrichtdialoge`. */
export const nachgefragt = speicher<{ was: "verschieben" | "kategorien" | "regel"; post: Zeilenpost } | null>(
  null,
);

export async function antworte(
  post: { id: string; konto: string; subject: string },
  modus: "antwort" | "allen" | "weiterleiten" | "entwurf",
) {
  if (zweiteHaelfte()) return;
  const brief = () => verfasse({ mailId: post.id, konto: post.konto, betreff: post.subject, modus });
  if (modus !== "entwurf") return brief();
  // Two windows that ask at once would both find nobody writing on it.
  const weiter = async () => (await nimmAuf(post)) || brief();
  await mitDenTasten(async () => navigator.locks?.request("qd.entwurf", weiter) ?? weiter()).catch(
    (e: unknown) => meldeFehler(e),
  );
}

const mitSpamfilter = () => spamfilter.lies() !== "";

/** Everything that can be done with a message. */
export const NACHRICHTAKTIONEN: Aktionen<Zeilenpost> = [
  {
    name: "antworten",
    text: "Antworten",
    symbol: "arrow-bend-up-left",
    taste: "Strg+R",
    tu: (p) => antworte(p, "antwort"),
  },
  {
    name: "allen",
    text: "Allen antworten",
    symbol: "arrow-bend-double-up-left",
    taste: "Strg+Umschalt+R",
    tu: (p) => antworte(p, "allen"),
  },
  {
    name: "weiterleiten",
    text: "Weiterleiten",
    symbol: "arrow-bend-up-right",
    taste: "Strg+Umschalt+F",
    tu: (p) => antworte(p, "weiterleiten"),
  },
  "trenner",
  {
    name: "gelesen",
    text: (p) => (p.isRead ? "Als ungelesen markieren" : "Als gelesen markieren"),
    symbol: (p) => (p.isRead ? "envelope-simple" : "envelope-simple-open"),
    taste: "Strg+U",
    tu: (p) => setzeGelesen(p, !p.isRead),
  },
  {
    name: "merker",
    text: (p) => (p.isFlagged ? "Merker entfernen" : "Merker setzen"),
    symbol: "flag",
    taste: "Einfg",
    tu: (p) => setzeMerker(p, !p.isFlagged),
  },
  {
    name: "kategorien",
    text: "Kategorien …",
    symbol: "tag",
    tu: (post) => nachgefragt.setze({ was: "kategorien", post }),
  },
  "trenner",
  {
    name: "verschieben",
    text: "Verschieben …",
    symbol: "folder",
    taste: "Strg+Umschalt+V",
    tu: (post) => nachgefragt.setze({ was: "verschieben", post }),
  },
  { name: "archivieren", text: "Archivieren", symbol: "archive", taste: "Rücktaste", tu: archiviere },
  {
    name: "regel",
    text: "Regel aus Absender …",
    symbol: "funnel",
    geht: (p) => kann(p.konto, "rules"),
    tu: (post) => nachgefragt.setze({ was: "regel", post }),
  },
  {
    name: "termin",
    text: "Termin daraus machen …",
    symbol: "calendar-plus",
    tu: (p) => import("../kalender/editor").then((m) => m.terminAus(p)),
  },
  {
    name: "aufgabe",
    text: "Aufgabe daraus machen",
    symbol: "check-square",
    taste: "Strg+Umschalt+A",
    tu: machAufgabe,
  },
  {
    name: "assistent",
    text: "Assistent fragen",
    symbol: "chat-teardrop-text",
    geht: imHauptfenster,
    tu: ({ id, konto, subject }) => frageZu({ id, konto, betreff: subject }),
  },
  {
    name: "antwortSuchen",
    text: "Antwort suchen",
    symbol: "magnifying-glass",
    geht: (p) => detail.lies().id === p.id,
    tu: ({ id, konto }) => antwortsuche.setze({ id, konto }),
  },
  {
    name: "fenster",
    text: "In eigenem Fenster",
    symbol: "arrow-square-out",
    geht: imHauptfenster,
    tu: (p) => oeffneNachricht(p.id, p.konto, p.subject),
  },
  {
    name: "spam",
    text: "Als Spam melden",
    symbol: "shield-warning",
    geht: mitSpamfilter,
    tu: (p) => meldeSpam(p, "report-spam"),
  },
  {
    name: "sperren",
    text: "Absender blockieren",
    symbol: "prohibit",
    geht: mitSpamfilter,
    tu: (p) => meldeSpam(p, "block-sender"),
  },
  "trenner",
  {
    name: "loeschen",
    text: "Löschen",
    symbol: "trash",
    taste: "Entf",
    gefahr: true,
    hindernis: warumNichtLoeschbar,
    tu: loesche,
  },
];
