#include <algorithm>
#include <array>

#include "base/unicode.h"
#include "core/texte.h"

// Recognises automatic messages by their subject, in the languages that mail servers write to our users.
namespace tamrek_core {

namespace {

// "AW: Re:  Automatische   Antwort: X" gives "automatische antwort: x".
std::string ohne_vorsilben(std::string_view subject) {
  const std::string betreff = base::lower(base::collapse_space(subject));
  std::string_view rest = betreff;
  const auto vorsilbe_ab = [&] {
    for (const std::string_view vorsilbe : {"re:", "aw:", "antw:", "wg:", "fw:", "fwd:"})
      if (rest.starts_with(vorsilbe)) {
        rest = base::trim(rest.substr(vorsilbe.size()));
        return true;
      }
    return false;
  };
  while (vorsilbe_ab()) {
  }
  return std::string(rest);
}

// The first marker that stands before a colon at the beginning.
std::optional<std::string> vor_doppelpunkt(std::string_view betreff, const auto& marken) {
  for (const std::string_view marke : marken) {
    if (!betreff.starts_with(marke)) continue;
    const std::string_view danach = betreff.substr(marke.size());
    if (danach.starts_with(":") || danach.starts_with(" :")) return std::string(marke);
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> automatische_antwort(std::string_view subject) {
  static constexpr auto am_anfang = std::to_array<std::string_view>({
      "automatische antwort",
      "abwesenheitsnotiz",
      "automatic reply",
      "automatic response",
      "autoreply",
      "auto-reply",
      "auto reply",
      "auto-response",
      "out of office",
      "out of office autoreply",
      "réponse automatique",
      "risposta automatica",
      "respuesta automática",
      "undeliverable",
      "unzustellbar",
      "nicht zustellbar",
  });
  const std::string betreff = ohne_vorsilben(subject);
  if (auto marke = vor_doppelpunkt(betreff, am_anfang)) return marke;
  for (const std::string_view satz :
       {"mail delivery failed", "failure notice", "delivery status notification",
        "undelivered mail returned to sender", "returned mail: see transcript"})
    if (betreff.find(satz) != betreff.npos) return std::string(satz);
  return std::nullopt;
}

std::optional<std::string> empfangsbestaetigung(std::string_view subject) {
  const std::string betreff = ohne_vorsilben(subject);
  for (const std::string_view marke : {"lesebestätigung", "empfangsbestätigung", "übermittlungsbestätigung",
                                       "read receipt", "return receipt", "delivery receipt"}) {
    if (!betreff.starts_with(marke)) continue;
    size_t danach = marke.size();
    if (danach == betreff.size() || !base::is_letter(base::next_char(betreff, danach)))
      return std::string(marke);
  }
  return vor_doppelpunkt(betreff,
                         std::to_array<std::string_view>({"gelesen", "nicht gelesen", "read", "not read"}));
}

std::optional<std::string> automatische_nachricht(std::string_view subject) {
  if (auto marke = automatische_antwort(subject)) return marke;
  return empfangsbestaetigung(subject);
}

}  // namespace tamrek_core
