// The small part of Markdown that answers use, as a tree. What it does not know stays text.

export type Stueck =
  | string
  | { art: "fett" | "kursiv"; teile: Stueck[] }
  | { art: "code"; text: string }
  | { art: "link"; ziel: string; text: string };

export type Absatz =
  | { art: "absatz" | "titel"; teile: Stueck[] }
  | { art: "zitat"; inhalt: Absatz[] }
  | { art: "liste"; anfang: number | null; punkte: Absatz[][] }
  | { art: "tabelle"; kopf: Stueck[][]; zeilen: Stueck[][][]; rechts: boolean[] };

// Every part has a longest length: a broken answer costs no more time than a whole one.
const STUECK = new RegExp(
  [
    /`(?<code>[^`\n]{1,2000})`/u,
    /\[(?<titel>[^\][\n]{1,500})\]\((?<ziel>https?:\/\/[^\s()<>]{1,2000}(?:\([^\s()<>]{0,200}\)[^\s()<>]{0,2000})?)\)/u,
    /\*\*(?<fett>\S(?:.{0,2000}?\S)?)\*\*/u,
    /(?<![\p{L}\p{N}*])\*(?<stern>[^\s*](?:[^*\n]{0,2000}?[^\s*])?)\*(?![\p{L}\p{N}*])/u,
    /(?<![\p{L}\p{N}_])_(?<strich>[^\s_](?:[^_\n]{0,2000}?[^\s_])?)_(?![\p{L}\p{N}_])/u,
    /(?<adresse>https?:\/\/[^\s<>"„“”»«`]{1,2000})/u,
  ]
    .map((r) => r.source)
    .join("|"),
  "gu",
);

/** Without what belongs to the sentence around it. */
function ohneSatzzeichen(adresse: string): string {
  const a = adresse.replace(/[.,;:!?'’*_]+$/, "");
  return a.endsWith(")") && !a.includes("(") ? ohneSatzzeichen(a.slice(0, -1)) : a;
}

export function stuecke(text: string, tiefe = 0): Stueck[] {
  const teile: Stueck[] = [];
  let ende = 0;
  for (const t of text.matchAll(STUECK)) {
    const { code, titel, ziel, fett, stern, strich, adresse } = t.groups!;
    let laenge = t[0].length;
    let stueck: Stueck;
    if (code !== undefined) stueck = { art: "code", text: code };
    else if (ziel !== undefined) stueck = { art: "link", ziel, text: titel! };
    else if (adresse !== undefined) {
      const ohne = ohneSatzzeichen(adresse);
      laenge = ohne.length;
      stueck = { art: "link", ziel: ohne, text: ohne };
    } else {
      const innen = (fett ?? stern ?? strich)!;
      stueck = {
        art: fett === undefined ? "kursiv" : "fett",
        teile: tiefe < 3 ? stuecke(innen, tiefe + 1) : [innen],
      };
    }
    if (t.index > ende) teile.push(text.slice(ende, t.index));
    teile.push(stueck);
    ende = t.index + laenge;
  }
  if (ende < text.length) teile.push(text.slice(ende));
  return teile;
}

const PUNKT = /^( *)(?:[-*•+]|(\d{1,9})[.)]) +(?=\S)/;

function zellen(zeile: string): string[] {
  const innen = zeile.trim().replace(/^\|/, "").replace(/\|$/, "");
  return innen.split(/(?<!\\)\|/).map((z) => z.trim().replaceAll("\\|", "|"));
}

export function istTrennzeile(zeile: string | undefined): boolean {
  return Boolean(zeile?.includes("-")) && zellen(zeile!).every((z) => /^:?-+:?$/.test(z));
}

const ZAHL = /^[-+−]?[\d.,\s]*\d\s*(?:€|%|EUR|h|min|[kMG]B)?$/;

function tabelle(zeilen: string[]): Absatz {
  const [kopf = [], , ...rest] = zeilen.map(zellen);
  const gefuellt = rest.map((z) => kopf.map((_, i) => z[i] ?? ""));
  return {
    art: "tabelle",
    kopf: kopf.map((z) => stuecke(z)),
    zeilen: gefuellt.map((z) => z.map((text) => stuecke(text))),
    rechts: kopf.map((_, i) => gefuellt.every((z) => ZAHL.test(z[i]!))),
  };
}

export function absaetze(text: string, tiefe = 0): Absatz[] {
  const zeilen = text.replaceAll("\r\n", "\n").replaceAll("\t", "    ").split("\n");
  const fertig: Absatz[] = [];
  let offen: string[] = [];
  const schliesse = () => {
    if (offen.length) fertig.push({ art: "absatz", teile: stuecke(offen.join("\n")) });
    offen = [];
  };
  for (let i = 0; i < zeilen.length; i++) {
    const zeile = zeilen[i]!;
    const titel = /^ {0,3}#{1,6} +(.+?)(?: +#+)?$/.exec(zeile);
    const punkt = PUNKT.exec(zeile);
    if (!zeile.trim()) schliesse();
    else if (titel) {
      schliesse();
      fertig.push({ art: "titel", teile: stuecke(titel[1]!) });
    } else if (zeile.includes("|") && istTrennzeile(zeilen[i + 1])) {
      schliesse();
      const anfang = i;
      while (zeilen[i + 1]?.includes("|")) i++;
      fertig.push(tabelle(zeilen.slice(anfang, i + 1)));
    } else if (/^ {0,3}>/.test(zeile) && tiefe < 5) {
      schliesse();
      const zitat: string[] = [];
      for (; /^ {0,3}>/.test(zeilen[i] ?? ""); i++) zitat.push(zeilen[i]!.replace(/^ {0,3}> ?/, ""));
      i--;
      fertig.push({ art: "zitat", inhalt: absaetze(zitat.join("\n"), tiefe + 1) });
    } else if (punkt && tiefe < 5) {
      schliesse();
      const einzug = punkt[1]!.length;
      const geordnet = punkt[2] !== undefined;
      const punkte: string[][] = [];
      for (; i < zeilen.length; i++) {
        const z = zeilen[i]!;
        const p = PUNKT.exec(z);
        if (p && p[1]!.length <= einzug + 1) {
          if ((p[2] !== undefined) !== geordnet || p[1]!.length < einzug) break;
          punkte.push([z.slice(p[0].length)]);
        } else if (z.startsWith(" ".repeat(einzug + 2))) punkte.at(-1)!.push(z.slice(einzug + 2));
        else if (z.trim() || !/^(?: {2}|\s*(?:[-*•+]|\d+[.)]) )/.test(zeilen[i + 1] ?? "")) break;
        else punkte.at(-1)!.push("");
      }
      i--;
      fertig.push({
        art: "liste",
        anfang: geordnet ? Number(punkt[2]) : null,
        punkte: punkte.map((p) => absaetze(p.join("\n"), tiefe + 1)),
      });
    } else offen.push(zeile);
  }
  schliesse();
  return fertig;
}
