// A German mailbox full of what breaks layouts: long words, long subjects, many
// recipients, many folders, ten thousand messages.

import type { Adresse, Anlass, Anhang, Kontoangabe, NachrichtVoll, Ordner, Rolle } from "../src/typen";

const MINUTE = 60_000;
const TAG = 86_400_000;

// The same mailbox at every start.
let saat = 7;
const zufall = (n: number) => {
  saat = (saat * 48271) % 2147483647;
  return saat % n;
};
const eins = <T>(aus: readonly T[]): T => aus[zufall(aus.length)]!;

export const ICH = "anna.berger@beispiel.de";
export const TEAM = "einkauf@beispiel.de";

const LEUTE: [string, string][] = [
  ["Jonas Weidner", "jonas.weidner@nordhafen.example"],
  ["Dr. Katharina Hohenfels-Brückenmeier", "k.hohenfels@kanzlei-hb.example"],
  ["Mehmet Yıldız", "mehmet.yildiz@werkstatt.example"],
  ["Sabine Kröger", "sabine.kroeger@beispiel.de"],
  ["Thomas Østergård", "thomas@fjordlogistik.example"],
  ["Bundesanstalt für Straßenwesen", "poststelle@bast.example"],
  ["Lea Nguyen", "lea.nguyen@beispiel.de"],
  ["Rechnungsstelle Süd", "rechnung@stadtwerke-sued.example"],
  ["Friedrich-Wilhelm von Donnersmarck-Hohenlohe", "fw@donnersmarck-hohenlohe.example"],
  ["IT-Service", "servicedesk@beispiel.de"],
  ["Paula Zimmermann", "p.zimmermann@architekturbuero.example"],
  ["no-reply@versand.example", "no-reply@versand.example"],
];

const BETREFFS = [
  "Angebot für die Fensterfront im zweiten Bauabschnitt",
  "AW: Termin nächste Woche",
  "Rechnung 2026-1187",
  "Protokoll der Sitzung vom Dienstag",
  "Rückfrage zur Lieferung",
  "WG: Unterlagen für die Betriebsprüfung",
  "Wartungsfenster am Wochenende",
  "Kurze Frage zum Vertrag",
  "Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft: Einladung zur Hauptversammlung",
  "Bitte um Freigabe bis Freitag",
  "Ihre Bestellung ist unterwegs",
  "Urlaubsplanung Sommer",
  "",
];

const SAETZE = [
  "vielen Dank für die schnelle Rückmeldung.",
  "anbei die Unterlagen, wie am Telefon besprochen.",
  "könntest du bitte bis Donnerstag einen Blick darauf werfen?",
  "die Lieferung verzögert sich um zwei Tage, der Ersatztermin ist der kommende Mittwoch.",
  "das Protokoll ist abgelegt, Änderungen bitte direkt an mich.",
  "wir haben die Zahlen noch einmal geprüft und kommen auf 48.200 Euro.",
  "der Raum ist reserviert, ein Zugang für externe Gäste liegt am Empfang.",
];

export const konten: Kontoangabe[] = [
  { adresse: ICH, name: "Anna Berger", ordner: 309, nachrichten: 10_420, verbunden: true, protokoll: "ews" },
  { adresse: TEAM, name: "Einkauf", ordner: 6, nachrichten: 180, verbunden: false, protokoll: "ews-geteilt" },
];

export const ordner: Ordner[] = [];
export const nachrichten = new Map<string, NachrichtVoll & { konto: string }>();

function neuerOrdner(
  konto: string,
  id: string,
  name: string,
  role: Rolle,
  parent: string | null,
  favorit = false,
) {
  ordner.push({
    id,
    name,
    konto,
    parent,
    role,
    total: 0,
    unread: 0,
    onlineTotal: 0,
    onlineUnread: 0,
    favorit,
  });
}

function adressen(n: number): Adresse[] {
  return Array.from({ length: n }, (_, i) => {
    const [name, email] = LEUTE[i % LEUTE.length]!;
    return {
      name: i < LEUTE.length ? name : `${name} ${i}`,
      email: i < LEUTE.length ? email : `${i}.${email}`,
    };
  });
}

