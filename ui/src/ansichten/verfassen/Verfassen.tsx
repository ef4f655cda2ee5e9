import { useEffect } from "react";
import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useTasten, type Aktionen } from "../../teile/aktionen";
import { verfasse } from "../../teile/fenster";
import { Knopf } from "../../teile/Knopf";
import { Gerippe, Leer } from "../../teile/Zustand";
import type { Entwurf } from "../../typen";
import { vervollstaendige } from "./anfang";
import { Brief } from "./Brief";
import { Vorbereitetes } from "./Vorbereitetes";
import { briefe } from "./zwischenstand";

const WEG = "Der Zwischenstand dieses Fensters ist nicht mehr da — bitte im Hauptfenster neu beginnen.";

/** Whether another program has opened the letter. */
const istVonAussen = (token: string) => token.startsWith("mcp-");

let geholt: Promise<Entwurf> | undefined;

/** The program hands a prepared text out once; after that it is a letter like any other. */
function holeVorbereiteten(token: string): Promise<Entwurf> {
  geholt ??= befehle.mcp_fensterinhalt({ token }).then((e) => {
    void briefe.sichere(token, e);
    return e;
  });
  return geholt;
}

/** The window that has opened this one may still be handing the letter over. */
async function holeUebergebenen(token: string): Promise<Entwurf | undefined> {
  for (const pause of [20, 200, 1000]) {
    const da = await briefe.lies(token);
    if (da) return da;
    await new Promise((weiter) => setTimeout(weiter, pause));
  }
  return briefe.lies(token);
}

async function lade(token: string) {
  const da = istVonAussen(token)
    ? ((await briefe.lies(token)) ?? (await holeVorbereiteten(token).catch(() => null)))
    : await holeUebergebenen(token);
  if (!da) throw new Ablehnung(WEG);
  const alle = befehle.signaturen();
  const [konten, signaturen, { dateien = [], ...entwurf }] = await Promise.all([
    befehle.konten(),
    alle,
    vervollstaendige(da, alle),
  ]);
  return { entwurf, dateien, konten, signaturen };
}

const tokenDesFensters = () => new URLSearchParams(location.search).get("token") ?? "";

type Geladenes = Awaited<ReturnType<typeof lade>>;

const GEDULD = 150;
let erstes: Promise<Geladenes> | undefined;
let voraus: Geladenes | undefined;

/** Loads the letter before anything is drawn, unless that takes longer than a reader would notice. */
export async function ladeVoraus(): Promise<void> {
  erstes = lade(tokenDesFensters());
  const da = erstes.then(
    (wert) => void (voraus = wert),
    () => undefined,
  );
  await Promise.race([da, new Promise((weiter) => setTimeout(weiter, GEDULD))]);
}

const NIEMANDES: Entwurf = {
  an: "",
  cc: "",
  bcc: "",
  betreff: "",
  html: "<p></p><blockquote data-qd-zitat><p>…</p></blockquote>",
  mailId: "",
  konto: "",
  modus: "neu",
};

/** A letter that nobody writes. What was drawn once is drawn in a third of the time. */
export function Probebrief() {
  return <Brief token="" entwurf={NIEMANDES} dateien={[]} konten={[]} signaturen={[]} />;
}

/** Also while this letter leaves: whoever has sent one begins the next, and doesn't wait for the window to close. */
const AKTIONEN: Aktionen<null> = [
  {
    name: "neu",
    text: "Neue Nachricht",
    symbol: "pencil-simple-line",
    taste: "Strg+N",
    tu: () => void verfasse({}),
  },
];

/** The compose window. */
export function Verfassen() {
  useTasten(AKTIONEN, null);
  const token = tokenDesFensters();
  const { wert, fehler, neu } = useLaden(token, () => {
    const da = erstes ?? lade(token);
    erstes = undefined;
    return da;
  });
  // The window keeps keys and clicks back until its letter stands. Now there will be none.
  useEffect(() => {
    if (fehler) void befehle.tasten_nehmen();
  }, [fehler]);
  const brief = wert ?? voraus;
  if (brief) {
    const { vorbereitetVon, beruehrt = false } = brief.entwurf;
    const blatt = <Brief token={token} {...brief} />;
    if (vorbereitetVon === undefined) return blatt;
    return (
      <Vorbereitetes von={vorbereitetVon} uebernommen={beruehrt}>
        {blatt}
      </Vorbereitetes>
    );
  }
  if (!fehler) return istVonAussen(token) ? <Leer>Vorbereitete Nachricht wird geladen …</Leer> : <Gerippe />;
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
