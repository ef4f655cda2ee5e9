#include "agent/tasks_auftrag.h"

#include "agent/text.h"

// What models are told about each task. Every word here was weighed against the answers it gave.
namespace tamrek_agent {

namespace {

constexpr std::string_view grundregeln = R"(Du bist der Assistent eines deutschsprachigen Geschäftspostfachs.

Regeln:
- Antworte auf Deutsch, sofern nicht ausdrücklich anders verlangt.
- Erfinde nichts. Was nicht in der Nachricht steht, kommt nicht in die Antwort.
- Keine Einleitung, keine Höflichkeitsfloskeln um die Antwort herum.
- Zur Anrede: Steht im Vorgang, ob geduzt oder gesiezt wird, richte dich danach — auch dann, wenn die Nachricht selbst es anders hält. Steht dort nichts, sieze; ein unerbetenes Du nimmt in einer Geschäftsmail niemand als Kleinigkeit hin, ein Sie unter Vertrauten dagegen schon.)";

constexpr std::string_view entwuerfe =
    R"(Entwirf zwei bis drei Antwortmöglichkeiten im Ton „{}“. Jede bekommt einen kurzen Titel, der ihre Haltung benennt, und einen Vorschautext von ein bis zwei Sätzen. Die Entwürfe sollen sich inhaltlich unterscheiden, nicht nur im Wortlaut.)";

constexpr std::string_view aufgaben =
    R"(Nenne die Aufgaben, die für den Empfänger aus dieser Nachricht folgen. Höchstens vier. `due` ist Freitext aus der Nachricht wie „bis Freitag“ — erfinde kein Datum. Steht keine Frist darin, schreibe „ohne Frist“.)";

constexpr std::string_view termin =
    R"(Schlage einen Termin vor, der zu dieser Nachricht passt. `title` ist der Terminname, `note` nennt Dauer und Teilnehmer in einem Satz. `slots` sind zwei bis vier Vorschläge in der Form „Di 19.01.2027 14:00–15:00“, immer mit vollem Datum — nimm sie aus der Nachricht, wenn dort welche stehen, sonst plausible Zeiten in Geschäftszeiten. Steht in der Nachricht nur ein Wochentag oder „morgen“, rechne vom Tag aus, an dem sie empfangen wurde.)";

constexpr std::string_view einordnung =
    R"(Ordne die Nachricht ein: Worum geht es im Kern, worauf bezieht sie sich, was ist offen? `points` sind zwei bis vier Stichpunkte, `note` ein zusammenfassender Satz.)";

constexpr std::string_view uebersetzung =
    R"(Übersetze den Nachrichtentext nach {}. Übersetze nur — kommentiere nicht, kürze nicht, lasse nichts weg. Behalte Absätze bei.)";

constexpr std::string_view entscheidungen =
    R"(Sage in `request` mit einem Satz, worum die Nachricht den Empfänger bittet. Liefere in `options` genau diese fünf Haltungen in dieser Reihenfolge: erledigt: Bereits erledigt; zusage: Werde ich umsetzen; weiterleiten: Werde ich weiter geben; rueckfrage: Ich brauche mehr Informationen; absage: Kann ich leider nicht machen. Übernimm diese Titel wortgetreu. `effect` erklärt die jeweilige Haltung in einem Satz, `needs` bleibt leer. Die Auswahl ist eine Entscheidung des Nutzers, keine bereits bekannte Tatsache.)";

constexpr std::string_view antwort = R"(Der Empfänger hat sich entschieden: „{}“. {}
Beachte die gewählte Haltung genau: Bei „Bereits erledigt“ bestätigst du die abgeschlossene Erledigung, statt sie erst anzukündigen. Bei „Werde ich umsetzen“ und „Werde ich weiter geben“ bleibt die Handlung zukünftig; behaupte nicht, sie sei schon erfolgt. „Ich brauche mehr Informationen“ verlangt konkrete Rückfragen zu fehlenden Angaben. „Kann ich leider nicht machen“ ist eine höfliche Absage ohne erfundene Gründe. Erfinde keine Frist, zuständige Person oder bereits ausgeführten Einzelschritte.
Schreibe die Antwortmail. `subject` ist die Betreffzeile, üblicherweise „AW: “ und der ursprüngliche Betreff. `text` ist die vollständige Nachricht mit Anrede, aber **ohne Grussformel und ohne Signatur** — beides setzt das Programm darunter. Schreibe also kein „Mit freundlichen Grüssen“, kein „Viele Grüsse“ und keinen Namen ans Ende; hör nach dem letzten inhaltlichen Satz auf. Halte dich an die Angaben des Empfängers; was er nicht gesagt hat, erfindest du nicht. Wo eine Angabe fehlt, die es bräuchte, frage danach, statt eine zu erfinden.
Steht im Vorgang, ob geduzt oder gesiezt wird, halte dich daran. Steht es nicht da, siehe die Grundregeln — geraten wird nicht.{}
Länge von `text`: {} Die Anrede zählt dabei nicht mit.)";

