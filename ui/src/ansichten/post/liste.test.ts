// The list and the message beside it are patched by what the user does, by news of other windows and by answers that
// overtake each other. Once all is quiet they have to be what the program would answer anew.
import { afterEach, beforeEach, expect, test, vi } from "vitest";

interface Zeile {
  id: string;
  folder: string;
  subject: string;
  isRead: boolean;
  isFlagged: boolean;
  kategorien: string[];
  receivedAt: number;
}

const zufall = vi.hoisted(() => {
  let stand = 0;
  return {
    beginne: (saat: number) => void (stand = saat),
    /** From 0 to `grenze` - 1. */
    bis(grenze: number): number {
      stand = (stand + 0x6d2b79f5) | 0;
      let t = Math.imul(stand ^ (stand >>> 15), 1 | stand);
      t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
      return ((t ^ (t >>> 14)) >>> 0) % grenze;
    },
  };
});

interface Programm {
  post: Zeile[];
  umbenannt: Map<string, string>;
  auftraege: Map<string, { zeile: Zeile; von: string }>;
  nummern: Map<string, number>;
  nummer: number;
  neues(): void;
  ordner(folder: string): Zeile[];
  finde(id: string): Zeile | undefined;
  kommt(folder: string, receivedAt?: number): void;
  verschiebe(id: string, ziel: string): string;
  versende(): void;
}
/** What the program does with its store, in no time; questions and answers take theirs. */
const programm = vi.hoisted(() => {
  const p: Programm = {
    post: [],
    umbenannt: new Map(),
    auftraege: new Map(),
    nummern: new Map(),
    nummer: 0,
    neues: () => undefined,

    ordner: (folder: string) =>
      p.post.filter((z) => z.folder === folder).sort((a, b) => b.receivedAt - a.receivedAt),
    finde(id: string): Zeile | undefined {
      for (let heute: string | undefined = id; heute; heute = p.umbenannt.get(heute)) {
        const da = p.post.find((z) => z.id === heute);
        if (da) return da;
      }
      return undefined;
    },
    kommt(folder: string, receivedAt = ++p.nummer * 1000) {
      const id = `m${++p.nummer}`;
      p.post.push({ id, folder, subject: id, isRead: false, isFlagged: false, kategorien: [], receivedAt });
    },
    verschiebe(id: string, ziel: string): string {
      const zeile = p.finde(id);
      const marke = `auftrag${++p.nummer}`;
      if (zeile) {
        p.auftraege.set(marke, { zeile, von: zeile.folder });
        zeile.folder = ziel;
      }
      p.neues();
      return marke;
    },
    /** The server has carried out what waits, and gives new ids. */
    versende() {
      for (const { zeile } of p.auftraege.values()) {
        const neu = `m${++p.nummer}`;
        p.umbenannt.set(zeile.id, neu);
        zeile.id = neu;
      }
      if (p.auftraege.size) p.neues();
      p.auftraege.clear();
    },
  };
  return p;
});

