// The program puts this into every page of a plugin. It gives the page the global object TAMREK and keeps its
// colours and sizes like those of the program.
(() => {
  "use strict";
  const host = new URLSearchParams(location.search).get("host");
  const wartende = new Map();

  function bitte(art, name, argumente) {
    if (!host || parent === window) return Promise.reject(new Error("Bitte in QXV Vemra öffnen."));
    return new Promise((gelingt, scheitert) => {
      const marke = crypto.randomUUID();
      const uhr = setTimeout(() => {
        wartende.delete(marke);
        scheitert(new Error("QXV Vemra antwortet nicht."));
      }, 330000);
      wartende.set(marke, { gelingt, scheitert, uhr });
      parent.postMessage({ tamrek: 1, marke, art, name, argumente }, host);
    });
  }

  const MASSE = ["rowPy", "colPx", "secGap", "sideW", "fsList"];

  function zeige({ farben, masse, theme }) {
    const stil = document.documentElement.style;
    for (const [name, wert] of Object.entries(farben ?? {}))
      if (/^[a-zA-Z0-9]+$/.test(name) && typeof wert === "string" && CSS.supports("color", wert))
        stil.setProperty(`--${name}`, wert);
    for (const [name, wert] of Object.entries(masse ?? {}))
      if (MASSE.includes(name) && /^\d+(\.\d+)?px$/.test(wert) && parseFloat(wert) <= 500)
        stil.setProperty(`--${name}`, wert);
    stil.colorScheme = theme === "light" ? "light" : "dark";
  }

  addEventListener("message", ({ source, origin, data }) => {
    if (source !== parent || origin !== host || typeof data !== "object" || data === null) return;
    if (data.art === "tamrek-design") return zeige(data);
    const wartend = data.tamrek === 1 && wartende.get(data.marke);
    if (!wartend) return;
    wartende.delete(data.marke);
    clearTimeout(wartend.uhr);
    if (data.ok === true) wartend.gelingt(data.wert);
    else wartend.scheitert(new Error(data.fehler));
  });

  const ansicht = () => bitte("ansicht").then(zeige, () => {});
  ansicht();
  addEventListener("load", ansicht);

  Object.defineProperty(window, "TAMREK", {
    value: Object.freeze({
      version: 1,
      /** The tools that this plugin may use. */
      werkzeuge: () => bitte("werkzeuge"),
      /** Calls one of them. Those that change something ask the user first. */
      rufen: (name, argumente = {}) => bitte("rufen", name, argumente),
      /** What the page is shown beside: for "mail-kontext" the message's id and its mailbox. */
      kontext: () => bitte("kontext"),
    }),
  });
})();
