import { gemerkt } from "../../post/spamfilter";

/**
 * Looks for a connection that this page doesn't remember, once the window stands. Without one the answer comes
 * from the keychain, and no server is asked.
 */
export function sucheSpamfilter(): () => void {
  if (gemerkt !== null) return () => {};
  const uhr = setTimeout(async () => {
    const { ladeSeite } = await import("./filter");
    await ladeSeite("liste").catch(() => {});
  }, 3000);
  return () => clearTimeout(uhr);
}
