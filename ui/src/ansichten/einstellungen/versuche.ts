import { meldeFehler } from "../../teile/Meldungen";

/** Does something and says when it fails. */
export async function versuche(tu: () => Promise<unknown>): Promise<void> {
  try {
    await tu();
  } catch (e) {
    meldeFehler(e);
  }
}
