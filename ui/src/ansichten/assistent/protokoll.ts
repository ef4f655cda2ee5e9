// What the program notes in the conversation: a change that was made without a question, or that came to nothing.

import { istObjekt, liesJson } from "./bloecke";
import { werkzeugname } from "./werkzeuge";

export interface Getanes {
  /** "Aufgabe anlegen: „Steuer“" */
  name: string;
  argumente: unknown;
  /** Why it was not done; null: it was. */
  grund: string | null;
  /** What can't be expected of it. */
  hinweis: string | null;
  /** It has changed nothing: a company's system got these words. */
  gefragt: boolean;
}

export function benenne(werkzeug: string, was: unknown, argumente: unknown): string {
  return (
    werkzeugname(werkzeug, argumente) + (typeof was === "string" && was.trim() ? `: „${was.trim()}“` : "")
  );
}

/** What nobody may miss among many changes: what came to nothing, and what has left the house. */
export function stehtFuerSich(text: string): boolean {
  const g = liesGetanes(text);
  return Boolean(g?.grund || g?.gefragt);
}

/** Null: no note but a text, such as after a clean-up. */
export function liesGetanes(text: string): Getanes | null {
  const g = liesJson(text);
  if (!istObjekt(g) || typeof g.werkzeug !== "string") return null;
  // Whatever changes something there has a card.
  const gefragt = g.werkzeug.startsWith("anbindung.") && typeof g.grund !== "string";
  return {
    name: (gefragt ? "Gefragt: " : "") + benenne(g.werkzeug, g.was, g.argumente),
    argumente: g.argumente,
    grund: typeof g.grund === "string" ? g.grund : null,
    hinweis: typeof g.hinweis === "string" ? g.hinweis : null,
    gefragt,
  };
}
