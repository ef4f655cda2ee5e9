// A made-up memory: a few facts in the general conversation, thousands in the long one.

import type {
  Erinnerungsversion,
  Gedaechtniseintrag,
  Gedaechtnisstand,
  Pflege,
  Pflegebefehl,
} from "../src/typenAssistent";

type Argumente = Record<string, unknown>;

const TAG = 86_400_000;
const jetzt = Date.now();

interface Fakt extends Gedaechtniseintrag {
  gespraech: number;
  versionen: Erinnerungsversion[];
  grund: string;
}

let nummer = 100;
let revision = 7;
const fakten: Fakt[] = [];
const faeden = [
  { id: 1, titel: "Mandat Nordhafen", nachrichten: 14 },
  { id: 2, titel: "Kanzlei und Büro", nachrichten: 6 },
  { id: 3, titel: "Persönliches", nachrichten: 2 },
];
export const einstellungen = {
  fensterToken: 131_072,
  antwortToken: 4096,
  erinnerungToken: 8000,
  verdichtenAbProzent: 70,
  letzteRunden: 6,
  automatisch: true,
  themenAutomatisch: true,
  semantischeSuche: true,
};
let regel = { aktiv: false, tage: 365 };
const protokoll: Gedaechtnisstand["intelligenz"]["pflegeProtokoll"] = [];
const gesperrt = new Set<number>();

function version(text: string, zitat: string, vorTagen: number): Erinnerungsversion {
  return {
    version: ++nummer,
    nummer: 1,
    text,
    beleg: 12,
    zitat,
    quelle: "Themenanalyse (probe)",
    zeit: jetzt - vorTagen * TAG,
  };
}

const FRISCH: Pflege = {
  wichtig: false,
  gueltigBis: null,
  intervallTage: 30,
  referenz: null,
  geprueftAm: null,
  gepruefteVersion: 0,
  pruefstatus: "ungeprueft",
  hinweis: "",
  zustand: "aus_chat",
  erneutPruefen: false,
};

function merke(faden: number, versionen: Erinnerungsversion[], teil: Partial<Fakt> = {}, pflege = {}): void {
  versionen.forEach((v, i) => (v.nummer = i + 1));
  const gilt = versionen[teil.offeneKonflikte ? 0 : versionen.length - 1]!;
  fakten.push({
    id: ++nummer,
    gespraech: 1,
    schluessel: `fakt ${nummer}`,
    aktuell: gilt.version,
    gesperrt: false,
    thema: faeden.find((f) => f.id === faden)!.titel,
    offeneKonflikte: 0,
    faden,
    text: gilt.text,
    hinweis: null,
    grund: "",
    versionen,
    pflege: { ...FRISCH, ...pflege },
    ...teil,
  });
}

merke(
  1,
  [
    version(
      "Die Kündigungsfrist im Rahmenvertrag beträgt drei Monate.",
      "die Frist ist drei Monate zum Quartal",
      40,
    ),
    version("Die Kündigungsfrist im Rahmenvertrag beträgt sechs Monate.", "wir haben sechs Monate Frist", 2),
  ],
  { offeneKonflikte: 1, grund: "Beide Aussagen nennen eine Kündigungsfrist für denselben Vertrag." },
);
merke(
  2,
  [
    version("Frau Dr. Hohenfels ist am Freitag nicht im Büro.", "freitags ist die Kollegin nicht da", 90),
    version("Frau Dr. Hohenfels arbeitet auch freitags.", "seit Dezember ist sie auch freitags da", 1),
  ],
  { offeneKonflikte: 1, grund: "Die neue Aussage schliesst die alte aus." },
);
merke(
  1,
  [
    version(
      "Ansprechpartner bei der Nordhafen GmbH ist Jonas Weidner.",
      "mein Ansprechpartner ist Herr Weidner",
      12,
    ),
  ],
  {},
  { wichtig: true },
);
merke(
  1,
  [
    version(
      "Die Klageschrift muss bis zum 15. Januar beim Landgericht sein.",
      "Frist 15. Januar, LG Hamburg",
      5,
    ),
  ],
  {},
  { gueltigBis: jetzt - TAG, zustand: "abgelaufen", erneutPruefen: true },
);
merke(2, [
  version("Rechnungen gehen an Frau Sommer.", "Rechnungen bitte immer an Frau Sommer", 200),
  version("Rechnungen gehen an die Buchhaltung.", "ab jetzt an die Buchhaltung", 30),
]);
merke(3, [version("Du möchtest mit Vornamen angesprochen werden.", "sag einfach Anna", 60)]);
merke(3, [version("Du isst mittags meist ausser Haus.", "mittags bin ich fast immer unterwegs", 61)], {
  gesperrt: true,
});
for (let i = 0; i < 5000; i++)
  merke(
    (i % 3) + 1,
    [
      version(
        `Position ${i} kostet ${i * 13} € und wird in Kalenderwoche ${(i % 52) + 1} geliefert.`,
        `Position ${i}`,
        i / 10,
      ),
    ],
    { gespraech: 3, schluessel: `position.${i}` },
  );

