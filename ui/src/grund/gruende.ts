// What the user is told about a failure: what happened and what to do. The program's own text names requests,
// addresses and codes, and is there for who wants to read it.

import type { Grund, Klage } from "../../programm";

type Saetze = Partial<Record<Grund, string>>;

const NICHT_ERREICHBAR = "Der Server ist gerade nicht erreichbar.";

const SAETZE: Saetze = {
  unbekannt: NICHT_ERREICHBAR,
  unverbunden: NICHT_ERREICHBAR,
  unerreichbar: NICHT_ERREICHBAR,
  unsicher:
    "Der Server kann nicht nachweisen, wer er ist; deshalb ging nichts an ihn. Frag den, der ihn betreibt.",
  fremd: "Statt des Servers antwortet jemand anderes, etwa die Anmeldeseite eines WLANs.",
  anmeldung: "Die Anmeldung bei diesem Postfach gilt nicht mehr.",
  verboten: "Das erlaubt der Server hier nicht.",
  weg: "Das gibt es beim Server nicht mehr. Wahrscheinlich wurde es auf einem anderen Gerät gelöscht oder verschoben.",
  voll: "Dein Postfach ist voll. Lösch, was du nicht mehr brauchst, und leere den Papierkorb.",
  ueberlastet: "Der Server ist gerade überlastet. Versuch es gleich noch einmal.",
  gestoert: "Der Server ist gestört. Versuch es später noch einmal.",

  zustimmung: "Deine Firma hat QXV Vemra noch nicht freigegeben. Das kann nur ein Administrator.",
  abgebrochen: "Die Anmeldung wurde im Browser abgebrochen.",
  anmeldedienst: "Der Anmeldedienst ist nicht erreichbar. Besteht eine Verbindung zum Netz?",
  abgelehnt: "Der Anmeldedienst lehnt die Anmeldung ab.",
  schluessel_gesperrt:
    "Der Schlüsselbund dieses Rechners ist gesperrt. Versuch es noch einmal und gib sein Kennwort ein; hat er noch keines, denk dir eines aus.",
  schluessel_fehlt:
    "Auf diesem Rechner läuft kein Schlüsselbund. Ohne ihn lässt sich das Kennwort nicht sicher aufheben. Deine IT-Abteilung kann einen einrichten, etwa mit dem Paket gnome-keyring.",
  schluessel_defekt:
    "Der Schlüsselbund dieses Rechners arbeitet nicht. Ohne ihn lässt sich das Kennwort nicht sicher aufheben. Starte den Rechner neu; hilft das nicht, frag deine IT-Abteilung.",

  modell_unerreichbar:
    "Der KI-Dienst ist nicht erreichbar. Prüfe, ob er läuft und ob die Adresse unter Einstellungen → KI stimmt.",
  modell_unsicher:
    "Der KI-Dienst kann nicht nachweisen, wer er ist; deshalb ging nichts an ihn. Frag den, der ihn betreibt.",
  modell_stumm: "Das Modell antwortet nicht. Versuch es später noch einmal; vielleicht ist es überlastet.",
  modell_abgerissen: "Die Verbindung zum Modell ist abgerissen. Versuch es noch einmal.",
  modell_fenster:
    "Die Nachricht ist zu lang für dieses Modell. Ein Modell mit größerem Kontextfenster kann sie lesen.",
  modell_schluessel:
    "Der KI-Dienst nimmt den Schlüssel nicht an. Trag den richtigen unter Einstellungen → KI ein.",
  modell_fehlt:
    "Unter dieser Adresse antwortet kein Modell mit diesem Namen. Prüfe beides unter Einstellungen → KI.",
  modell_ueberlastet:
    "Der KI-Dienst nimmt gerade keine Anfragen mehr an: Es waren zu viele, oder das Guthaben ist verbraucht. Versuch es in ein paar Minuten noch einmal.",
  modell_uebergang:
    "Ein Server vor dem Modell hat die Verbindung beendet. Versuch es noch einmal; bleibt es dabei, helfen die Einzelheiten dem, der den Dienst betreibt.",
  modell_gestoert: "Der KI-Dienst ist gestört. Versuch es später noch einmal.",
  modell_weigert:
    "Der KI-Dienst lehnt die Anfrage ab. Vielleicht kann dieses Modell nicht in fester Form antworten; dann hilft ein anderes.",
  modell_gruebelt:
    "Das Modell hat nur nachgedacht und nichts geantwortet. Unter Einstellungen → KI zeigt „Vergleichen“, ob es ohne Nachdenken besser geht.",
  modell_halb: "Die Antwort des Modells kam nur halb an. Versuch es noch einmal.",
  modell_zu_lang: "Die Antwort wurde zu lang und brach ab. Versuch es mit einem kürzeren Text.",
  modell_erfindet: "Das Modell hat etwas erfunden. Sein Vorschlag wurde verworfen; versuch es noch einmal.",
  modell_vergisst: "Im Vorschlag fehlte etwas aus deinem Text. Er wurde verworfen; versuch es noch einmal.",
  modell_unlesbar:
    "Mit der Antwort des Modells ist nichts anzufangen. Versuch es noch einmal; kommt es öfter vor, hilft ein anderes Modell.",
};

