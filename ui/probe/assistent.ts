// A made-up assistant. It knows a few questions and writes its answers slowly, as a model does.

import type { Aktion, Assistentenstand, Chatnachricht, Gespraech } from "../src/typenAssistent";
import { einstellungen } from "./gedaechtnis";
import { ICH, nachrichten as post } from "./postfach";

type Argumente = Record<string, unknown>;

const MINUTE = 60_000;
const nachrichten = new Map<number, Chatnachricht[]>();
const aktionen: (Aktion & { gespraech: number })[] = [];
const entstehend = new Map<number, { ab: number; text: string }>();
const gespraeche: Gespraech[] = [
  { id: 1, titel: "Allgemein", zeit: Date.now(), archiviert: false },
  {
    id: 2,
    titel: "Angebote für die Fensterfront im zweiten Bauabschnitt",
    zeit: Date.now() - 26 * 60 * MINUTE,
    archiviert: false,
  },
  { id: 3, titel: "Langes Gespräch", zeit: Date.now() - 50 * 60 * MINUTE, archiviert: false },
  { id: 4, titel: "Umzug", zeit: Date.now() - 900 * 60 * MINUTE, archiviert: true },
];
let nummer = 0;

function sage(gespraech: number, rolle: Chatnachricht["rolle"], text: string, zeit = Date.now()): void {
  const liste = nachrichten.get(gespraech) ?? [];
  nachrichten.set(gespraech, liste);
  liste.push({ id: ++nummer, rolle, text, zeit });
}

const block = (name: string, inhalt: unknown) => `\`\`\`${name}\n${JSON.stringify(inhalt)}\n\`\`\``;

const UEBERBLICK = () => {
  const eine = [...post.values()].find((n) => n.konto === ICH && n.subject)!;
  return [
    "Heute sind **drei Nachrichten** offen, eine davon wartet seit gestern auf dich. Der Rest kann bis Montag liegen.",
    block("kennzahlen", [
      { titel: "Ungelesen", wert: "14", hinweis: "5 weniger als gestern" },
      { titel: "Warten auf dich", wert: "3", hinweis: "" },
      { titel: "Termine heute", wert: "4", hinweis: "nächster um 14:30" },
    ]),
    block("karten", [
      {
        art: "mail",
        kennung: eine.id,
        konto: ICH,
        betreff: eine.subject,
        von: eine.fromLabel,
        datum: new Date(eine.receivedAt).toISOString(),
        vorschau: eine.preview,
        anhang: true,
      },
      {
        art: "termin",
        kennung: "t1",
        konto: ICH,
        titel: "Jour fixe Bauleitung",
        beginn: "2026-12-28T10:00:00+01:00",
        ende: "2026-12-28T11:00:00+01:00",
        ort: "Raum Elbe",
      },
      { art: "kontakt", kennung: "k1", konto: ICH, name: "Ayşe Donnersmarck-Hohenlohe", firma: "Kanzlei" },
      { art: "notiz", kennung: "n2", konto: ICH, titel: "Baustelle", text: "Schlüssel liegt beim Pförtner." },
      {
        art: "dokument",
        name: "Rahmenvertrag 2026.pdf",
        typ: "PDF",
        groesse: "1,2 MB",
        url: "https://dms.example/7",
      },
    ]),
    block("diagramm", {
      art: "balken",
      titel: "Eingang dieser Woche",
      einheit: "Mails",
      werte: ["Mo", "Di", "Mi", "Do", "Fr"].map((name, i) => ({ name, wert: [42, 37, 51, 29, 18][i] })),
    }),
    block("diagramm", {
      art: "linie",
      titel: "Auftragswert",
      einheit: "T€",
      werte: ["Jan", "Feb", "Mär", "Apr", "Mai", "Jun"].map((name, i) => ({
        name,
        wert: [12, 18.5, 9, 22, 31, 27][i],
      })),
    }),
    "| Wer | Seit | Betrag |\n|---|---|---|\n| Jonas Weidner | gestern | 48.200 € |\n| Kanzlei Hohenfels | Montag | 1.190 € |",
    "1. Zuerst das *Angebot* prüfen\n2. Dann `RE-1187` zahlen\n   - Frist: Freitag\n\nMehr steht im [Handbuch](https://wiki.example/bau).",
    block("vorschlaege", [
      "Antworte Jonas, dass ich zusage.",
      "Verschieb den Jour fixe auf Montag.",
      "Später",
    ]),
  ].join("\n\n");
};

function antworte(gespraech: number, text: string, nach = 3500): void {
  entstehend.set(gespraech, { ab: Date.now() + 800, text });
  setTimeout(() => {
    if (entstehend.get(gespraech)?.text !== text) return;
    entstehend.delete(gespraech);
    sage(gespraech, "assistent", text);
  }, nach);
}

function frageFreigabe(gespraech: number): void {
  const aktion = {
    id: aktionen.length + 17,
    werkzeug: "mail.senden",
    argumente: {
      an: ["jonas.weidner@nordhafen.example"],
      anhaenge: [{ kennung: "m1", anhang: "a1" }],
      betreff: "AW: Angebot für die Fensterfront",
      konto: ICH,
      kopie: ["einkauf@beispiel.de"],
      text: "Hallo Herr Weidner,\n\nvielen Dank für das Angebot. Wir nehmen es an und melden uns zur Terminabstimmung.\n\nFreundliche Grüsse\nAnna Berger",
      _vemraAnhaenge: [{ name: "Angebot unterschrieben.pdf", bytes: 184_220 }],
    },
    zeit: Date.now(),
    status: "freigabe",
    ergebnis: null,
  };
  aktionen.unshift({ ...aktion, gespraech });
  sage(gespraech, "freigabe", JSON.stringify(aktion));
}

