import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { frage } from "../../teile/Dialog";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Nachricht } from "../../typen";
import type { Bezug } from "./stand";

/** Null: this page has never asked for one. */
export const gemerkt = liesSeite<string | null>("spamfilter", null);

/** The address of the spam filter that is connected and takes reports; "" for none. */
export const spamfilter = speicher(gemerkt ?? "");

export function merkeSpamfilter(server: string): void {
  spamfilter.setze(server);
  merkeSeite("spamfilter", server);
}

type Meldung = "report-spam" | "block-sender";

/** The filter takes it for the whole company, and nothing here takes it back. */
const TATEN: Record<Meldung, { ja: string; folge: string; getan: string }> = {
  "report-spam": {
    ja: "Als Spam melden",
    folge: "Der Spamfilter hält dann auch Ähnliches auf.",
    getan: "Als Spam gemeldet.",
  },
  "block-sender": {
    ja: "Absender blockieren",
    folge: "Von dort kommt dann in der ganzen Firma nichts mehr an.",
    getan: "Absender blockiert.",
  },
};

export async function meldeSpam(
  { id, konto, subject, fromEmail }: Bezug & Pick<Nachricht, "subject" | "fromEmail">,
  action: Meldung,
): Promise<void> {
  const { ja, folge, getan } = TATEN[action];
  const text = `„${subject || "(ohne Betreff)"}“ ist von ${fromEmail}. ${folge} Hier lässt sich das nicht zurücknehmen.`;
  if ((await frage({ titel: `${ja}?`, text, ja, gefahr: true })) !== "ja") return;
  try {
    await befehle.smtp_mail_feedback({ id, konto, action });
    melde(getan);
  } catch (e) {
    meldeFehler(e);
  }
}
