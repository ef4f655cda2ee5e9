import { alsBytes } from "../grund/bytes";
import type { Auftrag, Mass } from "./verkleinerer";
import Verkleinerer from "./verkleinerer?worker";

/** The picture with at most so many pixels on its longer side; null when it can't be read. */
export async function verkleinere(
  art: string,
  daten: string,
  hoechstens: number,
  abbruch: AbortSignal,
  mass?: Mass,
): Promise<ImageBitmap | null> {
  abbruch.throwIfAborted();
  const arbeiter = new Verkleinerer();
  try {
    return await new Promise((fertig, gescheitert) => {
      abbruch.addEventListener("abort", () => gescheitert(abbruch.reason as Error));
      arbeiter.onerror = () => fertig(null);
      arbeiter.onmessage = ({ data }: MessageEvent<ImageBitmap | null>) => fertig(data);
      const auftrag: Auftrag = { bild: new Blob([alsBytes(daten)], { type: art }), hoechstens, mass };
      arbeiter.postMessage(auftrag);
    });
  } finally {
    arbeiter.terminate();
  }
}

/** A large picture as the address of a smaller one, of the same kind. */
export async function kleinereAdresse(adresse: string, hoechstens: number, abbruch: AbortSignal) {
  const [, art, daten] = /^data:([^;,]+);base64,(.*)$/is.exec(adresse) ?? [];
  const bild = art && daten ? await verkleinere(art, daten, hoechstens, abbruch) : null;
  if (!bild) return null;
  const flaeche = document.createElement("canvas");
  fuelle(flaeche, bild);
  return flaeche.toDataURL(art, 0.85);
}

/** A canvas that shows the picture, which is gone afterwards. */
export function fuelle(flaeche: HTMLCanvasElement, bild: ImageBitmap): void {
  flaeche.width = bild.width;
  flaeche.height = bild.height;
  flaeche.getContext("bitmaprenderer")!.transferFromImageBitmap(bild);
}
