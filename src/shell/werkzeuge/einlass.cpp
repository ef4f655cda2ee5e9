#include "shell/werkzeuge/einlass.h"

#include <algorithm>

namespace tamrek::werkzeuge {

namespace {

using base::Json;

// ---- when the user is asked

bool nie(const Rufer&, const Werkzeug&, const Json&) {
  return false;  // a click is the user's yes
}
bool was_folgen_hat(const Rufer&, const Werkzeug& werkzeug, const Json&) {
  return werkzeug.wirkung == Wirkung::folgenreich;
}
// Unless he allowed it once for all.
bool was_aendert(const Rufer& rufer, const Werkzeug& werkzeug, const Json& argumente) {
  if (werkzeug.liest()) return false;
  return werkzeug.ohne_frage.empty() || std::ranges::count(rufer.ohne_frage, werkzeug.name) == 0 ||
         (werkzeug.ohne_frage_wenn && !werkzeug.ohne_frage_wenn(argumente));
}
bool was_hinausgeht(const Rufer& rufer, const Werkzeug& werkzeug, const Json& argumente) {
  return geht_hinaus(rufer, werkzeug.wirkung_von(argumente));
}

// ---- the callers

struct Regel {
  bool nur_postfach;  // no tools but those of the mailboxes, whatever rights it has
  bool (*fragt)(const Rufer&, const Werkzeug&, const Json& argumente);
};
// In the order of Ruferart.
constexpr Regel regeln[] = {
    /* mensch */ {false, nie},
    /* plugin */ {false, was_folgen_hat},
    /* agent */ {true, was_aendert},
    /* mitarbeiter */ {true, was_hinausgeht},
};
const Regel& regel(const Rufer& rufer) {
  return regeln[static_cast<size_t>(rufer.art)];
}

bool hat_recht(const Rufer& rufer, Recht recht) {
  return rufer.art == Ruferart::mensch || std::ranges::count(rufer.rechte, recht) != 0;
}
bool angeboten(const Rufer& rufer, Recht recht) {
  return !regel(rufer).nur_postfach || ist_postfachrecht(recht);
}

}  // namespace

// It works in the user's name, but may have read what others want of it.
bool geht_hinaus(const Rufer& rufer, Wirkung wirkung) {
  return wirkung == Wirkung::folgenreich || (wirkung == Wirkung::praegt && rufer.kennt_fremdes);
}

Antwort<Zugang> einlassen(const Rufer& rufer, std::string_view name, const Json& argumente) {
  const Werkzeug* werkzeug = finden(name);
  const std::string genannt = "„" + std::string(name) + "\"";
  if (!werkzeug)
    return std::unexpected("Das Werkzeug " + genannt + " gibt es in dieser Fassung von QXV Vemra nicht.");
  if (!hat_recht(rufer, werkzeug->recht))
    return std::unexpected(genannt + " braucht das Recht „" + std::string(base::text_of(werkzeug->recht)) +
                           "\", und dieses Plugin hat es nicht verlangt. Es steht im Manifest, und du "
                           "müsstest ihm beim Einspielen zustimmen.");
  if (!angeboten(rufer, werkzeug->recht))
    return std::unexpected("Dieses Werkzeug wird nicht über MCP angeboten.");
  const bool fragt = regel(rufer).fragt(rufer, *werkzeug, argumente);
  if (fragt) TRY(passend(werkzeug->argumente, argumente));
  return Zugang{werkzeug, fragt};
}

std::vector<const Werkzeug*> erreichbar(const Rufer& rufer) {
  std::vector<const Werkzeug*> werkzeuge;
  for (const Werkzeug& jedes : katalog())
    if (hat_recht(rufer, jedes.recht) && angeboten(rufer, jedes.recht)) werkzeuge.push_back(&jedes);
  return werkzeuge;
}

}  // namespace tamrek::werkzeuge
