import { expect, test } from "vitest";
import { vorschaubild } from "./vorschaubild";

/** A JPEG file's beginning with its preview, where the camera writes numbers in this order. */
function kamera(intel: boolean, vorschau: number[], ort = 56): string {
  const exif = new DataView(new ArrayBuffer(56));
  exif.setUint16(0, intel ? 0x4949 : 0x4d4d);
  exif.setUint32(4, 8, intel);
  exif.setUint32(10, 14, intel); // the first directory is empty
  exif.setUint16(14, 2, intel);
  for (const [i, [angabe, wert]] of [
    [0x201, ort],
    [0x202, vorschau.length],
  ].entries()) {
    exif.setUint16(16 + 12 * i, angabe!, intel);
    exif.setUint32(24 + 12 * i, wert!, intel);
  }
  const inhalt = [0x45, 0x78, 0x69, 0x66, 0, 0, ...new Uint8Array(exif.buffer), ...vorschau];
  const andere = [0xff, 0xe0, 0, 3, 7];
  return btoa(String.fromCharCode(0xff, 0xd8, ...andere, 0xff, 0xe1, 0, inhalt.length + 2, ...inhalt));
}

const lies = (blob: Blob | null) =>
  new Promise<number[]>((fertig) => {
    const leser = new FileReader();
    leser.onload = () => fertig([...new Uint8Array(leser.result as ArrayBuffer)]);
    leser.readAsArrayBuffer(blob!);
  });

test("a camera's preview is found, and nothing where a file leads astray", async () => {
  const klein = [0xff, 0xd8, 1, 2, 3];
  for (const intel of [true, false]) {
    const bytes = await lies(vorschaubild(kamera(intel, klein)));
    expect(bytes.slice(0, 4)).toEqual([0xff, 0xd8, 0xff, 0xe1]);
    expect(bytes.slice(-3)).toEqual([1, 2, 3]);
  }
  const gut = kamera(true, klein);
  for (let laenge = 0; laenge < gut.length / 2; laenge += 4)
    expect(vorschaubild(gut.slice(0, laenge))).toBeNull();
  expect(vorschaubild(kamera(true, klein, 0xffffffff))?.size).toBeLessThan(gut.length);
  expect(vorschaubild(btoa("\x89PNG"))).toBeNull();
});
