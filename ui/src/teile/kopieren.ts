import { fehlertext } from "../aufruf";
import { melde } from "./Meldungen";

/**
 * Puts a text into the clipboard and says so. Call it at once in the click, with a promise where the text has to
 * be fetched first: the web engine refuses whatever comes to the clipboard later.
 */
export async function kopiere(text: string | Promise<string>, gut: string): Promise<void> {
  const inhalt = Promise.resolve(text).then((t) => new Blob([t], { type: "text/plain" }));
  try {
    await navigator.clipboard.write([new ClipboardItem({ "text/plain": inhalt })]);
    melde(gut);
  } catch {
    // Why the text is missing is better to know than that it was not copied.
    melde(await inhalt.then(() => "Das ließ sich nicht kopieren.", fehlertext), "fehler");
  }
}
