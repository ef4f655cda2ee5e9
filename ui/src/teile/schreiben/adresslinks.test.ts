import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { Adresslinks } from "./adresslinks";
import { probeeditor } from "./probeeditor";

it.each([
  ["Siehe www.a.example. ", "www.a.example → https://www.a.example"],
  ["(https://a.example/x?y=1), ", "https://a.example/x?y=1 → https://a.example/x?y=1"],
  ["Auf bahn.de/plan, ", "bahn.de/plan → https://bahn.de/plan"],
  ["an eva@a.example; ", "eva@a.example → mailto:eva@a.example"],
  ["Dr.med. ", ""],
  ["gekommen.So, ", ""],
  ["noch www.a.exam", ""],
])("makes links of what is typed: %s", (text, erwartet) => {
  const editor = probeeditor({
    extensions: [StarterKit.configure({ link: { autolink: false } }), Adresslinks],
    content: "<p></p>",
  });
  for (const zeichen of text) editor.view.dispatch(editor.state.tr.insertText(zeichen));
  const links = new DOMParser().parseFromString(editor.getHTML(), "text/html").querySelectorAll("a");
  expect([...links].map((a) => `${a.textContent} → ${a.getAttribute("href")}`).join()).toBe(erwartet);
});
