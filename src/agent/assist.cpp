#include "agent/assist.h"

#include <algorithm>

#include "agent/schema.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_agent {

namespace {

constexpr std::string_view auftrag =
    R"(Du bist der Assistent eines deutschsprachigen Geschäftspostfachs. Du fasst eine Nachricht zusammen und schätzt ihre Dringlichkeit ein.

Regeln:
- Antworte auf Deutsch, auch wenn die Nachricht englisch ist.
- Höchstens vier Punkte, je ein Satz, keine Einleitung.
- Nenne konkrete Zahlen, Fristen und Namen aus der Nachricht statt Allgemeinplätzen.
- Erfinde nichts. Was nicht in der Nachricht steht, kommt nicht in die Antwort.
- Steht ein Verlauf davor, nutze ihn zum Verstehen — zusammengefasst wird trotzdem nur die letzte Nachricht. Was längst geklärt ist, gehört nicht in die Punkte.
- `needs_reply` ist nur dann wahr, wenn die Nachricht eine Antwort des Empfängers erwartet. Newsletter und reine Benachrichtigungen sind es nicht.

`priority` misst, wie eilig es für den **Empfänger** ist — nicht, wie wichtig der Absender ist und nicht, wie dringlich die Nachricht sich selbst nennt:
- `hoch`: Es steht eine Frist im Text, die in den nächsten Tagen abläuft, oder etwas bleibt liegen, solange der Empfänger nicht handelt — ein Termin, eine Zusage, eine Zahlung, eine Lieferung.
- `mittel`: Eine Antwort wird erwartet, aber ohne Frist, und nichts steht solange still.
- `niedrig`: Zur Kenntnis. Der Empfänger muss nichts tun.
Ein „dringend" im Betreff macht für sich allein noch kein `hoch`. Steht keine Frist da und wartet niemand, ist es `niedrig`.)";

base::Json antwortform() {
  return schema::objekt({{"priority", schema::eines_von({"hoch", "mittel", "niedrig"})},
                         {"bullets", schema::liste(schema::text(), 1, 4)},
                         {"needs_reply", base::Json::object({{"type", "boolean"}})}});
}

}  // namespace

std::string dringlichkeitswort(Priority dringlichkeit) {
  std::string wort(base::text_of(dringlichkeit));
  wort[0] = static_cast<char>(wort[0] - 'a' + 'A');
  return wort;
}

std::string build_prompt(const AssistEingabe& eingabe, size_t hoechstens) {
  std::string prompt;
  if (!eingabe.faden.empty()) {
    prompt = "Bisheriger Verlauf dieser Unterhaltung, älteste Nachricht zuerst:\n\n";
    for (const FadenTeil& teil : eingabe.faden) {
      prompt += "--- " + teil.zeit + " · " + (teil.ich ? "ich" : teil.von) + " ---\n";
      prompt += std::string(base::trim(kurz(teil.text, 4000))) + "\n\n";
    }
    prompt += "=== Um diese Nachricht geht es ===\n";
  }
  prompt += "Absender: " + eingabe.von + "\nBetreff: " + eingabe.betreff + "\n" + anredezeile(eingabe.anrede);
  return prompt + "\n" + kurz(eingabe.text, hoechstens);
}

AgentErgebnis<Assessment> assess(const LlmProvider& modell, const AssistEingabe& eingabe,
                                 const Wartender& wartender) {
  constexpr size_t genug = 12'000;  // characters; who wants something says so before
  const auto [text, verbrauch, _] = TRY(modell.complete_json_live(
      {std::string(auftrag), build_prompt(eingabe, genug), antwortform(), /*max_tokens=*/6000, Lesbar::texte},
      wartender.vorschau, wartender.stop));
  auto einschaetzung = antwort_lesen<Assessment>(text);
  if (!einschaetzung) return std::unexpected(AgentError::form(einschaetzung.error(), verbrauch));
  if (std::ranges::all_of(einschaetzung->bullets, base::blank))
    return std::unexpected(AgentError::form("Kurzfassung ist leer", verbrauch));
  return std::pair(std::move(*einschaetzung), verbrauch);
}

}  // namespace tamrek_agent
