// Long pictures in the text of a letter lie in the program, and the text names their addresses there. Whatever leaves
// the letter otherwise than by being sent takes the pictures themselves along.

const ADRESSE = /\/briefbild\/([0-9a-f]{16})\/\d+/g;

export const istBriefbild = (adresse: string): boolean =>
  adresse.replace(ADRESSE, "") === "" && adresse !== "";

/** By these marks the program knows them. */
export const briefbildmarken = (html: string): string[] =>
  [...html.matchAll(ADRESSE)].map(([, marke]) => marke!);

/** They are fetched when they come into view, and to unpack them holds nothing up. */
export const GEMACH = { loading: "lazy", decoding: "async" };
export const gemachBriefbilder = (html: string): string =>
  html.replaceAll('src="/briefbild/', 'loading="lazy" decoding="async" src="/briefbild/');

/** The clipboard takes nothing that comes later. */
function sofort(adresse: string): string {
  const frage = new XMLHttpRequest();
  frage.open("GET", `${adresse}/text`, false);
  frage.send();
  return frage.status === 200 ? frage.responseText : "";
}

/** The same text with the pictures in it. What comes from the clipboard has the whole addresses. */
export const mitBriefbildern = (html: string): string =>
  html.replaceAll(`"${location.origin}/briefbild/`, '"/briefbild/').replace(ADRESSE, sofort);

function auswahl(): string {
  const gewaehlt = getSelection();
  if (!gewaehlt?.rangeCount) return "";
  const huelle = document.createElement("div");
  huelle.append(gewaehlt.getRangeAt(0).cloneContents());
  return huelle.innerHTML;
}

/** What is copied out of a letter is whole in other programs too, and when the letter is long gone. */
function gibMit(e: ClipboardEvent): void {
  const ablage = e.clipboardData!;
  const gesetzt = e.defaultPrevented; // by the editor; in a quotation the browser itself would copy
  const html = gesetzt ? ablage.getData("text/html") : auswahl();
  if (!briefbildmarken(html).length) return;
  e.preventDefault();
  if (!gesetzt) ablage.setData("text/plain", String(getSelection()));
  ablage.setData("text/html", mitBriefbildern(html));
  if (!gesetzt && e.type === "cut") document.execCommand("delete");
}

export function gibBriefbilderMit(): void {
  document.addEventListener("copy", gibMit);
  document.addEventListener("cut", gibMit);
}
