// Why a mailbox could not be connected: first what it means and what to do, then what the program knows.

const DEUTUNGEN: readonly (readonly [RegExp, string])[] = [
  [
    /consent_required|AADSTS(65001|90094)/,
    "Deine Firma hat QXV Vemra noch nicht freigegeben. Das kann nur ein Administrator.",
  ],
  [/\(access_denied\)/, "Die Anmeldung wurde im Browser abgebrochen."],
  [
    /Anmeldedienst nicht erreichbar/,
    "Der Anmeldedienst ist nicht erreichbar. Besteht eine Verbindung zum Netz?",
  ],
  [
    /Fehlt der Vollzugriff\?/,
    "Für dieses Postfach fehlt dir der Vollzugriff. Ein Administrator kann ihn geben; bis er gilt, vergeht manchmal eine Stunde.",
  ],
  [/^Anmeldung abgelehnt/, "Der Anmeldedienst lehnt die Anmeldung ab."],
  [/Benutzer oder Kennwort nicht/, "Benutzer oder Kennwort stimmen nicht."],
  [
    /Schlüsselbund ist gesperrt/,
    "Der Schlüsselbund dieses Rechners ist gesperrt. Entsperre ihn und versuch es noch einmal.",
  ],
  [
    /kein Schlüsselbund/,
    "Auf diesem Rechner läuft kein Schlüsselbund. Ohne ihn lässt sich das Kennwort nicht sicher aufheben.",
  ],
  [
    /Schlüsselbund dieses Rechners arbeitet nicht/,
    "Der Schlüsselbund dieses Rechners arbeitet nicht. Ohne ihn lässt sich das Kennwort nicht sicher aufheben.",
  ],
  [/Servername ist unbekannt/, "Diesen Server gibt es nicht. Stimmt sein Name?"],
  [
    /keine Verbindung zustande|Verbindung ist abgebrochen|nicht geantwortet|Zeitüberschreitung/,
    "Der Server ist nicht erreichbar. Stimmt sein Name, und besteht eine Verbindung zum Netz?",
  ],
  [
    /nicht vertrauenswürdig/,
    "Der Server kann nicht nachweisen, wer er ist. Dein Kennwort ging nicht an ihn. Frag den, der ihn betreibt.",
  ],
  [/Fehler \(404\)|Unerwartete Antwort/, "Unter diesem Namen antwortet kein Exchange. Stimmt der Server?"],
  [/Fehler \(5\d\d\)/, "Der Server ist gestört. Versuch es später noch einmal."],
];

export function deuteVerbindungsfehler(text: string): { satz: string; einzelheiten: string | null } {
  const satz = DEUTUNGEN.find(([muster]) => muster.test(text))?.[1];
  return satz ? { satz, einzelheiten: text } : { satz: text, einzelheiten: null };
}