interface Vorgabe {
  von?: [string, string];
  betreff?: string;
  html?: string | null;
  text?: string[];
  an?: number;
  cc?: number;
  anhaenge?: Anhang[];
  anlass?: Anlass;
  ungelesen?: boolean;
  kategorien?: string[];
  markiert?: boolean;
}

let nummer = 0;

export function neueNachricht(konto: string, folder: string, receivedAt: number, v: Vorgabe = {}) {
  const id = `AAMk${String(++nummer).padStart(6, "0")}=`;
  const [fromLabel, fromEmail] = v.von ?? eins(LEUTE);
  const subject = v.betreff ?? eins(BETREFFS);
  const saetze = Array.from({ length: 1 + zufall(3) }, () => eins(SAETZE));
  const body = [
    `Guten Tag Frau Berger,`,
    ...saetze.map((s) => s[0]!.toUpperCase() + s.slice(1)),
    "Freundliche Grüsse",
  ];
  const selten = zufall(100);
  nachrichten.set(id, {
    id,
    konto,
    folder,
    thread: `t${nummer}`,
    fromLabel,
    fromEmail,
    initials: fromLabel
      .split(/[\s-]+/)
      .slice(0, 2)
      .map((w) => w[0]?.toUpperCase() ?? "")
      .join(""),
    an: "Anna Berger",
    subject,
    preview: saetze.join(" ").slice(0, 90),
    receivedAt,
    isRead: !(v.ungelesen ?? selten < 6),
    isFlagged: v.markiert ?? selten === 8,
    hasAttachments: Boolean(v.anhaenge?.length),
    antwort: selten > 90 ? "geantwortet" : selten > 87 ? "weitergeleitet" : selten > 85 ? "allen" : "",
    anlass: v.anlass ?? null,
    kategorien:
      v.kategorien ??
      (selten > 70 && selten < 76 ? [eins(["Projekt Nordhafen", "Rechnungen", "Privat"])] : []),
    body: v.text ?? (v.html === undefined ? body : []),
    html: v.html ?? null,
    anListe: v.an ? adressen(v.an) : [{ name: "Anna Berger", email: ICH }],
    ccListe: v.cc ? adressen(v.cc) : [],
    bccListe: [],
    anhaenge: v.anhaenge ?? [],
  });
  return id;
}