/** What passes by itself, the worst first: there is no way to the server, somebody else answers, it has its troubles. */
export const VORUEBERGEHEND = [
  ["anmeldedienst", "unbekannt", "unverbunden", "unerreichbar", "fremd"],
  ["unsicher"],
  ["gestoert", "ueberlastet"],
] as const satisfies readonly (readonly Grund[])[];

export const vergeht = ({ grund }: Klage): boolean =>
  VORUEBERGEHEND.some((gruende: readonly Grund[]) => gruende.includes(grund));

const SERVER_STIMMT =
  "Der Server ist nicht erreichbar. Stimmt sein Name, und besteht eine Verbindung zum Netz?";
const KEIN_EXCHANGE = "Unter diesem Namen antwortet kein Exchange. Stimmt der Server?";

/** Whoever connects a mailbox may have mistyped something. */
export const BEIM_VERBINDEN: Saetze = {
  unbekannt: "Diesen Server gibt es nicht. Stimmt sein Name?",
  unverbunden: SERVER_STIMMT,
  unerreichbar: SERVER_STIMMT,
  unsicher:
    "Der Server kann nicht nachweisen, wer er ist. Dein Kennwort ging nicht an ihn. Frag den, der ihn betreibt.",
  unverstanden: KEIN_EXCHANGE,
  fremd: KEIN_EXCHANGE,
  weg: "Dort antwortet kein Exchange, der diese Adresse kennt. Stimmen Server und Adresse?",
  anmeldung: "Benutzer oder Kennwort stimmen nicht.",
};

/** Whoever attaches somebody else's mailbox depends on them. */
export const BEIM_EINBINDEN: Saetze = {
  verboten:
    "Dieses Postfach ist nicht für dich freigegeben. Eine neue Freigabe wirkt manchmal erst nach einer Stunde.",
  weg: "Ein Postfach mit dieser Adresse gibt es dort nicht.",
};

// The program's texts begin with the part of it that they come from.
const BESTANDTEILE =
  /(^|: )(?:(?:Ablage|Adapter|Datenbankfehler|Einbettungen|Index|Postfach|Speicher|Synchronisierung): )+/g;

export const ohneBestandteile = (text: string): string => text.replace(BESTANDTEILE, "$1");

export interface Erklaert {
  satz: string;
  einzelheiten: string | null;
}

export function erklaere({ text, grund }: Klage, besondere: Saetze = {}): Erklaert {
  const satz = besondere[grund] ?? SAETZE[grund];
  return satz
    ? { satz, einzelheiten: text.replace(/\*\*|`/g, "") }
    : { satz: ohneBestandteile(text), einzelheiten: null };
}
