// Shows who has written the open message: TAMREK.kontext() says which one it is, the tools do the rest.
const zeige = (text) => (document.getElementById("meldung").textContent = text);

const STUNDE = 3600_000;

/** Ten o'clock tomorrow. */
function morgen() {
  const tag = new Date();
  tag.setDate(tag.getDate() + 1);
  return tag.setHours(10, 0, 0, 0);
}

function angabe(name, wert) {
  const [dt, dd] = ["dt", "dd"].map((art) => document.createElement(art));
  dt.textContent = name;
  dd.textContent = wert;
  document.getElementById("angaben").append(dt, dd);
}

async function beginne() {
  const { id, konto } = await TAMREK.kontext();
  const mail = await TAMREK.rufen("mail.lesen", { kennung: id, konto });
  const kunde = KUNDEN.find((k) => mail.fromEmail.toLowerCase().endsWith(`@${k.domain}`));
  if (!kunde) return zeige(`${mail.fromEmail} gehört zu keinem Kunden.`);

  zeige("");
  document.getElementById("akte").hidden = false;
  document.getElementById("firma").textContent = `${kunde.firma} · ${kunde.nummer}`;
  angabe("Ort", kunde.ort);
  angabe("Ansprechpartner", kunde.ansprechpartner);
  angabe("Auftrag", kunde.auftrag);
  angabe("Offene Posten", kunde.offen.toLocaleString("de-DE", { style: "currency", currency: "EUR" }));

  document.getElementById("rueckruf").onclick = async () => {
    await TAMREK.rufen("aufgaben.speichern", {
      konto,
      titel: `${kunde.firma} zurückrufen`,
      faelligMs: morgen(),
      quelle: id,
    });
    zeige("Der Rückruf steht in den Aufgaben.");
  };

  // This sends a mail, so the user is asked. A no is no error: the answer says `abgelehnt`.
  document.getElementById("termin").onclick = async () => {
    const beginnMs = morgen();
    const ergebnis = await TAMREK.rufen("kalender.anlegen", {
      konto,
      titel: `Telefonat mit ${kunde.firma}`,
      beginnMs,
      endeMs: beginnMs + STUNDE / 2,
      teilnehmer: [mail.fromEmail],
    });
    zeige(ergebnis?.abgelehnt ? "Es wurde niemand eingeladen." : "Die Einladung ist unterwegs.");
  };
}

addEventListener("unhandledrejection", (e) => zeige(e.reason.message));
beginne();
