import { describe, expect, it } from "vitest";
import { bereinigen } from "./reinigen";

const PNG = "data:image/png;base64,AAAA";

describe("HTML for the editors", () => {
  it.each([
    ["drops scripts with their text", "a<script>b</script>", "a"],
    ["keeps the text of unknown elements", '<section class="x">a<b id="y">b</b></section>', "a<b>b</b>"],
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
      "keeps harmless styles only",
      '<p style="color: red; position: absolute">a</p>',
      '<p style="color: red">a</p>',
    ],
    [
      "keeps the colour of a ground in any form",
      '<table><tbody><tr><td style="background:yellow none; width: 9px">a</td><td style="background: none">b</td></tr></tbody></table>',
      '<table><tbody><tr><td style="background-color: yellow; width: 9px">a</td><td>b</td></tr></tbody></table>',
    ],
    ["keeps what is struck out", "<del>9</del> 10", "<del>9</del> 10"],
    [
      "drops what isn't shown",
      '<p style="color: red; display: none">a</p><i hidden>b</i><b style="display:none;display:block">c</b>',
      "<b>c</b>",
    ],
    ["refuses styles that load", '<p style="color: red; background-color: URL(x)">a</p>', "<p>a</p>"],
  ])("%s", (_, roh, rein) => {
    expect(bereinigen(roh)).toBe(rein);
  });
});
