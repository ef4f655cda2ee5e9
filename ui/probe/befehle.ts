import type { Ausgangsauftrag, Signatur, Signaturangaben, Uebernahme } from "../src/typen";
import { ABLAGE } from "./ablage";
import { ASSISTENT } from "./assistent";
import { GEDAECHTNIS } from "./gedaechtnis";
import { KALENDER } from "./kalender";
import { ICH, TEAM, konten, nachrichten, neueNachricht, ordner, zaehle } from "./postfach";

type Argumente = Record<string, unknown>;
type Ergebnis = { ok: unknown } | { err: unknown };

class Weigerung extends Error {
  constructor(readonly grund: unknown) {
    super(String(grund));
  }
}

const text = (wert: unknown) => (typeof wert === "string" ? wert : "");
const pause = (ms: number) => new Promise((weiter) => setTimeout(weiter, ms));

let stand = 1;
let farben: Record<string, string> = { "Projekt Nordhafen": "#5fa9d9" };
let favoriten: string[] = ["nordhafen", "inbox"];
let abgleich = 0;
let klickLiest = true;
let signaturen: Signatur[] = [
  {
    name: "Kurz",
    html: "<p>Anna Berger<br>Bauleitung</p>",
    konto: null,
    standard: true,
    standardAntwort: true,
  },
];
const auftraege = new Map<string, string>();
const ausgang: Ausgangsauftrag[] = [
  {
    marke: "m1",
    konto: "anna.berg@firma.example",
    text: "Sehr geehrte Damen und Herren, anbei die unterschriebene Fassung.",
    betreff: "Unterschriebener Vertrag",
    an: "poststelle@bast.example",
    versuche: 5,
    fehler: "Der Server hat die Nachricht abgelehnt: Postfach voll.",
    haengt: true,
    eingereihtMs: Date.now() - 3_600_000,
  },
];

let uebernahme: Uebernahme;
function stelleFest(): Uebernahme {
  uebernahme.laeuft = uebernahme.anhaenge.some((x) => x.zustand === "offen" || x.zustand === "holt");
  uebernahme.sendbar = !uebernahme.laeuft && !uebernahme.anhaenge.some((x) => x.zustand === "fehler");
  return structuredClone(uebernahme);
}
let angaben: Signaturangaben = {
  name: "Anna Berger",
  rolle: "Bauleitung",
  firma: "Beispiel Bau GmbH",
  email: ICH,
  telefon: "+49 711 123456",
  mobil: "",
  webseite: "beispiel.de",
  strasse: "Am Kai 4",
  plz: "70173",
  ort: "Stuttgart",
  pflicht: false,
  sitz: "",
  gericht: "",
  hrnummer: "",
  geschaeftsfuehrer: "",
  aufsichtsrat: "",
  ustid: "",
  farbe: "#0b5c7a",
  logo: "",
  logoHoehe: 0,
  logoBreiteNatur: 0,
  logoHoeheNatur: 0,
};

function nachricht(a: Argumente) {
  const n = nachrichten.get(text(a.id));
  if (!n) throw new Weigerung("Nicht gefunden: Nachricht");
  return n;
}

const kontoVon = (a: Argumente) => (a.konto === null || a.konto === undefined ? ICH : text(a.konto));

function schiebe(a: Argumente, ziel: string): string {
  const n = nachricht(a);
  const marke = `qd-${n.id}-${Date.now()}`;
  auftraege.set(marke, n.folder);
  n.folder = ziel;
  zaehle();
  return marke;
}

function zeile(n: NonNullable<ReturnType<typeof nachrichten.get>>) {
  const { body: _b, html: _h, anListe: _a, ccListe: _c, bccListe: _bc, anhaenge: _n, konto: _k, ...rest } = n;
  return rest;
}

