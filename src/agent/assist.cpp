#include "agent/assist.h"

#include <algorithm>

#include "agent/belege.h"
#include "agent/schema.h"
#include "base/shortened.h"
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
Ein „dringend" im Betreff macht für sich allein noch kein `hoch`. Steht keine Frist da und wartet niemand, ist es `niedrig`.
Wie nah eine Frist ist, zählt ab dem Tag, an dem die Nachricht empfangen wurde. In den Punkten stehen Tage so, wie die Nachricht sie nennt.)";

// Who wants something says so at the beginning or at the end.
std::string ohne_mitte(std::string_view text, size_t hoechstens) {
  const std::string_view anfang = base::first_chars(text, hoechstens - hoechstens / 3);
  const std::string_view rest = text.substr(anfang.size());
  const size_t uebrig = base::char_count(rest);
  if (uebrig <= hoechstens / 3) return std::string(text);
  const std::string_view ende = rest.substr(base::first_chars(rest, uebrig - hoechstens / 3).size());
  return std::string(anfang) + " …" + (ende.empty() ? "" : "\n\n… " + std::string(ende));
}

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
      prompt += std::string(base::trim(base::shortened(teil.text, 4000))) + "\n\n";
    }
    prompt += "=== Um diese Nachricht geht es ===\n";
  }
  prompt += "Absender: " + eingabe.von + "\nBetreff: " + eingabe.betreff + "\n" + anredezeile(eingabe.anrede);
  return prompt + "\n" + ohne_mitte(eingabe.text, hoechstens);
}

AgentErgebnis<std::string> ganz_gelesen(const LlmProvider& modell, JsonRequest frage,
                                        const AssistEingabe& eingabe, const Wartender& wartender) {
  constexpr size_t laengste = 200'000, wenigstens = 1'000;  // characters
  size_t hoechstens = std::min(laengste, base::char_count(eingabe.text));
  if (const size_t fenster = modell.fenster()) {
    const size_t platz = fenster * 9 / 4;  // three quarters, at three characters a token
    const size_t uebriges = frage.system.size() + build_prompt(eingabe, 0).size();
    hoechstens = std::min(hoechstens, std::max(wenigstens, platz - std::min(platz, uebriges)));
  }
  for (;; hoechstens /= 2) {
    frage.user = build_prompt(eingabe, hoechstens);
    auto antwort = modell.complete_json_live(frage, wartender.vorschau, wartender.stop);
    if (antwort) return std::pair(std::move(antwort->text), antwort->verbrauch);
    if (antwort.error().grund() != base::Grund::modell_fenster || hoechstens <= wenigstens)
      return std::unexpected(antwort.error());
  }
}

AssistEingabe mit_empfangstag(AssistEingabe eingabe) {
  if (!eingabe.datum.empty()) eingabe.betreff += "\nEmpfangen: " + eingabe.datum;
  return eingabe;
}

AgentErgebnis<Assessment> assess(const LlmProvider& modell, const AssistEingabe& eingabe,
                                 const Wartender& wartender) {
  const auto [text, verbrauch] =
      TRY(ganz_gelesen(modell, {std::string(auftrag), {}, antwortform(), /*max_tokens=*/6000, Lesbar::texte},
                       mit_empfangstag(eingabe), wartender));
  auto einschaetzung = antwort_lesen<Assessment>(text);
  if (!einschaetzung) return std::unexpected(AgentError::form(einschaetzung.error(), verbrauch));
  if (std::ranges::all_of(einschaetzung->bullets, base::blank))
    return std::unexpected(AgentError::form("Kurzfassung ist leer", verbrauch));
  const std::string gesagt = build_prompt(eingabe, eingabe.text.size());
  // First all of them together: one may say in which month another one's day is.
  if (!unbelegt(gesagt, eingabe.datum, base::join(einschaetzung->bullets, "\n")).empty())
    for (std::string& punkt : einschaetzung->bullets)
      if (const auto fremde = unbelegt(gesagt, eingabe.datum, punkt); !fremde.empty())
        punkt += " (Bitte prüfen: In der Nachricht steht nichts von „" + base::join(fremde, "“, „") + "“.)";
  return std::pair(std::move(*einschaetzung), verbrauch);
}

}  // namespace tamrek_agent
