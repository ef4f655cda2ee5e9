// What was copied elsewhere, in another program or here, comes into a letter as it looked, and arrives like that.
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { before } from "node:test";
import { bis, kopiere, neuerOrdner, starteFenster, test } from "./fenster.mjs";

const PNG = await readFile(new URL("../../src/fenster/webkit/symbole/qxv-vemra.png", import.meta.url));
const TEXT = "text/plain;charset=utf-8";
const EMPFAENGER = "bernd.jaeger@nordlicht.example";

let p, seite, brief;
const druecke = (taste) => brief.keyboard.press(taste);
const tippe = (text) => brief.keyboard.type(text);
async function fuegeEin(angebot) {
  await kopiere(angebot);
  await druecke("Control+v");
}
async function beginne(betreff, an = EMPFAENGER) {
  brief = await p.neuesFenster(() => seite.getByRole("button", { name: "Neue Nachricht" }).click());
  await brief.getByLabel("An", { exact: true }).click();
  await tippe(an);
  await brief.getByLabel("Betreff").click();
  await tippe(betreff);
  await brief.getByRole("textbox", { name: "Text der Nachricht" }).click();
}
/** Sends the letter and answers what arrives: its HTML without styles, its plain text, and the heads of what it has with it. */
async function schicke(betreff) {
  await druecke("Control+Enter");
  const post = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === betreff), betreff);
  const teile = post.mime.replaceAll("\r", "").split(/\n--grenze[^\n]*\n/);
  const teil = (art) => teile.find((t) => t.startsWith(`Content-Type: ${art};`)).replace(/^[^]*?\n\n/, "");
  return {
    html: teil("text/html").replace(/ style="[^"]*"|\n/g, ""),
    text: teil("text/plain"),
    beilagen: teile.flatMap((t) => /^Content-Disposition: (.*)$/m.exec(t)?.[1] ?? []),
  };
}
const BILD = /<img src="cid:[^"]+" alt="[^"]+">/g;

before(async () => {
  p = await starteFenster();
  seite = p.seite;
});

test("text keeps its paragraphs, blank lines, lists, tables and links", async () => {
  await beginne("Text");
  await fuegeEin({ [TEXT]: "Erster Absatz\n\nZweiter\nmit zwei Zeilen\n" });
  await brief.getByText("mit zwei Zeilen").waitFor();
  await fuegeEin({
    [TEXT]: "Aus dem Dokument",
    "text/html": `<style>p { margin: 0 0 8pt } .eng { margin: 0 }</style><p>Aus dem <b>Dokument</b></p><p class="eng">eng</p>
      <p>Nächster</p><ul><li>eins</li><li>zwei</li></ul><table><tr><td>A1</td><td>B1</td></tr></table>
      <p><a href="https://example.org/x">Ein Link</a></p>`,
  });
  await tippe(" und Schluss");
  const { html, text } = await schicke("Text");
  assert.equal(
    html,
    "<div><p>Erster Absatz</p><p><br></p><p>Zweiter</p><p>mit zwei Zeilen</p>" +
      "<p>Aus dem <strong>Dokument</strong></p><p><br></p><p>eng</p><p>Nächster</p>" +
      "<ul><li><p>eins</p></li><li><p>zwei</p></li></ul>" +
      "<div><table><tbody><tr><td>A1</td><td>B1</td></tr></tbody></table></div>" +
      '<p><a href="https://example.org/x">Ein Link</a> und Schluss</p></div>',
  );
  assert.match(text, /^Erster Absatz\n\nZweiter\nmit zwei Zeilen\nAus dem Dokument\n\neng\nNächster\n/);
});

test("a copied cell is a word in its sentence, and a copied table grows with Tab", async () => {
  await beginne("Zellen");
  await tippe("Zum ");
  const tabelle = (...zellen) => `<table><tr>${zellen.map((z) => `<td>${z}</td>`).join("")}</tr></table>`;
  await fuegeEin({ [TEXT]: "Haken", "text/html": tabelle("Haken") });
  await brief.getByText("Haken").waitFor();
  await tippe(": ja.");
  await druecke("Enter");
  await fuegeEin({ [TEXT]: "Seil\t4", "text/html": tabelle("Seil", "4") });
  await brief.getByText("Seil").click();
  for (const taste of ["Tab", "Tab"]) await druecke(taste);
  await tippe("Öse");
  await druecke("Tab");
  await tippe("7");
  await druecke("Tab");
  await fuegeEin({ [TEXT]: "12  mm\r\nverzinkt" });
  const { html, text } = await schicke("Zellen");
  assert.match(text, /^Zum Haken: ja\.\nSeil \| 4\nÖse \| 7/);
  assert.match(html, /<td>7<\/td><\/tr><tr><td>12&nbsp; mm<br>verzinkt<\/td><td><br><\/td>/);
});

test("figures, columns and letters of dark pages arrive as they were read", async () => {
  await beginne("Zeichen");
  await fuegeEin({ [TEXT]: "Teil\tMenge\n    vier  Räder" });
  await brief.getByText("vier").waitFor();
  await druecke("Enter");
  await fuegeEin({
    [TEXT]: "10",
    "text/html": `<p><span style="color: #e6edf3; background-color: #0d1117">10<sup>6</sup> m</span></p>`,
  });
  const { html, text } = await schicke("Zeichen");
  assert.equal(
    html.replace(/<\/?span>/g, ""),
    "<div><p>Teil\u2002\u2002\u2002\u2002Menge</p><p>&nbsp; &nbsp; vier &nbsp;Räder</p><p>10<sup>6</sup> m</p></div>",
  );
  assert.match(text, /^Teil\u2002{4}Menge\n    vier  Räder\n10\^6 m/);
});

test("a list keeps its numbers behind words, and links lead where they did", async () => {
  await beginne("Wege");
  await tippe("Drei Wege:");
  await fuegeEin({
    [TEXT]: "x",
    "text/html": `<ol start="4"><li>vier</li><li>fünf</li></ol><p><a href="mailto:a@b.example?subject=x&amp;body=y">Post</a>
      <a name="x">und</a> <a href="file:///S:/Plan.docx">Plan</a></p>`,
  });
  await brief.getByText("Plan").waitFor();
  await tippe(" 7");
  assert.equal(
    (await schicke("Wege")).html,
    '<div><p>Drei Wege:</p><ol start="4"><li><p>vier</p></li><li><p>fünf</p></li></ol>' +
      '<p><a href="mailto:a@b.example?subject=x&amp;body=y">Post</a> und <a href="file:///S:/Plan.docx">Plan</a> 7</p></div>',
  );
});

test("what is pasted among the points of a quotation stands between them, and one goes on behind it", async () => {
  const subject = "Punkte";
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "a@fremd.example",
    name: "A",
    subject,
    text: "x",
    html: '<ol start="4"><li>vier</li><li>fünf</li></ol>',
  });
  await p.rufe("sync_now");
  await seite.locator(".qd-zeile", { hasText: subject }).click();
  await seite.locator(".qd-lesen:not([inert]) h1", { hasText: subject }).waitFor();
  brief = await p.neuesFenster(() =>
    seite.getByRole("button", { name: "Antworten", exact: true }).first().click(),
  );
  await brief.getByText("vier").click();
  await druecke("End");
  await fuegeEin({ [TEXT]: "eins\nzwei" });
  await brief.getByText("zwei").waitFor();
  await fuegeEin({
    [TEXT]: "Gut\t55",
    "text/html": '<table><tr><td><a href="tel:+4940">Gut</a></td><td>55</td></tr></table>',
  });
  await brief.getByText("Gut").waitFor();
  await tippe("12 Stück");
  assert.match(
    (await schicke(`AW: ${subject}`)).html,
    /<li>vier<\/li><\/ol><\/blockquote><p>eins<\/p><p>zwei<\/p><div><table>.*<a href="tel:\+4940">Gut<\/a>.*<td>55<\/td>.*<\/table><\/div><p>12 Stück<\/p><blockquote[^>]*><ol start="5"><li>fünf/,
  );
});

