// What hands do by themselves while they write: Tab, Control+S, Control+Z.
import assert from "node:assert/strict";
import { before } from "node:test";
import { bis, kopiere, starteFenster, test } from "./fenster.mjs";

let p, seite;
const druecke = async (wo, ...tasten) => {
  for (const taste of tasten) await wo.keyboard.press(taste);
};

before(async () => {
  p = await starteFenster();
  seite = p.seite;
});

/** Eva writes, and her message is opened. */
const bekomme = async (subject, html) => {
  await p.steuere("deliver", { to: p.gegenstellen.address, from: "eva@fremd.example", subject, html });
  await seite.locator(".qd-zeile", { hasText: subject }).first().click();
  await seite.locator(".qd-lesen:not([inert]) h1", { hasText: subject }).waitFor();
};

test("an answer is saved, written on, saved and sent, with nothing in the quotation that wasn't meant for it", async () => {
  await bekomme("Zwei Fragen", "<p>Wann kommt ihr?</p><p>Wer bringt den Plan mit?</p>");
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  const text = brief.locator(".qd-schreibfeld-text");
  const zitat = brief.locator(".qd-insel-zitat blockquote");
  await brief.keyboard.type("Betreff:");
  await druecke(brief, "Tab");
  await brief.keyboard.type("Besuch\n- Montag\n");
  await druecke(brief, "Tab");
  await brief.keyboard.type("frueh");
  await druecke(brief, "Control+s");
  await brief.keyboard.type(" um acht");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await druecke(brief, "Control+s");
  await bis(async () => /Besuch/.test(await text.innerText()));
  assert.equal((await zitat.innerText()).trim(), "Wann kommt ihr?\n\nWer bringt den Plan mit?");

  await brief.getByText("Wann kommt ihr?").click();
  await druecke(brief, "End");
  await brief.keyboard.type(" Am Montag.");
  await druecke(brief, "Control+z");
  await bis(async () => !/Montag/.test(await zitat.innerText()), "the quotation is as it was");
  await druecke(brief, "Control+y");
  await bis(async () => /ihr\? Am Montag\./.test(await zitat.innerText()), "it has the answer again");
  await druecke(brief, "Enter");
  await brief.keyboard.type("Um acht.");
  await bis(async () => /Um acht\./.test(await text.innerText()));
  // Who types slowly makes more steps.
  const drueckeBis = (taste, steht, was) =>
    bis(async () => steht(await text.innerText()) || void (await druecke(brief, taste)), was);
  await drueckeBis(
    "Control+z",
    (t) => !/ihr\? Am Montag/.test(t),
    "also what was written before Enter is gone",
  );
  await drueckeBis("Control+y", (t) => /ihr\? Am Montag[^]*Um acht\./.test(t), "all of it is back");

  const entwuerfe = (await p.rufe("folders")).find((o) => o.role === "drafts").id;
  const da = async () =>
    (await p.rufe("messages", { folder: entwuerfe })).filter((m) => m.subject === "AW: Zwei Fragen").length;
  await bis(async () => (await da()) === 1, "there is one draft");
  await druecke(brief, "Control+Enter");
  const mail = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === "AW: Zwei Fragen"));
  const html = mail.mime.replace(/=\r?\n/g, "");
  assert.match(html, /Montag(<\/[^>]+>|\s)*<ul>.*frueh um acht/s);
  assert.match(
    html,
    /ihr\? Am Montag\..*<\/blockquote\s*>\s*<p[^>]*>Um acht\.<\/p\s*>\s*<blockquote[^>]*><p>Wer bringt/s,
  );
  await bis(async () => (await da()) === 0, "the draft is gone");
});

