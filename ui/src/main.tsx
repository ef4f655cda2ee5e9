import { lazy, StrictMode, Suspense, type ComponentType } from "react";
import { createRoot } from "react-dom/client";
import { Betrachterplatz } from "./ansichten/betrachter/Betrachterplatz";
import { Dateifragen } from "./ansichten/dateien/waehlen";
import { Hauptfenster } from "./ansichten/haupt/Hauptfenster";
import { Nachrichtenfenster } from "./ansichten/lesen/Nachrichtenfenster";
import { oeffneLink } from "./grund/fenster";
import { starteThema } from "./grund/thema";
import "./stil/stil.css";
import { Buehne } from "./teile/Buehne";

const FENSTER: Record<string, ComponentType> = {
  bearbeiten: lazy(() =>
    import("./ansichten/bearbeiten/Bearbeiten").then((m) => ({ default: m.Bearbeiten })),
  ),
  mail: Nachrichtenfenster,
  verfassen: lazy(() => import("./ansichten/verfassen/Verfassen").then((m) => ({ default: m.Verfassen }))),
  notizen: lazy(() => import("./ansichten/notizen/Notizfenster").then((m) => ({ default: m.Notizfenster }))),
};

const wurzel = document.getElementById("root");
if (!wurzel) throw new Error("Wurzelelement #root fehlt");

starteThema();

// The window hands over clicks on links in mail frames, which run no scripts.
document.addEventListener("qd-link", (e) => {
  if (e instanceof CustomEvent && typeof e.detail === "string") oeffneLink(e.detail);
});

const art = new URLSearchParams(location.search).get("fenster") ?? "";
const Ansicht = Object.hasOwn(FENSTER, art) ? FENSTER[art]! : Hauptfenster;

createRoot(wurzel).render(
  <StrictMode>
    <Buehne>
      <Suspense>
        {Ansicht === Hauptfenster ? (
          <Ansicht />
        ) : (
          <main className="qd-fenster">
            <Ansicht />
          </main>
        )}
      </Suspense>
      <Dateifragen />
      <Betrachterplatz />
    </Buehne>
  </StrictMode>,
);
