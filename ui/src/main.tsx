import { StrictMode, type ComponentType, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { Betrachterplatz } from "./ansichten/betrachter/Betrachterplatz";
import { Dateifragen } from "./ansichten/dateiwahl/waehlen";
import { Hauptfenster } from "./ansichten/haupt/Hauptfenster";
import { Nachrichtenfenster } from "./ansichten/lesen/Nachrichtenfenster";
import { holeLetztenEingang } from "./ansichten/post/liste";
import { liste, offen } from "./ansichten/post/stand";
import { suche } from "./ansichten/post/suche";
import { holeFrueheres } from "./grund/getipptes";
import { gibBriefbilderMit } from "./grund/briefbilder";
import { hueteDruck } from "./grund/druck";
import { hueteFokus, hueteTexte } from "./grund/fokus";
import { springe } from "./grund/mailhtml";
import { oeffneLink } from "./teile/fenster";
import { hueteSchritte } from "./grund/schritte";
import { ergaenzeMenuetaste, hueteZwischenablage, nimmTastenAusRahmen } from "./grund/tasten";
import { starteThema } from "./grund/thema";
import { hueteZeilen } from "./grund/wortweise";
import { ergaenzeDruck, ergaenzeKlick, ergaenzeLoslassen, ergaenzeZugende } from "./grund/zeiger";
import "./stil/stil.css";
import { Buehne } from "./teile/Buehne";
import { sprichDeutsch } from "./teile/klagen";
import { warneUngesichert } from "./teile/ungesichert";
import { setzeHier } from "./zustand/postfach";
import { weg } from "./zustand/weg";

const FENSTER: Record<string, () => ComponentType | Promise<ComponentType>> = {
  bearbeiten: async () => (await import("./ansichten/bearbeiten/Bearbeiten")).Bearbeiten,
  mail: () => Nachrichtenfenster,
  verfassen: async () => {
    const { ladeVoraus, Verfassen } = await import("./ansichten/verfassen/Verfassen");
    await ladeVoraus();
    return Verfassen;
  },
  notizen: async () => (await import("./ansichten/notizen/Notizfenster")).Notizfenster,
};

const wurzel = document.getElementById("root");
if (!wurzel) throw new Error("Wurzelelement #root fehlt");

starteThema();
nimmTastenAusRahmen();
ergaenzeDruck();
ergaenzeLoslassen();
ergaenzeZugende();
ergaenzeKlick();
hueteDruck();
hueteTexte(); // before others do something with what is typed
hueteZeilen(); // before the steps, which are those of what it deletes itself
hueteSchritte();
hueteFokus();
ergaenzeMenuetaste();
hueteZwischenablage();
gibBriefbilderMit();
sprichDeutsch();

// A window of its own names the mailbox in its address. In the main one it is that of the folder, or of the chosen hit.
setzeHier(
  () =>
    new URLSearchParams(location.search).get("konto") ??
    (suche.lies().ergebnis && offen.lies()?.konto) ??
    liste.lies()?.konto ??
    "",
);

// The window hands over clicks on links in mail frames, which run no scripts.
document.addEventListener("qd-link", (e) => {
  if (e instanceof CustomEvent && typeof e.detail === "string" && !springe(e.detail)) oeffneLink(e.detail);
});

const blatt = createRoot(wurzel);

/** The page is complete when this is done. */
function zeichne(inhalt: ReactNode) {
  flushSync(() =>
    blatt.render(
      <StrictMode>
        <Buehne>
          {inhalt}
          <Dateifragen />
          <Betrachterplatz />
        </Buehne>
      </StrictMode>,
    ),
  );
}

/**
 * What was typed before stands in its fields at once, and the first mails in their list: to paint the window without
 * them would take as long as with them. Nobody waits long for that: it comes later, too.
 */
const holeErstes = (mitListe: boolean) =>
  Promise.race([
    Promise.all([holeFrueheres(), mitListe && holeLetztenEingang()]),
    new Promise((weiter) => setTimeout(weiter, 200)),
  ]);

/** `gleich` is called in the moment before the page is drawn. */
async function zeige(gleich?: () => void) {
  const angaben = new URLSearchParams(location.search);
  const art = angaben.get("fenster") ?? "";
  const eigenes = Object.hasOwn(FENSTER, art) ? FENSTER[art] : undefined;
  // What React itself waits for, it shows 300 ms later at the earliest.
  const [Ansicht] = await Promise.all([eigenes?.(), holeErstes(!eigenes && weg.lies().id === "mail")]);
  if (gleich) {
    gleich();
    await new Promise((weiter) => setTimeout(weiter)); // the program hears of it before the page is busy
  }
  warneUngesichert();
  zeichne(
    Ansicht ? (
      <main key={art} className="qd-fenster">
        <Ansicht />
      </main>
    ) : (
      <Hauptfenster />
    ),
  );
}

/** A page kept ready has read the scripts. It becomes a window's page when the program says which. */
async function warte() {
  const { Probebrief } = await import("./ansichten/verfassen/Verfassen");
  let frei = true;
  const werde = (e: Event) => {
    const { detail } = e as CustomEvent<{ seite: string; kommt?: Promise<void>; steht?: Promise<void> }>;
    e.preventDefault();
    frei = false;
    history.replaceState(null, "", detail.seite);
    detail.kommt = new Promise((gleich) => (detail.steht = zeige(gleich).finally(gleich)));
  };
  document.addEventListener("qd-fenster", werde, { once: true });
  zeichne(
    <main className="qd-fenster">
      <Probebrief />
    </main>,
  );
  setTimeout(() => frei && zeichne(null), 1000);
}

if (new URLSearchParams(location.search).get("fenster") === "vorrat") void warte();
else void zeige();