test("Control+Z gives back what was overwritten, in its own field only, and no mail", async () => {
  const geloeschte = seite.locator(".qd-zeile", { hasText: "Kostenrunde" });
  await geloeschte.click();
  await druecke(seite, "Delete");
  await geloeschte.waitFor({ state: "detached" });
  const suche = seite.getByLabel("Nachrichten suchen");
  await suche.click();
  await seite.keyboard.type("Bericht");
  await suche.hatWert("Bericht");
  await druecke(seite, "Control+a");
  await seite.keyboard.type("Angebot");
  await suche.hatWert("Angebot");
  // Who types slowly makes more steps.
  const drueckeBis = async (taste, soll) => {
    for (let ist; (ist = await suche.inputValue()) !== soll;) {
      await druecke(seite, taste);
      await bis(async () => (await suche.inputValue()) !== ist, `${taste} changes "${ist}"`);
    }
  };
  await drueckeBis("Control+z", "Bericht");
  await drueckeBis("Control+Shift+z", "Angebot");
  await drueckeBis("Control+z", "");
  await druecke(seite, "Control+z", "Control+z");
  await suche.hatWert("");
  await druecke(seite, "Escape");
  await seite.locator(".qd-zeile", { hasText: "Sommerfest" }).waitFor();
  assert.equal(await geloeschte.count(), 0);
});

test("typed signs stay what they are, and what was typed over comes back", async () => {
  const brief = await p.neuesFenster(() => seite.getByRole("button", { name: "Neue Nachricht" }).click());
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  const steht = (soll) => bis(async () => (await text.innerText()).trim() === soll, soll);
  await text.click();
  const satz = "28. Dezember: 2 * 3 * 4 _a_b_ **c**";
  await brief.keyboard.type(satz);
  await druecke(brief, "Control+a");
  await brief.keyboard.type("x");
  await steht("x");
  await druecke(brief, "Control+z");
  await steht(satz);
});

for (const wo of ["one's own words", "a quotation"])
  test(`who makes a link in ${wo} and types on writes behind it, and keeps the words that became one`, async () => {
    const zitat = wo === "a quotation";
    if (zitat) await bekomme("Verweise", "<p>Was gilt?</p>");
    const brief = await p.neuesFenster(() => druecke(seite, zitat ? "Control+r" : "Control+n"));
    const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
    await (zitat ? brief.getByText("Was gilt?") : text).click();
    await druecke(brief, "End");
    const verweise = async (adresse) => {
      await druecke(brief, "Control+k");
      await brief.getByRole("textbox", { name: "Adresse" }).waitFor();
      await brief.keyboard.type(`${adresse}\n danach. `);
      await text.waitFor();
    };
    await brief.keyboard.type(" Siehe ");
    await verweise("www.a.example");
    await brief.keyboard.type("Unser Plan");
    await druecke(brief, "Control+Shift+Left");
    await verweise("www.b.example");
    const soll = "Siehe www.a.example danach. Unser Plan danach.";
    await bis(async () => (await text.innerText()).replace(/\s+/g, " ").includes(soll), soll);
    const ziele = await text.evaluate((e) => [...e.querySelectorAll("a")].map((a) => [a.innerText, a.href]));
    assert.deepEqual(ziele, [
      ["www.a.example", "https://www.a.example/"],
      ["Plan", "https://www.b.example/"],
    ]);
  });

test("Control+Z takes back one answer in a quotation after the other", async () => {
  await bekomme("Drei Fragen", "<p>Wann?</p><p>Wo?</p><p>Wer?</p>");
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  const steht = (soll) =>
    bis(
      async () => (await brief.locator(".qd-insel-zitat").innerText()).replace(/\s+/g, " ").trim() === soll,
      soll,
    );
  await brief.getByText("Wann?").click();
  await p.blind(async () => {
    await druecke(brief, "End");
    await brief.keyboard.type(" Morgen.");
    await druecke(brief, "ArrowDown", "End");
    await brief.keyboard.type(" Hier.");
    await druecke(brief, "ArrowDown", "End");
    await brief.keyboard.type(" Alle.");
  });
  await steht("Wann? Morgen. Wo? Hier. Wer? Alle.");
  await druecke(brief, "Control+z");
  await steht("Wann? Morgen. Wo? Hier. Wer?");
  await druecke(brief, "Control+z");
  await steht("Wann? Morgen. Wo? Wer?");
  // In one's own words the keys go on with it, and back again.
  await druecke(brief, "Control+Home", "Control+z");
  await steht("Wann? Wo? Wer?");
  for (const soll of [
    "Wann? Morgen. Wo? Wer?",
    "Wann? Morgen. Wo? Hier. Wer?",
    "Wann? Morgen. Wo? Hier. Wer? Alle.",
  ]) {
    await druecke(brief, "Control+y");
    await steht(soll);
  }
});

