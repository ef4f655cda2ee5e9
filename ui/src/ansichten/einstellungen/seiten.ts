import type { ComponentType } from "react";
import { Gedaechtnis } from "../gedaechtnis/Gedaechtnis";
import { Abwesenheit } from "./Abwesenheit";
import { Anbindungen } from "./Anbindungen";
import { Ansicht } from "./Ansicht";
import { Assistent } from "./Assistent";
import { Benachrichtigungen } from "./Benachrichtigungen";
import { Ki } from "./ki/Ki";
import { Konten } from "./Konten";
import { Regeln } from "./Regeln";
import { Signaturen } from "./Signaturen";
import { Spamfilter } from "./Spamfilter";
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
  { id: "benachrichtigungen", titel: "Benachrichtigungen", ikone: "bell", Seite: Benachrichtigungen },
  { id: "signaturen", titel: "Signaturen", ikone: "signature", Seite: Signaturen },
  { id: "regeln", titel: "Regeln", ikone: "funnel", Seite: Regeln },
  { id: "abwesenheit", titel: "Abwesenheit", ikone: "airplane-tilt", Seite: Abwesenheit },
  { id: "ki", titel: "KI", ikone: "sparkle", Seite: Ki },
  { id: "assistent", titel: "Assistent", ikone: "chat-teardrop-text", Seite: Assistent },
  { id: "gedaechtnis", titel: "Kontext und Gedächtnis", ikone: "brain", Seite: Gedaechtnis },
  { id: "anbindungen", titel: "Anbindungen", ikone: "plugs", Seite: Anbindungen },
  { id: "spamfilter", titel: "Spamfilter", ikone: "shield-check", Seite: Spamfilter },
  { id: "ueber", titel: "Über", ikone: "info", Seite: Ueber },
];
