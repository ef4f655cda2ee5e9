import { BILDANFANG } from "../../grund/bildbomben";
import { alsBytes } from "../../grund/bytes";

/** Where the bytes begin and end of the small picture that cameras put into a JPEG file for others to show first. */
function stelleImExif(exif: DataView): [von: number, bis: number] | null {
  const intel = exif.getUint16(0) === 0x4949;
  const verzeichnis = exif.getUint32(4, intel);
  const zweites = exif.getUint32(verzeichnis + 2 + 12 * exif.getUint16(verzeichnis, intel), intel);
  if (!zweites) return null;
  const angaben = new Map<number, number>();
  for (let i = 0; i < exif.getUint16(zweites, intel); i++) {
    const eintrag = zweites + 2 + 12 * i;
    angaben.set(exif.getUint16(eintrag, intel), exif.getUint32(eintrag + 8, intel));
  }
  const von = angaben.get(0x201);
  const laenge = angaben.get(0x202);
  return von && laenge ? [von, von + laenge] : null;
}

/** That picture, or null. It is turned like the large one. */
export function vorschaubild(daten: string): Blob | null {
  const bytes = alsBytes(daten.slice(0, BILDANFANG));
  const sicht = new DataView(bytes.buffer);
  try {
    if (sicht.getUint16(0) !== 0xffd8) return null;
    for (let i = 2; sicht.getUint8(i) === 0xff; i += 2 + sicht.getUint16(i + 2)) {
      const ende = i + 2 + sicht.getUint16(i + 2);
      if (sicht.getUint16(i) !== 0xffe1 || sicht.getUint32(i + 4) !== 0x45786966) continue; // "Exif"
      const exif = bytes.subarray(i + 10, ende);
      const stelle = stelleImExif(new DataView(exif.buffer, exif.byteOffset, exif.length));
      if (!stelle) return null;
      // Which way up it is stands in the same place for both.
      const teile = [bytes.subarray(0, 2), bytes.subarray(i, ende), exif.subarray(stelle[0] + 2, stelle[1])];
      return new Blob(teile, { type: "image/jpeg" });
    }
  } catch {
    // ends too early, or leads astray
  }
  return null;
}
