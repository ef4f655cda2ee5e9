import { describe, expect, it } from "vitest";
import { bereinigen } from "./reinigen";

const PNG = "data:image/png;base64,AAAA";

describe("HTML for the editors", () => {
  it.each([
    ["drops scripts with their text", "a<script>b</script>", "a"],
    [
      "makes plain ones of other elements",
      '<section class="x">a<o:p></o:p></section><neu style="color: red">b</neu><details>c</details>',
      '<div>a</div><span style="color: red">b</span><div>c</div>',
    ],
    [
      "keeps what stands in lines of its own there",
      'Menge: 10<dl><dt>5 Tage</dt></dl><span style="display: block">a</span><b style="position: absolute">12</b>5<center>b</center>',
      'Menge: 10<div><div>5 Tage</div></div><span style="display: block">a</span><b style="display: block;">12</b>5<center>b</center>',
    ],
    [
      "keeps what lies side by side there",
      '<p style="display: flex; gap: 9px"><i>12</i><i>5 Tage</i></p><p style="float: left">a</p>',
      '<p style="display: flex; gap: 9px"><i>12</i><i>5 Tage</i></p><p style="float: left">a</p>',
    ],
    [
      "keeps lines that hang out of their indent",
      '<p style="margin-left: 141.6pt; text-indent: -141.6pt">Datum: 4. Mai</p>',
      '<p style="margin-left: 141.6pt; text-indent: -141.6pt">Datum: 4. Mai</p>',
    ],
    [
      "keeps how lists count",
      '<ol type="a" start="7" style="list-style-type: lower-alpha"><li value="9">a</li></ol>',
      '<ol type="a" start="7" style="list-style-type: lower-alpha"><li value="9">a</li></ol>',
    ],
    [
      "keeps the way to a drive that others reach",
      String.raw`<a href="file:///\\srv02\Vertrieb\a.docx">a</a><a href="\\srv02\b">b</a><a href="X:\Plan\a.pdf">c</a>`,
      String.raw`<a href="file:///\\srv02\Vertrieb\a.docx">a</a><a href="\\srv02\b">b</a><a href="X:\Plan\a.pdf">c</a>`,
    ],
    [
      "completes addresses, and leaves the words of links that lead to a program",
      `<a href="www.a.example">a</a><a href="//b.example">b</a><a href="onenote:https://a.example">c</a>`,
      '<a href="https://www.a.example">a</a><a href="https://b.example">b</a><a>c</a>',
    ],
    [
      "keeps the mark of a quotation",
      "<blockquote data-qd-zitat onclick=x>a</blockquote>",
      '<blockquote data-qd-zitat="">a</blockquote>',
    ],
    ["keeps embedded images", `<img src="${PNG}">`, `<img src="${PNG}">`],
    ["refuses embedded data in links", `<a href="${PNG}">a</a>`, "<a>a</a>"],
    ["refuses embedded SVG", '<img src="data:image/svg+xml;base64,AAAA">', "<img>"],
    ["sees through control characters", '<a href="\u0001java&#10;script:x">a</a>', "<a>a</a>"],
    ["refuses relative addresses", '<a href="/x">a</a>', "<a>a</a>"],
    [
      "keeps the form that word processors write over several lines",
      `<p style='font-family:"Times New\nRoman",serif;\n background:yellow;color:RGB(1, 2, 3) !important'>a</p>`,
      '<p style="font-family:&quot;Times New Roman&quot;,serif; background:yellow; color:RGB(1, 2, 3) !important">a</p>',
    ],
    [
      "keeps the form of the whole page",
      '<body style="color: white; cursor: none"><p>a</p></body>',
      '<div style="color: white"><p>a</p></div>',
    ],
    [
      "keeps the colour below a picture",
      `<p style="background: #0b3d91 URL(data:image/png;base64,AA==) repeat; color: #fff; background-image: url('x(1).png')">a</p>`,
      '<p style="background: #0b3d91   repeat; color: #fff">a</p>',
    ],
    ["keeps what is struck out", "<del>9</del> 10", "<del>9</del> 10"],
    ["drops what isn't shown", '<p style="color: red; display: none">a</p><i hidden>b</i>', ""],
  ])("%s", (_, roh, rein) => {
    expect(bereinigen(roh)).toBe(rein);
  });

  it("keeps nothing in a style that loads, leaves its place, covers or moves", () => {
    const boese = [
      "position: fixed",
      "POSITION:absolute",
      "pos\\69tion: fixed",
      "posi/**/tion: fixed",
      "z-index: 9",
      'font-family: "a\n;position:fixed;width:9px;b"',
      "font-family: a\u0001\\",
      "width: calc(9px",
      "margin: 0 /*",
      "inset: 0",
      "all: unset",
      "outline: 900px solid",
      "box-shadow: 0 0 0 900px",
      "mix-blend-mode: difference",
      "-webkit-box-reflect: below",
      "transform: scale(9)",
      "-webkit-transform: scale(9)",
      "translate: 0 -90px",
      "animation: a 1s",
      "--a: url(x)",
      "color: var(--a)",
      "width: expression(x())",
      "behavior: url(x)",
      "-moz-binding: url(x)",
      "background: image-set('x' 1x)",
      "list-style: -webkit-image-set('x' 1x)",
      "background: linear-gradient(red, url(x))",
      "cursor: none",
      "font-family: 'a;position:fixed",
    ];
    for (const stil of boese) {
      const rein = bereinigen(`<p style="color: red; ${stil}; top: 0">a</p>`);
      expect(rein, stil).toContain("color: red");
      expect(rein, stil).not.toMatch(
        /position|index|inset|all|line|shadow|blend|reflect|scale|translate|anim|--|var|calc|expr|url|set|bind|cursor|[\\*\n]/i,
      );
    }
  });
});
