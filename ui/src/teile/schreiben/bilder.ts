import { bombensucher } from "../../grund/bildbomben";

const BREITE = 1600;
const ARTEN = /^image\/(png|jpeg|gif|webp|bmp)$/;
const ENDUNGEN = /\.(png|jpe?g|gif|webp|bmp)$/i;

/** A file that the page has, or the path of one. */
export type Quelle = File | string;

export function istBild(datei: Quelle): boolean {
  return typeof datei === "string" ? ENDUNGEN.test(datei) : ARTEN.test(datei.type);
}

export const nameVon = (datei: Quelle): string =>
  typeof datei === "string" ? datei.slice(datei.lastIndexOf("/") + 1) : datei.name;

export function alsDatenadresse(datei: Blob): Promise<string> {
  return new Promise((fertig, gescheitert) => {
    const leser = new FileReader();
    leser.onload = () => fertig(leser.result as string);
    leser.onerror = () => gescheitert(leser.error ?? new Error("unreadable file"));
    leser.readAsDataURL(datei);
  });
}

export async function lade(adresse: string): Promise<HTMLImageElement> {
  const bild = new Image();
  bild.src = adresse;
  await bild.decode();
  return bild;
}

/** The image behind a data address, scaled down when it is wider than a mail needs. */
export async function verkleinert(adresse: string, breite = BREITE): Promise<string> {
  if (bombensucher()(adresse)) throw new Error("too many pixels");
  // Animations would stand still after scaling.
  if (adresse.startsWith("data:image/gif")) return adresse;
  const bild = await lade(adresse);
  if (bild.naturalWidth <= breite) return adresse;
  const flaeche = document.createElement("canvas");
  flaeche.width = breite;
  flaeche.height = Math.round((bild.naturalHeight * breite) / bild.naturalWidth);
  flaeche.getContext("2d")!.drawImage(bild, 0, 0, flaeche.width, flaeche.height);
  return flaeche.toDataURL(adresse.startsWith("data:image/jpeg") ? "image/jpeg" : "image/png", 0.88);
}

export const alsBild = async (datei: File, breite?: number): Promise<string> =>
  verkleinert(await alsDatenadresse(datei), breite);
