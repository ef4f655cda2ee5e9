import type { Signatur } from "../../typen";

/**
 * Puts a signature into the list in place of `alt`; null takes that one out. Of each kind an account has one
 * preset.
 */
export function mitSignatur(
  alle: readonly Signatur[],
  alt: Signatur | null,
  neu: Signatur | null,
): Signatur[] {
  const gesucht = JSON.stringify(alt);
  const stelle = alle.findIndex((s) => JSON.stringify(s) === gesucht);
  if (!neu) return alle.filter((_, i) => i !== stelle);
  const andere = alle.map((s) =>
    s.konto === neu.konto
      ? {
          ...s,
          standard: s.standard && !neu.standard,
          standardAntwort: s.standardAntwort && !neu.standardAntwort,
        }
      : s,
  );
  return stelle < 0 ? [...andere, neu] : andere.map((s, i) => (i === stelle ? neu : s));
}
