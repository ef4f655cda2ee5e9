import { BackgroundColor, Color, FontFamily, FontSize, TextStyle } from "@tiptap/extension-text-style";
import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { bereinigen } from "../../grund/reinigen";
import { Absatzform } from "./absatzform";
import { mailtext } from "./ausgabe";
import { fortzusetzen } from "./fortsetzen";
import { Insel } from "./insel";
import { probeeditor } from "./probeeditor";

const geoeffnet = (html: string) =>
  probeeditor({
    extensions: [StarterKit, TextStyle, Color, FontFamily, FontSize, BackgroundColor, Absatzform, Insel],
    content: fortzusetzen(bereinigen(html)),
  });
/** What comes out of a draft that is opened and saved. */
const gespeichert = (html: string) =>
  mailtext(geoeffnet(html))
    .replaceAll("\n", "")
    .replace(/^<div[^>]*>|<\/div>$/g, "");

it("a draft of this program is the same after it was opened and saved", () => {
  const brief =
    `<p>Guten Tag,</p><p></p><p>siehe <strong>unten</strong>.</p><ol type="a" start="3"><li><p>c</p></li></ol>
    <blockquote><p>selbst zitiert</p></blockquote><table><tbody><tr><td><p>10</p></td></tr></tbody></table>
    <div data-qd-zitat="signatur"><p>Eva</p><p>Vertrieb</p></div><p>Am 3. Mai schrieb Max:</p>
    <blockquote data-qd-zitat><pre>a   b</pre><p>Wann?</p><p>Wo?</p></blockquote>`.replace(/\n\s*/g, "");
  const einmal = gespeichert(brief);
  expect(einmal).toContain("a   b");
  expect(
    gespeichert(`<div style="font-family: Calibri, Arial, sans-serif; font-size: 11pt">${einmal}</div>`),
  ).toBe(einmal);
});

it("a draft that was begun elsewhere keeps what the editor has no buttons for", () => {
  const html = `<div dir="ltr">Hallo Max,<div><span style="background-color:yellow">Montag</span> passt.</div>
    <div style="margin-left:40px">mit Einzug</div><div style="text-align: center"><mark>mittig</mark></div>
    <div style="border: 1px solid red; padding: 4px">im Kasten</div><br>
    <div class="quote">Am 3. Mai schrieb Max:<br><blockquote style="margin:0 0 0 .8ex;border-left:1px solid #ccc"><div
    style="color:red">Geht <i>Montag</i>?</div><section>Oder Dienstag?</section></blockquote></div></div>`;
  const danach = gespeichert(html);
  expect(danach).toContain('<span style="background-color: yellow">Montag</span> passt.');
  expect(danach).toMatch(/<p style="margin: 0; margin-left: ?40px">mit Einzug/);
  expect(danach).toMatch(
    /<p style="margin: 0; text-align: center"><span style="background-color: yellow">mittig/,
  );
  expect(danach).toMatch(/<div style="border: 1px solid red; padding: 4px">im Kasten/);
  expect(danach).toMatch(
    /<blockquote data-qd-zitat="" style="[^"]*border-left[^"]*"><div style="color:red">Geht <i>Montag<\/i>\?<\/div><div>Oder/,
  );
});

it("whole paragraphs of a draft keep their colour, size and font", () => {
  const danach = gespeichert(
    `<div style="font-size:12pt;color:rgb(200,38,19)">Antwort in Rot</div><ul><li style="color:red">so</li></ul>
    <font size="5">groß</font><p style="font-family:'Times New Roman',serif">alt</p><font face="Georgia">neu</font>`,
  );
  expect(danach).toMatch(/<span style="[^"]*color: rgb\(200, 38, 19\)[^"]*">Antwort in Rot/);
  expect(danach).toMatch(/<span style="[^"]*font-size: 12pt[^"]*">Antwort in Rot/);
  expect(danach).toMatch(/<span style="color: red">so/);
  expect(danach).toMatch(/<span style="font-size: 24px">groß/);
  expect(danach).toMatch(/<span style="font-family: &quot;Times New Roman&quot;, ?serif">alt/);
  expect(danach).toMatch(/<span style="font-family: Georgia">neu/);
});
