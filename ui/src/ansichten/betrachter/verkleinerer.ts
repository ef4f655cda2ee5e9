// Runs beside the window, which reading a large picture would hold up for seconds.

export interface Auftrag {
  bild: Blob;
  /** The longer side of the answer has no more pixels than this. */
  hoechstens: number;
}

addEventListener("message", async ({ data: { bild, hoechstens } }: MessageEvent<Auftrag>) => {
  try {
    const ganz = await createImageBitmap(bild);
    const teil = Math.min(1, hoechstens / Math.max(ganz.width, ganz.height));
    const seite = (laenge: number) => Math.max(1, Math.round(laenge * teil));
    const klein = await createImageBitmap(ganz, {
      resizeWidth: seite(ganz.width),
      resizeHeight: seite(ganz.height),
      resizeQuality: "medium",
    });
    postMessage(klein, { transfer: [klein] });
  } catch {
    postMessage(null);
  }
});
