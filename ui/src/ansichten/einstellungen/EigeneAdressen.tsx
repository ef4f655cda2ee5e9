import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { Abschnitt } from "../../teile/Abschnitt";
import { Symbolknopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import type { Kontoangabe } from "../../typen";

/** Addresses that count as the user's own; the ones of the accounts always do. */
export function EigeneAdressen({ konten }: { konten: Kontoangabe[] }) {
  const { wert, fehler, neu } = useLaden(
    konten.map((k) => k.adresse).join(), // an account takes its address along
    befehle.eigene_adressen,
  );
  const entferne = async (adresse: string) => {
    try {
      await befehle.bin_ich_setzen({ adressen: [adresse], wert: false });
    } catch (e) {
      meldeFehler(e);
    }
    neu();
  };
  if (!wert?.length && !fehler) return null;
  return (
    <Abschnitt titel="Eigene Adressen" text="Nachrichten von diesen Adressen gelten als von dir geschrieben.">
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
      <ul className="qd-adressen">
        {wert?.map((a) => (
          <li key={a}>
            {a}
            {!konten.some((k) => k.adresse.toLowerCase() === a.toLowerCase()) && (
              <Symbolknopf symbol="x" titel={`${a} entfernen`} onClick={() => entferne(a)} />
            )}
          </li>
        ))}
      </ul>
    </Abschnitt>
  );
}