test("in a quoted table Shift+Tab leads to the cell before, and arrows to the one above, below or out of it", async () => {
  const reihe = (...zellen) => `<tr>${zellen.map((z) => `<td>${z}</td>`).join("")}</tr>`;
  const tabelle = `<table>${reihe("Montag", "8 Uhr")}${reihe("Dienstag", "9 Uhr<br><br>10 Uhr")}</table>`;
  await bekomme("Tabelle", `<p>Wann?</p>${tabelle}<p>Gruß</p>`);
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  await brief.getByText("8 Uhr").click();
  await druecke(brief, "Shift+Tab");
  await brief.keyboard.type("Freitag");
  for (const [taste, text] of [
    ["ArrowDown", "!"],
    ["ArrowDown", "A"],
    ["ArrowUp", "B"],
    ["ArrowUp", "oder"],
    ["ArrowUp", "C"],
    ["ArrowUp", "D"],
    ["ArrowUp", "E"],
  ]) {
    await druecke(brief, taste);
    await brief.keyboard.type(text);
  }
  await bis(async () =>
    /Wann\?E\s+Freitag\s+8 UhrD\s+Dienstag!\s+9 \w*C\w*\s+oder\s+B10 Uhr\s+GrußA/.test(
      await brief.locator(".qd-insel-zitat").innerText(),
    ),
  );
});

test("Control+Z after a paste takes back that alone, in one's own words and in a quotation", async () => {
  await bekomme("Einfügen", "<p>Wann kommt ihr?</p>");
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  const steht = (soll) => bis(async () => soll.test(await text.innerText()), String(soll));
  await brief.getByText("Wann kommt ihr?").waitFor();
  for (const [art, inhalt] of [
    ["text/plain;charset=utf-8", "falsch"],
    ["text/html", "<b>falsch</b>"],
  ])
    for (const [wo, satz] of [
      [() => druecke(brief, "Control+Home"), "Guten Tag."],
      [() => brief.getByText("Wann kommt ihr?").click(), "Bald."],
    ]) {
      await wo();
      await druecke(brief, "End");
      await kopiere({ [art]: inhalt });
      await brief.keyboard.type(satz);
      // Without a pause, as a hand does it.
      await druecke(brief, "Control+v");
      await steht(new RegExp(`${satz}\\s*falsch`));
      await brief.keyboard.type("er");
      await steht(/falscher/);
      await druecke(brief, "Control+z");
      await steht(new RegExp(`${satz}\\s*falsch(?!er)`));
      await druecke(brief, "Control+z");
      await steht(new RegExp(`${satz}(?!\\s*falsch)`));
    }
});

test("Control+Z in a pasted table, and behind it, takes back what was typed there and then the table", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  const steht = (soll) =>
    bis(async () => (await text.innerText()).replace(/\s+/g, " ").trim() === soll, `"${soll}"`);
  await text.click();
  await brief.keyboard.type("Oben");
  await steht("Oben");
  await kopiere({ "text/html": "<table><tr><td>Zement</td></tr><tr><td>Kies</td></tr></table>" });
  await druecke(brief, "Control+v");
  await steht("Oben Zement Kies");
  const schreibeInsFeld = async () => {
    await brief.getByText("Kies").click();
    await druecke(brief, "End");
    await brief.keyboard.type(" fein");
    await steht("Oben Zement Kies fein");
  };
  await schreibeInsFeld();
  await druecke(brief, "Control+z");
  await steht("Oben Zement Kies");
  await schreibeInsFeld();
  await druecke(brief, "Control+Home", "Control+z");
  await steht("Oben Zement Kies");
  await druecke(brief, "Control+y");
  await steht("Oben Zement Kies fein");
  await brief.getByText("Kies").click();
  await druecke(brief, "Control+z");
  await steht("Oben Zement Kies");
  await druecke(brief, "Control+z");
  await steht("Oben");
});

