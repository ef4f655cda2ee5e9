// Where the user goes stands on the screen first. What it asks the program for goes out after that.

let kommendes: Promise<void> | null = null;

/** The picture that was announced and isn't there yet. */
export const kommendesBild = (): Promise<void> | null => kommendes;

/** Announces a picture that nothing may hold up. The promise ends when it is there. */
export function erstDasBild(): Promise<void> {
  kommendes ??= new Promise<void>((da) => {
    requestAnimationFrame(() => setTimeout(da));
    setTimeout(da, 100); // nothing is painted in a window that nobody sees
  }).then(() => void (kommendes = null));
  return kommendes;
}

// A page that goes has no other picture, and must still say what was typed in it.
addEventListener("beforeunload", () => (kommendes = null));
