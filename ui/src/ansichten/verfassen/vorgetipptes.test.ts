import { Editor } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { tippe } from "./useVorgetipptes";

test("what was typed before the letter stood comes before what was typed in it, corrections and all", () => {
  const editor = new Editor({ extensions: [StarterKit], content: "<p>geht es?</p><p>Gruß</p>" });
  let stelle = tippe(editor, "\bHalll\bo 👋\b\n\n", 1);
  stelle = tippe(editor, "\bWie ", stelle);
  expect(editor.getHTML()).toBe("<p>Hallo </p><p>Wie geht es?</p><p>Gruß</p>");
  editor.destroy();
});
