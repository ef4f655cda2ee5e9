import { describe, expect, it } from "vitest";
import { bereinigen } from "./reinigen";

const PNG = "data:image/png;base64,AAAA";

describe("HTML for the editors", () => {
  it.each([
    ["drops scripts with their text", "a<script>b</script>", "a"],
    [
      "makes plain ones of unknown elements",
      '<search class="x">a<o:p></o:p></search><neu style="color: red">b</neu><details>c</details>',
      '<div>a</div><span style="color: red">b</span><div>c</div>',
    ],
    [
      "keeps what stands in lines of its own there",
      '<section>10</section><span style="display: block">5 Tage</span><h5>a</h5><center>b</center><dl><dt>c</dt><dd>d</dd></dl>',
      '<section>10</section><span style="display: block">5 Tage</span><h5>a</h5><center>b</center><dl><dt>c</dt><dd>d</dd></dl>',
    ],
    [
      "keeps what has its own place or size apart and there",
      '<b style="position: absolute; left: 9px">12</b><i style="position: absolute">5</i><td style="font-size: 0"><u style="font: 14px Arial">a</u><font size="3">b</font></td>',
      '<b style="left: 9px; display: block;">12</b><i style="display: block;">5</i><u style="font: 14px Arial">a</u><font size="3">b</font>',
    ],
    [
      "keeps what is raised or lowered in its line",
      '10<span style="position:relative;top:-6.0pt">6</span> Pa<sup style="position:relative;bottom:.5em">2</sup><b style="position:relative;top:0">c</b><p style="position:relative;top:-9px">d</p>',
      '10<span style="top: -6pt; vertical-align: 6pt;">6</span> Pa<sup style="bottom: 0.5em; vertical-align: 0.5em;">2</sup><b style="top:0">c</b><p style="top:-9px">d</p>',
    ],
    [
      "keeps a word beside its box",
      '<div style="position:relative;margin-left:150px"><span style="position:absolute;left:-120px">Datum</span>4. Mai</div>',
      '<div style="margin-left:150px"><span style="left: -120px; display: block;">Datum</span>4. Mai</div>',
    ],
    [
      "keeps lines that hang out of their indent",
      '<p style="margin-left: 141.6pt; text-indent: -141.6pt">Datum: 4. Mai</p><p style="text-indent: -9999px">a</p>',
      '<p style="margin-left: 141.6pt; text-indent: -141.6pt">Datum: 4. Mai</p>',
    ],
    [
      "keeps tables, which are as high as what is in them",
      '<table style="height:1px;overflow:hidden"><tr style="height:0;overflow:hidden"><td>a</td></tr></table><div style="height:1px;overflow:hidden">b</div>',
      '<table style="height:1px; overflow:hidden"><tbody><tr style="height:0; overflow:hidden"><td>a</td></tr></tbody></table>',
    ],
    [
      "gives white letters a ground in place of one that it doesn't know",
      '<p style="background: var(--a); color: #fff">a</p><b style="display: var(--b)">c</b>',
      '<p style="background: none; color: rgb(255, 255, 255); background-color: rgb(95, 98, 108);">a</p><b>c</b>',
    ],
    [
      "keeps the columns of a grid, unless they are too many, and what is higher than none",
      '<p style="display:grid;grid-template-columns:2fr 1fr">a</p><p style="grid-column:999">b</p><p style="height:0;min-height:20px;overflow:hidden">c</p>',
      '<p style="display:grid; grid-template-columns:2fr 1fr">a</p><p>b</p><p style="height:0; min-height:20px; overflow:hidden">c</p>',
    ],
    [
      "keeps how lists count",
      '<ol type="a" start="7" style="list-style-type: lower-alpha"><li value="9">a</li></ol>',
      '<ol type="a" start="7" style="list-style-type: lower-alpha"><li value="9">a</li></ol>',
    ],
    [
      "keeps the way to a drive that others reach",
      String.raw`<a href="file:///\\srv02\Vertrieb\a.docx">a</a><a href="\\srv02\b">b</a>`,
      String.raw`<a href="file:///\\srv02\Vertrieb\a.docx">a</a><a href="\\srv02\b">b</a>`,
    ],
    [
      "keeps where links lead, or at least says it",
      String.raw`<a href="X:\Plan\a.pdf">a</a><a href="ftp://a.example">b</a><a href="www.a.example">c</a><a href="onenote:https://a.example">d</a><a href="x-apple-data-detectors://1">e</a><a href="//f.example">f</a><a href="webcal://g.example">g</a><a href="javascript:x('https://h')">h</a>`,
      String.raw`<a href="X:\Plan\a.pdf">a</a><a href="ftp://a.example">b</a><a href="https://www.a.example">c</a><a>d &lt;onenote:https://a.example&gt;</a><a>e</a><a href="https://f.example">f</a><a>g &lt;webcal://g.example&gt;</a><a>h</a>`,
    ],
    [
      "keeps what formulas say",
      "<math><mi>x</mi><mo>=</mo><mfrac><mn>1</mn><mn>2</mn></mfrac></math>",
      "x = 1/2",
    ],
    [
      "keeps the words of drawings, and only those that one sees",
      "<svg><defs><style>.a{fill:#036}</style><title>b</title></defs><rect/><text>Nord <tspan>8</tspan></text><g style='display:none'><text>c</text></g></svg>",
      "Nord 8",
    ],
    [
      "keeps the mark of a quotation",
      "<blockquote data-qd-zitat onclick=x>a</blockquote>",
      '<blockquote data-qd-zitat="">a</blockquote>',
    ],
    ["keeps embedded images", `<img src="${PNG}">`, `<img src="${PNG}">`],
    [
      "keeps a ground that the letter brought along",
      `<p style="background-image: url('${PNG}'); color: red">a</p><table background="${PNG}"><tr><td background="https://a.example">b</table><p style="background: url('${PNG}'), url(https://a.example)">c</p>`,
      `<p style="background-image: url('${PNG}'); color: red">a</p><table background="${PNG}"><tbody><tr><td>b</td></tr></tbody></table><p style="background: url('${PNG}'), none">c</p>`,
    ],
    ["refuses embedded data in links", `<a href="${PNG}">a</a>`, "<a>a</a>"],
    ["refuses embedded SVG", '<img src="data:image/svg+xml;base64,AAAA">', "<img>"],
    ["sees through control characters", '<a href="\u0001java&#10;script:x">a</a>', "<a>a</a>"],
    ["refuses relative addresses", '<a href="/x">a</a>', "<a>a</a>"],
    [
      "keeps harmless styles only",
      '<p style="color: red; position: absolute">a</p>',
      '<p style="color: red">a</p>',
    ],
    [
      "keeps a ground, but no picture in it",
      '<p style="background:yellow; width: 9px">a</p><p style="background: URL(x) #036 no-repeat">b</p>',
      '<p style="background:yellow; width: 9px">a</p><p style="background: none #036 no-repeat">b</p>',
    ],
    [
      "gives white letters a ground that lay on a picture",
      '<p style="background: url(x)"><b style="color:#fff">a</b></p><p style="background: url(x)">b</p>',
      '<p style="background: none; background-color: rgb(95, 98, 108);"><b style="color:#fff">a</b></p><p style="background: none">b</p>',
    ],
    [
      "keeps the colours of the whole page",
      '<body bgcolor="#003366" text="white"><p>a</p></body>',
      '<div bgcolor="#003366" style="background-color: rgb(0, 51, 102); color: white"><p>a</p></div>',
    ],
    ["keeps what is struck out", "<del>9</del> 10", "<del>9</del> 10"],
    [
      "drops what isn't shown",
      `<p style="color: red; display: none">a</p><i hidden>b</i><div style="height:0px;overflow:hidden">c</div>
       <p style="opacity: 0">d</p><p style="text-indent: -9999px">e</p><p style="display:none!important;display:block">f</p>
       <span style="visibility: hidden">g<b style="visibility: visible">h</b></span><i style="font-size:0">i</i>
       <b style="position:absolute;left:-9999px">j</b><b style="position:absolute;height:1px;overflow:hidden">k</b>
       <b style="position:absolute;clip:rect(1px, 1px, 1px, 1px)">l</b>
       <img src="https://a.example/?wer" width="1" height="1"><img src="https://a.example/?wer" style="width:0;height:1px">`.replace(
        /\n\s*/g,
        "",
      ),
      '<span style="visibility: hidden"><b style="visibility: visible">h</b></span><i style="font-size:0"></i>',
    ],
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
      "margin-top: -90px",
      "margin: calc(1px - 90px) 0 0",
      "-webkit-margin-before: -90px",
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
        /position|index|-90|scale|translate|anim|--|var|expr|url|set|bind|cursor/i,
      );
    }
  });
});
