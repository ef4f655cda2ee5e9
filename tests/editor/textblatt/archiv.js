// Zip archives in memory, as office documents are.

const LOKAL = 0x04034b50;
const VERZEICHNIS = 0x02014b50;
const ENDE = 0x06054b50;
const ENDE_BYTES = 22;

/** The files by their names. */
export async function packeAus(archiv) {
  const sicht = new DataView(archiv);
  const u16 = (stelle) => sicht.getUint16(stelle, true);
  const u32 = (stelle) => sicht.getUint32(stelle, true);
  let ende = archiv.byteLength - ENDE_BYTES;
  while (ende >= 0 && u32(ende) !== ENDE) ende--;
  if (ende < 0) throw new Error("Das ist kein Dokument.");
  const dateien = new Map();
  let eintrag = u32(ende + 16);
  for (let n = u16(ende + 10); n > 0; n--) {
    const namenslaenge = u16(eintrag + 28);
    const name = new TextDecoder().decode(new Uint8Array(archiv, eintrag + 46, namenslaenge));
    const lokal = u32(eintrag + 42);
    const beginn = lokal + 30 + u16(lokal + 26) + u16(lokal + 28);
    const bytes = new Uint8Array(archiv, beginn, u32(eintrag + 20));
    dateien.set(name, u16(eintrag + 10) === 0 ? bytes : await entpackt(bytes));
    eintrag += 46 + namenslaenge + u16(eintrag + 30) + u16(eintrag + 32);
  }
  return dateien;
}

async function entpackt(bytes) {
  const strom = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("deflate-raw"));
  return new Uint8Array(await new Response(strom).arrayBuffer());
}

function pruefsumme(bytes) {
  let summe = -1;
  for (const byte of bytes) {
    summe ^= byte;
    for (let bit = 0; bit < 8; bit++) summe = (summe >>> 1) ^ (summe & 1 ? 0xedb88320 : 0);
  }
  return ~summe >>> 0;
}

/** The archive with these files, uncompressed. */
export function packe(dateien) {
  const stuecke = [];
  const verzeichnis = [];
  let laenge = 0;
  const lege = (...neue) => {
    stuecke.push(...neue);
    for (const stueck of neue) laenge += stueck.length;
  };
  // Numbers as [value, bytes], lowest byte first.
  const satz = (...zahlen) =>
    Uint8Array.from(
      zahlen.flatMap(([wert, n]) => Array.from({ length: n }, (_, i) => (wert >>> (8 * i)) & 255)),
    );
  for (const [name, inhalt] of dateien) {
    const text = new TextEncoder().encode(name);
    // From the version to the lengths, the same in both places: no compression, names in UTF-8, 1 January 1980.
    const angaben = [
      ...[
        [20, 2],
        [0x800, 2],
        [0, 2],
        [0, 2],
        [0x21, 2],
      ],
      ...[
        [pruefsumme(inhalt), 4],
        [inhalt.length, 4],
        [inhalt.length, 4],
        [text.length, 2],
        [0, 2],
      ],
    ];
    verzeichnis.push(satz([VERZEICHNIS, 4], [20, 2], ...angaben, [0, 4], [0, 2], [0, 4], [laenge, 4]), text);
    lege(satz([LOKAL, 4], ...angaben), text, inhalt);
  }
  const beginn = laenge;
  lege(...verzeichnis);
  const zahl = [dateien.size, 2];
  lege(satz([ENDE, 4], [0, 4], zahl, zahl, [laenge - beginn, 4], [beginn, 4], [0, 2]));
  const archiv = new Uint8Array(laenge);
  let stelle = 0;
  for (const stueck of stuecke) {
    archiv.set(stueck, stelle);
    stelle += stueck.length;
  }
  return archiv.buffer;
}
