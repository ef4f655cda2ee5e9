import { UMKEHR } from "./namen";

const alsZeichenfolge = (c: string) => `\\u${c.charCodeAt(0).toString(16).padStart(4, "0")}`;

/** Below a page of nothing nobody looks for the address that a name stands before. */
const ohneLeere = (text: string) => text.replace(/[\s\u115f\u1160\u2800\u3164\uffa0]{30,}/g, "\n[…]\n");

/** Text from outside for a question: what turns the direction of writing would make an address look like another. */
export const unverdreht = (text: string) => ohneLeere(text.replace(UMKEHR, alsZeichenfolge));

/** The arguments of a call to the letter, with times that can be read, and without what the program has noted. */
export function argumenttext(argumente: unknown): string {
  return (
    ohneLeere(
      JSON.stringify(argumente, (name, wert: unknown) => (name.startsWith("_vemra") ? undefined : wert), 2),
    )
      // Characters that are not seen, or turn the direction of text, would make it look like another.
      .replace(/[\u061c\u200b-\u200f\u2028-\u202e\u2060-\u206f]/g, alsZeichenfolge)
      .replace(/^( *"\w+Ms": (\d{11,14}),?)$/gm, (zeile, _, ms) => {
        const zeit = new Date(Number(ms)).toLocaleString("de-DE", { dateStyle: "full", timeStyle: "short" });
        return `${zeile}  – ${zeit}`;
      })
  );
}

/** Arguments to start a trial call with: one empty value for each that the schema names. */
export function beispiel(schema: unknown): Record<string, unknown> {
  const leer: Record<string, unknown> = { integer: 1, number: 1, boolean: false, array: [], object: {} };
  const felder = (schema as { properties?: Record<string, { type?: string }> } | null)?.properties ?? {};
  return Object.fromEntries(Object.entries(felder).map(([name, f]) => [name, leer[f?.type ?? ""] ?? ""]));
}
