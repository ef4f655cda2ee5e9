const ADRESSE = /[^\s([{][@＠﹫]\S|[@＠﹫]\s*[^\s.][^\s]*\.[\p{L}\p{N}]/u;

/** Longer ones would push the address out of sight. */
const LAENGSTER = 200;

/**
 * A name that may stand where an address could. None that is an address, or holds one: mail would seem to come from
 * there or to go there. The program decides the same way (src/core/namen.cpp).
 */
export function zeigbarerName(name: string | null | undefined): string | undefined {
  return name?.trim() && name.length <= LAENGSTER && !ADRESSE.test(name) ? name : undefined;
}
