// What the user is told when a language model fails: what happened and what to do, then what the program knows.

const DEUTUNGEN: readonly (readonly [RegExp, string])[] = [
  [
    /Verbindung zustande|Servername ist unbekannt/,
    "Der KI-Dienst ist nicht erreichbar. Prüfe, ob er läuft und ob die Adresse unter Einstellungen → KI stimmt.",
  ],
  [
    /nicht vertrauenswürdig/,
    "Der KI-Dienst kann nicht nachweisen, wer er ist; deshalb ging nichts an ihn. Frag den, der ihn betreibt.",
  ],
  [
    /Sekunden (nicht geantwortet|lang nichts mehr)/,
    "Das Modell antwortet nicht. Versuch es später noch einmal; vielleicht ist es überlastet.",
  ],
  [
    /Fenster des Modells/,
    "Die Nachricht ist zu lang für dieses Modell. Ein Modell mit größerem Kontextfenster kann sie lesen.",
  ],
  [
    /Fehler \(40[13]\)/,
    "Der KI-Dienst nimmt den Schlüssel nicht an. Trag den richtigen unter Einstellungen → KI ein.",
  ],
  [
    /Fehler \(404\)/,
    "Unter dieser Adresse antwortet kein Modell mit diesem Namen. Prüfe beides unter Einstellungen → KI.",
  ],
  [
    /Fehler \(429\)/,
    "Der KI-Dienst nimmt gerade keine Anfragen mehr an: Es waren zu viele, oder das Guthaben ist verbraucht. Versuch es in ein paar Minuten noch einmal.",
  ],
  [
    /Fehler \(50[24]\)/,
    "Ein Server vor dem Modell hat die Verbindung beendet. Versuch es noch einmal; bleibt es dabei, helfen die Einzelheiten dem, der den Dienst betreibt.",
  ],
  [/Fehler \(5\d\d\)/, "Der KI-Dienst ist gestört. Versuch es später noch einmal."],
  [
    /Fehler \(\d+\)/,
    "Der KI-Dienst lehnt die Anfrage ab. Vielleicht kann dieses Modell nicht in fester Form antworten; dann hilft ein anderes.",
  ],
  // Stands before the endpoint's own answer, too.
  [/Modell nicht erreichbar/, "Die Verbindung zum Modell ist abgerissen. Versuch es noch einmal."],
  [
    /nur nachgedacht|nur seinen Gedankengang/,
    "Das Modell hat nur nachgedacht und nichts geantwortet. Unter Einstellungen → KI zeigt „Vergleichen“, ob es ohne Nachdenken besser geht.",
  ],
  [/vollständig/, "Die Antwort des Modells kam nur halb an. Versuch es noch einmal."],
  [/abgeschnitten/, "Die Antwort wurde zu lang und brach ab. Versuch es mit einem kürzeren Text."],
  [
    /erfindet keine Angaben/,
    "Das Modell hat eine Zahl erfunden. Sein Vorschlag wurde verworfen; versuch es noch einmal.",
  ],
  [
    /aus dem eigenen Text fehlt/,
    "Im Vorschlag fehlte eine Zahl aus deinem Text. Er wurde verworfen; versuch es noch einmal.",
  ],
  [
    /unlesbar|erwarteten Form/,
    "Mit der Antwort des Modells ist nichts anzufangen. Versuch es noch einmal; kommt es öfter vor, hilft ein anderes Modell.",
  ],
];

export interface Modellfehler {
  satz: string;
  einzelheiten: string | null;
}

export function deuteModellfehler(text: string): Modellfehler {
  const satz = DEUTUNGEN.find(([muster]) => muster.test(text))?.[1];
  return satz ? { satz, einzelheiten: text.replace(/\*\*|`/g, "") } : { satz: text, einzelheiten: null };
}
