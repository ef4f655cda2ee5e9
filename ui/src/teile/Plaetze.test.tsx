import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { Plaetze } from "./Plaetze";

test("nothing moves under the mouse, and everything once it has gone or a key is pressed", () => {
  const ort = document.body.appendChild(document.createElement("div"));
  const wurzel = createRoot(ort);
  const zeige = (namen: string) => {
    flushSync(() =>
      wurzel.render(
        <Plaetze als="ul">
          {[...namen].map((name) => (
            <li key={name}>{name}</li>
          ))}
        </Plaetze>,
      ),
    );
    return stehen();
  };
  const stehen = () =>
    [...ort.querySelectorAll("li")].map((li) => (li.closest("[inert]") ? "_" : li.textContent)).join("");
  const geschieht = (art: string, wo: Element) => {
    flushSync(() => wo.dispatchEvent(new Event(art, { bubbles: true })));
    return stehen();
  };
  expect([zeige("abcd"), zeige("bcd")]).toEqual(["abcd", "bcd"]);
  geschieht("pointerover", ort.querySelector("li")!);
  expect([zeige("cd"), zeige("dc"), zeige("dec"), zeige("e")]).toEqual(["_cd", "_cd", "_cde", "___e"]);
  expect(geschieht("pointerover", document.body)).toBe("e");
  geschieht("pointerdown", ort.querySelector("li")!);
  expect([zeige(""), geschieht("keydown", document.body)]).toEqual(["_", ""]);
  wurzel.unmount();
});
