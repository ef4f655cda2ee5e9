// Runs beside the window, which reading a large picture would hold up for seconds.

export interface Mass {
  breite: number;
  hoehe: number;
}

export interface Auftrag {
  bild: Blob;
  /** The longer side of the answer has no more pixels than this. */
  hoechstens: number;
  /** How large it is, where that is known. That saves half of the time. */
  mass?: Mass | undefined;
}

/** That is how a picture comes whose file ends too early. */
function istLeer(bild: ImageBitmap): boolean {
  const streifen = 64; // mostly the first one has something in it
  const stift = new OffscreenCanvas(bild.width, streifen).getContext("2d")!;
  for (let y = 0; y < bild.height; y += streifen) {
    stift.drawImage(bild, 0, -y);
    const { data } = stift.getImageData(0, 0, bild.width, streifen);
    if (new Uint32Array(data.buffer).some((punkt) => punkt !== 0)) return false;
  }
  return true;
}

function passend({ breite, hoehe }: Mass, hoechstens: number): ImageBitmapOptions {
  const teil = Math.min(1, hoechstens / Math.max(breite, hoehe));
  const seite = (laenge: number) => Math.max(1, Math.round(laenge * teil));
  return { resizeWidth: seite(breite), resizeHeight: seite(hoehe), resizeQuality: "medium" };
}

addEventListener("message", async ({ data: { bild, hoechstens, mass } }: MessageEvent<Auftrag>) => {
  try {
    const klein = mass
      ? await createImageBitmap(bild, passend(mass, hoechstens))
      : await createImageBitmap(bild).then((ganz) =>
          createImageBitmap(ganz, passend({ breite: ganz.width, hoehe: ganz.height }, hoechstens)),
        );
    postMessage(istLeer(klein) ? null : klein, { transfer: [klein] });
  } catch {
    postMessage(null);
  }
});