vi.mock("../../befehle", () => {
  const kopie = (z: Zeile) => JSON.parse(JSON.stringify(z)) as Zeile;
  const aendere = (a: { id: string }, neu: Partial<Zeile>) =>
    void Object.assign(programm.finde(a.id) ?? {}, neu) as unknown as null;
  const tut = {
    messages_neu(f: { folder: string; ab: number; anzahl: number; kennt: number[] }) {
      const neue: Zeile[] = [];
      const staende: number[] = [];
      const plaetze = new Map(f.kennt.map((nummer, i) => [nummer, i]));
      const reihe = programm
        .ordner(f.folder)
        .slice(f.ab, f.ab + f.anzahl)
        .map((z) => {
          const text = JSON.stringify(z);
          const nummer = programm.nummern.get(text) ?? programm.nummern.size + 1;
          programm.nummern.set(text, nummer);
          const da = plaetze.get(nummer) ?? -1;
          if (da < 0) {
            neue.push(kopie(z));
            staende.push(nummer);
          }
          return da;
        });
      return { reihe, neue, staende };
    },
    gelesen: (a: { id: string; gelesen: boolean }) => aendere(a, { isRead: a.gelesen }),
    markiert: (a: { id: string; markiert: boolean }) => aendere(a, { isFlagged: a.markiert }),
    kategorien_setzen: (a: { id: string; kategorien: string[] }) => aendere(a, { kategorien: a.kategorien }),
    verschieben: (a: { id: string; ziel: string }) => programm.verschiebe(a.id, a.ziel),
    loeschen: (a: { id: string }) => programm.verschiebe(a.id, "papierkorb"),
    auftrag_verwerfen({ marke }: { marke: string }) {
      const auftrag = programm.auftraege.get(marke);
      if (auftrag) auftrag.zeile.folder = auftrag.von;
      return programm.auftraege.delete(marke);
    },
    message({ id }: { id: string }) {
      const z = programm.finde(id);
      return z ? { ...kopie(z), anhaenge: [], html: null } : null;
    },
    message_kennungen({ id }: { id: string }) {
      const heute = programm.finde(id)?.id;
      return heute
        ? [heute, ...[...programm.umbenannt.keys()].filter((alte) => programm.finde(alte)?.id === heute)]
        : [];
    },
    folders: () =>
      ["eingang", "archiv", "papierkorb"].map((id, i) => ({
        id,
        name: id,
        role: ["inbox", "archive", "trash"][i],
      })),
    klick_liest: () => true,
    entwuerfe_vorhanden: () => [],
    assist_marken: () => [],
  };
  const weg = () => new Promise((da) => setTimeout(da, zufall.bis(400)));
  const rufe = async (name: keyof typeof tut, args: never) => {
    await weg();
    const abgelehnt = !name.startsWith("message") && zufall.bis(12) === 0;
    const antwort = abgelehnt ? null : (tut[name] as (a: never) => unknown)(args);
    await weg();
    if (abgelehnt) throw new Error("abgelehnt");
    return antwort;
  };
  return {
    befehle: new Proxy({}, { get: (_, name) => (args: never) => rufe(name as keyof typeof tut, args) }),
  };
});

/** Between the windows of one program. */
class Kanal {
  static alle = new Set<Kanal>();
  onmessage: ((e: { data: unknown }) => void) | null = null;
  constructor(readonly name: string) {
    Kanal.alle.add(this);
  }
  postMessage(data: unknown) {
    const andere = [...Kanal.alle].filter((k) => k !== this && k.name === this.name);
    setTimeout(() => andere.forEach((k) => k.onmessage?.({ data })));
  }
}

async function fenster() {
  vi.resetModules();
  const [lesen, stand, tat, zurueck, letztes, voll, takte, postfach] = await Promise.all([
    import("./liste"),
    import("./stand"),
    import("./aendern"),
    import("./rueckgaengig"),
    import("../../teile/zurueck"),
    import("./detail"),
    import("../../zustand/takte"),
    import("../../zustand/postfach"),
  ]);
  takte.beiAenderung(() => void lesen.ladeListe());
  zurueck.nimmAngeboteAn();
  stand.offen.horche(() => {
    const bezug = stand.offen.lies();
    if (!bezug) voll.detail.setze({ id: "", konto: "", fehler: null });
    else void voll.oeffneDetail(bezug.id, bezug.konto, (id) => void tat.setzeGelesen({ ...bezug, id }, true));
  });
  void postfach.ladeOrdner("anna");
  lesen.waehleOrdner("anna", "eingang");
  return { ...voll, ...lesen, ...stand, ...tat, ...zurueck, ...letztes, ...takte };
}
type Fenster = Awaited<ReturnType<typeof fenster>>;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("BroadcastChannel", Kanal);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const konto = "anna";
const eine = <T>(aus: readonly T[]): T | undefined => aus[zufall.bis(Math.max(1, aus.length))];

/** Something that the user does with a row as this window shows it. */
const mitZeile =
  (tu: (f: Fenster, post: { id: string; konto: string; ordner: string }, z: Zeile) => unknown) =>
  (f: Fenster) => {
    const l = f.liste.lies()!;
    const z = eine(l.zeilen ?? []) as Zeile | undefined;
    if (z) void tu(f, { id: z.id, konto, ordner: l.ordner }, z);
  };
/** Another computer did it, and a sync brings it. */
const anderswo = (tu: (z: Zeile) => unknown) => () => {
  const z = eine(programm.post);
  if (z) tu(z);
  programm.neues();
};