const THEMEN = [
  { id: 1, titel: "Allgemein" },
  { id: 2, titel: "Angebote für die Fensterfront im zweiten Bauabschnitt" },
  { id: 3, titel: "Langes Gespräch" },
];
const themaVon = new Map(THEMEN.map((t) => [t.id, t.id]));

function aufbewahrung(gespraech: number): Gedaechtnisstand["aufbewahrung"] {
  const hier = fakten.filter((f) => f.gespraech === gespraech);
  const schutzgruende = [
    !regel.aktiv && "Aufbewahrungsregel ist noch nicht aktiviert.",
    regel.tage > 30 && "Das gesamte Themenarchiv ruht noch nicht lange genug.",
    hier.some((f) => f.pflege.wichtig) && "Angeheftete Erinnerungen schützen dieses Archiv.",
    hier.some((f) => f.offeneKonflikte) && "Offene Widersprüche müssen zuerst geklärt werden.",
  ].filter((g) => g !== false);
  return {
    regel,
    revision,
    thema: THEMEN.find((t) => t.id === themaVon.get(gespraech))!,
    gespraeche: THEMEN.filter((t) => themaVon.get(t.id) === themaVon.get(gespraech)),
    zuletzt: jetzt - 40 * TAG,
    fruehestens: jetzt + (regel.tage - 40) * TAG,
    moeglich: schutzgruende.length === 0,
    schutzgruende,
    umfang: {
      erinnerungen: hier.length,
      versionen: hier.length + 2,
      manuell: 2,
      abschnitte: 3,
      objekte: 0,
      vektoren: hier.length,
    },
    erhalten: { originale: 46, aktionsprotokolle: 8 },
    hinweis:
      "Die Inhalte dieses gesamten Themenarchivs und seine Ableitungen werden aus dem Gedächtnis entfernt. Ursprüngliche Chats, Aktionsprotokolle, persönliche Regeln und globaler Altbestand bleiben erhalten.",
  };
}

function stand(gespraech: number): Gedaechtnisstand {
  const hier = fakten.filter((f) => f.gespraech === gespraech);
  return {
    einstellungen,
    thema: aufbewahrung(gespraech).thema,
    themen: THEMEN,
    abschnitte:
      gespraech === 2
        ? []
        : [3, 2, 1].map((id) => ({
            id,
            gespraech,
            von: id * 10,
            bis: id * 10 + 9,
            zeit: jetzt - (5 - id) * 9 * TAG,
            gesperrt: gesperrt.has(id),
            inhalt: {
              zusammenfassung:
                "Anna und der Assistent gingen das Angebot von Nordhafen durch. Der Preis der Fensterfront wurde auf 48.200 € verhandelt; die Lieferung soll vor Ostern erfolgen.",
              behandelteNachrichten: [id * 10],
              notizen: [
                { art: "entscheidung", text: "Das Angebot wird angenommen.", belege: [12] },
                { art: "offen", text: "Der Liefertermin ist noch nicht bestätigt.", belege: [13] },
              ],
            },
          })),
    kontext:
      gespraech === 2
        ? null
        : {
            genutzt: 18_400,
            grenze: 131_072,
            antwortReserve: 4096,
            sicherheitReserve: 19_660,
            geschaetzt: true,
            zeit: jetzt - TAG / 8,
            thema: THEMEN[0]!,
            ausgelassen: 12,
            geladeneErinnerungen: hier.slice(0, 3).map((f) => ({
              id: f.id,
              thema: f.thema,
              belege: [12],
              grund: f.pflege.wichtig ? "angeheftet" : "Suchtreffer zur aktuellen Frage",
            })),
          },
    intelligenz: {
      revision,
      faeden: hier.length ? faeden : [],
      erinnerungen: hier.map(({ versionen: _, grund: __, gespraech: ___, ...e }) => e),
      manuell: [
        {
          id: 1,
          version: 1,
          art: "regel",
          text: "Rechnungen über 1.000 € zuerst zeigen.",
          quelle: "Gespräch",
          zeit: jetzt - 80 * TAG,
          vorgang: "angelegt",
        },
      ],
      pflegeProtokoll: protokoll,
      hinweis: hier.length
        ? "Letzte Analyse: 12 von 12 gespeicherten Aussagen verglichen. Alle sicheren Angaben wurden übernommen."
        : null,
    },
    aufbewahrung: aufbewahrung(gespraech),
  };
}

function pruefe(a: Argumente): void {
  if (a.revision !== revision)
    throw "Gedächtnis wurde inzwischen geändert. Bitte neu laden und erneut prüfen.";
  revision++;
}

