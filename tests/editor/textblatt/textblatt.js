// The text of a document, a paragraph a line. Everything else in the document's body is lost on saving.
import { packe, packeAus } from "./archiv.js";

const TEXT = "word/document.xml";
const W = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";

const schluessel = new URLSearchParams(location.search).get("schluessel");
const [knopf, blatt, stand] = ["button", "textarea", "output"].map((art) => document.querySelector(art));
let dateien;
let gespeichert;

const dokument = () =>
  new DOMParser().parseFromString(new TextDecoder().decode(dateien.get(TEXT)), "text/xml");

async function oeffne() {
  const antwort = await fetch(`/dokument/${schluessel}`);
  if (!antwort.ok) throw new Error(await antwort.text());
  dateien = await packeAus(await antwort.arrayBuffer());
  const absaetze = [...dokument().getElementsByTagNameNS(W, "p")];
  blatt.value = absaetze.map((p) => p.textContent).join("\n");
  gespeichert = blatt.value;
  blatt.disabled = knopf.disabled = false;
  blatt.focus();
}

async function speichere() {
  const xml = dokument();
  const neu = (name, ...inhalt) => {
    const element = xml.createElementNS(W, `w:${name}`);
    element.append(...inhalt);
    return element;
  };
  const absatz = (zeile) => {
    const text = neu("t", zeile);
    text.setAttribute("xml:space", "preserve");
    return neu("p", neu("r", text));
  };
  const text = blatt.value;
  xml.getElementsByTagNameNS(W, "body")[0].replaceChildren(...text.split("\n").map(absatz));
  dateien.set(TEXT, new TextEncoder().encode(new XMLSerializer().serializeToString(xml)));
  const antwort = await fetch(`/ergebnis/${schluessel}`, {
    method: "POST",
    body: packe(dateien),
  });
  if (!antwort.ok) throw new Error(await antwort.text());
  gespeichert = text;
  stand.value = blatt.value === text ? "Gespeichert" : "";
}

const zeigeFehler = (fehler) => (stand.value = fehler.message);
knopf.addEventListener("click", () => speichere().catch(zeigeFehler));
blatt.addEventListener("input", () => (stand.value = ""));
addEventListener("beforeunload", (e) => {
  if (blatt.value === (gespeichert ?? "")) return;
  e.preventDefault();
  e.returnValue = "Ungespeichert"; // WebKit goes by this alone
});
oeffne().catch(zeigeFehler);
