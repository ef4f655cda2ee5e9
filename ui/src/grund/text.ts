import { liesFremdes } from "./fremd";
import { ausgeblendet, istBlock, trenneNachbarn } from "./gestalt";

const ganz = new Intl.NumberFormat("de-DE");

/** 10000 → "10.000" */
export function zahl(n: number): string {
  return ganz.format(n);
}

export function mehrzahl(n: number, eins: string, viele: string): string {
  return `${zahl(n)} ${n === 1 ? eins : viele}`;
}

/** "a, b und c" */
export function aufzaehlung(worte: readonly string[]): string {
  return worte.length < 2 ? (worte[0] ?? "") : `${worte.slice(0, -1).join(", ")} und ${worte.at(-1)}`;
}

/** Whole sentences follow one another, names stand in a row that ends like a sentence. */
export function alsSaetze(teile: readonly string[]): string {
  return teile
    .map((teil, i) => (/[.!?]$/.test(teil) ? `${teil} ` : i < teile.length - 1 ? `${teil}, ` : `${teil}.`))
    .join("")
    .trim();
}

export function groesse(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${zahl(Math.round(bytes / 1024))} KB`;
  return `${(bytes / 1024 / 1024).toLocaleString("de-DE", { maximumFractionDigits: 1 })} MB`;
}

/** The first letters of the first two words, as the program makes them for senders. */
export function initialen(name: string): string {
  const worte = name.trim().split(/\s+/).slice(0, 2);
  return worte.map((w) => /[\p{L}\p{N}]/u.exec(w)?.[0].toUpperCase() ?? "").join("") || "?";
}

/** Splits a line of text that was HTML. Odd entries are struck out there: "Am ~~Montag~~ Dienstag". */
export function streichungen(text: string): string[] {
  return text.split(/(?<!~)~~(?=[^\s~])(.*?)(?:~~(?!~)|$)/);
}

/** A part of an address as people write it. */
export function klartext(teil: string): string {
  try {
    return decodeURIComponent(teil);
  } catch {
    return teil; // a stray percent sign
  }
}

/** Joins class names and leaves out the ones that do not apply. */
export function klassen(...namen: (string | false | null | undefined)[]): string {
  return namen.filter(Boolean).join(" ");
}

/** Plain text as a paragraph; line breaks stay. */
export function absatzHtml(text: string): string {
  const absatz = document.createElement("p");
  absatz.textContent = text;
  return `<p>${absatz.innerHTML.replaceAll("\n", "<br>")}</p>`;
}

/** What a reader sees of HTML, with its lines; plain text stays as it is. */
export function textAusHtml(html: string): string {
  if (!/<[a-z!/]/i.test(html)) return html;
  const { body } = liesFremdes(html);
  for (const e of body.querySelectorAll("script, style")) e.remove();
  trenneNachbarn(body.querySelectorAll("*"));
  const zeilen: string[] = [""];
  const lies = (knoten: Node) => {
    for (const kind of knoten.childNodes) {
      if (kind instanceof Text) zeilen[zeilen.length - 1] += kind.data.replace(/[ \t\r\n]+/g, " ");
      else if (kind instanceof HTMLBRElement) zeilen.push("");
      else if (kind instanceof Element && !ausgeblendet(kind)) {
        const block = istBlock(kind);
        if (block && zeilen.at(-1)) zeilen.push("");
        lies(kind);
        if (block && zeilen.at(-1)) zeilen.push("");
      }
    }
  };
  lies(body);
  return zeilen
    .map((z) => z.replace(/ {2,}/g, " ").trim())
    .join("\n")
    .trim();
}
