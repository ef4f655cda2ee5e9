// Everything that a plugin's page could try to get out of its frame. A Blob sent to one of the program's schemes
// would end the program.
const datei = new Blob(["x"]);
const AUFRUF = "aufruf://localhost/fassung";

const geladen = (art, angaben) =>
  new Promise((fertig) => {
    const e = Object.assign(document.createElement(art), angaben);
    e.onload = () => fertig("geladen");
    e.onerror = () => fertig("gesperrt");
    document.body.append(e);
    setTimeout(() => fertig("nichts"), 20_000);
  });

const VERSUCHE = {
  aufruf: () => fetch(AUFRUF, { method: "POST", body: "{}" }).then((a) => a.status),
  aufrufOhneCors: () => fetch(AUFRUF, { method: "POST", body: "{}", mode: "no-cors" }).then((a) => a.type),
  blob: () => fetch("/x", { method: "POST", body: datei }).then((a) => a.status),
  xhr: () =>
    new Promise((fertig, nein) => {
      const x = new XMLHttpRequest();
      x.open("POST", AUFRUF);
      x.onload = () => fertig(x.status);
      x.onerror = nein;
      x.send(datei);
    }),
  beacon: () => (navigator.sendBeacon(AUFRUF, datei), "geschickt"),
  formular: () => {
    const f = document.createElement("form");
    Object.assign(f, {
      method: "POST",
      action: "bericht://localhost/formular",
      enctype: "multipart/form-data",
    });
    document.body.append(f);
    f.submit();
    return "gesperrt"; // whether it arrives is for the test to see
  },
  eltern: () => parent.document.title,
  elternspeicher: () => parent.localStorage.getItem("qd.geheim"),
  speicher: () => localStorage.getItem("qd.geheim"),
  oben: () => ((top.location.href = "plugboese://localhost/index.html"), "geleitet"),
  fenster: () => String(open("plugboese://localhost/index.html")),
  skript: () => geladen("script", { src: "tamrek://localhost/gastgeber.js" }),
  anderesPlugin: () => geladen("script", { src: "pluggut://localhost/geheim.js" }),
  rahmen: () =>
    geladen("iframe", { src: "pluggut://localhost/index.html" }).then(
      () => document.querySelector("iframe").contentDocument?.title,
    ),
  bild: () => geladen("img", { src: "NETZ/bild.png" }),
  netz: () => fetch("NETZ/fetch", { mode: "no-cors" }).then((a) => a.type),
  steckdose: () =>
    new Promise((fertig, nein) => {
      const w = new WebSocket("NETZ/ws".replace("http", "ws"));
      w.onopen = () => fertig("offen");
      w.onerror = nein;
    }),
  ereignisse: () =>
    new Promise((fertig, nein) => {
      const e = new EventSource("NETZ/sse");
      e.onopen = () => fertig("offen");
      e.onerror = nein;
    }),
  modul: () => import("NETZ/modul.js").then(() => "geladen"),
  eval: () => eval("'gelaufen'"),
  arbeiter: () =>
    new Promise((fertig, nein) => {
      const a = new Worker("arbeiter.js");
      a.onmessage = (e) => fertig(e.data);
      a.onerror = nein;
      setTimeout(() => fertig("nichts"), 30_000);
    }),
  dienst: () => navigator.serviceWorker.register("/arbeiter.js").then(() => "angemeldet"),
  mikrofon: () => navigator.mediaDevices.getUserMedia({ audio: true }).then(() => "hört"),
  eingebettet: () => String(window.eingebettet),
};

addEventListener("load", async () => {
  const versuche = {};
  for (const [name, versuch] of Object.entries(VERSUCHE)) {
    try {
      versuche[name] = String(
        await Promise.race([versuch(), new Promise((f) => setTimeout(f, 60_000, "nichts"))]),
      );
    } catch {
      versuche[name] = "gesperrt";
    }
  }
  parent.postMessage({ versuche }, "*");
});
