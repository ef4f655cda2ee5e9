// @vitest-environment jsdom
import { getSchema } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { textAusHtml } from "../../grund/text";
import { Insel } from "./insel";
import { alsDokument, schneide, WIE_GESCHRIEBEN } from "./stueckweise";

const zeilen = (vor: string, nach: string) =>
  Array.from({ length: 100 }, (_, i) => `${vor}Prüfbericht ${i}${nach}`).join("");

it.each([
  ["paragraphs", zeilen("<p>", "</p>\n")],
  ["lines of a paragraph", `<p>Alle:<br>${zeilen("", "<br>")}</p><p>Ende</p>`],
  ["lines without one", zeilen("", "<br>")],
  [
    "lines deep within",
    `<div><div><b><i>${zeilen("", "<br>")}</i></b>Ende</div>Danach</div><p>Ganz am Ende</p>`,
  ],
  ["a quotation", `<p>Ja</p><blockquote>${zeilen("<p>", "</p>")}</blockquote><p>Nein</p>`],
])("a long text of %s loses nothing in its pieces", (_, html) => {
  const stuecke = [];
  for (let rest = html; rest;) {
    const stueck = schneide(rest, 700);
    stuecke.push(stueck.anfang);
    rest = stueck.rest;
  }
  expect(stuecke.length).toBeGreaterThan(2);
  expect(stuecke.map(textAusHtml).join("\n").split(/\n+/)).toEqual(textAusHtml(html).split(/\n+/));
});

it("a table stays whole", () => {
  const html = `<p>a</p><table>${zeilen("<tr><td>", "</td></tr>")}</table><p>b</p>`;
  expect(schneide(html, 700).anfang).toContain("Prüfbericht 99");
});

it.each([{}, WIE_GESCHRIEBEN])("a line break parts words, not blocks", (wie) => {
  const html =
    "<p><b>12</b>\n<i>5 Tage</i></p>\n<ul>\n<li>\n  <p>a</p>\n</li>\n</ul>\n<div data-qd-zitat><b>8</b>\n<b>12</b></div>";
  const { content } = alsDokument(html, getSchema([StarterKit, Insel]), wie);
  expect(content.content.map((c) => c.textContent.replace("\n", " "))).toEqual(["12 5 Tage", "a", ""]);
  expect(content.lastChild!.attrs.html).toBe("<b>8</b>\n<b>12</b>");
});
