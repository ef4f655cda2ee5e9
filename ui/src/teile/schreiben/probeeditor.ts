import { Editor, type EditorOptions } from "@tiptap/react";
import { onTestFinished } from "vitest";

/** An editor for a test. One that stayed would read the page after the test has taken it away. */
export function probeeditor(optionen: Partial<EditorOptions>): Editor {
  const editor = new Editor(optionen);
  onTestFinished(() => editor.destroy());
  return editor;
}