test("no key draws a line into the table beside it", async () => {
  await bekomme(
    "Preisliste",
    "<p>Davor</p><table><tr><td>Seil</td><td>12</td></tr></table><div>Dahinter</div>",
  );
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  const zitat = brief.locator(".qd-insel-zitat blockquote");
  await brief.getByText("Dahinter").click();
  await druecke(brief, "Home", "Backspace", "Control+Backspace");
  await brief.keyboard.type("Gleich ");
  await brief.getByText("Davor").click();
  await druecke(brief, "End", "Delete", "Control+Delete");
  await brief.keyboard.type("!");
  await bis(async () => /Davor!/.test(await zitat.innerText()));
  assert.match(
    await brief.frage(() => document.querySelector(".qd-insel-zitat blockquote").innerHTML),
    /^<p>Davor!<\/p><table>.*<td>Seil<\/td><td>12<\/td>.*<\/table><div>Gleich Dahinter<\/div>$/,
  );
});

test("a line that begins with a date is no list, and one that begins with a number is", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await text.click();
  await brief.keyboard.type("1. Januar passt.\n1. Kies\nSand");
  const html = () => brief.frage(() => document.querySelector(".qd-schreibfeld-text").innerHTML);
  await bis(async () =>
    /^<p>1\. Januar passt\.<\/p><ol><li><p>Kies<\/p><\/li><li><p>Sand<\/p><\/li><\/ol>/.test(await html()),
  );
});

test("keys that go word by word stay in their line, and a letter goes out as it is shown", async () => {
  const html = "<p>Anna Berg</p><p>Hamburg</p>";
  await p.rufe("signaturen_setzen", { liste: [{ name: "Kurz", html, standard: true }] });
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  await bis(() => brief.getByLabel("An", { exact: true }).hatFokus());
  await brief.keyboard.type("eva@fremd.example");
  await druecke(brief, "Tab");
  await brief.keyboard.type("Wortweise");
  await druecke(brief, "Tab");
  await brief.keyboard.type("Zeile eins\n(");
  await druecke(brief, "Control+Backspace");
  await brief.keyboard.type("Danke.\n(Bis morgen");
  await druecke(
    brief,
    "Home",
    "Control+Shift+ArrowLeft",
    "Control+Shift+ArrowLeft",
    "Delete",
    "Control+Delete",
  );
  await brief.keyboard.type("Gegen");
  await druecke(brief, "End");
  await brief.keyboard.type("!");
  // Behind the last word the engine would go on with the signature.
  await druecke(brief, "ArrowLeft", "Control+Delete", "Control+Shift+Delete", "Control+Enter");
  const mail = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === "Wortweise"));
  const [, text] = /text\/plain.*?\r\n\r\n(.*?)\r\n--/s.exec(mail.mime);
  assert.equal(text.replace(/\s+/g, " "), "Zeile eins Gegen morgen Anna Berg Hamburg");
  await p.rufe("signaturen_setzen", { liste: [] });
});

test("where nothing is selected, what was copied before stays in the clipboard", async () => {
  await bekomme("Kopieren", "<p>Alpha</p>");
  const text = seite.locator(".qd-lesen:not([inert]) iframe");
  const suche = seite.getByLabel("Nachrichten suchen");
  for (const wo of [text, seite.locator(".qd-zeile", { hasText: "Kopieren" }).first()]) {
    await kopiere({ "text/plain;charset=utf-8": "Wichtig" });
    await wo.click();
    await druecke(seite, "Control+c", "Control+f", "Control+v");
    await suche.hatWert("Wichtig");
    await druecke(seite, "Escape");
  }
});

test("all of a message's text is selected by who has clicked above it", async () => {
  await bekomme("Alles", "<p>Alpha</p>");
  await seite.locator(".qd-lesen:not([inert]) h1").click();
  await druecke(seite, "Control+a", "Control+c", "Control+f", "Control+v");
  await seite.getByLabel("Nachrichten suchen").hatWert("Alpha");
  await druecke(seite, "Escape");
});

