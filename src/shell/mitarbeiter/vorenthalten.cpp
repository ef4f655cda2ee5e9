#include "shell/mitarbeiter/vorenthalten.h"

#include "app/ausgenommen.h"
#include "app/leser.h"

namespace tamrek::mitarbeiter {

namespace {

const Json& vorenthalten() {
  static const Json grund =
      Json::object({{"fehler", "Der Nutzer hat dieses Postfach oder diesen Absender für Modelle gesperrt."}});
  return grund;
}

class Sieb {
public:
  Sieb(tamrek_store::Store& store, tamrek_app::Ausgenommene ausgenommene)
      : store_(store), ausgenommene_(std::move(ausgenommene)) {}

  bool laesst_durch(const std::string& konto, const std::string& kennung) const {
    if (ausgenommene_.postfach(konto)) return false;
    const auto absender = store_.absender_von(konto, kennung).value_or(std::nullopt);
    return !absender || !ausgenommene_.absender(*absender);
  }

  // Entries of a list go one by one. `konto` is that of whatever names none itself.
  Json gesiebt(const Json& wert, const std::string& konto) const {
    if (wert.is_list()) {
      Json rest = Json::list();
      for (size_t i = 0; i < wert.size(); ++i)
        if (!wert.at(i).is_object() || entspricht(wert.at(i), konto))
          rest.push_back(gesiebt(wert.at(i), konto));
      return rest;
    }
    if (!wert.is_object()) return wert;
    Json rest = Json::object();
    for (const auto& [name, teil] : wert.members()) rest.set(name, gesiebt(teil, konto));
    return rest;
  }

private:
  bool entspricht(const Json& eintrag, const std::string& konto) const {
    const std::string* seines = eintrag["konto"].text();
    return laesst_durch(seines ? *seines : konto, eintrag["kennung"].text_or());
  }

  tamrek_store::Store& store_;
  tamrek_app::Ausgenommene ausgenommene_;
};

}  // namespace

Antwort<Json> erlaubte_ereignisse(AppState& state, const Json& ereignisse) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  const Sieb sieb(leser->store(), TRY(tamrek_app::Ausgenommene::lesen(leser->store())));
  return sieb.gesiebt(ereignisse, "");
}

Antwort<Json> erlaubtes(AppState& state, const Json& argumente, const Json& gelesen) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  const Sieb sieb(leser->store(), TRY(tamrek_app::Ausgenommene::lesen(leser->store())));
  std::string konto = argumente["konto"].text_or();
  if (konto.empty()) konto = TRY(leser->konto()).value_or("");
  if (!sieb.laesst_durch(konto, argumente["kennung"].text_or())) return vorenthalten();
  return sieb.gesiebt(gelesen, konto);
}

}  // namespace tamrek::mitarbeiter
