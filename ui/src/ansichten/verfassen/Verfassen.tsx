import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { Knopf } from "../../teile/Knopf";
import { Gerippe, Leer } from "../../teile/Zustand";
import type { Entwurf } from "../../typen";
import { vervollstaendige } from "./anfang";
import { Brief } from "./Brief";
import { liesStand, merkeStand } from "./zwischenstand";

const token = new URLSearchParams(location.search).get("token") ?? "";
const VON_AUSSEN = token.startsWith("mcp-");
const WEG = "Der Zwischenstand dieses Fensters ist nicht mehr da — bitte im Hauptfenster neu beginnen.";

let geholt: Promise<Entwurf> | undefined;

/** The program hands a prepared text out once; after that it lies in the page storage. */
function holeVorbereiteten(): Promise<Entwurf> {
  geholt ??= befehle.mcp_fensterinhalt({ token }).then((e) => {
    merkeStand(token, e);
    return e;
  });
  return geholt;
}

async function lade() {
  const da = liesStand(token) ?? (VON_AUSSEN ? await holeVorbereiteten().catch(() => null) : null);
  if (!da) throw new Ablehnung(WEG);
  const [konten, signaturen] = await Promise.all([befehle.konten(), befehle.signaturen()]);
  const { dateien = [], ...entwurf } = await vervollstaendige(da, signaturen);
  return { entwurf, dateien, konten, signaturen };
}

/** The compose window. */
export function Verfassen() {
  const { wert, fehler, neu } = useLaden(token, lade);
  if (wert) return <Brief token={token} {...wert} />;
  if (!fehler) return VON_AUSSEN ? <Leer>Vorbereitete Nachricht wird geladen …</Leer> : <Gerippe />;
  return (
    <Leer
      symbol="warning-circle"
      tat={
        fehler === WEG ? (
          <Knopf onClick={() => befehle.fenster_schliessen()}>Fenster schließen</Knopf>
        ) : (
          <Knopf onClick={neu}>Noch einmal versuchen</Knopf>
        )
      }
    >
      {fehler}
    </Leer>
  );
}
