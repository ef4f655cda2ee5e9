import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Bezug } from "./stand";

/** Null: this page has never asked for one. */
export const gemerkt = liesSeite<string | null>("spamfilter", null);

/** The address of the spam filter that is connected and takes reports; "" for none. */
export const spamfilter = speicher(gemerkt ?? "");

export function merkeSpamfilter(server: string): void {
  spamfilter.setze(server);
  merkeSeite("spamfilter", server);
}

export async function meldeSpam({ id, konto }: Bezug, action: "report-spam" | "block-sender"): Promise<void> {
  try {
    await befehle.smtp_mail_feedback({ id, konto, action });
    melde(action === "block-sender" ? "Absender blockiert." : "Als Spam gemeldet.");
  } catch (e) {
    meldeFehler(e);
  }
}
