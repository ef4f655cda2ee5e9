// The road to the program: one POST for each command.

import type { Grund, Klage } from "../programm";
import { kommendesBild } from "./grund/bild";
import { entpackt, istGepackt } from "./grund/gepackt";
import { erklaere } from "./grund/gruende";

/** A command that the program refused. Its message is the sentence to show. */
export class Ablehnung extends Error {
  /** What the program said, and what kind of failure it is. Pages act on the kind, never on the words. */
  readonly klage: Klage;
  /** The account that the command was for; null: the current one. */
  konto: string | null = null;
  /** Tells what was tried from everything else: the same again is a new try. */
  versuch: string | null = null;
  constructor(
    klage: string | Klage,
    /** Link at which an administrator grants the program access. */
    readonly freigabe: string | null = null,
  ) {
    const ganz: Klage = typeof klage === "string" ? { text: klage, grund: "sonst" } : klage;
    super(erklaere(ganz).satz);
    this.name = "Ablehnung";
    this.klage = ganz;
  }
}

const UNKLAR = "Das ging nicht. Bitte noch einmal versuchen.";

/** Reads the reason with which a command was refused: a sentence, or one with what belongs to it. */
function ablehnungAus(wert: unknown, fehlt: boolean): Ablehnung {
  if (typeof wert === "string") return new Ablehnung({ text: wert, grund: fehlt ? "fehlt" : "sonst" });
  const { text, grund = "sonst", freigabe } = wert as Partial<Klage> & { text: string; freigabe?: unknown };
  // A wrong call is a mistake of the page; its text helps no user.
  return new Ablehnung(
    { text: grund === "aufruf" ? UNKLAR : text, grund },
    typeof freigabe === "string" ? freigabe : null,
  );
}

export const klageVon = (fehler: unknown): Klage =>
  fehler instanceof Ablehnung ? fehler.klage : { text: UNKLAR, grund: "sonst" };
export const grundVon = (fehler: unknown): Grund => klageVon(fehler).grund;
/** Without a clear answer of the server nobody knows yet whether it has done it. */
export const ungewiss = (fehler: unknown): boolean => ["unerreichbar", "gestoert"].includes(grundVon(fehler));
/** How to say that something isn't done. */
export const nicht = (fehler: unknown): string => (ungewiss(fehler) ? "vielleicht nicht" : "nicht");
export const fehltHier = (fehler: unknown): boolean => grundVon(fehler) === "fehlt";

/** The sentence to show for anything that was thrown. */
export const fehlertext = (fehler: unknown): string => erklaere(klageVon(fehler)).satz;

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

const alsJson = (antwort: Response): Promise<unknown> =>
  (istGepackt(antwort) && antwort.body ? entpackt(antwort.body) : antwort).json();

/** With a mark of its own the call can be followed and ended; see leitung.ts. */
export function sende(pfad: string, inhalt: unknown, marke?: string): Promise<Response> {
  const frage = () =>
    fetch(`${BASIS}/${pfad}${ZUSATZ}`, {
      method: "POST",
      headers: { "Content-Type": "application/json", Gepackt: "ja", ...(marke && { Leitung: marke }) },
      body: JSON.stringify(inhalt),
    });
  return kommendesBild()?.then(frage) ?? frage();
}

/** Hears of each account whose server refuses the sign-in, whatever it was asked for. */
let beiAbgemeldet: (konto: string) => void = () => undefined;
export function setzeBeiAbgemeldet(tu: typeof beiAbgemeldet): void {
  beiAbgemeldet = tu;
}

/** Hears of each command before it goes out, by the name of its try. */
let beiVersuch: (versuch: string) => void = () => undefined;
export function setzeBeiVersuch(tu: typeof beiVersuch): void {
  beiVersuch = tu;
}

export async function invoke(
  name: string,
  args: object = {},
  marke?: string,
  lies = alsJson,
): Promise<unknown> {
  const versuch = "id" in args ? `${name} ${String(args.id)}` : name;
  beiVersuch(versuch);
  try {
    return await rufe(name, args, marke, lies);
  } catch (fehler) {
    if (fehler instanceof Ablehnung) fehler.versuch = versuch;
    throw fehler;
  }
}

async function rufe(
  name: string,
  args: object,
  marke: string | undefined,
  lies: typeof alsJson,
): Promise<unknown> {
  let antwort: Response;
  let wert: unknown;
  try {
    antwort = await sende(name, mitKlaremKonto(args), marke);
    wert = await lies(antwort);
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
  if ("konto" in args && typeof args.konto === "string") ablehnung.konto = args.konto;
  if (ablehnung.konto && ablehnung.klage.grund === "anmeldung") beiAbgemeldet(ablehnung.konto);
  if (ablehnung.message !== wert) console.error(name, wert);
  throw ablehnung;
}
