import type { Laenge } from "../../typenDienste";

export const LAENGEN: readonly (readonly [Laenge, string])[] = [
  ["kurz", "Kurz"],
  ["mittel", "Mittel"],
  ["lang", "Ausführlich"],
];
