import { Ablehnung } from "../../../aufruf";
import { befehle } from "../../../befehle";
import { frage } from "../../../teile/Dialog";
import { merkeSpamfilter } from "../../post/spamfilter";

/** A page of held mail. Of the mails only the id is certain: the rest is up to the filter. */
export interface Quarantaene {
  /** Belongs to this list; actions send it back. */
  verbindung: number;
  server: string;
  email?: string;
  /** None: connected with a key, until the program ends. */
  confirmation_expires_at: string | null;
  data: Gehalten[];
}

export type Gehalten = { id: number } & Record<string, unknown>;

/** How many mails a page has, unless it is the last. */
export const SEITENLAENGE = 50;

const PLUGIN = "sperr-werk";

export async function rufe<T>(werkzeug: string, argumente: Record<string, unknown> = {}): Promise<T> {
  const { ergebnis, rueckfrage } = await befehle.werkzeug_rufen({
    plugin: PLUGIN,
    werkzeug: `quarantaene.${werkzeug}`,
    argumente,
  });
  if (!rueckfrage) return ergebnis as T;
  // The user has just written the address in this page: that is the yes.
  return (await befehle.werkzeug_freigeben({ marke: rueckfrage.marke, ja: true })).ergebnis as T;
}

/** The tools that answer with a page of held mail. Whoever gets one is connected. */
export async function ladeSeite(
  werkzeug: "liste" | "anmelden" | "verbinden",
  argumente: Record<string, unknown> = {},
): Promise<Quarantaene> {
  const seite = await rufe<Quarantaene>(werkzeug, argumente);
  merkeSpamfilter(seite.server);
  const { data, email } = seite;
  if (!Array.isArray(data) || !data.every((mail) => Number.isInteger(mail?.id)) || typeof email === "object")
    throw new Ablehnung("Die Postfach-API hat ein unerwartetes Format.");
  return seite;
}

/** What can be done with a held mail. */
export const TATEN = [
  { werkzeug: "freigeben", text: "Freigeben", symbol: "check", getan: "Freigegeben." },
  {
    werkzeug: "whitelisten",
    text: "Absender erlauben",
    symbol: "user-check",
    getan: "Absender erlaubt, Nachricht freigegeben.",
  },
  { werkzeug: "spam", text: "Als Spam melden", symbol: "shield-warning", getan: "Gemeldet und gelöscht." },
  {
    werkzeug: "blockieren",
    text: "Absender blockieren",
    symbol: "prohibit",
    getan: "Absender blockiert, Nachricht gelöscht.",
  },
] as const;

export type Tat = (typeof TATEN)[number];

/** Asks the user first. False: they would rather not. */
export async function tue(tat: Tat, mail: Gehalten, liste: Quarantaene): Promise<boolean> {
  const { rueckfrage } = await befehle.werkzeug_rufen({
    plugin: PLUGIN,
    werkzeug: `quarantaene.${tat.werkzeug}`,
    argumente: { id: mail.id, verbindung: liste.verbindung },
  });
  if (!rueckfrage) return true;
  const antwort = await frage({
    titel: tat.text,
    text: `${rueckfrage.text} Es geht um „${betreff(mail)}“ von ${absender(mail)}.`,
    ja: tat.text,
    gefahr: tat.werkzeug === "spam" || tat.werkzeug === "blockieren",
    sendet: true, // what was held back arrives, for the whole organisation perhaps
  });
  const ja = antwort === "ja";
  await befehle.werkzeug_freigeben({ marke: rueckfrage.marke, ja });
  return ja;
}

function text(mail: Gehalten, feld: string): string {
  const wert = mail[feld];
  return typeof wert === "string" ? wert.trim() : "";
}

export const betreff = (mail: Gehalten) => text(mail, "subject") || "(ohne Betreff)";
export const absender = (mail: Gehalten) => text(mail, "sender") || "Absender unbekannt";
export const eingang = (mail: Gehalten) => Date.parse(text(mail, "received_at"));

/** Whatever else the filter says about a mail in words. */
export function weiteres(mail: Gehalten): string {
  const bekannt = ["subject", "sender", "received_at"];
  return Object.keys(mail)
    .filter((feld) => !bekannt.includes(feld))
    .map((feld) => text(mail, feld))
    .filter((wert) => wert && wert.length <= 200)
    .join(" · ");
}

/** "filter.firma.de" is enough. */
export function adresse(eingabe: string): string {
  const kurz = eingabe.trim();
  return kurz.includes("://") ? kurz : `https://${kurz}`;
}
