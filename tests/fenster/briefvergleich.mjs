// Whether the recipient of a letter sees what its writer had seen: the words in their lines, and the picture.
import { starteBrowser } from "../ui/programm.mjs";

const GRUND = `<style>:where(html, table) { font: 11pt Calibri, Carlito, Arial, sans-serif }
  body { margin: 0 !important; padding: 0 !important }</style>`;

/** What can be read, with the numbers of lists and where links lead. */
function lies() {
  for (const e of document.body.querySelectorAll("*")) {
    const { fontSize, overflow } = getComputedStyle(e);
    const gesehen = e.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    if (!gesehen || fontSize === "0px" || (overflow === "hidden" && !e.clientHeight)) e.remove();
  }
  for (const liste of document.querySelectorAll("ol")) {
    let nummer = liste.start;
    for (const punkt of liste.querySelectorAll(":scope > li")) {
      if (punkt.hasAttribute("value")) nummer = punkt.value;
      punkt.prepend(`${getComputedStyle(punkt).listStyleType} ${nummer++}: `);
    }
  }
  for (const link of document.querySelectorAll("a[href]")) link.append(` <${link.getAttribute("href")}>`);
  const zeilen = document.body.innerText.split("\n").map((z) => z.replace(/[\s\u200b\u200c]+/g, " ").trim());
  return zeilen.filter(Boolean);
}

/** The share of the picture that is another one. Small: a line that stands a hair's breadth elsewhere is none. */
async function unterschied([eines, anderes]) {
  const klein = async (bild) => {
    const flaeche = new OffscreenCanvas(76, 40).getContext("2d", { willReadFrequently: true });
    const quelle = await createImageBitmap(await (await fetch(`data:image/png;base64,${bild}`)).blob());
    flaeche.fillStyle = "#fff";
    flaeche.fillRect(0, 0, 76, 40);
    flaeche.drawImage(quelle, 0, 0, 76, quelle.height / 10);
    return flaeche.getImageData(0, 0, 76, 40).data;
  };
  const [a, b] = await Promise.all([klein(eines), klein(anderes)]);
  let andere = 0;
  for (let i = 0; i < a.length; i++) if (Math.abs(a[i] - b[i]) > 40) andere++;
  return andere / a.length;
}

export async function starteVergleich() {
  const browser = await starteBrowser();
  const seite = await browser.newPage({ viewport: { width: 760, height: 400 } });
  const leer = await browser.newPage();
  await seite.route(/^https?:/, (weg) => weg.abort());
  const zeige = async (html) => {
    await seite.setContent(GRUND + html);
    // Where the text ends the ground of its page goes on, and a quotation ends.
    const clip = await seite.evaluate(() => {
      const inhalt = document.createRange();
      inhalt.selectNodeContents(document.body);
      return { x: 0, y: 0, width: innerWidth, height: Math.max(inhalt.getBoundingClientRect().bottom, 1) };
    });
    const bild = await seite.screenshot({ clip });
    return { bild, zeilen: await seite.evaluate(lies) };
  };
  return {
    /** `original`: HTML as it was sent; `kopie`: as it arrived in a quotation. */
    async vergleiche(original, kopie) {
      const [davor, danach] = [await zeige(original), await zeige(kopie)];
      const bilder = [davor.bild, danach.bild];
      const anders = await leer.evaluate(
        unterschied,
        bilder.map((bild) => bild.toString("base64")),
      );
      return { zeilen: [davor.zeilen, danach.zeilen], bilder, anders };
    },
    beende: () => browser.close(),
  };
}

/** The quotation in the HTML of a letter that was sent. */
export function zitatIn(mime) {
  const teile = mime.replaceAll("\r", "").split(/\n--grenze[^\n]*\n/);
  const html = teile.find((t) => t.startsWith("Content-Type: text/html;")).replace(/^[^]*?\n\n/, "");
  return /<blockquote data-qd-zitat[^>]*>([^]*)<\/blockquote\s*>/.exec(html)?.[1] ?? "";
}