test("the mouse selects from one's own words into the middle of a quotation", async () => {
  await bekomme("Auswählen", "<p>Eins zwei drei</p><p>Vier fünf sechs</p>");
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  await brief.getByText("Vier").waitFor();
  await druecke(brief, "Control+Home");
  await brief.keyboard.type("Oben eigenes");
  await druecke(brief, "Control+End");
  await brief.keyboard.type("Unten anderes");
  await brief.getByText("Unten anderes").waitFor();
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  const worte = async () =>
    (await text.innerText())
      .replace(/\s+/g, " ")
      .replace(/ Am .*?: /, " ")
      .trim();
  const alles = await worte();
  const vor = (wort) =>
    brief.frage((_, gesucht) => {
      const suche = document.createTreeWalker(document.querySelector(".qd-schreibfeld-text"), 4);
      while (suche.nextNode()) {
        const ab = suche.currentNode.data.indexOf(gesucht);
        if (ab < 0) continue;
        const bereich = document.createRange();
        bereich.setStart(suche.currentNode, ab);
        bereich.setEnd(suche.currentNode, ab + 1);
        const { left, top, height } = bereich.getBoundingClientRect();
        return { x: left + 1, y: top + height / 2 };
      }
    }, wort);
  const gewaehlt = () => brief.frage(() => getSelection().toString().replace(/\s+/g, " "));
  for (const [von, nach, tiefer, auswahl, rest] of [
    ["eigenes", "zwei", 0, /^eigenes .*Eins $/, "Oben zwei drei Vier fünf sechs Unten anderes"],
    ["anderes", "fünf", 0, /^fünf sechs Unten $/, "Oben eigenes Eins zwei drei Vier anderes"],
    // In the gap above the first line.
    ["eigenes", "Eins", -16, /^eigenes .*: ?$/, "Oben Eins zwei drei Vier fünf sechs Unten anderes"],
  ]) {
    const ziel = await vor(nach);
    ziel.y += tiefer;
    await brief.mouse.drag(await vor(von), ziel, async () => auswahl.test(await gewaehlt()));
    await druecke(brief, "Delete");
    await bis(async () => (await worte()) === rest, rest);
    await druecke(brief, "Control+z");
    await bis(async () => (await worte()) === alles, alles);
  }
  // What is copied of it comes back where it is pasted, and typing takes its place.
  await brief.mouse.drag(await vor("eigenes"), await vor("zwei"), async () =>
    /Eins $/.test(await gewaehlt()),
  );
  await druecke(brief, "Control+c");
  await brief.keyboard.type("neu");
  await bis(async () => (await worte()).startsWith("Oben neu zwei drei"));
  await druecke(brief, "Control+End", "Control+v");
  await bis(async () => /Unten andereseigenes .*Eins$/.test(await worte()));
});

test("buttons and keys that form a text do so where the cursor is, also in a quotation, or not at all", async () => {
  await bekomme("Rot markiert", "<p><i>Montag</i>?</p>");
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  await brief.getByText("Montag", { exact: true }).dblclick();
  const knopf = (name) => brief.getByRole("button", { name });
  await knopf("Schriftfarbe").click();
  await brief.getByText("Rot", { exact: true }).click();
  await druecke(brief, "End", "Control+u");
  await brief.keyboard.type("Gern");
  // A list would begin in one's own words.
  const ort = await knopf("Aufzählung").evaluate((e) => {
    const { x, y, width, height } = e.getBoundingClientRect();
    return { x: x + width / 2, y: y + height / 2 };
  });
  await brief.mouse.click(ort);
  await brief.keyboard.type(" um 9");
  await druecke(brief, "Control+Enter");
  const { mime } = await bis(async () =>
    (await p.steuere("sent")).find((m) => m.subject === "AW: Rot markiert"),
  );
  assert.match(
    mime.replace(/\r?\n/g, ""),
    /<br><\/p><p[^>]*>Am [^<]*<\/p><blockquote[^>]*><p>.*color: rgb\(179, 38, 30\)[^<]*Montag<.*underline[^<]*Gern um 9</,
  );
});

