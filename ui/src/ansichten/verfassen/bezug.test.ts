import { expect, test, vi } from "vitest";
import type { Entwurf } from "../../typen";
import { vermerkeNach } from "./bezug";

const geloescht = vi.hoisted(() => [] as string[]);
vi.mock("../../befehle", () => ({
  befehle: {
    folders: async () => [
      { id: "e", role: "drafts" },
      { id: "p", role: "trash" },
    ],
    message: async ({ id }: { id: string }) =>
      id === "fort" ? null : { id, folder: id === "offen" ? "e" : "p" },
    loeschen: async ({ id }: { id: string }) => void geloescht.push(id),
  },
}));

test("after a kill the draft of a sent letter goes, unless it has gone before", async () => {
  for (const mailId of ["offen", "im Papierkorb", "fort"])
    await vermerkeNach({ mailId, konto: "anna", modus: "entwurf" } as Entwurf, "b");
  expect(geloescht).toEqual(["offen"]);
});
