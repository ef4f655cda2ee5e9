// What somebody else has written says the same in an answer and when it is handed on, and looks like it. BRIEFE=alle
// tries all letters of `briefe.mjs`, which takes some minutes, and BRIEFE=Shop those whose names begin like that. Where
// something differs, both pictures lie in build/briefe.
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { after, before } from "node:test";
import { BRIEFE } from "./briefe.mjs";
import { starteVergleich, zitatIn } from "./briefvergleich.mjs";
import { bis, starteFenster, test } from "./fenster.mjs";

const EMPFAENGER = "bernd.jaeger@nordlicht.example";
/** So many stand in the list without scrolling. */
const STAPEL = 8;
const ANDERS = 0.02;

const wahl = process.env.BRIEFE ?? "";
/** Without a choice each way of writing comes, and all that is said. */
const kurze = (_, i) => i < 5 || i % 11 === 5;
const briefe = BRIEFE.filter(
  wahl === "alle" ? () => true : wahl ? ({ name }) => name.startsWith(wahl) : kurze,
);

let p, seite, vergleich;
before(async () => {
  [p, vergleich] = await Promise.all([starteFenster(), starteVergleich()]);
  seite = p.seite;
});
after(() => vergleich?.beende());

const und = (text) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
const alsHtml = (text) =>
  `<pre style="font-family: Consolas, 'Courier New', monospace; font-size: 10pt; margin: 0">${und(text)}</pre>`;

async function schicke(name, taste, kuerzel) {
  await seite.locator(".qd-zeile", { hasText: name }).first().click();
  await seite.locator(".qd-lesen:not([inert]) h1", { hasText: name }).waitFor();
  const brief = await p.neuesFenster(() => seite.keyboard.press(taste));
  await brief.locator(".qd-insel-zitat").waitFor();
  if (kuerzel === "WG") {
    await brief.getByLabel("An", { exact: true }).click();
    await brief.keyboard.type(EMPFAENGER);
  }
  await brief.keyboard.press("Control+Enter");
  const betreff = `${kuerzel}: ${name}`;
  return bis(async () => (await p.steuere("sent")).find((m) => m.subject === betreff), betreff);
}

for (let ab = 0; ab < briefe.length; ab += STAPEL) {
  const stapel = briefe.slice(ab, ab + STAPEL);
  test(`${stapel.map(({ name }) => name).join(", ")}: as they were written`, async () => {
    for (const { name, text = "x", html } of stapel)
      await p.steuere("deliver", {
        to: p.gegenstellen.address,
        from: "eva.lang@fremd.example",
        name: "Eva Lang",
        subject: name,
        text,
        ...(html && { html }),
      });
    await p.rufe("sync_now");
    const klagen = [];
    for (const { name, text, html = alsHtml(text) } of stapel)
      for (const [taste, kuerzel] of [
        ["Control+r", "AW"],
        ["Control+Shift+f", "WG"],
      ]) {
        const { mime } = await schicke(name, taste, kuerzel);
        const { zeilen, bilder, anders } = await vergleich.vergleiche(html, zitatIn(mime));
        const [davor, danach] = zeilen.map((z) => z.join("\n"));
        if (davor === danach && (text || anders < ANDERS)) continue;
        const ordner = new URL("../../build/briefe/", import.meta.url);
        await mkdir(ordner, { recursive: true });
        for (const [i, art] of ["original", "kopie"].entries())
          await writeFile(new URL(`${name.replace(/\W+/g, "-")}-${kuerzel}-${art}.png`, ordner), bilder[i]);
        klagen.push(
          `${kuerzel}: ${name}, ${Math.round(100 * anders)} % look different\n${davor}\n---\n${danach}`,
        );
      }
    assert.deepEqual(klagen, []);
  });
}

test("a draft that was begun on a phone leaves as it was begun, with what was written here", async () => {
  const name = "Vom Telefon";
  const mailbox = p.gegenstellen.address;
  await p.steuere("deliver", {
    ...{ to: mailbox, from: mailbox, name: "Ich", subject: name, text: "x", draft: true },
    html: `<div dir="auto" style="font-family:Georgia">Guten Tag,</div><div dir="auto"><span style="background-color:yellow">Montag</span> passt.</div>
      <div dir="auto" style="margin-left:40px">Halle 2</div><div style="border:1px solid red">im Kasten</div>
      <div>Am 3. Mai schrieb Eva:<blockquote style="margin-left:0.8ex;border-left:1px solid #ccc"><center>Wann?</center>
      <span style="display:block">10</span>5 Tage</blockquote></div>`,
  });
  await p.steuere("device", { mailbox, item: name, folder: "drafts", do: "move" });
  await p.rufe("sync_now");
  await seite
    .getByRole("treeitem", { name: /^Entwürfe/ })
    .first()
    .click();
  const brief = await p.neuesFenster(() => seite.locator(".qd-zeile", { hasText: name }).dblclick());
  await brief.locator(".qd-insel-zitat").waitFor();
  await brief.getByLabel("An", { exact: true }).click();
  await brief.keyboard.type(EMPFAENGER);
  await brief.getByText("Halle 2").click();
  await brief.keyboard.press("End");
  await brief.keyboard.type(" und 3");
  await brief.keyboard.press("Control+Enter");
  const { mime } = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === name), name);
  const html = mime.replaceAll(/\r?\n/g, "");
  for (const teil of [
    /<span style="font-family: ?Georgia">Guten Tag,/,
    '<span style="background-color: yellow">Montag</span> passt.',
    /<p style="margin: 0; margin-left: ?40px">Halle 2 und 3/,
    /<div style="border: ?1px solid red">im Kasten/,
    /<blockquote data-qd-zitat="" style="[^"]*border-left[^"]*"><center>Wann\?<\/center>/,
    /<span style="display: ?block">10<\/span>5 Tage/,
  ])
    assert.ok(typeof teil === "string" ? html.includes(teil) : teil.test(html), `${teil} in ${html}`);
});