const OFFICE = `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><style><!--
p.MsoNormal, li.MsoNormal { margin: 0cm; font-size: 11.0pt; font-family: "Calibri", sans-serif; color: windowtext; }
a:link, span.MsoHyperlink { color: #0563C1; text-decoration: underline; }
--></style></head><body lang=DE link="#0563C1"><div class=WordSection1><p class=MsoNormal>Guten Morgen Frau Berger,<o:p></o:p></p><p class=MsoNormal><o:p>&nbsp;</o:p></p><p class=MsoNormal><span style='color:#1F497D'>die Statik ist geprüft, das Ergebnis steht auf <a href="https://www.beispiel.de/statik">unserer Seite</a>. </span><span style='color:red;background:white'>Bitte bis Freitag freigeben.</span></p><p class=MsoNormal>&nbsp;</p><table border=1 style='border-collapse:collapse;border:solid windowtext 1.0pt'><tr><td style='border:solid black 1.0pt;padding:3pt 6pt'><p class=MsoNormal>Achse A</p></td><td style='border:solid black 1.0pt;padding:3pt 6pt'><p class=MsoNormal>in Ordnung</p></td></tr></table><p class=MsoNormal>&nbsp;</p><p class=MsoNormal><b><span style='color:black'>Dr. Mehmet Yıldız</span></b></p><p class=MsoNormal><font color="navy">Prüfstatik</font></p><p class=MsoNormal><img src="https://gibt-es-nicht.invalid/logo.png" width=180 height=40 alt="Logo der Prüfstatik"><img src="https://gibt-es-nicht.invalid/z.gif" width=1 height=1></p></div></body></html>`;
const ANSCHRIFT = [
  "Guten Tag Frau Berger,",
  "unsere neue Anschrift lautet:\nNordhafen Bau GmbH\nAm Kai 4\n70173 Stuttgart\nwww.nordhafen.example",
  "Fragen gern an buero@nordhafen.example.",
  "Viele Grüße\nJonas Weidner",
];
const ANGEBOT = `<html><head><style>.kopf{background:#0b5c7a;color:#fff;padding:18px}table{border-collapse:collapse}td,th{border:1px solid #ccd;padding:6px 12px}</style></head><body onload="alert(1)"><div class="kopf"><h2 style="margin:0">Nordhafen Bau GmbH</h2></div><p>Sehr geehrte Frau Berger,</p><p>wie besprochen unser Angebot für die <b>Fensterfront</b>:</p><table><tr><th>Position</th><th>Menge</th><th>Preis</th></tr><tr><td>Dreifachverglasung 2,40 m × 1,80 m</td><td>14</td><td align="right">31.780,00 €</td></tr><tr><td>Montage einschließlich Gerüst</td><td>1</td><td align="right">16.420,00 €</td></tr></table><p>Alle Einzelheiten finden Sie <a href="https://nordhafen.example/angebot?id=4711">in unserem Portal</a>.</p><p><img src="cid:logo@nordhafen" alt="Logo Nordhafen"></p><script>alert(2)</script><blockquote style="border-left:3px solid #ccc;margin-left:0;padding-left:12px;color:#555">Am 12.03.2026 schrieb Anna Berger:<br>Könnten Sie uns ein Angebot machen?</blockquote></body></html>`;
const BREIT = `<table width="1400" bgcolor="#fffbe8"><tr><td><h1>Newsletter mit fester Breite</h1><p>${"Langer Fliesstext in einer Tabelle, die breiter ist als jedes Fenster. ".repeat(30)}</p></td></tr></table>`;

function anhang(id: string, name: string, groesse: number, art = "application/octet-stream"): Anhang {
  return { id, name, groesse, art };
}

