import type { DragEvent } from "react";
import type { Post } from "./aendern";

export type Gezogen =
  { art: "nachricht"; post: Post } | { art: "ordner"; id: string; geschwister: readonly string[] };

// While something is dragged the browser hides its data from the places it passes over.
let stueck: Gezogen | null = null;

export function ziehe(e: DragEvent, was: Gezogen): void {
  stueck = was;
  e.dataTransfer.effectAllowed = "move";
  e.dataTransfer.setData("text/plain", "");
  addEventListener("dragend", () => (stueck = null), { once: true });
}

export function gezogen(): Gezogen | null {
  return stueck;
}
