// Documents in the window: from a message, from disk, attached to a letter and dropped.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { deflateSync } from "node:zlib";
import { bis, gezeichnet, halteAuf, starteProgramm } from "./programm.mjs";

const D = join(process.env.HOME, "Documents");
const FERTIGE = new URL("../dokument/dateien/", import.meta.url).pathname;
let p, seite, betrachter;

before(async () => {
  mkdirSync(D, { recursive: true });
  for (const name of ["vertrag.docx", "zahlen.xlsx", "plan.pdf", "film.webm"])
    cpSync(FERTIGE + name, join(D, name));
  writeFileSync(join(D, "kaputt.pdf"), "kein PDF");
  writeFileSync(join(D, "lang.txt"), Array.from({ length: 50_000 }, (_, i) => `Zeile ${i}\n`).join(""));
  p = await starteProgramm();
  await p.verbinde();
  seite = await p.oeffnePosteingang();
  betrachter = seite.getByRole("dialog");
  await seite.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await seite.keyboard.press("Control+6");
  await seite.getByRole("navigation", { name: "Orte" }).getByRole("button", { name: "Dokumente" }).click();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const oeffne = (name) => seite.getByRole("option", { name }).dblclick();
const schliesse = async () => {
  await seite.keyboard.press("Escape");
  await betrachter.waitFor({ state: "detached" });
};
const kopiert = async () => {
  await seite.keyboard.press("Control+c");
  return seite.evaluate(() => navigator.clipboard.readText());
};

test("a text document is shown and can be copied whole", async () => {
  await oeffne(/vertrag.docx/);
  await betrachter.getByRole("heading", { name: "§ 1 Gegenstand" }).waitFor();
  await seite.keyboard.press("Control+a");
  assert.match(await kopiert(), /Wartungsvertrag[^]*Haltebremse[^]*95,00 € je Stunde/);
  await schliesse();

  await oeffne(/lang.txt/);
  await betrachter.getByText("Zeile 0", { exact: false }).waitFor();
  await seite.keyboard.press("Control+a");
  const zeilen = (await kopiert()).trimEnd().split("\n");
  assert.deepEqual([zeilen.length, zeilen.at(-1)], [50_000, "Zeile 49999"]);
  await schliesse();
});

test("of a table with 20,000 rows any place is there at once, and what was selected stays", async () => {
  const mitTabelle = `import sys, zipfile
absatz = lambda text: f"<w:p><w:r><w:t>{text}</w:t></w:r></w:p>"
zeile = lambda i: f"<w:tr><w:tc>{absatz(f'Posten {i}')}</w:tc><w:tc>{absatz('lang ' * (i % 40))}</w:tc></w:tr>"
tabelle = f"<w:tbl>{''.join(map(zeile, range(20_000)))}</w:tbl>"
with zipfile.ZipFile(sys.argv[1]) as alt, zipfile.ZipFile(sys.argv[2], "w", zipfile.ZIP_DEFLATED) as neu:
    for teil in alt.namelist():
        inhalt = alt.read(teil).decode("utf-8", "replace")
        if teil == "word/document.xml":
            inhalt = inhalt[: inhalt.index("<w:body>") + 8] + absatz("Anfang") + tabelle + absatz("Schluss")
            inhalt += "</w:body></w:document>"
        neu.writestr(teil, inhalt)`;
  execFileSync("python3", ["-c", mitTabelle, FERTIGE + "vertrag.docx", join(D, "posten.docx")]);
  await seite.getByRole("button", { name: "Neu lesen" }).click();
  await oeffne(/posten.docx/);
  await betrachter.getByText("Anfang").dblclick({ position: { x: 10, y: 10 } });
  await seite.keyboard.press("End");
  await bis(() => betrachter.getByText("Schluss").isVisible());
  await gezeichnet(seite);
  const rolle = betrachter.locator(".qd-rolle");
  const stelle = () => rolle.evaluate((r) => r.scrollHeight - r.clientHeight - r.scrollTop);
  assert.ok((await stelle()) < 2, `${await stelle()} pixels before the end`);
  const elemente = await betrachter.locator("*").count();
  assert.ok(elemente < 20_000, `${elemente} elements`);
  assert.equal((await kopiert()).trim(), "Anfang");

  // Further up the rows have other heights than expected. What one looks at moves only as one scrolls.
  const oben = () =>
    rolle.evaluate((r) => {
      const rand = r.getBoundingClientRect().top;
      const zeile = [...r.querySelectorAll("tr")].find((z) => z.getBoundingClientRect().bottom > rand);
      return Number(zeile.innerText.match(/Posten (\d+)/)[1]);
    });
  let vorher = await oben();
  for (let i = 0; i < 40; i++) {
    await rolle.evaluate((r) => r.scrollBy({ top: -400, behavior: "instant" }));
    await seite.evaluate(() => new Promise((weiter) => requestAnimationFrame(() => setTimeout(weiter, 30))));
    const jetzt = await oben();
    assert.ok(jetzt <= vorher && jetzt >= vorher - 15, `from row ${vorher} to ${jetzt}`);
    vorher = jetzt;
  }

  await seite.keyboard.press("Control+a");
  const zeilen = (await kopiert()).match(/Posten \d+/g);
  assert.deepEqual([zeilen.length, zeilen.at(-1)], [20_000, "Posten 19999"]);
  await schliesse();
});

test("cells of a sheet are chosen and copied as a table", async () => {
  await oeffne(/zahlen.xlsx/);
  await betrachter.getByRole("gridcell", { name: "Kai 3 & 4" }).click();
  await seite.keyboard.press("Shift+ArrowRight");
  await seite.keyboard.press("Shift+ArrowRight");
  assert.equal(await kopiert(), "Kai 3 & 4\t17.11.2026\t1850,5");
  await betrachter.getByRole("tab", { name: "Übersicht" }).click();
  await betrachter.getByRole("grid", { name: "Übersicht" }).waitFor();
  await schliesse();
});

test("a PDF has sharp pages with text to mark", async () => {
  await oeffne(/plan.pdf/);
  await betrachter.getByText("Traglast").waitFor();
  const breite = () =>
    betrachter
      .locator("canvas")
      .first()
      .evaluate((c) => c.width);
  const vorher = await breite();
  await betrachter.getByRole("button", { name: "Größer" }).click();
  await betrachter.getByRole("button", { name: "Größer" }).click();
  await bis(async () => (await breite()) > vorher);
  await schliesse();
});

/** One page, again and again; the fourth object is for what it refers to. */
function pdf(seite, viertes, seiten = 1) {
  const teile = [
    "<</Type/Catalog/Pages 2 0 R>>",
    `<</Type/Pages/Kids[${"3 0 R ".repeat(seiten)}]/Count ${seiten}>>`,
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 500 500]${seite}>>`,
    viertes,
  ];
  let text = "%PDF-1.4\n";
  let stellen = "0000000000 65535 f \n";
  teile.forEach((teil, i) => {
    stellen += `${String(text.length).padStart(10, "0")} 00000 n \n`;
    text += `${i + 1} 0 obj ${teil} endobj\n`;
  });
  return `${text}xref\n0 5\n${stellen}trailer <</Size 5/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF`;
}

test("a PDF's comments can be read, and one without an end is refused", async () => {
  const marke = "<</Type/Annot/Subtype/Text/Contents(Frist fehlt)/T(Berg)/Rect[50 400 70 420]>>";
  writeFileSync(join(D, "anmerkung.pdf"), pdf("/Annots[4 0 R]", marke));
  writeFileSync(join(D, "uferlos.pdf"), pdf("", "null", 10_001));
  await seite.getByRole("button", { name: "Neu lesen" }).click();
  await oeffne(/anmerkung.pdf/);
  const zeichen = betrachter.locator(".textAnnotation");
  await bis(() => zeichen.locator("img").evaluate((bild) => bild.naturalWidth > 0));
  await zeichen.hover();
  await betrachter.getByText("Frist fehlt").waitFor();
  await schliesse();
  await oeffne(/uferlos.pdf/);
  await betrachter.getByText("Das PDF hat 10.001 Seiten").waitFor();
  await schliesse();
});

test("a small PDF that would fill the memory or hold the window is refused", async () => {
  for (const [name, zeichnung] of [
    ["schritte.pdf", "0 0 m " + "9 9 l ".repeat(7_000_000)],
    ["striche.pdf", "[.001] 0 d 0 0 m 500 500 l S"],
  ]) {
    const schritte = deflateSync(zeichnung).toString("hex");
    const strom = `<</Filter[/ASCIIHexDecode/FlateDecode]/Length ${schritte.length}>>stream\n${schritte}\nendstream`;
    writeFileSync(join(D, name), pdf("/Contents 4 0 R", strom));
    await seite.getByRole("button", { name: "Neu lesen" }).click();
    await oeffne(new RegExp(name));
    await betrachter.getByText("zu aufwendig").waitFor();
    await schliesse();
  }
});

test("of a cell with millions of letters no more is laid out than can be read", async () => {
  for (const [vorlage, name, wort] of [
    ["zahlen.xlsx", "uferlos.xlsx", "Kran"],
    ["vertrag.docx", "uferlos.docx", "Leistung"],
  ]) {
    const mitLangemWort = `import sys, zipfile
with zipfile.ZipFile(sys.argv[1]) as alt, zipfile.ZipFile(sys.argv[2], "w", zipfile.ZIP_DEFLATED) as neu:
    for teil in alt.namelist():
        neu.writestr(teil, alt.read(teil).replace(sys.argv[3].encode(), sys.argv[3].encode() * 900_000))`;
    execFileSync("python3", ["-c", mitLangemWort, FERTIGE + vorlage, join(D, name), wort]);
    await seite.getByRole("button", { name: "Neu lesen" }).click();
    await oeffne(new RegExp(name));
    await betrachter.getByText(wort.repeat(10)).first().waitFor();
    const gezeigt = (await betrachter.textContent()).length;
    assert.ok(gezeigt < 500_000, `${name}: ${gezeigt}`);
    await schliesse();
  }
});

test("of a large picture a smaller version is shown", async () => {
  const bmp = Buffer.alloc(62 + 628 * 4000); // black and white, each line fills whole words
  bmp.write("BM");
  for (const [stelle, wert] of [
    [10, 62],
    [14, 40],
    [18, 5000],
    [22, 4000],
    [26, 1 + (1 << 16)],
    [58, 0xffffff],
  ])
    bmp.writeInt32LE(wert, stelle);
  writeFileSync(join(D, "luftbild.bmp"), bmp);
  await seite.getByRole("button", { name: "Neu lesen" }).click();
  await oeffne(/luftbild.bmp/);
  await betrachter.getByText("5000 × 4000 (verkleinert gezeigt)").waitFor();
  const flaeche = betrachter.getByRole("img", { name: "luftbild.bmp" });
  assert.equal(await flaeche.evaluate((c) => c.width), 4096);
  await schliesse();
});

test("a film is played from an address that is gone afterwards", async () => {
  await oeffne(/film.webm/);
  const film = betrachter.locator("video");
  const url = await film.getAttribute("src");
  assert.match(url, /^http:\/\/127\.0\.0\.1:\d+\/[0-9a-f]{32}$/);
  await film.evaluate(
    (v) =>
      new Promise((fertig) => {
        v.onseeked = fertig;
        v.currentTime = 3;
      }),
  );
  const teil = await seite.request.get(url, { headers: { Range: "bytes=4-7" } });
  assert.equal(teil.status(), 206);
  assert.match(teil.headers()["content-range"], /^bytes 4-7\/\d+$/);
  await schliesse();
  await bis(async () => (await seite.request.get(url)).status() === 404);
});

test("a film that lies in no file comes from such an address, too", async () => {
  const film = readFileSync(FERTIGE + "film.webm");
  const { video } = await p.rufe("datei_ansehen", { name: "film.webm", inhalt: [...film] });
  assert.equal(video.daten, "");
  const teil = await seite.request.get(video.url, { headers: { Range: "bytes=4-" } });
  assert.ok((await teil.body()).equals(film.subarray(4)));
  await p.rufe("medien_sperren", { url: video.url });
  assert.equal((await seite.request.get(video.url)).status(), 404);
});

test("what can't be shown says why", async () => {
  await oeffne(/kaputt.pdf/);
  await betrachter.getByText("der Name sagt PDF, der Inhalt nicht").waitFor();
  await betrachter.getByRole("button", { name: "Im Standardprogramm öffnen" }).first().click();
  await bis(async () => (await p.ereignisse()).some((e) => e.ziel?.endsWith("/kaputt.pdf")));
  await schliesse();
});

test("a dropped file is shown", async () => {
  await seite.evaluate(() => {
    const daten = new DataTransfer();
    daten.items.add(new File(["Abgelegter Text"], "Notiz.txt"));
    document
      .querySelector("main, #root > *")
      .dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer: daten }));
  });
  await betrachter.getByText("Abgelegter Text").waitFor();
  await schliesse();
});

test("an attachment opens from its message and from the letter that carries it on", async () => {
  await seite.keyboard.press("Control+1");
  await seite.locator(".qd-zeile:has(.ph-paperclip)").first().click();
  const anhang = seite.getByRole("region", { name: "Anhänge" }).locator(".qd-anhang").first();
  const name = (await anhang.getAttribute("title")).split("\n")[0];
  await anhang.click();
  await betrachter.getByRole("heading", { name }).waitFor();
  await betrachter
    .locator(".qd-papier p, .page canvas, .qd-blattzeile, .qd-da img, .qd-klartext")
    .first()
    .waitFor();
  await schliesse();
  const brief = await p.neuesFenster(() =>
    seite.getByRole("button", { name: "Weiterleiten" }).first().click(),
  );
  await brief.getByRole("region", { name: "Anhänge" }).getByRole("button", { name }).click();
  await brief.getByRole("dialog").getByRole("heading", { name }).waitFor();
  await brief.close();
});

test("an attachment that no program on this computer opens can be saved", async () => {
  const klage = "Kein Programm auf diesem Rechner öffnet das.";
  await seite.route("**/anhang_oeffnen*", (weg) => weg.fulfill({ status: 400, json: klage }));
  const speichere = async (wo) => {
    await wo.getByText(klage).waitFor();
    await wo.getByRole("button", { name: "Speichern unter …" }).click();
    await seite.getByRole("button", { name: "Speichern", exact: true }).waitFor();
    await seite.keyboard.press("Escape");
  };
  const anhaenge = seite.getByRole("region", { name: "Anhänge" });
  await anhaenge
    .getByRole("button", { name: /^Mehr zu/ })
    .first()
    .click();
  await seite.getByRole("menuitem", { name: "Öffnen" }).click();
  await speichere(anhaenge);
  await anhaenge.locator(".qd-anhang").first().click();
  await betrachter.getByRole("button", { name: "Im Standardprogramm öffnen" }).click();
  await speichere(betrachter);
  await schliesse();
  await seite.unroute("**/anhang_oeffnen*");
});

test("a file that was taken out of a forwarded message stays out when the letter goes on later", async () => {
  const brief = await p.neuesFenster(() =>
    seite.getByRole("button", { name: "Weiterleiten" }).first().click(),
  );
  await brief.getByRole("button", { name: "Aus der Liste nehmen" }).first().click();
  await brief.locator(".qd-anlage-verworfen").waitFor();
  await brief.getByLabel("Betreff").fill("Ohne die Preise");
  await p.behalten("Ohne die Preise");
  await brief.close({ runBeforeUnload: true });
  const wieder = await p.neuesFenster(() => seite.getByRole("button", { name: "Weiterschreiben" }).click());
  await wieder.locator(".qd-anlage").first().waitFor();
  assert.equal(await wieder.locator(".qd-anlage-verworfen").count(), 1);
  await wieder.getByRole("button", { name: "Doch mitschicken" }).click();
  await wieder.getByRole("button", { name: "Aus der Liste nehmen" }).first().waitFor();
  assert.equal(await wieder.locator(".qd-anlage-verworfen").count(), 0);
});

test("a letter whose files weren't there yet says that it hasn't gone, also once they are", async () => {
  const weiter = await halteAuf(seite.context(), "weiterleitung_vorbereiten");
  const brief = await p.neuesFenster(() =>
    seite.getByRole("button", { name: "Weiterleiten" }).first().click(),
  );
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Zu früh");
  await brief.keyboard.press("Control+Enter");
  const satz = brief.getByText("Noch nicht gesendet");
  await satz.waitFor();
  await weiter();
  const senden = brief.getByRole("button", { name: "Senden", exact: true });
  await senden.click({ trial: true }); // as soon as it can be pressed
  assert.ok(await satz.isVisible());
  await senden.click();
  await bis(async () => (await p.steuere("sent")).some((m) => m.subject === "Zu früh"));
});

test("a forwarded message takes its files along however long the letter stood open", async () => {
  const brief = await p.neuesFenster(() =>
    seite.getByRole("button", { name: "Weiterleiten" }).first().click(),
  );
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Über Nacht");
  await brief.locator(".qd-anlage").first().waitFor();
  // The program keeps what it has fetched for the newest letters only.
  const { id } = (await p.rufe("messages")).find((m) => m.hasAttachments);
  for (let i = 0; i < 16; i++) await p.rufe("weiterleitung_vorbereiten", { id });
  await brief.getByRole("button", { name: "Senden", exact: true }).click();
  const fort = () => p.steuere("sent").then((alle) => alle.find((m) => m.subject === "Über Nacht"));
  assert.match((await bis(fort)).mime, /Content-Disposition: attachment/);
});