test("the middle button inserts what is selected, where it clicks", async () => {
  await beginne("Mitte");
  await tippe("eins zwei\ndrei");
  await kopiere({ [TEXT]: "kopiert" });
  await druecke("Control+Home");
  await druecke("Control+Shift+ArrowRight");
  await brief.getByText("drei").click({ button: "middle" });
  await brief.getByText("dreieins").waitFor();
  assert.match((await schicke("Mitte")).text, /^eins zwei\ndreieins/);
});

test("mail that is shown here is copied as it looks", async () => {
  const html = `<style>p { margin: 0 0 10px }</style><p>Guten Tag,</p><p>der <i>zweite</i> Absatz.</p><div>Zeile</div>
    <div>Zeile 2</div><ol><li>eins</li></ol>`;
  const subject = "Zum Kopieren";
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "a@fremd.example",
    name: "A",
    subject,
    text: "x",
    html,
  });
  await p.rufe("sync_now");
  await seite.locator(".qd-zeile", { hasText: subject }).click();
  await seite.locator(".qd-lesen:not([inert]) h1", { hasText: subject }).waitFor();
  await bis(() =>
    seite.frage(() =>
      document.querySelector(".qd-mailrahmen")?.contentDocument?.body.innerText.includes("Guten"),
    ),
  );
  await seite.locator(".qd-mailrahmen").click();
  await seite.keyboard.press("Control+a");
  await seite.keyboard.press("Control+c");
  await beginne("Kopie");
  await druecke("Control+v");
  assert.equal(
    (await schicke("Kopie")).html,
    "<div><p>Guten Tag,</p><p><br></p><p>der <em>zweite</em> Absatz.</p><p><br></p><p>Zeile</p><p>Zeile 2</p>" +
      "<ol><li><p>eins</p></li></ol></div>",
  );
});

