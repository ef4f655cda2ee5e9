#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <utility>

namespace tamrek_app {

// What the user can allow plugins and outside agents. A tool needs exactly one of these.
enum class Recht : uint8_t {
  quarantaene_lesen,
  quarantaene_schreiben,
  mail_lesen,
  mail_schreiben,
  kalender_lesen,
  kalender_schreiben,
  kontakte_lesen,
  kontakte_schreiben,
  aufgaben_lesen,
  aufgaben_schreiben,
  notizen_lesen,
  notizen_schreiben,
  dateien_lesen
};

constexpr auto enum_texts(Recht) {
  using enum Recht;
  using Zeile = std::pair<Recht, std::string_view>;
  return std::array{Zeile{quarantaene_lesen, "quarantaene-lesen"},
                    Zeile{quarantaene_schreiben, "quarantaene-schreiben"},
                    Zeile{mail_lesen, "mail-lesen"},
                    Zeile{mail_schreiben, "mail-schreiben"},
                    Zeile{kalender_lesen, "kalender-lesen"},
                    Zeile{kalender_schreiben, "kalender-schreiben"},
                    Zeile{kontakte_lesen, "kontakte-lesen"},
                    Zeile{kontakte_schreiben, "kontakte-schreiben"},
                    Zeile{aufgaben_lesen, "aufgaben-lesen"},
                    Zeile{aufgaben_schreiben, "aufgaben-schreiben"},
                    Zeile{notizen_lesen, "notizen-lesen"},
                    Zeile{notizen_schreiben, "notizen-schreiben"},
                    Zeile{dateien_lesen, "dateien-lesen"}};
}

constexpr bool ist_lesend(Recht recht) {
  return static_cast<int>(recht) % 2 == 0;  // reading and writing take turns
}
// Mail, calendar, contacts, tasks and notes: what the assistant and outside agents can have at all.
constexpr bool ist_postfachrecht(Recht recht) {
  return recht >= Recht::mail_lesen && recht <= Recht::notizen_schreiben;
}

}  // namespace tamrek_app
