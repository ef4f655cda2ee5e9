import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { melde } from "../../teile/Meldungen";
import type { Bezug } from "./liste";

/** Whether the plugin is there that passes reports on to the spam filter. */
export const spamfilter = speicher(false);

export async function sucheSpamfilter(): Promise<void> {
  const plugins = await befehle.plugin_liste().catch(() => []);
  spamfilter.setze(plugins.some((p) => p.kennung === "sperr-werk"));
}

export async function meldeSpam({ id, konto }: Bezug, action: "report-spam" | "block-sender"): Promise<void> {
  try {
    await befehle.smtp_mail_feedback({ id, konto, action });
    melde("Gemeldet.");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
}