test("a key too many in an answer takes nothing away from the quotation", async () => {
  await bekomme("Treffen", "<p>Wann?</p><p>Wo?</p>");
  const brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  const zitate = () =>
    brief.frage(() =>
      [...document.querySelectorAll(".qd-insel-zitat blockquote")].map((e) => e.innerHTML).join(""),
    );
  await brief.getByText("Wann?").click();
  await druecke(brief, "End", "Enter", "Backspace", "Shift+Enter");
  await brief.keyboard.type("Bald");
  await bis(async () => (await zitate()).replace(/<\/?div>/g, "") === "<p>Wann?<br>Bald</p><p>Wo?</p>");
});

test("keys at the edge of a quotation or a table draw nothing into it, and replace nothing", async () => {
  await seite.getByText("Treffen").first().click();
  let brief = await p.neuesFenster(() => druecke(seite, "Control+r"));
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  const steht = (soll) =>
    bis(async () => soll.test((await text.innerText()).replace(/\s*\n\s*/g, "|")), String(soll));
  await brief.getByText("Wo?").waitFor();
  await druecke(brief, "Control+End");
  await brief.keyboard.type("unten");
  await brief.getByText("Wo?").click();
  await druecke(brief, "End", "Delete", "Control+Home");
  await brief.keyboard.type("oben");
  await steht(/^oben\|Am .*:\|Wann\?\|Wo\?\|unten/);
  await brief.getByText("Wann?").click();
  await druecke(brief, "Home", "Backspace");
  await brief.keyboard.type(" Ja");
  await steht(/^oben\|Am .*: Ja\|Wann\?\|Wo\?\|unten/);

  // A draft that is nothing but a table.
  const html = "<table><tr><td>Zement</td></tr><tr><td>Kies</td></tr></table>";
  await p.rufe("entwurf_speichern", { an: [], betreff: "Bestellung", html });
  await seite.getByText("Entwürfe", { exact: true }).first().click();
  brief = await p.neuesFenster(() => seite.locator(".qd-zeile", { hasText: "Bestellung" }).dblclick());
  await brief.getByText("Kies").click();
  await druecke(brief, "ArrowDown", "Control+End", "Backspace");
  await brief.keyboard.type(" 2 t");
  await druecke(brief, "Control+End");
  await brief.keyboard.type("Bitte bis Montag");
  const blatt = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => /^Zement\s+Kies 2 t\s+Bitte bis Montag\s*$/.test(await blatt.innerText()));
  await druecke(seite, "Control+1");
  await seite.getByText("Posteingang", { exact: true }).first().click();
});

test("Control+Z gives back a recipient", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  const an = brief.getByLabel("An", { exact: true });
  const da = () => brief.locator(".qd-person").count();
  await an.click();
  await brief.keyboard.type("eva@fremd.example,bernd@fremd.example,");
  await bis(async () => (await da()) === 2);
  await druecke(brief, "Backspace", "Backspace");
  await bis(async () => (await da()) === 0);
  await druecke(brief, "Control+z", "Control+z");
  await bis(async () => (await da()) === 2, "both are back");
  await druecke(brief, "Control+Shift+z");
  await bis(async () => (await da()) === 1, "one is gone again");
  // What can't be saved leaves the keys where they were.
  await brief.keyboard.type("kurt,");
  await druecke(brief, "Escape", "Enter");
  await brief.getByText("„kurt“ ist keine E-Mail-Adresse.").waitFor();
  await bis(() => an.hatFokus(), "the recipients have the keys");
  await druecke(brief, "Escape", "Tab", "Tab", "Enter");
});

test("who presses Escape by accident and types on loses no word", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await text.click();
  await brief.keyboard.type("Guten Tag");
  await druecke(brief, "Escape");
  const frage = brief.getByRole("dialog", { name: "Entwurf speichern?" });
  await frage.waitFor();
  await brief.keyboard.type(" Frau Berg,\nich komme ");
  await bis(async () => /^Guten Tag Frau Berg,\s+ich komme/.test(await text.innerText()), "every word");
  assert.equal(await frage.count(), 0);
  // Whoever knows it answers with the next key.
  await druecke(brief, "Escape");
  await frage.waitFor();
  await druecke(brief, "Escape");
  await frage.waitFor({ state: "detached" });
  await druecke(brief, "Escape", "Enter");
  await bis(async () => (await p.ereignisse()).some((e) => e.art === "fenster_zu"), "the window closes");
});

