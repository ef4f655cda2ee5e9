// What a mailbox's server refused, as people say it. The program's own text names requests, addresses and codes.

const DEUTUNGEN: readonly (readonly [RegExp, string])[] = [
  [
    /^Nicht gefunden/,
    "Das gibt es beim Server nicht mehr. Wahrscheinlich wurde es auf einem anderen Gerät gelöscht oder verschoben.",
  ],
  [/^(Netzwerkfehler|Zeitüberschreitung)/, "Der Server ist gerade nicht erreichbar."],
  [/^Anmeldung erforderlich/, "Die Anmeldung bei diesem Postfach gilt nicht mehr."],
  [/^Zu viele Anfragen|Fehler \(503\)/, "Der Server ist gerade überlastet. Versuch es gleich noch einmal."],
  [/Fehler \(5\d\d\)/, "Der Server ist gestört. Versuch es später noch einmal."],
  [/Fehler \(403\)/, "Das erlaubt der Server hier nicht."],
  [
    /Statt des (Servers|Dienstes) antwortet/,
    "Statt des Servers antwortet jemand anderes, etwa die Anmeldeseite eines WLANs.",
  ],
];

// The program's texts begin with the part of it that they come from.
const BESTANDTEILE =
  /(^|: )(?:(?:Ablage|Adapter|Datenbankfehler|Einbettungen|Index|Postfach|Speicher|Synchronisierung): )+/g;

/** The same text with the server's failure in plain words, where it is one of the usual ones, and without names from inside the program. */
export function ohneTechnik(text: string): string {
  const [anfang, fehler] = text.split(/(?:^|(?<=: ))Postfach: (.*)$/s);
  const satz = fehler && DEUTUNGEN.find(([muster]) => muster.test(fehler))?.[1];
  return (satz ? anfang + satz : text).replace(BESTANDTEILE, "$1");
}
