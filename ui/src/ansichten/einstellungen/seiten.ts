import type { ComponentType } from "react";
import { Ansicht } from "./Ansicht";
import { Konten } from "./Konten";
import { Ueber } from "./Ueber";

export interface Einstellungsseite {
  id: string;
  titel: string;
  ikone: string;
  Seite: ComponentType;
}

/** The pages of the settings, in this order. Texts of the program name them by their titles. */
export const SEITEN: readonly Einstellungsseite[] = [
  { id: "konten", titel: "Konten", ikone: "at", Seite: Konten },
  { id: "ansicht", titel: "Ansicht", ikone: "sun", Seite: Ansicht },
  { id: "ueber", titel: "Über", ikone: "info", Seite: Ueber },
];
