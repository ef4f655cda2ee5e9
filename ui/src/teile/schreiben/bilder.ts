import type { Editor } from "@tiptap/react";
import { melde } from "../Meldungen";

const BREITE = 1600;
const ARTEN = /^image\/(png|jpeg|gif|webp|bmp)$/;

export function istBild(datei: File): boolean {
  return ARTEN.test(datei.type);
}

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

/** The image as a data address, scaled down when it is wider than a mail needs. */
export async function alsBild(datei: File, breite = BREITE): Promise<string> {
  const adresse = await alsDatenadresse(datei);
  // Animations would stand still after scaling.
  if (datei.type === "image/gif") return adresse;
  const bild = await lade(adresse);
  if (bild.naturalWidth <= breite) return adresse;
  const flaeche = document.createElement("canvas");
  flaeche.width = breite;
  flaeche.height = Math.round((bild.naturalHeight * breite) / bild.naturalWidth);
  flaeche.getContext("2d")!.drawImage(bild, 0, 0, flaeche.width, flaeche.height);
  return flaeche.toDataURL(datei.type === "image/jpeg" ? "image/jpeg" : "image/png", 0.88);
}

/** Puts images at the cursor, or at `stelle`. */
export async function fuegeBilderEin(editor: Editor, dateien: File[], stelle?: number): Promise<void> {
  for (const datei of dateien) {
    try {
      const src = await alsBild(datei);
      const bild = { type: "image", attrs: { src, alt: datei.name } };
      if (stelle === undefined) editor.chain().focus().insertContent(bild).run();
      else editor.chain().focus().insertContentAt(stelle, bild).run();
    } catch {
      melde(`„${datei.name}“ ist kein lesbares Bild.`, "fehler");
    }
  }
}
