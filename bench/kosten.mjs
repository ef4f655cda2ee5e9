// What the model is sent, in tokens (four characters each), for what users do most: thanks in a new chat and in a long
// one, and the assessment of a message that is short, long or the last of a long conversation.
//
//   scripts/mit-schluesselbund node bench/kosten.mjs
import { bis, starteProgramm } from "../tests/ui/programm.mjs";
import { zwischenmodell } from "./zwischenmodell.mjs";

const p = await starteProgramm({ nachrichten: 20, kontakte: 10 });
const { address, model } = p.gegenstellen;

let gesendet = [];
const zaehler = await zwischenmodell(model, (frage) => {
  gesendet.push(Math.round(frage.length / 4));
});

async function miss(was, tu) {
  gesendet = [];
  await tu();
  const summe = gesendet.reduce((a, b) => a + b, 0);
  console.log(`${was.padEnd(48)} ${summe.toLocaleString("de-DE").padStart(9)} in ${gesendet.length} call(s)`);
}

const sage = async (text) => {
  await p.rufe("agent_senden", { text, gespraech: 1 });
  await bis(async () => !(await p.rufe("agent_stand", { gespraech: 1 })).wartend, "an answer");
};

/** The message, once the program has it. */
async function mail(subject, text) {
  await p.steuere("deliver", {
    to: address,
    from: "jonas.weidner@fremd.example",
    name: "Jonas Weidner",
    subject,
    text,
  });
  await p.rufe("sync_now");
  return bis(async () => (await p.rufe("messages", {})).find((m) => m.subject === subject)?.id, subject);
}

const satz = "Die Winden vom Lager in Bremen gehen am Freitag mit dem zweiten Wagen nach Hamburg. ";
try {
  await p.verbinde();
  await fetch(new URL("/_control/model", model), { method: "POST", body: JSON.stringify({ pace: 0 }) });
  await p.rufe("modell_setzen", {
    url: zaehler.url,
    modell: "Probemodell",
  });
  await miss("“Danke!” in a new chat", () => sage("Danke!"));
  for (const auftrag of [
    "Wer ist Jonas?",
    "Welche Termine habe ich diese Woche?",
    "Schreib an jonas.weidner@fremd.example, dass es passt",
    "Leg die Mail „Angebot“ in den Ordner Archiv",
  ])
    await miss(auftrag, () => sage(auftrag));
  for (let i = 0; i < 40; i++) await sage(`${i}. ${satz.repeat(220)}`);
  await miss("“Danke!” in a chat of 40 long messages", () => sage("Danke!"));
  // What the background assesses by itself would count along.
  await p.rufe("ki_automatisch_setzen", { an: false });
  const schaetze = (id) => p.rufe("assist", { id, erzwingen: true });
  const frage = "Können Sie den Termin bitte bis Freitag bestätigen?\n\nJonas Weidner";
  const kurze = await mail("Kurze Frage", frage);
  await miss("Assessing a short message", () => schaetze(kurze));
  let letzte,
    text = "";
  for (let i = 0; i < 20; i++) {
    const eigenes = `Stand ${i}: ${satz.repeat(50)}`;
    text = `${eigenes}\n\nAm 24.12.2026 um 10:00 schrieb Jonas Weidner:\n${text.replace(/^/gm, "> ")}`;
    letzte = await mail(`${"AW: ".repeat(i)}Lieferplan`, text);
  }
  await miss("Assessing the last message of a conversation of 20", () => schaetze(letzte));
  const grosse = await mail("Protokoll", `${frage}\n\n${satz.repeat(20_000)}`);
  await miss("Assessing a message of 1.7 MB", () => schaetze(grosse));
} finally {
  zaehler.schliesse();
  await p.beende();
}
