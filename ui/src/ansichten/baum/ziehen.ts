import type { DragEvent } from "react";
import type { Post } from "../post/aendern";
import "./ziehen.css";

export type Gezogen =
  | { art: "nachricht"; post: Post }
  | { art: "ordner"; id: string; geschwister: readonly string[] }
  /** A contact, a task or a note, by its key in what holds them. */
  | { art: "eintrag"; bestand: object; kennung: string };

// While something is dragged the browser hides its data from the places it passes over.
let stueck: Gezogen | null = null;

/** What follows the pointer. WebKit would show another row: it overlooks how the list places them. */
function bild(text: string): HTMLElement {
  const zettel = document.createElement("div");
  zettel.className = "qd-ziehbild";
  zettel.textContent = text;
  document.body.append(zettel);
  // The browser takes its picture right after this event.
  setTimeout(() => zettel.remove());
  return zettel;
}

export function ziehe(e: DragEvent, was: Gezogen, name: string): void {
  stueck = was;
  e.dataTransfer.effectAllowed = "move";
  e.dataTransfer.setData("text/plain", "");
  e.dataTransfer.setDragImage(bild(name), -10, -6);
  addEventListener("dragend", () => (stueck = null), { once: true });
}

export function gezogen(): Gezogen | null {
  return stueck;
}
