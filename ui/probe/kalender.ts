// Appointments that break layouts: many at a time, long words, nights, months.

import type { Termin } from "../src/typen";
import { ICH, TEAM } from "./postfach";

type Argumente = Record<string, unknown>;

const TAG = 86_400_000;
let nummer = 0;
const termine: Termin[] = [];

/** `tag` counts from this week's Monday. */
function dazu(tag: number, von: number, bis: number, titel: string, mehr: Partial<Termin> = {}): void {
  const heute = new Date();
  const montag = heute.getDate() - ((heute.getDay() + 6) % 7);
  const um = (minute: number) =>
    mehr.ganztaegig
      ? Date.UTC(heute.getFullYear(), heute.getMonth(), montag + tag) + minute * TAG
      : new Date(heute.getFullYear(), heute.getMonth(), montag + tag, 0, minute).getTime();
  termine.push({
    id: `t${++nummer}`,
    konto: ICH,
    titel,
    beginnMs: um(von),
    endeMs: um(bis),
    ganztaegig: false,
    ort: null,
    nachricht: "Tagesordnung folgt.\nhttps://treffen.example/4711",
    organisator: null,
    teilnehmer: [],
    serie: false,
    serienMaster: null,
    wiederholung: null,
    zusage: null,
    entfaellt: false,
    ...mehr,
  });
}

for (let woche = -4; woche < 12; woche++) {
  const montag = woche * 7;
  for (let tag = 0; tag < 5; tag++) dazu(montag + tag, 525, 540, "Kurze Runde", { serie: true });
  dazu(montag, 600, 660, "Donaudampfschifffahrtsgesellschaftsbesprechung", { ort: "Raum Elbe" });
  for (let i = 0; i < 6; i++)
    dazu(montag + 1, 600 + i * 10, 690, `Gleichzeitig ${i + 1}`, { konto: i % 2 ? ICH : TEAM });
  dazu(montag + 2, 1320, 1560, "Nachtschicht");
  dazu(montag + 3, 0, 5, "Messe in Friedrichshafen", { ganztaegig: true });
  for (let i = 0; i < 6; i++) dazu(montag + 4, i % 2, 2, `Frist ${i + 1}`, { ganztaegig: true, konto: TEAM });
}

export const KALENDER: Record<string, (a: Argumente) => unknown> = {
  termine: (a) =>
    termine.filter((t) => t.konto === a.konto && t.endeMs > Number(a.vonMs) && t.beginnMs < Number(a.bisMs)),
  termin_holen: (a) => termine.find((t) => t.id === a.id) ?? null,
  termin_speichern: (a) => {
    const alt = termine.find((t) => t.id === a.id);
    const neu = Object.fromEntries(Object.entries(a).filter(([k, v]) => v !== null && k !== "serie"));
    if (alt) Object.assign(alt, neu);
    else dazu(0, 0, 0, "", { ...(neu as Partial<Termin>), id: `t${++nummer}` });
    return (alt ?? termine.at(-1)!).id;
  },
  termin_entfernen: (a) =>
    void termine.splice(
      termine.findIndex((t) => t.id === a.id),
      1,
    ),
  kalender_farben: () => ({}),
};
