import { flushSync } from "react-dom";
import { findeGezeigtes } from "./tasten";

/**
 * Where there is room for a list or for what was chosen in it, "Zur Liste" stands there as long as the list doesn't.
 * This is for whoever wants something of the list.
 */
export function holeListe(): void {
  const zurueck = findeGezeigtes(".qd-mail-zurueck, .qd-rahmen-zurueck");
  if (zurueck?.offsetParent) flushSync(() => zurueck.click());
}
