import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { Insel } from "./insel";
import { probeeditor } from "./probeeditor";
import { nummern } from "./teilen";
import { Zeilenende } from "./zeilenende";
import { alsZeilen, einzufuegen } from "./zwischenablage";

const engine = "caret-color: rgb(0, 0, 0); color: rgb(0, 0, 0); white-space: normal;";

it.each([
  ["paragraphs of a web page", "<p>a</p><p>b</p>", "a||b"],
  ["… that lie close", '<p style="margin: 0px">a</p><p style="margin: 0cm">b</p>', "a|b"],
  [
    "a word processor's distances",
    '<p style="margin: 0cm 0cm 8pt">a</p><p style="margin: 0cm 0cm 8pt">b</p><p style="margin: 0cm">c</p><p>d</p>',
    "a||b||c||d",
  ],
  [
    "blank lines by hand",
    "<p>a</p><p>&nbsp;</p><p>b</p><div>c</div><div><br></div><div>d</div>",
    "a||b||c||d",
  ],
  ["blank lines between lines", "<div>a</div><br><div>b</div><div><br></div><div>c</div>", "a||b||c"],
  ["nested blocks", "<div><div><p>a</p></div></div><div><p>b</p>c</div><b><p>d</p></b>", "a||b||c||d"],
  ["lists", "<p>a</p><ul><li><p>b</p></li><li><p>c</p></li></ul><p>d</p>", "a|b|c|d"],
  [
    "lists that an office program has drawn",
    "<p>a</p><p><span>·<span>&nbsp;&nbsp;&nbsp; </span></span>b <b>c</b></p>\n<p>·&nbsp; d</p><p>2.&nbsp;&nbsp; e</p>",
    "a|b c|d|e",
  ],
  [
    "distances that are only named below",
    '<p style="margin-bottom: 0cm">a</p><p style="margin-bottom: 0.25cm">b</p><p>c</p>',
    "a|b||c",
  ],
  ["lines of a plain mail", '<p style="margin: 0; white-space: pre-wrap">a\nb\n\nc</p>', "a|b||c"],
  ["program code", "<pre>a\n  b</pre>", "a|_ b"],
  [
    "what lies side by side apart",
    `<div style="display: flex; gap: 8px"><b>12</b><b>5 Tage</b></div>
     <p style="margin: 0"><i style="float: left">15</i>16 Tage</p>`,
    "12 5 Tage|15 16 Tage",
  ],
  [
    "columns that tabs make",
    '<div style="white-space: pre-wrap">Soll\tHaben\n\t55</div><p style="margin: 0">10<b style="white-space: pre">\t</b>5</p>',
    `Soll${"\u2002".repeat(4)}Haben|${"\u2002".repeat(8)}55|10${"\u2002".repeat(6)}5`,
  ],
  ["a single cell as its words", "<table><col><tr><td>a <b>b</b></td></tr></table>", "a b"],
  ["what was written here", '<p data-pm-slice="1 1 []">a</p><p>b</p>', "a|b"],
  [
    "blanks between formats",
    `<p style="${engine}">a<span class="Apple-converted-space">\u00a0</span><b>b</b></p>`,
    "a b",
  ],
])("pasted text keeps %s", (_, html, zeilen) => {
  const { doc } = probeeditor({
    extensions: [StarterKit.configure({ codeBlock: false }), Zeilenende],
    content: einzufuegen(html),
  }).state;
  const gelesen: string[] = [];
  doc.descendants((n) => void (n.isTextblock && gelesen.push(n.textBetween(0, n.content.size, "", "|"))));
  expect(gelesen.join("|").replaceAll("\u00a0", "_")).toBe(zeilen);
});

it.each([
  ["of a dark window", "rgb(230, 231, 235)", ""],
  ["that somebody chose", "rgb(179, 38, 30)", "color: rgb(179, 38, 30)"],
])("a colour %s", (_, farbe, stil) => {
  const engine = `caret-color: ${farbe}; color: ${farbe}; font-family: Arial, &quot;A B&quot;, serif; font-size: 14px;`;
  const { body } = new DOMParser().parseFromString(
    einzufuegen(`<span style="${engine}">a</span>`),
    "text/html",
  );
  expect(body.querySelector("span")?.getAttribute("style") ?? "").toBe(stil);
});

it.each([
  [false, ""],
  [true, "font-family: Arial; font-size: 10pt"],
])("a signature keeps the typeface it was copied with, and a letter has its own: %s", (mitSchrift, stil) => {
  const html = '<p style="font-family: Arial; font-size: 10pt">Anna Berg</p>';
  const { body } = new DOMParser().parseFromString(einzufuegen(html, mitSchrift), "text/html");
  expect(body.querySelector("span")?.getAttribute("style") ?? "").toContain(stil);
  expect(body.innerHTML.includes("Arial")).toBe(mitSchrift);
});

it("what is copied has all its lines in plain text as well", () => {
  const { doc } = probeeditor({
    extensions: [StarterKit, Insel],
    content:
      "<p>a<br>b</p><p></p><ul><li><p>c</p><ol start='3'><li><p>d</p><p>e</p></li><li><p>f</p></li></ol></li><li><p>g</p></li></ul>" +
      "<table><tr><td>h</td><td>i</td></tr><tr><td>j</td></tr></table><blockquote data-qd-zitat=''><p>k</p><p>l</p></blockquote>",
  }).state;
  expect(alsZeilen(doc.slice(0)).replaceAll("\n", "|")).toBe("a|b||- c|3. d|e|4. f|- g|h i|j|k|l");
});

it.each([
  ["highlighted by name", '<span style="background:yellow">a</span>', "yellow"],
  ["an office program's red", '<p><font color="#c9211e">a</font></p>', "color: rgb(201, 33, 30)"],
  ["a red paragraph", '<p style="color: red">a <b>b</b></p>', "color: red"],
  ["a black one", '<p style="color: black">a</p>', null],
  ["a pale one", '<p style="color: #b5cea8">a</p>', "color: rgb(181, 206, 168)"],
  ["… of a dark page", '<div style="background-color: #1e1e1e"><p style="color: #b5cea8">a</p></div>', null],
  ["struck out", '<ul><li style="text-decoration: line-through red">a</li></ul>', "line-through"],
])("letters stay %s", (_, html, stil) => {
  const { body } = new DOMParser().parseFromString(einzufuegen(html), "text/html");
  const span = body.querySelector("span[style]");
  if (stil === null) expect(span).toBeNull();
  else expect(span?.getAttribute("style")).toContain(stil);
});

it("a list that an office program counts by letters keeps them", () => {
  const punkt = (was: string) => `<p><span>${was}<span>&nbsp;&nbsp;&nbsp; </span></span>x</p>`;
  expect(einzufuegen(punkt("b)") + punkt("c)"))).toMatch(
    /^<ol type="a" start="2"><li>.*x<\/li><li>.*x<\/li><\/ol>$/,
  );
});

it.each([
  ["a remark between them", "<ol><li>a</li><div>b</div><li>c</li></ol>", "1 ab|2 c"],
  ["a list between them", "<ol start='4'><li>a</li><ul><li>b</li></ul><li>c</li></ol>", "4 ab|5 c"],
])("the points of a pasted list keep their numbers, with %s", (_, html, punkte) => {
  const { body } = new DOMParser().parseFromString(einzufuegen(html), "text/html");
  const liste = body.querySelector("ol")!;
  const zahlen = nummern(liste);
  expect([...liste.children].map((li, i) => `${zahlen[i]} ${li.textContent}`).join("|")).toBe(punkte);
  expect(liste.querySelector(":scope > :not(li)")).toBeNull();
});
