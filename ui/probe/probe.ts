import type { IncomingMessage, ServerResponse } from "node:http";
import type { Plugin } from "vite";
import { rufe } from "./befehle";

async function lies(anfrage: IncomingMessage): Promise<string> {
  const teile: Buffer[] = [];
  for await (const teil of anfrage) teile.push(teil as Buffer);
  return Buffer.concat(teile).toString("utf8");
}

async function antworte(anfrage: IncomingMessage, antwort: ServerResponse): Promise<void> {
  const name = new URL(anfrage.url ?? "/", "http://x").pathname.slice(1);
  const ergebnis = await rufe(name, JSON.parse((await lies(anfrage)) || "{}") as Record<string, unknown>);
  antwort.statusCode = "ok" in ergebnis ? 200 : 400;
  antwort.setHeader("Content-Type", "application/json");
  antwort.end(JSON.stringify("ok" in ergebnis ? ergebnis.ok : ergebnis.err));
}

/**
 * Answers the calls of the page from a made-up mailbox, so that the interface can be
 * worked on without the program. Only `npm run probe` uses it.
 */
export function probe(): Plugin {
  const mitte = (anfrage: IncomingMessage, antwort: ServerResponse) => void antworte(anfrage, antwort);
  return {
    name: "probe",
    configureServer: (server) => void server.middlewares.use("/aufruf", mitte),
    configurePreviewServer: (server) => void server.middlewares.use("/aufruf", mitte),
  };
}
