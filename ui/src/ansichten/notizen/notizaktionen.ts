import { befehle } from "../../befehle";
import { merkeSeite } from "../../grund/seitenspeicher";
import type { Aktionen } from "../../teile/aktionen";
import { frage } from "../../teile/Dialog";
import { imHauptfenster } from "../../grund/hauptfenster";
import { oeffneFenster } from "../../teile/fenster";
import { melde } from "../../teile/Meldungen";
import { kann } from "../../zustand/postfach";
import { schluessel } from "../ablage/aenderungen";
import type { Fachart } from "../ablage/faecher";
import { schliesseUeberall, uebernimm } from "./blatt";
import { notizen } from "./notizen";
import { sichere } from "./sichern";
import { aendere, zettelZu, type Notiz } from "./zettel";

export const notizordner: Fachart<Notiz> = {
  bestand: notizen,
  name: "Notizordner",
  alle: "Alle Notizen",
  symbol: "note",
  ablegen: async (n, fach) => {
    uebernimm();
    const z = zettelZu(n);
    if (z) await sichere(z.schluessel);
    await notizen.schreibe(n, { ordner: fach.id }, (id) =>
      befehle.notiz_ablegen({ id, ordner: fach.id, konto: n.konto }),
    );
  },
  auchOhne: true,
  ordne: (konto, kennungen) => befehle.notizordner_rang({ kennungen, konto }),
  legeAn: (konto, name) => befehle.notizordner_anlegen({ name, konto }),
  nimmtNeue: (konto) => kann(konto, "notizordner"),
  entferne: (fach) => befehle.notizordner_entfernen({ id: fach.id, konto: fach.konto }),
};

async function entferne(n: Notiz): Promise<void> {
  const antwort = await frage({
    titel: `„${n.titel.trim() || "Notiz"}“ löschen?`,
    ja: "Notiz löschen",
    gefahr: true,
  });
  if (antwort !== "ja") return;
  uebernimm();
  const z = zettelZu(n);
  schliesseUeberall(n);
  const vergiss = () => z && aendere(z.schluessel, () => undefined);
  // Nobody but this page knows it.
  if (z && (z.id === null || !notizen.finde(schluessel(n)))) return vergiss();
  await notizen.schreibe(n, null, async (id) => {
    const { weg, hinweis } = await befehle.notiz_loeschen({ id, konto: n.konto });
    // Not before: a refused deletion leaves everything as it was.
    await vergiss();
    if (!weg) melde("Die Notiz war schon nicht mehr da.");
    else if (hinweis) melde(hinweis);
  });
}

export const NOTIZAKTIONEN: Aktionen<Notiz> = [
  {
    name: "fenster",
    text: "In eigenem Fenster",
    symbol: "arrow-square-out",
    geht: imHauptfenster,
    tu: (n) => {
      merkeSeite("notizen.offen", { konto: n.konto, id: n.id });
      return oeffneFenster("notizen", "Notizen", { konto: n.konto });
    },
  },
  { name: "entfernen", text: "Löschen …", symbol: "trash", taste: "Entf", gefahr: true, tu: entferne },
];
