import { useState, type ReactNode } from "react";
import { oeffneNachricht, verfasse } from "../../grund/fenster";
import type { Menueeintrag } from "../../teile/Menue";
import type { Nachricht } from "../../typen";
import { archiviere, loesche, loeschbar, setzeGelesen, setzeMerker, verschiebe, type Post } from "./aendern";
import { Kategorienwahl } from "./Kategorien";
import { Ordnerwahl } from "./Ordnerwahl";
import { Regeldialog } from "./Regeldialog";
import { meldeSpam, spamfilter } from "./spamfilter";

export type Zeilenpost = Post &
  Pick<Nachricht, "subject" | "fromEmail" | "isRead" | "isFlagged" | "kategorien">;

export function antworte(
  post: { id: string; konto: string; subject: string },
  modus: "antwort" | "allen" | "weiterleiten" | "entwurf",
) {
  void verfasse({ mailId: post.id, konto: post.konto, betreff: post.subject, modus });
}

type Offen = { was: "verschieben" | "kategorien" | "regel"; post: Zeilenpost };

/**
 * Everything that can be done with a message: the menu entries, single deeds by
 * name, and the dialogue that is open for one of them.
 */
export function useNachrichttaten(nachWeg?: () => void): {
  menue: (post: Zeilenpost) => Menueeintrag[];
  waehleZiel: (post: Zeilenpost) => void;
  waehleKategorien: (post: Zeilenpost) => void;
  dialog: ReactNode;
} {
  const [offen, setOffen] = useState<Offen | null>(null);
  const zu = () => setOffen(null);
  const geht = (weg: Promise<boolean>) => weg.then((ja) => ja && nachWeg?.());

  const menue = (post: Zeilenpost): Menueeintrag[] => [
    { text: "Antworten", symbol: "arrow-bend-up-left", taste: "Strg+R", tu: () => antworte(post, "antwort") },
    {
      text: "Allen antworten",
      symbol: "arrow-bend-double-up-left",
      taste: "Strg+Umschalt+R",
      tu: () => antworte(post, "allen"),
    },
    {
      text: "Weiterleiten",
      symbol: "arrow-bend-up-right",
      taste: "Strg+Umschalt+F",
      tu: () => antworte(post, "weiterleiten"),
    },
    "trenner",
    {
      text: post.isRead ? "Als ungelesen markieren" : "Als gelesen markieren",
      symbol: post.isRead ? "envelope-simple" : "envelope-simple-open",
      taste: "Strg+U",
      tu: () => setzeGelesen(post, !post.isRead),
    },
    {
      text: post.isFlagged ? "Merker entfernen" : "Merker setzen",
      symbol: "flag",
      taste: "Einfg",
      tu: () => setzeMerker(post, !post.isFlagged),
    },
    { text: "Kategorien …", symbol: "tag", tu: () => setOffen({ was: "kategorien", post }) },
    "trenner",
    {
      text: "Verschieben …",
      symbol: "folder",
      taste: "Strg+Umschalt+V",
      tu: () => setOffen({ was: "verschieben", post }),
    },
    { text: "Archivieren", symbol: "archive", taste: "Rücktaste", tu: () => geht(archiviere(post)) },
    { text: "Regel aus Absender …", symbol: "funnel", tu: () => setOffen({ was: "regel", post }) },
    {
      text: "In eigenem Fenster",
      symbol: "arrow-square-out",
      tu: () => oeffneNachricht(post.id, post.konto, post.subject),
    },
    ...(spamfilter.lies()
      ? [
          { text: "Als Spam melden", symbol: "shield-warning", tu: () => meldeSpam(post, "report-spam") },
          { text: "Absender sperren", symbol: "prohibit", tu: () => meldeSpam(post, "block-sender") },
        ]
      : []),
    ...(loeschbar(post)
      ? ([
          "trenner",
          { text: "Löschen", symbol: "trash", taste: "Entf", gefahr: true, tu: () => geht(loesche(post)) },
        ] as const)
      : []),
  ];

  const dialog = offen && (
    <>
      {offen.was === "verschieben" && (
        <Ordnerwahl
          titel="Verschieben nach"
          konto={offen.post.konto}
          ausser={offen.post.ordner}
          onWahl={(o) => {
            zu();
            void geht(verschiebe(offen.post, o.id));
          }}
          onSchliessen={zu}
        />
      )}
      {offen.was === "kategorien" && (
        <Kategorienwahl bezug={offen.post} namen={offen.post.kategorien} onSchliessen={zu} />
      )}
      {offen.was === "regel" && (
        <Regeldialog konto={offen.post.konto} von={offen.post.fromEmail} onSchliessen={zu} />
      )}
    </>
  );
  return {
    menue,
    waehleZiel: (post) => setOffen({ was: "verschieben", post }),
    waehleKategorien: (post) => setOffen({ was: "kategorien", post }),
    dialog,
  };
}

/** The keys that act on a message, in the list and in the reading pane. False when the key is another. */
export function nachrichttaste(
  e: { key: string; ctrlKey: boolean; metaKey: boolean; shiftKey: boolean; repeat: boolean },
  post: Zeilenpost,
  taten: { waehleZiel: (post: Zeilenpost) => void; nachWeg?: () => void },
): boolean {
  if (e.repeat) return false;
  const strg = e.ctrlKey || e.metaKey;
  const taste = `${strg ? "Strg+" : ""}${e.shiftKey ? "Umschalt+" : ""}${e.key.length === 1 ? e.key.toLowerCase() : e.key}`;
  const geht = (weg: Promise<boolean>) => void weg.then((ja) => ja && taten.nachWeg?.());
  const wege: Record<string, () => void> = {
    "Strg+r": () => antworte(post, "antwort"),
    "Strg+Umschalt+r": () => antworte(post, "allen"),
    "Strg+Umschalt+f": () => antworte(post, "weiterleiten"),
    "Strg+u": () => void setzeGelesen(post, !post.isRead),
    "Strg+Umschalt+v": () => taten.waehleZiel(post),
    Insert: () => void setzeMerker(post, !post.isFlagged),
    Backspace: () => geht(archiviere(post)),
    Delete: () => geht(loesche(post)),
  };
  const tat = wege[taste];
  tat?.();
  return Boolean(tat);
}
