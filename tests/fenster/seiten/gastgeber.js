// Shows the page of a hostile plugin as the program does, and tells the test what it got.
localStorage.setItem("qd.geheim", "nur für das Programm");
const bericht = {};

function rahmen(seite) {
  const r = document.createElement("iframe");
  r.sandbox = "allow-scripts allow-same-origin";
  r.src = `plugboese://localhost/${seite}?host=${encodeURIComponent(location.origin)}`;
  document.body.append(r);
  return r;
}

// Pages that lead their own frame elsewhere can only do so once.
const ZIELE = [
  "tamrek://localhost/index.html",
  "aufruf://localhost/fassung",
  "bericht://localhost/",
  "pluggut://localhost/index.html",
  "file:///etc/passwd",
  "data:text/html,<script>parent.postMessage({fremd:1},'*')</script>",
  "NETZ/weg",
];

addEventListener("DOMContentLoaded", () => {
  rahmen("index.html");
  for (const ziel of ZIELE) rahmen(`weg.html?ziel=${encodeURIComponent(ziel)}&x=`);
});

addEventListener("message", async ({ data, origin }) => {
  if (data.fremd) bericht.fremd = origin;
  if (data.tamrek === 1) bericht.sdk = `${origin} ${data.art}`;
  if (!data.versuche) return;
  Object.assign(bericht, data.versuche);
  await new Promise((weiter) => setTimeout(weiter, 1500));
  bericht.adresse = location.href;
  const netz = await fetch("aufruf://localhost/fassung", { method: "POST", body: "{}" });
  bericht.danach = `${netz.status}`;
  fetch("bericht://localhost/fertig", { method: "POST", body: JSON.stringify(bericht) });
});