const TABELLE: Record<string, (a: Argumente) => unknown> = {
  ...ABLAGE,
  ...ASSISTENT,
  ...GEDAECHTNIS,
  ...KALENDER,
  sync_now: async () => {
    abgleich = Date.now();
    await pause(6000);
    abgleich = 0;
    return {
      upserted: 3,
      deleted: 0,
      embedded: 0,
      embedBacklog: 0,
      restored: 0,
      versandt: 0,
      haengtImPostausgang: 1,
      teilFehler: null,
    };
  },
  sync_fortschritt: () => {
    const ms = abgleich ? Date.now() - abgleich : 0;
    return {
      laeuft: abgleich > 0,
      ordner: "Projekte / Nordhafen",
      ordnerFertig: Math.floor(ms / 60),
      ordnerGesamt: 100,
      geholt: Math.floor(ms / 3),
      erwartet: 2000,
      dauerMs: ms,
      restMs: abgleich ? Math.max(0, 6000 - ms) : null,
    };
  },
  sync_zubehoer: () => ({
    kontakte: 0,
    termine: 0,
    aufgaben: 0,
    notizen: 0,
    adressenVerworfen: 0,
    klagen: [],
  }),
  sync_stand: () => stand,
  hinweis: () => null,
  status: () => ({
    account: ICH,
    messageCount: nachrichten.size,
    embedBacklog: 0,
    volltextOffen: 0,
    indexedDocuments: nachrichten.size,
    indexedVectors: 0,
    semanticReady: false,
    storage: "Platte",
    vectorStart: "",
    encrypted: true,
  }),
  konten: () => konten,
  konto_aktuell: () => (konten.length ? ICH : null),
  bestand: () => ({ kontakte: 412, termine: 37, aufgabenOffen: 9, aufgabenUeberfaellig: 2, notizen: 24 }),
  folders: (a) => ordner.filter((o) => o.konto === kontoVon(a)),
  eingeklappt: () => false,
  favoriten_reihe: () => favoriten,
  favoriten_reihe_setzen: (a) => void (favoriten = a.reihe as string[]),
  folder_favorit: (a) => {
    const o = ordner.find((x) => x.id === a.folder && x.konto === kontoVon(a));
    if (o) o.favorit = Boolean(a.favorit);
  },
  ordner_anlegen: (a) => {
    if (ordner.some((o) => o.name === a.name && o.parent === (a.eltern ?? null)))
      throw new Weigerung(`Den Ordner „${text(a.name)}" gibt es schon.`);
    const neu = {
      id: `neu${ordner.length}`,
      name: text(a.name),
      konto: kontoVon(a),
      parent: (a.eltern as string | null) ?? null,
      role: "other" as const,
      total: 0,
      unread: 0,
      onlineTotal: 0,
      onlineUnread: 0,
      favorit: false,
    };
    ordner.push(neu);
    return neu;
  },
  ordner_leeren: (a) => {
    const weg = [...nachrichten.values()].filter((n) => n.folder === a.ordner && n.konto === kontoVon(a));
    for (const n of weg) nachrichten.delete(n.id);
    zaehle();
    return weg.length;
  },
  ordner_nachziehen: () => 0,
  messages: (a) =>
    [...nachrichten.values()]
      .filter((n) => n.konto === kontoVon(a) && (a.folder === null || n.folder === a.folder))
      .sort((x, y) => y.receivedAt - x.receivedAt)
      .slice(0, 10_000)
      .map(zeile),
  entwuerfe_vorhanden: (a) =>
    [...nachrichten.values()]
      .filter((n) => n.folder === a.folder)
      .slice(4, 6)
      .map((n) => n.id),
  assist_vorhanden: () => [],
  has_model: () => false,
  kategorie_farben: () =>
    ["Privat", "Projekt Nordhafen", "Rechnungen"].map((name) => ({
      name,
      farbe: farben[name] ?? "#d9975f",
      gewaehlt: name in farben,
    })),
  kategorie_farbe_setzen: (a) => void (farben = { ...farben, [text(a.name)]: text(a.farbe) }),
  klick_liest: () => klickLiest,
  klick_liest_setzen: (a) => void (klickLiest = Boolean(a.an)),
  gelesen: (a) => {
    nachricht(a).isRead = Boolean(a.gelesen);
    zaehle();
  },
  markiert: (a) => void (nachricht(a).isFlagged = Boolean(a.markiert)),
  kategorien_setzen: (a) => void (nachricht(a).kategorien = a.kategorien as string[]),
  verschieben: (a) => schiebe(a, text(a.ziel)),
  loeschen: (a) => schiebe(a, "trash"),
  auftrag_verwerfen: (a) => auftraege.has(text(a.marke)),
  auftrag_stand: () => ({ vorhanden: true, erledigt: false, kennung: "" }),
  nachricht_zurueckholen: (a) => {
    const n = nachricht(a);
    const marke = [...auftraege.keys()].findLast((m) => m.startsWith(`qd-${n.id}-`));
    if (!marke) return false;
    n.folder = auftraege.get(marke)!;
    auftraege.delete(marke);
    zaehle();
    return true;
  },
  message: (a) => nachrichten.get(text(a.id)) ?? null,
  entwurf_vermerk: () => null,
  aufgaben_zu_nachricht: () => [],
  antwort_suchen: () => ({ treffer: [], hinweis: "Zu dieser Nachricht liegt keine Antwort vor." }),
  anrede: (a) => ({ adresse: a.adresse, anrede: "sie", gesetzt: false }),
  anrede_vergessen: () => true,
  anhang_oeffnen: async () => {
    await pause(900);
    throw new Weigerung("Der Anhang liess sich nicht holen: Zeitüberschreitung.");
  },
  suche: async (a) => {
    await pause(60);
    const wort = text(a.query).toLowerCase();
    const alle = [...nachrichten.values()].filter(
      (n) =>
        `${n.subject} ${n.fromLabel} ${n.preview}`.toLowerCase().includes(wort) &&
        (a.bereich !== "ordner" || n.folder === a.ordner) &&
        (!a.nurAnhang || n.hasAttachments),
    );
    return {
      treffer: alle.slice(0, 60).map((n, i) => ({
        id: n.id,
        konto: n.konto,
        ordner: n.folder,
        ordnerName: ordner.find((o) => o.id === n.folder)?.name ?? "",
        subject: n.subject,
        fromLabel: n.fromLabel,
        fromEmail: n.fromEmail,
        an: n.an,
        receivedAt: n.receivedAt,
        gelesen: n.isRead,
        ausschnitt: n.preview.replace(new RegExp(wort.replace(/\W/g, "."), "gi"), (t) => `\u000e${t}\u000f`),
        quelle: i > 57 ? "bedeutung" : "text",
        hatAnhang: n.hasAttachments,
        anlass: n.anlass,
      })),
      gesamt: alle.length,
      bedeutung: "unverfuegbar",
      klage: "",
      aufbauOffen: 0,
      bereich: a.bereich,
    };
  },
  postausgang: () => ausgang,
  postausgang_anstossen: () => 0,
  postausgang_verwerfen: (a) =>
    void ausgang.splice(
      ausgang.findIndex((x) => x.marke === a.marke),
      1,
    ),
  postausgang_erneut: (a) => {
    for (const x of ausgang)
      if (x.marke === a.marke) Object.assign(x, { versuche: 0, fehler: null, haengt: false });
  },
  senden: async (a) => {
    await pause(120);
    if (!(a.an as string[]).length) throw new Weigerung("Ablage: Es fehlt ein Empfänger.");
    ausgang.push({
      marke: `m${Date.now()}`,
      konto: text(a.konto),
      text: text(a.html).replace(/<[^>]*>/g, " "),
      betreff: text(a.betreff),
      an: (a.an as string[]).join(", "),
      versuche: 0,
      fehler: null,
      haengt: false,
      eingereihtMs: Date.now(),
    });
  },
  weiterleitung_vorbereiten: (a) => {
    const n = nachricht(a);
    uebernahme = {
      marke: "wl-1",
      anhaenge: n.anhaenge.map((x) => ({ anhang: x.id, ...x, zustand: "offen", klage: null })),
      laeuft: n.anhaenge.length > 0,
      sendbar: n.anhaenge.length === 0,
      klage: null,
    };
    return uebernahme;
  },
  weiterleitung_stand: () => {
    const naechster = uebernahme.anhaenge.find((x) => x.zustand === "offen" || x.zustand === "holt");
    if (naechster) {
      const fertig = naechster.groesse > 10_000_000 ? "fehler" : "bereit";
      naechster.zustand = naechster.zustand === "offen" ? "holt" : fertig;
      if (naechster.zustand === "fehler") naechster.klage = "Zeitüberschreitung";
    }
    return stelleFest();
  },
  weiterleitung_erneut: () => {
    for (const x of uebernahme.anhaenge)
      if (x.zustand === "fehler") Object.assign(x, { zustand: "offen", klage: null });
    return stelleFest();
  },
  weiterleitung_verwerfen: (a) => {
    for (const x of uebernahme.anhaenge)
      if (x.anhang === a.anhang) Object.assign(x, { zustand: "verworfen", klage: null });
    return stelleFest();
  },
  signatur_angaben: () => angaben,
  signatur_angaben_setzen: (a) => void (angaben = a.angaben as Signaturangaben),
  adressen: () => [
    ...new Map(
      [...nachrichten.values()].map((n) => [n.fromEmail, { name: n.fromLabel, email: n.fromEmail }]),
    ).values(),
  ],
  eigene_adressen: () => [ICH, "a.berger@beispiel.de"],
  signaturen: () => signaturen,
  signaturen_setzen: (a) => void (signaturen = a.liste as Signatur[]),
  windows_identitaet: () => ({
    benutzer: "anna",
    adresse: null,
    domaene: null,
    ewsServer: null,
    windows: false,
  }),
  konto_verbinden: async () => {
    await pause(1500);
    throw new Weigerung({
      text: "Die Anmeldung braucht die Zustimmung eines Administrators.",
      freigabe: "https://login.example/beispiel.de/adminconsent?client_id=1234",
    });
  },
  exchange_verbinden: async () => {
    await pause(1200);
    throw new Weigerung({ text: "Der Server hat Benutzer oder Kennwort abgelehnt.", freigabe: null });
  },
  aufbewahrung: () => 365,
  regeln: () => [
    {
      id: "r1",
      name: "Von rechnung@… nach Rechnungen",
      aktiv: true,
      von: ["rechnung@stadtwerke-sued.example"],
      ziel: "nordhafen",
    },
  ],
  kann_abwesenheit: (a) => kontoVon(a) !== TEAM,
  abwesenheit: () => ({
    stand: "aus",
    vonMs: null,
    bisMs: null,
    innen: "",
    aussen: "",
    aussenkreis: "niemand",
  }),
  trennen_verlust: () => [
    {
      konto: ICH,
      notizen: 3,
      aufgaben: 0,
      notizenBeimAnbieter: false,
      aufgabenBeimAnbieter: true,
      notizenNurHier: 3,
      aufgabenNurHier: 0,
      ungesendet: 1,
      haupt: null,
    },
  ],
  meldungen_an: () => true,
  meldungen_postfaecher: () => konten.map((k) => ({ adresse: k.adresse, name: k.name, an: true })),
  erinnerung_vorlauf: () => 15,
  fassung: () => "0.3.40",
  ueber: () => ({
    fassung: "0.3.40",
    herausgeber: "QXV",
    pluginordner: "/home/anna/.local/share/TAMREK/plugins",
  }),
  diktat_lage: () => ({ hier: false, name: "" }),
  plugin_liste: () => [],
  mcp_fragen: () => [],
  erinnerungen: () => [],
  kalender_farben: () => ({}),
  termine: (a) => {
    const tag = 86_400_000;
    const heute = new Date().setHours(0, 0, 0, 0);
    return ["Jour fixe Bauleitung", "Abnahme Halle 3", "Telefonat Statik", "Planungsrunde"]
      .map((titel, i) => ({ titel, beginnMs: heute + (i - 1) * tag + (8 + 2 * i) * 3_600_000 }))
      .map((t) => ({ ...t, endeMs: t.beginnMs + 5_400_000 }))
      .filter((t) => kontoVon(a) === ICH && t.beginnMs < Number(a.bisMs) && t.endeMs > Number(a.vonMs))
      .map((t) => ({
        ...t,
        id: t.titel,
        konto: ICH,
        ganztaegig: false,
        ort: "Besprechungsraum 3.14",
        nachricht: null,
        organisator: ICH,
        teilnehmer: [],
        serie: false,
        serienMaster: null,
        wiederholung: null,
      }));
  },
  update_pruefen: () => ({
    verfuegbar: false,
    jetzige: "0.3.40",
    neue: null,
    hinweise: null,
    eingerichtet: false,
  }),
  probe_neue_post: () => {
    neueNachricht(ICH, "inbox", Date.now(), { ungelesen: true, betreff: "Gerade eingetroffen" });
    zaehle();
    stand++;
  },
  probe_ohne_konto: () => void konten.splice(0),
};

export async function rufe(name: string, argumente: Argumente): Promise<Ergebnis> {
  try {
    return { ok: (await TABELLE[name]?.(argumente)) ?? null };
  } catch (fehler) {
    return { err: fehler instanceof Weigerung ? fehler.grund : String(fehler) };
  }
}