test("the key that sends a letter does so through the question whether to save it", async () => {
  const brief = await p.neuesFenster(() =>
    seite.keyboard.pressAndType("Control+n", "eva@fremd.example\tKranplan\tAnbei."),
  );
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => /^Anbei\./.test(await text.innerText()));
  const frage = brief.getByRole("dialog", { name: "Entwurf speichern?" });
  await druecke(brief, "Escape");
  await frage.waitFor();
  await druecke(brief, "Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await brief.keyboard.type(" Bis bald.");
  await druecke(brief, "Escape");
  await frage.waitFor();
  await druecke(brief, "Control+Enter");
  const mail = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === "Kranplan"));
  assert.match(mail.mime, /Anbei\. Bis bald\./);
});

test("who presses twice to send, or too long, doesn't answer the question that the first press has brought", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  await brief.getByLabel("An", { exact: true }).click();
  await brief.keyboard.type("eva@fremd.example,");
  await brief.locator(".qd-person").waitFor();
  const frage = brief.getByRole("dialog", { name: "Ohne Betreff senden?" });
  const steht = async () => {
    await frage.waitFor();
    await new Promise((weiter) => setTimeout(weiter, 1000));
    await frage.waitFor();
  };
  await brief.keyboard.press("Control+Enter", "Control+Enter");
  await steht();
  await druecke(brief, "Escape");
  await frage.waitFor({ state: "detached" });
  await druecke(brief, "Control+Enter");
  await steht();
  // Enter was meant for what was there before. Where it leads, the next key counts at once.
  await brief.keyboard.press("Enter", "Control+Enter");
  await steht();
  // Whoever doesn't see the question types on.
  await druecke(brief, "Tab", "Tab");
  await brief.keyboard.type("Hallo Eva ");
  await steht();
  assert.ok(!(await p.steuere("sent")).some((m) => m.subject === ""));
  await druecke(brief, "Enter");
  await bis(async () => (await p.steuere("sent")).some((m) => m.subject === ""));
});

test("what is typed behind the sender names recipients, and what comes after the key that sends is no part of the letter", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  await bis(() => brief.getByLabel("An", { exact: true }).hatFokus());
  await druecke(brief, "Shift+Tab", "Shift+Tab", "Shift+Tab");
  await bis(() => brief.getByLabel("Von").hatFokus());
  await druecke(brief, "Tab");
  await brief.keyboard.type("eva@fremd.example");
  await druecke(brief, "Tab");
  await brief.keyboard.type("Bis hier");
  await druecke(brief, "Tab");
  await brief.keyboard.type("Fertig.");
  // An accent that waits for its letter gives way to a command.
  await druecke(brief, "dead_acute", "Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await p.gelaehmt(async () => {
    await druecke(brief, "Control+Enter");
    await brief.keyboard.type("Noch was");
  });
  const mail = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === "Bis hier"));
  assert.deepEqual(mail.recipients, ["eva@fremd.example"]);
  assert.match(mail.mime, /Fertig\.\s*$/m);
});

test("Control+Z takes back some words of what was typed without a pause", async () => {
  const brief = await p.neuesFenster(() => druecke(seite, "Control+n"));
  const text = brief.locator(".qd-schreibfeld-text");
  await brief.getByLabel("Betreff").click();
  const satz = "Wir kommen am Montag um acht und bringen den neuen Plan mit. ";
  await p.blind(async () => {
    await brief.keyboard.press("Enter");
    await brief.keyboard.type(satz.repeat(3));
  });
  await bis(async () => (await text.innerText()).split("Plan mit").length === 4);
  await druecke(brief, "Control+z");
  await bis(async () => (await text.innerText()).split("Plan mit").length < 4, "the last words are gone");
  assert.ok((await text.innerText()).startsWith(satz.repeat(2)), "and only those");
  await druecke(brief, "Escape");
  await brief.getByRole("button", { name: "Verwerfen", exact: true }).click();
});