constexpr std::string_view kontakt =
    R"(Zieh die Angaben aus der Signatur dieser Nachricht: Name, Firma, Funktion, Rufnummern, Anschrift, Webseite.
Es zählt **genau eine** Person, nämlich der Absender dieser Nachricht. Nicht der Vorredner, dessen Mail darunter zitiert ist; nicht ein Dritter, der im Text erwähnt wird; nicht der Betreiber eines Verteilers. Was unter „Am … schrieb …:“, unter „Von:“ oder hinter „>“ steht, sind die Worte eines anderen — von dort kommt nichts.
Der Fussteil eines Verteilers („Sie erhalten diese Nachricht, weil …“, „Abmelden“), ein Haftungsausschluss und die Pflichtangaben einer Firma (Handelsregister, Geschäftsführer, Steuernummer, Bankverbindung) sind keine Signatur und gehören nicht in den Kontakt.
**Jedes Feld darf fehlen, und fehlen ist besser als raten.** Steht keine Telefonnummer da, gib keine. Erschliesse keine Vorwahl aus dem Ort, keine Postleitzahl aus dem Ortsnamen, kein Land aus der Sprache und keine Webseite aus dem Firmennamen. Ein Feld, das du nicht belegen kannst, bleibt leer.
Übernimm die Angaben so, wie sie dastehen — Rufnummern mit ihren Vorwahlen und Leerzeichen, den Firmennamen mit seiner Rechtsform. `telefon` ist die Festnetznummer, `mobil` die Mobilnummer, `fax` das Faxgerät; steht nur „Tel.“ da, gehört die Nummer in `telefon`.
Steht überhaupt keine Signatur da, lass alle Felder leer. Das ist eine gültige Antwort und kein Fehler.)";

constexpr std::string_view laengen[] = {
    R"(Halte dich knapp: höchstens drei Sätze, alles in einem Absatz.)",
    R"(Schreibe zwei Absätze mit zusammen vier bis sieben Sätzen.)",
    R"(Schreibe drei bis vier Absätze mit zusammen acht bis vierzehn Sätzen. Die Länge kommt aus dem, was schon dasteht — greife die Angaben des Empfängers einzeln auf, sage, was die Entscheidung für den Absender bedeutet, und benenne den nächsten Schritt. Erfundene Nebensätze machen eine Antwort nicht länger, sondern falsch.)",
};

std::string aufgabentext(const AssistTask& task, Anredeform anrede) {
  switch (task.art) {
    case AssistArt::drafts:
      return eingesetzt(entwuerfe, {task.tone});
    case AssistArt::tasks:
      return std::string(aufgaben);
    case AssistArt::meeting:
      return std::string(termin);
    case AssistArt::context:
      return std::string(einordnung);
    case AssistArt::translation:
      return eingesetzt(uebersetzung, {task.target});
    case AssistArt::options:
      return std::string(entscheidungen);
    case AssistArt::contact:
      return std::string(kontakt);
    case AssistArt::reply:
      break;
  }
  const std::string angaben =
      base::blank(task.details)
          ? "Er hat nichts ergänzt — komme also mit dem aus, was in der Nachricht steht."
          : eingesetzt("Seine Angaben dazu: „{}“", {base::trim(task.details)});
  return eingesetzt(antwort,
                    {task.choice, angaben, tonfall(anrede), laengen[laengenstufe(anrede, task.length)]});
}

}  // namespace

size_t laengenstufe(Anredeform anrede, ReplyLength laenge) {
  static constexpr size_t stufe[3][3] = {{0, 1, 2}, {0, 0, 1}, {1, 2, 2}};
  return stufe[static_cast<size_t>(anrede)][static_cast<size_t>(laenge)];
}

std::string auftrag_fuer(const AssistTask& task, Anredeform anrede) {
  return std::string(grundregeln) + "\n\nAufgabe:\n" + aufgabentext(task, anrede);
}

}  // namespace tamrek_agent
