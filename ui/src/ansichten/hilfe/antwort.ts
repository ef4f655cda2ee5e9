import { absatzHtml } from "../../grund/text";
import { verfasse } from "../../teile/fenster";
import type { NachrichtVoll } from "../../typen";

/** Opens a prepared text as the answer to a message. The compose window adds the closing formula. */
export function uebernimmAntwort(
  n: NachrichtVoll,
  konto: string,
  betreff: string,
  text: string,
  /** As which it was saved, too. */
  entwurf = "",
) {
  return verfasse({
    mailId: n.id,
    konto,
    modus: "antwort",
    betreff,
    vorbereitet: entwurf ? { id: entwurf, konto, fassung: "", text } : undefined,
    html: text
      .split(/\n{2,}/)
      .map(absatzHtml)
      .join("<p></p>"),
  });
}
