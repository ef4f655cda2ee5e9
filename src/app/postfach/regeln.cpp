#include "app/anbieter.h"
#include "app/dto/konto.h"
#include "app/postfach.h"
#include "app/postfach/versuch.h"
#include "base/try.h"
#include "base/unicode.h"

// Inbox rules and out of office. Both live on the server alone; nothing of them is stored here.
namespace tamrek_app {

using namespace tamrek_core;

Result<std::vector<Regel>> Postfach::regeln() {
  return vom_abgleich(TRY(backend())->rules());
}
Result<void> Postfach::regel_anlegen(const NeueRegel& regel) {
  const auto anbieter = TRY(backend());
  return vom_abgleich(
      TRY(einmal(store(), konto(), "Regel " + base::to_json(regel),
                 [&](const Neuanlage& anlage) { return anbieter->rule_create(regel, anlage); })));
}
Result<void> Postfach::regel_loeschen(const std::string& id) {
  return vom_abgleich(TRY(backend())->rule_delete(id));
}

Result<bool> Postfach::kann_abwesenheit() {
  const auto anbieter = backend();
  return anbieter && (*anbieter)->capabilities().abwesenheit;
}
Result<AbwesenheitDto> Postfach::abwesenheit() {
  const Abwesenheit stand = TRY(vom_abgleich(TRY(backend())->abwesenheit()));
  return AbwesenheitDto{.stand = std::string(base::text_of(stand.stand)),
                        .vonMs = stand.beginn,
                        .bisMs = stand.ende,
                        .innen = stand.innen,
                        .aussen = stand.aussen,
                        .aussenkreis = std::string(base::text_of(stand.aussenkreis))};
}

Result<void> Postfach::abwesenheit_setzen(const AbwesenheitDto& einstellung) {
  const auto stand = base::enum_from<Abwesenheitsstand>(einstellung.stand);
  if (!stand)
    return std::unexpected(
        ApiError::ungueltig("„" + einstellung.stand + "“ ist kein Stand des Abwesenheits-Assistenten."));
  const auto kreis = base::enum_from<Aussenkreis>(einstellung.aussenkreis);
  if (!kreis)
    return std::unexpected(ApiError::ungueltig("„" + einstellung.aussenkreis +
                                               "“ ist kein Kreis fuer die Antwort nach draussen."));
  if (*stand != Abwesenheitsstand::aus && base::blank(einstellung.innen))
    return std::unexpected(ApiError::ungueltig(
        "Ohne Text verschickt der Assistent leere Antworten. Schreib wenigstens einen Satz."));
  return vom_abgleich(TRY(backend())->abwesenheit_setzen({.beginn = einstellung.vonMs,
                                                          .ende = einstellung.bisMs,
                                                          .innen = einstellung.innen,
                                                          .aussen = einstellung.aussen,
                                                          .stand = *stand,
                                                          .aussenkreis = *kreis}));
}

}  // namespace tamrek_app
