// Long pictures in the text of a letter lie in the program, and the text names their addresses there. Whatever leaves
// the letter otherwise than by being sent takes the pictures themselves along.

const ADRESSE = /\/briefbild\/([0-9a-f]{16})\/\d+/;

/** The address as the text of a letter has it; null when it is none. A copied text has the whole one. */
export function briefbild(adresse: string): string | null {
  const kurz = adresse.startsWith(`${location.origin}/`) ? adresse.slice(location.origin.length) : adresse;
  return ADRESSE.exec(kurz)?.[0] === kurz ? kurz : null;
}

export const hatBriefbilder = (html: string): boolean => ADRESSE.test(html);

/** By these marks the program knows them. */
export const briefbildmarken = (html: string): string[] =>
  [...html.matchAll(new RegExp(ADRESSE, "g"))].map(([, marke]) => marke!);

async function alsDaten(adresse: string): Promise<string> {
  const antwort = await fetch(adresse);
  if (!antwort.ok) return "";
  const bild = await antwort.blob();
  return new Promise((fertig) => {
    const leser = new FileReader();
    leser.onload = () => fertig(leser.result as string);
    leser.onerror = () => fertig("");
    leser.readAsDataURL(bild);
  });
}

/** They are fetched when they come into view, and to unpack them holds nothing up. */
export const GEMACH = { loading: "lazy", decoding: "async" };
export const gemachBriefbilder = (html: string): string =>
  html.replaceAll('src="/briefbild/', 'loading="lazy" decoding="async" src="/briefbild/');

/** The same text with the pictures in it. */
export async function mitBriefbildern(html: string): Promise<string> {
  if (!hatBriefbilder(html)) return html;
  const dok = new DOMParser().parseFromString(html, "text/html");
  for (const bild of dok.querySelectorAll("img")) {
    const adresse = briefbild(bild.getAttribute("src") ?? "");
    if (adresse) bild.setAttribute("src", await alsDaten(adresse));
  }
  return dok.body.innerHTML;
}
