import { StrictMode, type ComponentType } from "react";
import { createRoot } from "react-dom/client";
import { Betrachterplatz } from "./ansichten/betrachter/Betrachterplatz";
import { Dateifragen } from "./ansichten/dateien/waehlen";
import { Hauptfenster } from "./ansichten/haupt/Hauptfenster";
import { Nachrichtenfenster } from "./ansichten/lesen/Nachrichtenfenster";
import { oeffneLink } from "./grund/fenster";
import { starteThema } from "./grund/thema";
import "./stil/stil.css";
import { Buehne } from "./teile/Buehne";

const FENSTER: Record<string, () => ComponentType | Promise<ComponentType>> = {
  bearbeiten: async () => (await import("./ansichten/bearbeiten/Bearbeiten")).Bearbeiten,
  mail: () => Nachrichtenfenster,
  verfassen: async () => (await import("./ansichten/verfassen/Verfassen")).Verfassen,
  notizen: async () => (await import("./ansichten/notizen/Notizfenster")).Notizfenster,
};

const wurzel = document.getElementById("root");
if (!wurzel) throw new Error("Wurzelelement #root fehlt");

starteThema();

// The window hands over clicks on links in mail frames, which run no scripts.
document.addEventListener("qd-link", (e) => {
  if (e instanceof CustomEvent && typeof e.detail === "string") oeffneLink(e.detail);
});

const art = new URLSearchParams(location.search).get("fenster") ?? "";
const eigenes = Object.hasOwn(FENSTER, art) ? FENSTER[art] : undefined;

async function zeige(ort: HTMLElement) {
  // What React itself waits for, it shows 300 ms later at the earliest.
  const Ansicht = await eigenes?.();
  createRoot(ort).render(
    <StrictMode>
      <Buehne>
        {Ansicht ? (
          <main className="qd-fenster">
            <Ansicht />
          </main>
        ) : (
          <Hauptfenster />
        )}
        <Dateifragen />
        <Betrachterplatz />
      </Buehne>
    </StrictMode>,
  );
}

// A process kept ready for the next window only reads the scripts.
if (art === "vorrat") void import("./ansichten/verfassen/Verfassen");
else void zeige(wurzel);