const TATEN: Record<string, (f: Fenster) => unknown> = {
  kommt: () => (programm.kommt("eingang"), programm.neues()),
  "kommt spät": () => (programm.kommt("eingang", zufall.bis(programm.nummer) * 1000), programm.neues()),
  liest: mitZeile((f, post, z) => f.setzeGelesen(post, !z.isRead)),
  merkt: mitZeile((f, post, z) => f.setzeMerker(post, !z.isFlagged)),
  ordnet: mitZeile((f, post, z) => f.setzeKategorien(post, z.kategorien, z.kategorien.length ? [] : ["Rot"])),
  loescht: mitZeile((f, post) => f.loesche(post)),
  archiviert: mitZeile((f, post) => f.archiviere(post)),
  oeffnet: mitZeile((f, post) => f.offen.setze({ id: post.id, konto })),
  "nimmt zurück": (f) => void f.nimmLetztesZurueck(),
  "nimmt mit der Maus zurück": (f) => void f.frische.lies().slice(-1).forEach(f.nimmZurueck),
  wechselt: (f) => f.waehleOrdner(konto, eine(["eingang", "archiv", "papierkorb"])!),
  versendet: () => programm.versende(),
  "anderswo gelesen": anderswo((z) => (z.isRead = !z.isRead)),
  "anderswo gelöscht": anderswo((z) => programm.post.splice(programm.post.indexOf(z), 1)),
  "anderswo verschoben": anderswo((z) => (z.folder = eine(["eingang", "archiv"])!)),
};

function beginne(saat: number, viele: number): void {
  zufall.beginne(saat);
  Object.assign(programm, { post: [], nummer: 0, umbenannt: new Map(), auftraege: new Map() });
  Kanal.alle.clear();
  for (let i = 0; i < viele; i++) programm.kommt("eingang");
}

test.each(Array.from({ length: 40 }, (_, i) => i))("after anything that happens (%i)", async (saat) => {
  beginne(saat, [3, 30, 97, 130][saat % 4]!);
  const alle = [await fenster(), await fenster()];
  programm.neues = () => void setTimeout(() => alle.forEach((f) => f.meldeAenderung()), zufall.bis(150));
  const verlauf: string[] = [];
  // The next key may come after any of these pictures: the row of the open message has to be the chosen one.
  const verwaist = new Set<string>();
  for (const f of alle)
    f.liste.horche(() =>
      queueMicrotask(() => {
        const id = f.offen.lies()?.id;
        const zeilen = f.liste.lies()?.zeilen ?? [];
        if (!id || zeilen.some((z) => z.id === id)) return;
        for (let neu = programm.umbenannt.get(id); neu; neu = programm.umbenannt.get(neu))
          if (zeilen.some((z) => z.id === neu)) verwaist.add(`${id} is ${neu} after ${verlauf.join(", ")}`);
      }),
    );
  for (let schritt = 0; schritt < 60; schritt++) {
    const wer = zufall.bis(alle.length);
    const was = eine(Object.keys(TATEN))!;
    verlauf.push(`${wer} ${was}`);
    TATEN[was]!(alle[wer]!);
    await vi.advanceTimersByTimeAsync(zufall.bis(3) ? zufall.bis(300) : 0);
    if (zufall.bis(8)) continue;
    await vi.advanceTimersByTimeAsync(20_000);
    for (const [i, f] of alle.entries()) {
      const l = f.liste.lies()!;
      const was = `window ${i} after ${verlauf.join(", ")}`;
      expect(l, was).toMatchObject({ laedt: false, fehler: null });
      expect(l.zeilen, was).toEqual(programm.ordner(l.ordner));
      const { wert } = f.detail.lies();
      const zeile = l.zeilen!.find((z) => z.id === wert?.id);
      if (zeile) expect(wert, was).toMatchObject(zeile);
    }
  }
  expect([...verwaist]).toEqual([]);
});

test("a folder that is too long ends at the same message however often it is read", async () => {
  beginne(1, 10_050);
  const f = await fenster();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(f.liste.lies()!.zeilen).toHaveLength(10_000);
  void f.ladeListe();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(f.liste.lies()!.zeilen).toHaveLength(10_000);
});