function fuelle(): void {
  const jetzt = Date.now();
  neuerOrdner(ICH, "inbox", "Posteingang", "inbox", null, true);
  neuerOrdner(ICH, "drafts", "Entwürfe", "drafts", null);
  neuerOrdner(ICH, "sent", "Gesendete Elemente", "sent", null);
  neuerOrdner(ICH, "trash", "Gelöschte Elemente", "trash", null);
  neuerOrdner(ICH, "junk", "Junk-E-Mail", "junk", null);
  neuerOrdner(ICH, "archive", "Archiv", "archive", null);
  neuerOrdner(ICH, "projekte", "Projekte", "other", null);
  neuerOrdner(
    ICH,
    "nordhafen",
    "Nordhafen – Fassadensanierung und Grundstücksverkehrsgenehmigung",
    "other",
    "projekte",
    true,
  );
  neuerOrdner(ICH, "verwaist", "Aus dem alten Postfach", "other", "gibt-es-nicht");
  for (let i = 1; i <= 300; i++) {
    const eltern = i % 10 === 1 ? "projekte" : `p${i - ((i - 1) % 10)}`;
    neuerOrdner(
      ICH,
      `p${i}`,
      i % 10 === 1 ? `Bauvorhaben ${Math.ceil(i / 10)}` : `Gewerk ${i}`,
      "other",
      eltern,
    );
  }
  neuerOrdner(TEAM, "t-inbox", "Posteingang", "inbox", null);
  neuerOrdner(TEAM, "t-sent", "Gesendete Elemente", "sent", null);
  neuerOrdner(TEAM, "t-drafts", "Entwürfe", "drafts", null);
  neuerOrdner(TEAM, "t-other", "Lieferanten", "other", null);

  const vor = (min: number) => jetzt - min * MINUTE;
  neueNachricht(ICH, "inbox", vor(4), {
    von: LEUTE[0],
    betreff: "Angebot für die Fensterfront im zweiten Bauabschnitt",
    html: ANGEBOT,
    ungelesen: true,
    kategorien: ["Projekt Nordhafen"],
    anhaenge: [
      anhang("a1", "Angebot 2026-118.pdf", 284_112, "application/pdf"),
      anhang(
        "a2",
        "Leistungsverzeichnis mit einem sehr langen Namen und allen Nachträgen (Fassung 14).xlsx",
        1_920_331,
      ),
      anhang("a3", "Ansicht Süd.png", 820_400, "image/png"),
      anhang("a4", "Rohdaten.zip", 18_400_123),
    ],
  });
  neueNachricht(ICH, "inbox", vor(38), {
    von: LEUTE[3],
    betreff: "Jour fixe Bauleitung",
    ungelesen: true,
    an: 3,
    anlass: {
      art: "termin",
      start: jetzt + TAG,
      ende: jetzt + TAG + 60 * MINUTE,
      ort: "Besprechungsraum 3.14",
      einladung: "anfrage",
      zusage: "offen",
      beantwortbar: true,
    },
  });
  neueNachricht(ICH, "inbox", vor(50), { betreff: "Prüfung der Statik", html: OFFICE, ungelesen: true });
  neueNachricht(ICH, "inbox", vor(55), { von: LEUTE[0], betreff: "Neue Anschrift", text: ANSCHRIFT });
  neueNachricht(ICH, "inbox", vor(95), {
    betreff: "Verteiler Bauleitung: Änderung der Zufahrt ab Montag",
    an: 40,
    cc: 12,
    ungelesen: false,
    markiert: true,
  });
  neueNachricht(ICH, "inbox", vor(180), {
    betreff: `${"Ein Betreff, der nicht aufhören will, ".repeat(13)}Ende`,
    ungelesen: true,
  });
  neueNachricht(ICH, "inbox", vor(260), { betreff: "Newsletter", html: BREIT, ungelesen: false });
  neueNachricht(ICH, "inbox", vor(280), {
    betreff: "So hoch wie das Fenster",
    html: `<div style="min-height:100vh;margin:20px;background:#eef">Kopf</div><p>Fuss</p>`,
    ungelesen: false,
  });
  neueNachricht(ICH, "inbox", vor(300), { betreff: "Leere Nachricht", html: "", ungelesen: false });
  neueNachricht(ICH, "inbox", vor(420), {
    betreff: "Absage: Besichtigung",
    anlass: {
      art: "termin",
      start: jetzt,
      ende: jetzt + TAG,
      ort: null,
      einladung: "absage",
      zusage: null,
      beantwortbar: false,
    },
  });
  for (let i = 0; i < 9992; i++) neueNachricht(ICH, "inbox", jetzt - (i + 8) * 53 * MINUTE);
  for (let i = 0; i < 60; i++) neueNachricht(ICH, "nordhafen", jetzt - i * 300 * MINUTE);
  for (let i = 0; i < 80; i++)
    neueNachricht(ICH, "sent", jetzt - i * 200 * MINUTE, {
      von: ["Anna Berger", ICH],
      an: 1 + (i % 3),
      ungelesen: false,
    });
  for (let i = 0; i < 3; i++)
    neueNachricht(ICH, "drafts", jetzt - i * TAG, { von: ["Anna Berger", ICH], ungelesen: false });
  for (let i = 0; i < 12; i++) neueNachricht(ICH, "trash", jetzt - i * TAG);
  for (let i = 0; i < 5; i++) neueNachricht(ICH, "junk", jetzt - i * TAG);
  for (let i = 0; i < 180; i++) neueNachricht(TEAM, "t-inbox", jetzt - i * 400 * MINUTE);
}

export function zaehle(): void {
  const je = new Map(ordner.map((o) => [o.konto + "/" + o.id, o]));
  for (const o of ordner) o.total = o.unread = 0;
  for (const n of nachrichten.values()) {
    const o = je.get(n.konto + "/" + n.folder);
    if (!o) continue;
    o.total++;
    if (!n.isRead) o.unread++;
  }
  for (const o of ordner) {
    o.onlineTotal = o.id === "inbox" ? o.total + 2310 : o.total;
    o.onlineUnread = o.unread;
  }
}

fuelle();
zaehle();
