import { beforeEach, expect, test, vi } from "vitest";

interface Gespeichert {
  id: string;
  titel: string;
  html: string;
  text: string;
  vorher?: { html: string } | null;
}

/** What all windows reach: the program, one save after the other, and each other. */
const programm = vi.hoisted(() => ({
  notizen: [] as Gespeichert[],
  blaetter: new Map<string, { fassung: number; wert: string }>(),
  fassung: 0,
  reihe: Promise.resolve() as Promise<unknown>,
  /** What becomes of the next saves, when they are done. */
  danach: [] as (() => unknown)[],
}));
const warte = (ms: number) => new Promise((weiter) => setTimeout(weiter, ms));

vi.mock("../../befehle", () => ({
  befehle: {
    angefangenes: async ({ anfang }: { anfang: string }) =>
      [...programm.blaetter]
        .filter(([name, { wert }]) => name.startsWith(anfang) && wert)
        .map(([name, b]) => ({ name, ...b })),
    angefangenes_merken_auf: async ({
      name,
      wert,
      auf,
    }: {
      name: string;
      wert: string | null;
      auf: number;
    }) => {
      await warte(Math.random() * 10);
      const da = programm.blaetter.get(name) ?? { fassung: 0, wert: "" };
      if (wert === null || da.fassung !== auf) return da;
      const fassung = ++programm.fassung;
      programm.blaetter.set(name, { fassung, wert });
      await warte(Math.random() * 10);
      return { fassung, wert: null };
    },
    notizen: async () => programm.notizen.map((n) => ({ ...n })),
    notizordner: async () => [],
    message_kennungen: async ({ id }: { id: string }) => [id, "woanders"],
    notiz_merken: async ({
      id,
      formular,
      ...rest
    }: Omit<Gespeichert, "id"> & Record<"id" | "formular", string>) => {
      await warte(Math.random() * 40);
      const neu = { ...rest, id: id ?? `gespeichert ${formular}` };
      programm.notizen = [...programm.notizen.filter((n) => n.id !== neu.id), neu];
      await programm.danach.shift()?.();
      return neu.id;
    },
  },
}));

async function fenster() {
  vi.resetModules();
  const { blatt, schreibe, zettelVon } = await import("./blatt");
  const { hueteZettel, sichere } = await import("./sichern");
  const { zettel } = await import("./zettel");
  hueteZettel();
  const b = { nummer: 1, schluessel: "neu-1", konto: "ich", id: null, ordner: "", nurLokal: false };
  blatt.setze(b);
  return {
    text: () => zettelVon(blatt.lies()!) ?? { titel: "", html: "" },
    schreibe: (html: string, davor: { titel: string; html: string }) =>
      schreibe(blatt.lies()!, { titel: "Liste", html }, davor, null),
    sichere: (gehtZu = false) => sichere("neu-1", gehtZu),
    zettel,
  };
}

beforeEach(() => {
  Object.assign(programm, { notizen: [], danach: [], blaetter: new Map(), reihe: Promise.resolve() });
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
});

test("two windows that write in one new note at the same time lose nothing, and make one note", async () => {
  const beide = [await fenster(), await fenster()];
  const schreiber = beide.map(async (f, wer) => {
    for (let i = 0; i < 40; i++) {
      const davor = f.text();
      const wort = `<p>${"ab"[wer]}${i}</p>`;
      f.schreibe(wer ? davor.html + wort : wort + davor.html, davor);
      if (i % 7 === wer) void f.sichere();
      await warte(Math.random() * 12);
    }
  });
  await Promise.all(schreiber);
  await vi.waitFor(async () => {
    await beide[0]!.sichere();
    const worte = programm.notizen[0]!.text.split("\n").toSorted();
    expect(worte).toEqual(["a", "b"].flatMap((w) => Array.from({ length: 40 }, (_, i) => w + i)).toSorted());
  }, 30_000);
  expect(programm.notizen).toHaveLength(1);
  expect(beide.map((f) => f.text().html)).toEqual([beide[0]!.text().html, beide[0]!.text().html]);
}, 60_000);

test("a note whose answer is lost is saved as the same one, with what was written since", async () => {
  const f = await fenster();
  programm.danach = [() => Promise.reject(new Error("connection lost"))];
  f.schreibe("<p>eins</p>", f.text());
  await f.sichere();
  expect(f.text()).toMatchObject({ id: null, fehler: expect.any(String) as string });
  f.schreibe("<p>eins</p><p>zwei</p>", f.text());
  await f.sichere();
  expect(programm.notizen.map((n) => n.text)).toEqual(["eins\nzwei"]);
});

test("what is typed during a save follows it, and nothing is kept beside the mailbox once the note is left", async () => {
  const f = await fenster();
  programm.danach = [() => f.schreibe("<p>eins und mehr</p>", f.text())];
  f.schreibe("<p>eins</p>", f.text());
  await f.sichere(true);
  expect(f.text().html).toBe("<p>eins und mehr</p>");
  await f.sichere(true);
  expect(programm.notizen.map((n) => n.text)).toEqual(["eins und mehr"]);
  expect(f.zettel.lies()).toEqual({});
  expect([...programm.blaetter.values()].map((b) => b.wert)).toEqual([""]);
});

test("a note that somebody moves while it is written stays one", async () => {
  const f = await fenster();
  f.schreibe("<p>eins</p>", f.text());
  await f.sichere();
  programm.notizen[0]!.id = "woanders";
  const { mitZetteln, notizen } = await import("./notizen");
  const liste = await notizen.quelle.eintraege("ich");
  expect(mitZetteln(liste, f.zettel.lies(), null, true).map((n) => n.id)).toEqual(["woanders"]);
});

// The saving of an earlier run is refused while this one's is under way: the sheet gets back what it had grown from.
test.each([
  ["saved", () => undefined, ">eins<"],
  ["refused as well", () => Promise.reject(new Error("no time")), ">null<"],
])("a note that was %s goes on from what its mailbox has", async (_, ausgang, davor) => {
  const f = await fenster();
  f.schreibe("<p>eins</p>", f.text());
  programm.danach = [
    () => {
      const zettel = JSON.parse(programm.blaetter.get("notiz/neu-1")!.wert) as object;
      const wert = JSON.stringify({ ...zettel, vorher: { titel: "Liste", html: "<p>null</p>" } });
      programm.blaetter.set("notiz/neu-1", { fassung: ++programm.fassung, wert });
      return ausgang();
    },
  ];
  await f.sichere();
  f.schreibe("<p>eins, zwei</p>", f.text());
  await f.sichere();
  expect(programm.notizen.map((n) => n.vorher?.html)).toEqual([expect.stringContaining(davor)]);
});
