// How names are found that somebody types: the program's own searches have the same rule (store/wortsuche.h).

const ANDERE: Record<string, string> = { ß: "ss", æ: "ae", œ: "oe", ø: "o", ł: "l", đ: "d", ı: "i" };
const UMLAUTE: Record<string, string> = { ä: "ae", ö: "oe", ü: "ue" };

/** "Ayşe Groß" → "ayse gross" */
function ohneZeichen(text: string): string {
  return text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .replace(/[ßæœøłđı]/g, (z) => ANDERE[z]!);
}

/** "Jürgen" as "jurgen" and as "juergen". */
export function schreibweisen(text: string): readonly [string, string] {
  const klein = text.toLowerCase();
  if (!/[^\0-\x7f]/.test(klein)) return [klein, klein];
  const ganz = klein.normalize("NFC");
  return [ohneZeichen(ganz), ohneZeichen(ganz.replace(/[äöü]/g, (z) => UMLAUTE[z]!))];
}

/**
 * Whether every typed word stands in a text: "anfang" when all of them begin a word there, "mitte" otherwise, null
 * when one is missing. Where nothing was typed, every text fits.
 */
export function wortsuche(eingabe: string): (text: string) => "anfang" | "mitte" | null {
  const worte = eingabe
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(schreibweisen);
  return (text) => {
    const hier = schreibweisen(text);
    let anfang = true;
    for (const wort of worte) {
      const stellen = hier.map((h, i) => h.indexOf(wort[i]!));
      if (stellen.every((s) => s < 0)) return null;
      anfang &&= stellen.some((s, i) => s === 0 || (s > 0 && /[\s.@<-]/.test(hier[i]![s - 1]!)));
    }
    return anfang ? "anfang" : "mitte";
  };
}
