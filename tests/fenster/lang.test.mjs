// Long answers take another way to the page than short ones.
import { starteFenster, test } from "./fenster.mjs";

test("a message of thousands of lines opens with its umlauts", async () => {
  const p = await starteFenster();
  const zeilen = Array.from(
    { length: 4000 },
    (_, i) => `Prüfbericht ${i}: Maß ${i * i} mm, größer als üblich`,
  );
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "jonas.weidner@fremd.example",
    name: "Jonas Weidner",
    subject: "Alle Prüfberichte",
    text: zeilen.join("\n"),
  });
  await p.rufe("sync_now");
  await p.seite.locator(".qd-zeile", { hasText: "Alle Prüfberichte" }).click();
  await p.seite.getByText("Prüfbericht 12: Maß 144 mm, größer als üblich").waitFor();
});
