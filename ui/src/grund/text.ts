const ganz = new Intl.NumberFormat("de-DE");

/** 10000 → "10.000" */
export function zahl(n: number): string {
  return ganz.format(n);
}

export function mehrzahl(n: number, eins: string, viele: string): string {
  return `${zahl(n)} ${n === 1 ? eins : viele}`;
}

export function groesse(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${zahl(Math.round(bytes / 1024))} KB`;
  return `${(bytes / 1024 / 1024).toLocaleString("de-DE", { maximumFractionDigits: 1 })} MB`;
}

/** Joins class names and leaves out the ones that do not apply. */
export function klassen(...namen: (string | false | null | undefined)[]): string {
  return namen.filter(Boolean).join(" ");
}

/** "SCHON_DA:" in front of a refusal marks an existing file; the rest is its path. */
export function schonDa(text: string): string | null {
  const m = /^\t?SCHON_DA:([\s\S]*)$/.exec(text);
  return m ? m[1]!.trim() : null;
}