test("a picture stands before what is typed after it, and goes on with the letter", async () => {
  await beginne("Bild", p.gegenstellen.address);
  await tippe("davor ");
  await fuegeEin({ "image/png": PNG });
  await tippe("danach");
  await druecke("Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await tippe(" und weiter");
  const { html, beilagen } = await schicke("Bild");
  assert.equal(html.replace(BILD, "[Bild]"), "<div><p>davor [Bild]danach und weiter</p></div>");
  assert.deepEqual(beilagen, ['inline; filename="bild1.png"']);

  // Whoever gets it answers, or hands it on.
  for (const [davor, taste, betreff] of [
    ["Bild", "Antworten", "AW: Bild"],
    ["AW: Bild", "Weiterleiten", "WG: AW: Bild"],
  ]) {
    await p.rufe("sync_now");
    await seite.locator(".qd-zeile", { hasText: davor }).first().click();
    await seite.locator(".qd-lesen:not([inert]) h1", { hasText: davor }).waitFor();
    brief = await p.neuesFenster(() =>
      seite.getByRole("button", { name: taste, exact: true }).first().click(),
    );
    if (taste === "Weiterleiten") {
      await brief.getByLabel("An", { exact: true }).click();
      await tippe(EMPFAENGER);
    }
    await brief.getByRole("textbox", { name: "Text der Nachricht" }).waitFor();
    assert.match((await schicke(betreff)).html, BILD, betreff);
  }
});

test("copied files are attached, and pictures among them stand in the text", async () => {
  const hier = await neuerOrdner("tamrek-dateien-");
  const adressen = [];
  for (const [name, inhalt] of Object.entries({ "Maß.png": PNG, "Plan.pdf": "%PDF-1.4", "Liste.txt": "x" })) {
    await writeFile(`${hier}/${name}`, inhalt);
    adressen.push(`file://${hier}/${encodeURIComponent(name)}`);
  }
  await beginne("Dateien");
  await fuegeEin({
    "text/uri-list": `${adressen.slice(0, 2).join("\r\n")}\r\n`,
    [TEXT]: adressen.join("\n"),
  });
  const anhaenge = brief.getByRole("region", { name: "Anhänge" });
  await anhaenge.getByRole("button", { name: "Plan.pdf" }).waitFor();
  // Older file managers have a kind of their own.
  await fuegeEin({ "x-special/gnome-copied-files": `copy\n${adressen[2]}`, [TEXT]: `${hier}/Liste.txt` });
  await anhaenge.getByRole("button", { name: "Liste.txt" }).waitFor();
  const { html, beilagen } = await schicke("Dateien");
  assert.equal(html.replace(BILD, "[Bild]"), "<div><p>[Bild]</p></div>");
  assert.deepEqual(beilagen, [
    'inline; filename="bild1.png"',
    'attachment; filename="Plan.pdf"',
    'attachment; filename="Liste.txt"',
  ]);
});

test("a file that was pasted a moment ago is in the draft that is saved, and in the letter that is sent", async () => {
  const hier = await neuerOrdner("tamrek-dateien-");
  const namen = ["Eben.txt", "Gerade.txt"];
  for (const name of namen) await writeFile(`${hier}/${name}`, name);
  const kopiereDatei = (name) => kopiere({ "text/uri-list": `file://${hier}/${name}\r\n`, [TEXT]: name });
  await beginne("Gleich");
  await kopiereDatei(namen[0]);
  await brief.keyboard.press("Control+v", "Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  const { address: konto } = p.gegenstellen;
  const entwuerfe = (await p.rufe("folders", { konto })).find((o) => o.role === "drafts").id;
  const entwurf = await bis(async () =>
    (await p.rufe("messages", { konto, folder: entwuerfe })).find((m) => m.subject === "Gleich"),
  );
  assert.ok(entwurf.hasAttachments);
  await kopiereDatei(namen[1]);
  await druecke("Control+v");
  const { beilagen } = await schicke("Gleich");
  assert.deepEqual(
    beilagen,
    namen.map((name) => `attachment; filename="${name}"`),
  );
});

test("a path that was copied as text is text", async () => {
  await beginne("Pfad");
  await fuegeEin({ [TEXT]: "/etc/hostname" });
  await tippe(" ist eine Datei");
  const { text, beilagen } = await schicke("Pfad");
  assert.deepEqual([text.trim(), beilagen], ["/etc/hostname ist eine Datei", []]);
});

test("Enter attaches all files that were chosen", async () => {
  const namen = ["Anlage 1.txt", "Anlage 2.txt"];
  for (const name of namen) await writeFile(`${process.env.HOME}/${name}`, name);
  await beginne("Mehrere");
  await brief.getByRole("button", { name: "Anhängen" }).click();
  await brief.getByRole("option", { name: namen[0] }).click();
  await druecke("Shift+ArrowDown");
  await druecke("Enter");
  for (const name of namen) await brief.getByRole("region", { name: "Anhänge" }).getByText(name).waitFor();
});

test("F7 in a text doesn't end the program, and Control+. doesn't take the keyboard away", async () => {
  await beginne("Taste");
  await druecke("Control+period");
  await druecke("F7");
  await new Promise((weiter) => setTimeout(weiter, 1500)); // the cursor blinks
  await tippe("noch da");
  assert.equal((await schicke("Taste")).text.trim(), "noch da");
});

test("a screenshot of many megabytes arrives whole", async () => {
  for (const groesse of [300_000, 1_500_000, 9_000_000]) {
    await kopiere({ "image/png": Buffer.concat([PNG, Buffer.alloc(groesse)]) });
    const { bild } = await p.rufe("kopiertes");
    assert.equal(Buffer.from(bild.split(",")[1], "base64").length, PNG.length + groesse);
  }
});

test("text from a word processor brings its pictures along, and stands before what is typed after it", async () => {
  await beginne("Bericht");
  const bild = `{\\*\\shppict{\\pict\\picw20\\pngblip\n${PNG.toString("hex")}}}{\\nonshppict{\\pict\\wmetafile8 0100}}`;
  await fuegeEin({
    [TEXT]: "Vorher\nDazwischen\nEnde",
    "text/html": `<p>Vorher <img src="file:///tmp/lu1/a.png" width="20"></p><p>Dazwischen</p>
      <p><img src="file:///tmp/lu1/b.png"></p><p>Ende</p>`,
    "text/rtf": `{\\rtf1 Vorher ${bild}\\par Dazwischen\\par ${bild}\\par Ende}`,
  });
  await tippe(" und weiter");
  const { html, beilagen } = await schicke("Bericht");
  assert.equal(
    html.replace(/<img[^>]*src="cid:[^>]*>/g, "[Bild]").replaceAll("<p><br></p>", ""),
    "<div><p>Vorher [Bild]</p><p>Dazwischen</p><p>[Bild]</p><p>Ende und weiter</p></div>",
  );
  assert.equal(beilagen.length, 2);
});
