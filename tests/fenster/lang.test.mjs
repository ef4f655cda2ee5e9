// Long answers take another way to the page than short ones, and long texts take the window's engine long.
import { starteFenster, test } from "./fenster.mjs";

const p = await starteFenster();
async function oeffneMail(subject, text) {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "jonas.weidner@fremd.example",
    name: "Jonas Weidner",
    subject,
    text,
  });
  await p.seite.mouse.move({ x: 1, y: 1 }); // a click just after the list has moved is for what stood there before
  await p.rufe("sync_now");
  await p.seite.locator(".qd-zeile", { hasText: subject }).click();
}

test("a message of thousands of lines opens with its umlauts", async () => {
  const zeilen = Array.from(
    { length: 4000 },
    (_, i) => `Prüfbericht ${i}: Maß ${i * i} mm, größer als üblich`,
  );
  await oeffneMail("Alle Prüfberichte", zeilen.join("\n"));
  await p.seite.getByText("Prüfbericht 12: Maß 144 mm, größer als üblich").waitFor();
});

test("a word of two million letters doesn't hold the window", async () => {
  await oeffneMail("Ohne Leerzeichen", "x".repeat(2_000_000));
  await p.seite.locator(".qd-teilwahl").waitFor();
});
