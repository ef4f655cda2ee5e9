import { expect, test, vi } from "vitest";

interface Gespeichert {
  id: string;
  titel: string;
  html: string;
  text: string;
}

/** What both windows reach: the program, and one turn after the other. */
const programm = vi.hoisted(() => ({
  notizen: [] as Gespeichert[],
  reihe: Promise.resolve() as Promise<unknown>,
}));
const warte = (ms: number) => new Promise((weiter) => setTimeout(weiter, ms));

vi.mock("../../befehle", () => ({
  befehle: {
    angefangenes_merken: async () => null,
    notizen: async () => programm.notizen.map((n) => ({ ...n })),
    notiz_merken: async ({ id, ...rest }: Omit<Gespeichert, "id"> & { id: string | null }) => {
      await warte(Math.random() * 40);
      const neu = { id: id ?? `n${programm.notizen.length}`, ...rest };
      programm.notizen = [...programm.notizen.filter((n) => n.id !== id), neu];
      return neu.id;
    },
  },
}));

async function fenster() {
  vi.resetModules();
  const { schreibe, zettelVon, blatt } = await import("./blatt");
  const { sichere } = await import("./sichern");
  const { zettel } = await import("./zettel");
  return { schreibe, sichere, blatt, zettel, zettelVon };
}

test("two windows that write in one new note at the same time lose nothing, and make one note", async () => {
  vi.stubGlobal("navigator", {
    ...navigator,
    locks: {
      request: (_: string, tu: () => Promise<unknown>) => {
        const dran = programm.reihe.then(tu);
        programm.reihe = dran.catch(() => undefined);
        return dran;
      },
    },
  });
  const beide = [await fenster(), await fenster()];
  const blatt = { nummer: 1, schluessel: "neu-1", konto: "ich", id: null, ordner: "", nurLokal: false };
  for (const f of beide) f.blatt.setze(blatt);
  // What each window shows. It takes in the other's words as its editor does.
  const schreiber = beide.map(async (f, wer) => {
    let text = { titel: "", html: "" };
    f.zettel.horche(() => {
      const z = f.zettelVon(f.blatt.lies()!);
      if (z) text = { titel: z.titel, html: z.html };
    });
    for (let i = 0; i < 40; i++) {
      const davor = text;
      const wort = `<p>${"ab"[wer]}${i}</p>`;
      text = { titel: "Liste", html: wer ? davor.html + wort : wort + davor.html };
      f.schreibe(f.blatt.lies()!, text, null, davor);
      if (i % 7 === wer) void f.sichere(f.blatt.lies()!.schluessel);
      await warte(Math.random() * 12);
    }
  });
  await Promise.all(schreiber);
  await vi.waitFor(() => expect(beide.map((f) => f.zettel.lies())).toEqual([{}, {}]), 30_000);
  expect(programm.notizen).toHaveLength(1);
  const worte = programm.notizen[0]!.text.split("\n").toSorted();
  expect(worte).toEqual(["a", "b"].flatMap((w) => Array.from({ length: 40 }, (_, i) => w + i)).toSorted());
}, 60_000);
