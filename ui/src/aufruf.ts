// The road to the program: one POST for each command.

import { ohneTechnik } from "./grund/serverfehler";

/** A command that the program refused, with the sentence to show. */
export class Ablehnung extends Error {
  constructor(
    text: string,
    /** Link at which an administrator grants the program access. */
    readonly freigabe: string | null = null,
    /** What the command is about isn't here: an account, a conversation. */
    readonly fehlt = false,
  ) {
    super(text);
    this.name = "Ablehnung";
  }
}

const UNKLAR = "Das ging nicht. Bitte noch einmal versuchen.";

// Refusals in English mean that the page called wrongly; they help no user.
const PROGRAMMFEHLER = /^(invalid args |state not managed |Command \S+ (not found|is not built yet))/i;

/** Reads the reason with which a command was refused. */
function ablehnungAus(grund: unknown, fehlt: boolean): Ablehnung {
  if (typeof grund === "object" && grund !== null && "text" in grund && typeof grund.text === "string") {
    const freigabe = "freigabe" in grund && typeof grund.freigabe === "string" ? grund.freigabe : null;
    return new Ablehnung(grund.text, freigabe, fehlt);
  }
  const text = typeof grund === "string" ? grund : JSON.stringify(grund);
  return new Ablehnung(PROGRAMMFEHLER.test(text) ? UNKLAR : ohneTechnik(text), null, fehlt);
}

export function fehltHier(fehler: unknown): boolean {
  return fehler instanceof Ablehnung && fehler.fehlt;
}

/** The sentence to show for anything that was thrown. */
export function fehlertext(fehler: unknown): string {
  return fehler instanceof Ablehnung ? fehler.message : UNKLAR;
}

const ueberHttp = location.protocol.startsWith("http");
const BASIS = ueberHttp ? "/aufruf" : "aufruf://localhost";

// Over HTTP nothing but the address tells the program which window calls.
const adresse = new URLSearchParams(location.search);
const fenster = ueberHttp ? (adresse.get("window") ?? adresse.get("fenster")) : null;
const ZUSATZ = fenster ? `?window=${encodeURIComponent(fenster)}` : "";

/** An empty account text would mean a different, empty account. */
function mitKlaremKonto(args: object): object {
  if (!("konto" in args) || typeof args.konto !== "string") return args;
  return { ...args, konto: args.konto.trim() || null };
}

/** With a mark of its own the call can be followed and ended; see leitung.ts. */
export function sende(pfad: string, inhalt: unknown, marke?: string): Promise<Response> {
  return fetch(`${BASIS}/${pfad}${ZUSATZ}`, {
    method: "POST",
    headers: { "Content-Type": "application/json", ...(marke && { Leitung: marke }) },
    body: JSON.stringify(inhalt),
  });
}

export async function invoke(name: string, args: object = {}, marke?: string): Promise<unknown> {
  let antwort: Response;
  let wert: unknown;
  try {
    antwort = await sende(name, mitKlaremKonto(args), marke);
    wert = await antwort.json();
  } catch (fehler) {
    console.error(name, fehler);
    throw new Ablehnung(UNKLAR);
  }
  if (antwort.status === 200) return wert;
  if (antwort.status !== 400 && antwort.status !== 404) {
    console.error(name, antwort.status, wert);
    throw new Ablehnung(UNKLAR);
  }
  const ablehnung = ablehnungAus(wert, antwort.status === 404);
  if (ablehnung.message !== wert) console.error(name, wert);
  throw ablehnung;
}