function entscheide(gespraech: number, id: number, ja: boolean): void {
  const aktion = aktionen.find((a) => a.id === id && a.status === "freigabe");
  if (!aktion) return sage(gespraech, "assistent", "Diese Freigabe ist nicht mehr offen.");
  aktion.status = ja ? "erledigt" : "abgelehnt";
  if (ja) aktion.ergebnis = { hinweis: "Zum Versand eingereiht; noch keine Zustellbestätigung." };
  sage(
    gespraech,
    "assistent",
    `Freigabe ${id}: ${ja ? "Bestätigt. Ich führe genau die gezeigte Aktion aus." : "Abgelehnt. Die Aktion wird nicht ausgeführt."}`,
  );
}

for (let i = 0; i < 500; i++) {
  sage(3, "nutzer", `Frage ${i + 1}: Was kostet Position ${i}?`, Date.now() - (500 - i) * 30 * MINUTE);
  sage(
    3,
    "assistent",
    i % 25 ? `Position ${i} kostet **${i * 13} €**, siehe Angebot.\n\n- netto\n- ohne Montage` : UEBERBLICK(),
    Date.now() - (500 - i) * 30 * MINUTE,
  );
}

const von = (a: Argumente) => (typeof a.gespraech === "number" ? a.gespraech : 1);

function stand(a: Argumente): Assistentenstand {
  const gespraech = von(a);
  const e = entstehend.get(gespraech);
  const anteil = e ? Math.max(0, Math.min(1, (Date.now() - e.ab) / 2500)) : 0;
  return {
    aktionen: aktionen.filter((x) => x.gespraech === gespraech),
    anbindungen: [{ kennung: "dms", name: "Firmenwissen", art: "rag", aktiv: true }],
    aufrufe: 12,
    einstellungen: {
      aktiv: false,
      proaktiv: true,
      persoenlichkeit: "Freundlich, knapp und verbindlich.",
      tageslimit: 120,
      kontext: einstellungen,
    },
    entstehend: e && anteil > 0 ? { arbeit: 1, frage: 0, text: e.text.slice(0, e.text.length * anteil) } : null,
    gespraech,
    gespraeche,
    kontext: null,
    modell: "probe",
    nachrichten: (nachrichten.get(gespraech) ?? []).slice(-150),
    status: e ? "Vemra denkt über deine Nachricht nach …" : "Bereit",
    wartend: e ? 1 : 0,
    wissen: [
      { id: 1, art: "regel", text: "Rechnungen über 1.000 € zuerst zeigen.", quelle: "Nutzer", zeit: 0 },
      {
        id: 2,
        art: "erinnerung",
        text: "Jonas Weidner ist Ansprechpartner für Nordhafen.",
        quelle: "E-Mail",
        zeit: 0,
      },
    ],
  };
}

export const ASSISTENT: Record<string, (a: Argumente) => unknown> = {
  verbrauch: ({ abMs }) => {
    const tage = Math.ceil((Date.now() - Number(abMs)) / 86_400_000);
    const summe = { eingabeToken: 48_200 * tage, ausgabeToken: 3100 * tage, aufrufe: 12 * tage };
    return { ...summe, zeilen: [{ konto: "", anlass: "desktop-agent", ...summe }] };
  },
  agent_stand: stand,
  agent_senden: (a) => {
    const text = String(a.text);
    const g = von(a);
    sage(g, "nutzer", text);
    const freigabe = /^Freigabe (\d+): (ja|nein)/.exec(text);
    if (freigabe) return entscheide(g, Number(freigabe[1]), freigabe[2] === "ja");
    sage(g, "fortschritt", "Ich sehe in deinen Nachrichten nach.");
    if (/zusage|antworte/i.test(text)) setTimeout(() => frageFreigabe(g), 1200);
    else if (/regel/i.test(text)) antworte(g, "Das habe ich mir gemerkt:\n\n```regeln\n```");
    else if (/hintergrund/i.test(text)) antworte(g, "So steht es:\n\n```hintergrund\n```");
    else {
      sage(
        g,
        "quellen",
        JSON.stringify({
          anbindung: "Firmenwissen",
          quellen: [
            { titel: "Rabattstaffel 2026", url: "https://dms.example/3", kennung: "d3", stelle: "Seite 4" },
          ],
        }),
      );
      antworte(g, UEBERBLICK());
    }
    return null;
  },
  agent_abbrechen: (a) => {
    entstehend.delete(von(a));
    for (const x of aktionen) if (x.gespraech === von(a) && x.status === "freigabe") x.status = "abgelehnt";
    sage(von(a), "assistent", "Angehalten.");
  },
  agent_export: (a) => ({ aktionen: [], nachrichten: nachrichten.get(von(a)) ?? [] }),
  agent_gespraech_neu: ({ titel }) => {
    gespraeche.unshift({
      id: gespraeche.length + 1,
      titel: String(titel),
      zeit: Date.now(),
      archiviert: false,
    });
    return gespraeche.length;
  },
  agent_gespraech_aendern: ({ id, titel, archiviert }) => {
    Object.assign(
      gespraeche.find((g) => g.id === id)!,
      { titel, archiviert },
    );
  },
};
