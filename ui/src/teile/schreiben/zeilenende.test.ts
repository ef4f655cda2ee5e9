import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { probeeditor } from "./probeeditor";
import { Zeilenende } from "./zeilenende";

it.each([
  ["an empty line", "<p>a</p><p><br></p><p>b</p>", "<p>a</p><p></p><p>b</p>"],
  ["one of another program", "<div>a</div><div><b><br></b></div><div>b</div>", "<p>a</p><p></p><p>b</p>"],
  ["lines of one paragraph", "<p>a<br><b>b<br></b>c<br><br></p>", "<p>a<br><strong>b<br></strong>c<br></p>"],
])("%s stays as high as it was", (_, content, steht) => {
  expect(probeeditor({ extensions: [StarterKit, Zeilenende], content }).getHTML()).toBe(steht);
});
