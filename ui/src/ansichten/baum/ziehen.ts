import type { DragEvent } from "react";
import { unter, verfolge } from "../../grund/zeiger";
import type { Post } from "../post/aendern";
import "./ziehen.css";

export type Gezogen =
  | { art: "nachricht"; post: Post }
  | { art: "ordner"; id: string; geschwister: readonly string[] }
  /** A contact, a task or a note, by its key in what holds them. */
  | { art: "eintrag"; bestand: object; kennung: string };

let stueck: Gezogen | null = null;

/** Tells what lies below the mouse what the browser would tell it. True: it was answered. */
function melde(art: string, ziel: Element | null, clientX = -1, clientY = -1): boolean {
  const dataTransfer = new DataTransfer();
  const wie = { bubbles: true, cancelable: true, clientX, clientY, dataTransfer };
  return ziel?.dispatchEvent(new DragEvent(art, wie)) === false;
}

export function ziehe(start: DragEvent, was: Gezogen, name: string): void {
  stueck = was;
  const zettel = document.createElement("div");
  zettel.className = "qd-ziehbild";
  zettel.textContent = name;
  document.body.append(zettel);
  let ziel: Element | null = null;
  /** True: it can be dropped here. */
  const bewege = (e: PointerEvent): boolean => {
    const { clientX: x, clientY: y } = e;
    const bisher = ziel;
    ziel = unter(e);
    zettel.style.transform = `translate(${x + 10}px, ${y + 106}px)`;
    if (ziel !== bisher) {
      melde("dragenter", ziel, x, y);
      melde("dragleave", bisher, x, y);
    }
    return melde("dragover", ziel, x, y);
  };
  verfolge(start, bewege, (wo) => {
    if (wo && bewege(wo)) melde("drop", ziel, wo.clientX, wo.clientY);
    else melde("dragleave", ziel);
    zettel.remove();
    stueck = null;
    melde("dragend", document.body);
  });
}

export function gezogen(): Gezogen | null {
  return stueck;
}
