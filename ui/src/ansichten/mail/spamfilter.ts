import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { melde } from "../../teile/Meldungen";
import type { Bezug } from "./liste";

/**
 * The address of the spam filter that is connected and takes reports; "" for none. Remembered, so that no start
 * has to ask it.
 */
export const spamfilter = speicher(liesSeite("spamfilter", ""));

export function merkeSpamfilter(server: string): void {
  spamfilter.setze(server);
  merkeSeite("spamfilter", server);
}

export async function meldeSpam({ id, konto }: Bezug, action: "report-spam" | "block-sender"): Promise<void> {
  try {
    await befehle.smtp_mail_feedback({ id, konto, action });
    melde("Gemeldet.");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
}
