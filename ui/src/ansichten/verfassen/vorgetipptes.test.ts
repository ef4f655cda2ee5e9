import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { probeeditor } from "../../teile/schreiben/probeeditor";
import { aufFelder, tippe } from "./useVorgetipptes";

test("what was typed before the letter stood comes before what was typed in it, corrections and all", () => {
  const editor = probeeditor({ extensions: [StarterKit], content: "<p>geht es?</p><p>Gruß</p>" });
  let stelle = tippe(editor, "\bHalll\bo 👋\b\n\n", 1);
  stelle = tippe(editor, "\bWie ", stelle);
  expect(editor.getHTML()).toBe("<p>Hallo </p><p>Wie geht es?</p><p>Gruß</p>");
});

test("Tab leads from the recipients to the subject and the text, as it does in the letter", () => {
  expect(aufFelder("eva\n")).toEqual(["eva\n"]);
  expect(aufFelder("eva\tPl")).toEqual(["eva", "Pl"]);
  expect(aufFelder("\t\tHallo\n\tdu")).toEqual(["", "", "Hallo\n\tdu"]);
  expect(aufFelder("eva\tPlan\nHallo")).toEqual(["eva", "Plan", "Hallo"]);
});
