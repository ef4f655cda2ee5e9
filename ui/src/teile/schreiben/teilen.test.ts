import { expect, it } from "vitest";
import { teileBei } from "./teilen";

it.each([
  ["<p>Wann?</p><p>Wer?</p>", "Wann?", ["<p>Wann?</p>", "<p>Wer?</p>"]],
  ["<div>Wann?<br>Wer?<br></div>", "Wann?", ["<div>Wann?</div>", "<div>Wer?<br></div>"]],
  [
    "<p>Drei:</p><ol><li>Wann?</li><li>Wer?</li><li>Wo?</li></ol>",
    "Wann?",
    ["<p>Drei:</p><ol><li>Wann?</li></ol>", '<ol start="2"><li>Wer?</li><li>Wo?</li></ol>'],
  ],
  [
    "<div><ol><li>Wann?</li><li>Wer?</li></ol></div><ol><li>Wo?</li></ol>",
    "Wer?",
    ["<div><ol><li>Wann?</li><li>Wer?</li></ol></div>", "<ol><li>Wo?</li></ol>"],
  ],
  [
    '<ol><li value="5">Wann?</li><li>Wer?</li><li value="10">Wo?</li><li>Wie?</li></ol>',
    "Wo?",
    [
      '<ol><li value="5">Wann?</li><li>Wer?</li><li value="10">Wo?</li></ol>',
      '<ol start="11"><li>Wie?</li></ol>',
    ],
  ],
  ["<p>Wann?</p><p>Wer?</p>", "Wer?", ["<p>Wann?</p><p>Wer?</p>", ""]],
  ["<p>Wann und wer?</p>", "Wann", ["<p>Wann</p>", "<p> und wer?</p>"]],
])("cuts %s behind %s", (html, bis, erwartet) => {
  const inhalt = document.createElement("blockquote");
  inhalt.innerHTML = html;
  const texte = document.createTreeWalker(inhalt, NodeFilter.SHOW_TEXT);
  while (texte.nextNode() && !texte.currentNode.nodeValue!.startsWith(bis));
  expect(teileBei(inhalt, texte.currentNode, bis.length)).toEqual(erwartet);
});
