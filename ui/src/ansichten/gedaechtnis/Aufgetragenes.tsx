import { befehle } from "../../befehle";
import { mehrzahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { frage } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import type { Intelligenz } from "../../typenAssistent";
import { Falte } from "./Falte";
import { tue, type Gedaechtnis } from "./stand";

type Fassung = Intelligenz["manuell"][number];

function Eintrag({ m, onStreiche }: { m: Fassung; onStreiche?: () => Promise<unknown> }) {
  return (
    <li>
      <p>{m.text}</p>
      <footer title={m.quelle}>
        {m.art === "regel" ? "Regel" : "Erinnerung"}, {m.vorgang}{" "}
        <time title={vollesDatum(m.zeit)}>{kurzzeit(m.zeit)}</time>
      </footer>
      {onStreiche && (
        <div>
          <Knopf klein onClick={onStreiche}>
            Löschen …
          </Knopf>
        </div>
      )}
    </li>
  );
}

async function streiche(g: Gedaechtnis, m: Fassung): Promise<void> {
  const antwort = await frage({
    titel: m.art === "regel" ? "Regel löschen?" : "Erinnerung löschen?",
    text: `„${m.text}“ gilt dann nicht mehr. Was im Gespräch dazu gesagt wurde, bleibt dort stehen.`,
    ja: "Löschen",
    gefahr: true,
  });
  if (antwort === "ja") await tue(g, () => befehle.agent_vergessen({ id: m.id }), "Gelöscht.");
}

/** What the user has told the assistant to keep in mind, with all changes. Its wording changes in the conversation. */
export function Aufgetragenes({ g }: { g: Gedaechtnis }) {
  const alle = g.stand.intelligenz.manuell;
  if (!alle.length) return null;
  // The newest come first, so the first of each entry is the one that holds.
  const geltende = new Map<number, Fassung>();
  for (const m of alle) if (!geltende.has(m.id)) geltende.set(m.id, m);
  const fruehere = alle.filter((m) => geltende.get(m.id) !== m);
  return (
    <Abschnitt
      titel="Regeln und Aufträge"
      text="Das hast du Vemra ausdrücklich aufgetragen. Soll etwas davon anders lauten, sag es Vemra im Gespräch."
    >
      <ul className="qd-fundstellen">
        {[...geltende.values()].map((m) => (
          <Eintrag key={m.version} m={m} onStreiche={() => streiche(g, m)} />
        ))}
      </ul>
      {fruehere.length > 0 && (
        <Falte titel={mehrzahl(fruehere.length, "früherer Wortlaut", "frühere Wortlaute")}>
          <ul className="qd-fundstellen">
            {fruehere.map((m) => (
              <Eintrag key={m.version} m={m} />
            ))}
          </ul>
        </Falte>
      )}
    </Abschnitt>
  );
}
