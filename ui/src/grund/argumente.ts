const alsZeichenfolge = (c: string) => `\\u${c.charCodeAt(0).toString(16).padStart(4, "0")}`;

/** Text from outside for a question: what turns the direction of writing would make an address look like another. */
export const unverdreht = (text: string) =>
  text.replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, alsZeichenfolge);

/** What is asked, without the id of the entry, which is named beside it. */
export function fragetext(text: string, argumente: unknown, eintrag: string | null): string {
  const kennung = (argumente as { kennung?: unknown } | null)?.kennung;
  const ohne =
    eintrag !== null && typeof kennung === "string" ? text.replace(` ${kennung.trim()}`, "") : text;
  return unverdreht(ohne);
}

/** The arguments of a call as the user has to judge them: exactly, and with times that can be read. */
export function argumenttext(argumente: unknown): string {
  return (
    JSON.stringify(argumente, null, 2)
      // Characters that are not seen, or turn the direction of text, would make it look like another.
      .replace(/[\u061c\u200b-\u200f\u2028-\u202e\u2060-\u206f]/g, alsZeichenfolge)
      .replace(/^( *"\w+Ms": (\d{11,14}),?)$/gm, (zeile, _, ms) => {
        const zeit = new Date(Number(ms)).toLocaleString("de-DE", { dateStyle: "full", timeStyle: "short" });
        return `${zeile}  – ${zeit}`;
      })
  );
}
