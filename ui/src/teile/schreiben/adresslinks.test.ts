import type { Editor } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { Adresslinks } from "./adresslinks";
import { probeeditor } from "./probeeditor";

const beginne = (content: string) =>
  probeeditor({ extensions: [StarterKit.configure({ link: { autolink: false } }), Adresslinks], content });

function tippe(editor: Editor, text: string): void {
  for (const zeichen of text) editor.view.dispatch(editor.state.tr.insertText(zeichen));
}

function links(editor: Editor): string {
  const alle = new DOMParser().parseFromString(editor.getHTML(), "text/html").querySelectorAll("a");
  return [...alle].map((a) => `${a.textContent} → ${a.getAttribute("href")}`).join();
}

it.each([
  ["Siehe www.a.example. ", "www.a.example → https://www.a.example"],
  ["(https://a.example/x?y=1), ", "https://a.example/x?y=1 → https://a.example/x?y=1"],
  ["Auf bahn.de/plan, ", "bahn.de/plan → https://bahn.de/plan"],
  ["an eva@a.example; ", "eva@a.example → mailto:eva@a.example"],
  ["Dr.med. ", ""],
  ["gekommen.So, ", ""],
  ["noch www.a.exam", ""],
])("makes links of what is typed: %s", (text, erwartet) => {
  const editor = beginne("<p></p>");
  tippe(editor, text);
  expect(links(editor)).toBe(erwartet);
});

it.each([
  ["Siehe www.firma.de heute", 18, "com", "www.firma.com → https://www.firma.com"],
  ["An info@firma.de heute", 16, "com", ""],
  ["Siehe www.firma.de heute", 18, "de/plan", "www.firma.de/plan → https://www.firma.de/plan"],
  ['Im <a href="https://www.firma.de">Plan</a> heute', 6, "er", "Pern → https://www.firma.de"],
])("a link leads nowhere else than its corrected address says: %s", (text, ende, neu, erwartet) => {
  const editor = beginne("<p></p>");
  if (text.includes("<")) editor.commands.setContent(text);
  else tippe(editor, text);
  editor.commands.setTextSelection(ende + 1);
  for (let i = 0; i < 2; i++) {
    const { from } = editor.state.selection;
    editor.view.dispatch(editor.state.tr.delete(from - 1, from));
  }
  tippe(editor, neu);
  expect(links(editor)).toBe(erwartet);
});
