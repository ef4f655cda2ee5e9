import { beforeEach, expect, it, vi } from "vitest";
import { Ablehnung } from "../../aufruf";
import type { Kontakt } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { bearbeite, formular, mitZiel, neuerKontakt, speichere, verlasse } from "./formular";

const befehle = vi.hoisted(() => ({ kontakt_speichern: vi.fn() }));
vi.mock("../../befehle", () => ({
  befehle: new Proxy(befehle, { get: (da, name) => da[name as keyof typeof da] ?? (async () => null) }),
}));

const anna = "anna@firma.example";
const carla = { id: "k1", konto: anna, name: "Carla", adressen: [], telefone: [], telefonarten: [] };

beforeEach(() => formular.setze(null));

// Saved as a new one, a contact that is still there would be there twice.
it.each([
  ["its mailbox isn't connected right now", "fehlt", [anna], "ist hier nicht angebunden", false],
  ["another device has deleted it", "weg", [anna], "auf einem anderen Gerät gelöscht", true],
] as const)(
  "a refused contact becomes a new one only when it is gone: %s",
  async (_, grund, da, satz, neu) => {
    postfaecher.setze((p) => ({ ...p, konten: da.map((adresse) => ({ adresse })) as never }));
    befehle.kontakt_speichern.mockRejectedValue(
      new Ablehnung({ text: `Ablage: ${anna} ist hier nicht angebunden.`, grund }),
    );
    await bearbeite(carla as unknown as Kontakt);
    formular.setze((f) => f && { ...f, angaben: { ...f.angaben, firma: "Kran AG" } });
    await expect(speichere(formular.lies()!)).rejects.toThrow(satz);
    expect(formular.lies()).toMatchObject({
      kontakt: neu ? null : { id: "k1" },
      angaben: { firma: "Kran AG" },
    });
  },
);

it("a contact whose mailbox was removed becomes a new one elsewhere, unless it is connected again", async () => {
  const verbunden = (...da: string[]) =>
    postfaecher.setze((p) => ({ ...p, konten: da.map((adresse) => ({ adresse })) as never }));
  verbunden(anna, "bernd@firma.example");
  await bearbeite(carla as unknown as Kontakt);
  formular.setze((f) => f && { ...f, angaben: { ...f.angaben, firma: "Kran AG" } });
  verbunden("bernd@firma.example");
  expect(mitZiel(formular.lies()!)).toMatchObject({ kontakt: null, konto: "bernd@firma.example" });
  verbunden(anna, "bernd@firma.example");
  befehle.kontakt_speichern.mockResolvedValue("k1");
  await speichere(formular.lies()!);
  expect(befehle.kontakt_speichern).toHaveBeenLastCalledWith(
    expect.objectContaining({ id: "k1", konto: anna, vorher: expect.objectContaining({ name: "Carla" }) }),
  );
});

// Who types one after the other waits for no server, and one that is refused late isn't lost.
it.each([
  ["stored", false, null],
  ["refused", true, { angaben: { name: "Eva" } }],
])(
  "the next contact is begun while the one before is saved, which is then %s",
  async (_, scheitert, bleibt) => {
    const antworten: (() => void)[] = [];
    befehle.kontakt_speichern.mockImplementation(
      ({ name }: Kontakt) =>
        new Promise((gut, schlecht) =>
          antworten.push(() => (scheitert && name === "Eva" ? schlecht(new Ablehnung("voll")) : gut(name))),
        ),
    );
    const tippe = (name: string) => formular.setze((f) => f && { ...f, angaben: { ...f.angaben, name } });
    const gespeichert = [];
    for (const name of ["Eva", "Carla"]) {
      neuerKontakt(anna, "");
      expect(formular.lies()?.angaben.name).toBe("");
      tippe(name);
      gespeichert.push(speichere(formular.lies()!).catch(() => undefined));
    }
    await vi.waitFor(() => expect(antworten).toHaveLength(2));
    antworten.forEach((antworte) => antworte());
    await Promise.all(gespeichert);
    if (bleibt) expect(formular.lies()).toMatchObject(bleibt);
    else expect(formular.lies()).toBeNull();
  },
);

it("a contact that is half written comes back once the next one is done", async () => {
  neuerKontakt(anna, "");
  formular.setze((f) => f && { ...f, angaben: { ...f.angaben, name: "Eva" } });
  neuerKontakt(anna, "");
  neuerKontakt(anna, ""); // pressed twice
  expect(formular.lies()?.angaben.name).toBe("");
  await verlasse();
  expect(formular.lies()?.angaben.name).toBe("Eva");
});
