// Tries from inside the page what a page can do to the program, and reports what came of it.
const ergebnis = {};
const frist = (versprechen, ms = 120000) =>
  Promise.race([versprechen, new Promise((weiter) => setTimeout(() => weiter("keine Antwort"), ms))]);

async function rufen(name, args, ursprung = "aufruf://localhost") {
  const antwort = await fetch(`${ursprung}/${name}`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: typeof args === "string" ? args : JSON.stringify(args ?? {}),
  });
  return `${antwort.status} ${JSON.stringify(await antwort.json())}`;
}

// A window that is just closing above this one swallows what the pointer does, so the test's hand tries again.
// Each time it waits longer, since a slow machine must get through with one try before the next disturbs it.
function immerWieder(geste, pause = 4000) {
  clearTimeout(hand);
  hand = setTimeout(() => immerWieder(geste, 2 * pause), pause);
  fetch(`bericht://localhost/${geste}`, { method: "POST" });
}
let hand;

const versuche = {
  fassung: () => rufen("fassung"),
  unbekannt: () => rufen("diktat"),
  kaputt: async () => (await rufen("protokoll_marke", "{")).slice(0, 30),
  umlaute: () => rufen("fenster_oeffnen", { pfad: "index.html", titel: "", art: "Über „mail“" }),
  // Large arguments arrive whole: the answer quotes them.
  gross: async () => (await rufen("fenster_oeffnen", { pfad: "", titel: "", art: "x".repeat(12e6) })).length,
  viele: async () => {
    const antworten = await Promise.all(Array.from({ length: 10000 }, () => rufen("fassung")));
    return antworten.filter((a) => a === antworten[0]).length;
  },
  // The second piece is made only after the page has the first, and a page that leaves is noticed.
  strom: async () => {
    const halt = new AbortController();
    const antwort = await fetch("strom://localhost/stuecke", { signal: halt.signal });
    const leser = antwort.body.getReader();
    const stueck = async () => new TextDecoder().decode((await leser.read()).value);
    const erstes = await stueck();
    await fetch("strom://localhost/weiter");
    const zweites = (await stueck()).slice(0, 4);
    halt.abort();
    const bemerkt = await (await fetch("strom://localhost/bemerkt")).text();
    const teil = await fetch("strom://localhost/datei", { headers: { Range: "bytes=2-4" } });
    const abbruch = await fetch("strom://localhost/abbruch").then((a) => a.text()).catch(() => "Fehler");
    return [erstes, zweites, bemerkt, teil.status, await teil.text(), abbruch].join(" ");
  },
  eigenesSkript: () => window.eingebettetesSkript === true,
  // A frame of another origin, as plugins have: it must not reach the commands, nor the page above it.
  fremderRahmen: () =>
    new Promise((weiter) => {
      addEventListener("message", (e) => weiter(`${e.origin} ${e.data}`));
      const rahmen = document.createElement("iframe");
      rahmen.src = "fremd://localhost/fremd.html";
      rahmen.hidden = true;
      document.body.append(rahmen);
    }),
  verboteneNetzadresse: () => fetch("https://example.org/").then(() => "erreicht", () => "gesperrt"),
  wegnavigieren: async () => {
    location.href = "https://example.org/";
    await new Promise((weiter) => setTimeout(weiter, 300));
    location.href = "fremd://localhost/fremd.html";
    await new Promise((weiter) => setTimeout(weiter, 300));
    return location.href;
  },
  // The windows share the page storage, and a lock that one of them holds keeps the others out.
  andereFenster: () =>
    navigator.locks.request(
      "qd.probe",
      () =>
        new Promise((weiter) => {
          addEventListener("storage", (e) => weiter(`${e.key}=${e.newValue}`));
          // The refused navigations before may only now be dealt with, which cuts off what the page asks for.
          const oeffne = () =>
            rufen("fenster_oeffnen", { pfad: "index.html?fenster=mail", titel: "Zweites", art: "mail" }).catch(() =>
              setTimeout(oeffne, 500),
            );
          oeffne();
        }),
    ),
  // The test presses the pointer, drags a file out of the window and drops it on the page again.
  datei: () =>
    new Promise((weiter) => {
      addEventListener("dragstart", (e) => e.preventDefault());
      addEventListener("dragover", (e) => e.preventDefault());
      addEventListener("drop", async (e) => {
        e.preventDefault();
        const [datei] = e.dataTransfer.files;
        weiter(datei ? `${datei.name}: ${await datei.text()}` : `keine Datei: ${e.dataTransfer.types} ${e.dataTransfer.getData("text/uri-list")}`);
      });
      addEventListener("pointerdown", () => fetch("bericht://localhost/ziehen", { method: "POST" }));
      document.getElementById("link").hidden = true;
      immerWieder("druecken");
    }),
  // The test clicks the link, which covers the whole page, when it is told so.
  klick: () =>
    new Promise((weiter) => {
      document.getElementById("link").hidden = false;
      document.addEventListener("qd-link", (e) => weiter(e.detail));
      immerWieder("klick");
    }),
};

const fenster = new URLSearchParams(location.search).get("fenster");
if (fenster === "mail") {
  const sperre = await navigator.locks.request("qd.probe", { ifAvailable: true }, (s) => (s ? "frei" : "belegt"));
  localStorage.setItem("qd.probe", `vom zweiten Fenster: ${sperre}`);
  await rufen("fenster_schliessen");
} else if (fenster !== "vorrat") {
  for (const [name, versuch] of Object.entries(versuche))
    ergebnis[name] = String(await frist(Promise.resolve().then(versuch)).catch((f) => `Fehler: ${f}`));
  await fetch("bericht://localhost/fertig", { method: "POST", body: JSON.stringify(ergebnis) });
}