test("a new task is saved by Control+S, and by calling for the next", async () => {
  await druecke(seite, "Control+4", "Control+n");
  await seite.keyboard.type("Kies bestellen");
  await seite.getByLabel("Neue Aufgabe", { exact: true }).hatWert("Kies bestellen");
  await druecke(seite, "Control+s");
  await seite.keyboard.type("Sand bestellen");
  await druecke(seite, "Control+n");
  await seite.keyboard.type("Splitt");
  await seite.getByLabel("Neue Aufgabe", { exact: true }).hatWert("Splitt");
  await bis(async () => {
    const da = (await p.rufe("aufgaben", { nurOffene: true })).map((a) => a.titel);
    return ["Kies bestellen", "Sand bestellen"].every((titel) => da.includes(titel));
  });
});

test("a click on another task while a title is written opens that one, also far down in the list", async () => {
  await druecke(seite, "Control+4");
  const zeile = (titel) => seite.getByRole("option", { name: titel }).first();
  for (let i = 10; i < 40; i++)
    await p.rufe("aufgabe_merken", { titel: `Kran ${i}`, erledigt: false, formular: `kran ${i}` });
  await zeile("Kran 10").waitFor();
  await druecke(seite, "Control+n");
  await seite.keyboard.type("Kran 40\n"); // and the list shows where it stands
  await zeile("Kran 38").click();
  const titel = seite.getByLabel("Titel", { exact: true });
  await titel.hatWert("Kran 38");
  const andere = await zeile("Kran 36").stelle();
  await titel.click();
  await seite.keyboard.type("neu");
  await seite.mouse.click(andere);
  await titel.hatWert("Kran 36");
});

test("Control+S saves what is written in a form", async () => {
  await druecke(seite, "Control+3", "Control+n");
  await bis(() => seite.getByLabel("Name", { exact: true }).hatFokus());
  // The next one is typed while the one before is still being saved, or only half written.
  await p.blind(async () => {
    await seite.keyboard.type("Halb");
    await seite.keyboard.press("Control+n");
    await seite.keyboard.type("Maria Muster");
    await seite.keyboard.press("Control+s", "Control+n");
    await seite.keyboard.type("Moritz Muster");
    await seite.keyboard.press("Control+s");
  });
  await bis(async () => {
    const da = (await p.rufe("kontakte", { konto: null })).map((k) => k.name);
    return ["Maria Muster", "Moritz Muster"].every((name) => da.includes(name));
  }, "both contacts");

  await seite.getByRole("button", { name: "Einstellungen" }).click();
  await seite.getByRole("button", { name: "Signaturen" }).click();
  await seite.getByRole("button", { name: "Neue Signatur" }).click();
  await seite.keyboard.type("Kurz");
  await seite.getByRole("textbox", { name: "Signatur" }).click();
  await seite.keyboard.type("Gruss aus Rostock");
  await druecke(seite, "Control+Enter");
  const [signatur] = await bis(async () => {
    const alle = await p.rufe("signaturen");
    return alle.length && alle;
  });
  assert.match(signatur.html, /Gruss aus Rostock<\/p>$/);
});

test("who stays in a form after a click beside it writes on where they were", async () => {
  await seite.ansicht("Kontakte");
  const zeile = seite.locator(".qd-rahmen-liste [role=option]");
  await zeile.nth(1).click();
  await seite.getByRole("button", { name: "Bearbeiten" }).first().click();
  const firma = seite.getByLabel("Firma");
  await firma.click();
  await seite.keyboard.press("Control+a");
  await seite.keyboard.type("Werft");
  for (const bleibe of [
    () => seite.getByRole("button", { name: "Weiter bearbeiten" }).click(),
    () => seite.keyboard.press("Escape"),
  ]) {
    await zeile.nth(3).click();
    await seite.getByRole("dialog").waitFor();
    await bleibe();
    await seite.getByRole("dialog").waitFor({ state: "detached" });
    await seite.keyboard.type("en");
  }
  await firma.hatWert("Werftenen");
});
