// Runs beside the window, which reading a large picture would hold up for seconds.

export interface Auftrag {
  bild: Blob;
  /** The longer side of the answer has no more pixels than this. */
  hoechstens: number;
}

/** That is how a picture comes whose file ends too early. */
function istLeer(bild: ImageBitmap): boolean {
  const stift = new OffscreenCanvas(bild.width, bild.height).getContext("2d")!;
  stift.drawImage(bild, 0, 0);
  const { data } = stift.getImageData(0, 0, bild.width, bild.height);
  return new Uint32Array(data.buffer).every((punkt) => punkt === 0);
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
    postMessage(istLeer(klein) ? null : klein, { transfer: [klein] });
  } catch {
    postMessage(null);
  }
});