const finde = (id: unknown) => fakten.find((f) => f.id === id)!;

function pflege(b: Pflegebefehl): void {
  const journal = (art: string) => {
    for (const p of protokoll) p.rueckgaengigMoeglich = false;
    protokoll.unshift({ id: ++nummer, art, zeit: Date.now(), rueckgaengigMoeglich: true });
  };
  if (b.art === "einstellen") Object.assign(finde(b.id).pflege, b.einstellung);
  else if (b.art === "umbenennen") {
    faeden.find((f) => f.id === b.faden)!.titel = b.titel;
    journal("Themenfaden umbenannt");
  } else if (b.art === "zuordnen") {
    Object.assign(finde(b.id), { faden: b.ziel, thema: faeden.find((f) => f.id === b.ziel)!.titel });
    journal("Erinnerung neu zugeordnet");
  } else if (b.art === "rueckgaengig") protokoll.find((p) => p.id === b.id)!.rueckgaengigMoeglich = false;
}

const WORTLAUT = (zitat: string) =>
  `Noch etwas zum Vertrag: ${zitat}. Bitte merk dir das.\n\n${"Und weiter im Text. ".repeat(400)}`;

export const GEDAECHTNIS: Record<string, (a: Argumente) => unknown> = {
  agent_gedaechtnis_stand: (a) => stand(Number(a.gespraech)),
  agent_kontext_einstellen: (a) => void Object.assign(einstellungen, a.einstellungen),
  agent_thema_verbinden: (a) => void themaVon.set(Number(a.gespraech), Number(a.thema)),
  agent_gedaechtnis_suchen: ({ gespraech, frage }) => ({
    suchHinweis: "Bedeutungssuche ausgeschaltet. Wortsuche ist aktiv.",
    originale: [
      {
        nachricht: 12,
        gespraech,
        rolle: "nutzer",
        auszug: `Zu „${String(frage)}“: ${WORTLAUT("Frist")}`,
        zeit: jetzt - TAG,
      },
    ],
    verdichtungen: stand(Number(gespraech)).abschnitte.slice(0, 1),
    erinnerungen: fakten
      .filter((f) => f.gespraech === gespraech)
      .slice(0, 3)
      .map((f) => ({
        ...f.versionen[0],
        erinnerung: f.id,
        thema: f.thema,
        widerspruch: f.offeneKonflikte > 0,
      })),
  }),
  agent_gedaechtnis_lesen: ({ start }) => {
    const text = WORTLAUT("wir haben sechs Monate Frist");
    const ab = Number(start);
    const weiter = ab + 3000 < text.length;
    return {
      start,
      text: text.slice(ab, ab + 3000),
      gesamtZeichen: text.length,
      weiterAb: weiter ? ab + 3000 : null,
    };
  },
  agent_gedaechtnis_pflegen: (a) => {
    pruefe(a);
    pflege(a.befehl as Pflegebefehl);
  },
  agent_abschnitt_sperren: ({ id, gesperrt: an }) => {
    revision++;
    if (an) gesperrt.add(Number(id));
    else gesperrt.delete(Number(id));
  },
  agent_erinnerung_verlauf: ({ id }) => {
    const f = finde(id);
    const [alt, neu] = f.versionen;
    return {
      versionen: [...f.versionen].reverse(),
      konflikte: f.grund
        ? [
            {
              id: 1,
              alt: alt!.version,
              neu: neu!.version,
              grund: f.grund,
              status: f.offeneKonflikte ? "offen" : "geklärt",
            },
          ]
        : [],
    };
  },
  agent_erinnerung_entscheiden: (a) => {
    pruefe(a);
    const f = finde(a.id);
    if (a.sperren) return void (f.gesperrt = true);
    const gewaehlt = f.versionen.find((v) => v.version === a.version)!;
    const neu = {
      ...gewaehlt,
      version: ++nummer,
      nummer: f.versionen.length + 1,
      quelle: "Vom Nutzer als gültig gewählt",
    };
    f.versionen.push(neu);
    Object.assign(f, { aktuell: neu.version, text: neu.text, gesperrt: false, offeneKonflikte: 0 });
  },
  agent_aufbewahrung_einstellen: (a) => {
    pruefe(a);
    regel = a.regel as typeof regel;
  },
  agent_bereinigung_vorschau: ({ gespraech }) => ({
    ...aufbewahrung(Number(gespraech)),
    marke: "m",
    ablauf: Date.now() + 600_000,
  }),
  agent_bereinigung_ausfuehren: ({ gespraech }) => {
    revision++;
    for (let i = fakten.length - 1; i >= 0; i--) if (fakten[i]!.gespraech === gespraech) fakten.splice(i, 1);
    return { bereinigt: true, thema: 1, umfang: {}, zeit: Date.now(), revision };
  },
};
