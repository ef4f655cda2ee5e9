import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { melde } from "../../teile/Meldungen";
import type { Bezug } from "./liste";

/** Whether a spam filter is connected that takes reports. Remembered, so that no start has to ask it. */
export const spamfilter = speicher(liesSeite("spamfilter", false));

export function merkeSpamfilter(verbunden: boolean): void {
  spamfilter.setze(verbunden);
  merkeSeite("spamfilter", verbunden);
}

export async function meldeSpam({ id, konto }: Bezug, action: "report-spam" | "block-sender"): Promise<void> {
  try {
    await befehle.smtp_mail_feedback({ id, konto, action });
    melde("Gemeldet.");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
}
