import { befehle } from "../../befehle";
import { absatzHtml } from "../../grund/text";
import { verfasse } from "../../teile/fenster";
import type { NachrichtVoll } from "../../typen";

/** Opens a prepared text as the answer to a message. The compose window adds the closing formula. */
export async function uebernimmAntwort(n: NachrichtVoll, konto: string, betreff: string, text: string) {
  // It may have become a draft since it was drawn here, and is gone on with there.
  const vermerk = await befehle.entwurf_vermerk({ id: n.id, konto }).catch(() => null);
  return verfasse({
    mailId: n.id,
    konto,
    modus: "antwort",
    betreff,
    vorbereitet: vermerk?.entwurf ? { id: vermerk.entwurf, konto, fassung: "", text } : undefined,
    html: text
      .split(/\n{2,}/)
      .map(absatzHtml)
      .join("<p></p>"),
  });
}
