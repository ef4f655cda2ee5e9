import { beforeEach, expect, test, vi } from "vitest";
import { sichere } from "./sichern";
import { abdruck, setzeZettel, zettel, type Zettel } from "./zettel";

interface Gemerkt {
  id: string;
  titel: string;
  text: string;
  html: string;
}

/** The program with its notes, and what happens to the next answers. */
const programm = vi.hoisted(() => ({
  notizen: [] as Gemerkt[],
  nurBeimAnbieter: [] as Gemerkt[],
  danach: [] as (() => unknown)[],
}));

vi.mock("../../befehle", () => ({
  befehle: {
    angefangenes_merken: async () => null,
    notizen: ({ suche }: { suche?: string | null }) =>
      Promise.resolve(programm.notizen.filter((n) => n.titel.includes(suche ?? ""))),
    sync_zubehoer: () => {
      programm.notizen.push(...programm.nurBeimAnbieter.splice(0));
      return Promise.resolve();
    },
    notiz_merken: async ({ id, ...rest }: { id: string | null } & Omit<Gemerkt, "id">) => {
      const neu = id ?? `n${programm.notizen.length}`;
      programm.notizen = [...programm.notizen.filter((n) => n.id !== id), { id: neu, ...rest }];
      await programm.danach.shift()?.();
      return neu;
    },
  },
}));

let schluessel = "";

const neu = (html: string, rest: Partial<Zettel> = {}): Zettel => ({
  schluessel,
  konto: "ich",
  id: null,
  ordner: "",
  nurLokal: false,
  titel: "Liste",
  basis: null,
  seit: 0,
  html,
  ...rest,
});

beforeEach(() => {
  schluessel = crypto.randomUUID();
  programm.notizen = [];
  programm.danach = [];
  zettel.setze({});
});

test("a note whose answer is lost is not created a second time", async () => {
  programm.danach = [
    () => {
      programm.nurBeimAnbieter = programm.notizen.splice(0);
      throw new Error("connection lost");
    },
  ];
  setzeZettel(neu("<p>eins</p>"));
  await sichere(schluessel);
  expect(zettel.lies()[schluessel]).toMatchObject({ id: null, fehler: expect.any(String) as string });
  // Meanwhile the user has gone on.
  setzeZettel({ ...zettel.lies()[schluessel]!, html: "<p>eins</p><p>zwei</p>" });
  await sichere(schluessel);
  expect(programm.notizen.map((n) => n.text)).toEqual(["eins\nzwei"]);
  expect(zettel.lies()).toEqual({});
});

test("what is typed during a save follows it, to the same note", async () => {
  programm.danach = [() => setzeZettel({ ...zettel.lies()[schluessel]!, html: "<p>eins und mehr</p>" })];
  setzeZettel(neu("<p>eins</p>"));
  await sichere(schluessel);
  await sichere(schluessel);
  expect(programm.notizen.map((n) => n.text)).toEqual(["eins und mehr"]);
});

test("a change made elsewhere stands until the user decides", async () => {
  programm.notizen = [{ id: "n", titel: "Liste", text: "von anderswo", html: "" }];
  setzeZettel(neu("<p>meins</p>", { id: "n", basis: abdruck({ titel: "Liste", html: "", text: "alt" }) }));
  await sichere(schluessel);
  expect(programm.notizen[0]!.text).toBe("von anderswo");
  expect(zettel.lies()[schluessel]!.konflikt).toBe(true);
  // Only the server's own way of writing the same words is no change.
  programm.notizen = [
    { id: "n", titel: "Liste", text: "", html: "<html><body><div> a l t </div></body></html>" },
  ];
  setzeZettel(neu("<p>meins</p>", { id: "n", basis: abdruck({ titel: "Liste", html: "", text: "alt" }) }));
  await sichere(schluessel);
  expect(programm.notizen[0]!.text).toBe("meins");
});

test("an older version of our own is no change made elsewhere", async () => {
  setzeZettel(neu("<p>eins</p>"));
  await sichere(schluessel);
  const [erste] = programm.notizen;
  const basis = abdruck({ titel: "Liste", html: "<p>zwei</p>" });
  // A sync that began earlier has put the first version back.
  setzeZettel(neu("<p>drei</p>", { id: erste!.id, basis }));
  await sichere(schluessel);
  expect(programm.notizen.map((n) => n.text)).toEqual(["drei"]);
});
