#include "shell/mitarbeiter/vorenthalten.h"

#include <algorithm>

#include "app/ausgenommen.h"
#include "app/leser.h"
#include "base/unicode.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "store/kennungen.h"
#include "store/nachrichten_lesen.h"

namespace tamrek::mitarbeiter {

namespace {

constexpr const char* gesperrt = "Der Nutzer hat dieses Postfach oder diesen Absender für Modelle gesperrt.";

class Sieb {
public:
  Sieb(tamrek_store::Store& store, tamrek_app::Ausgenommene ausgenommene, bool im_chat)
      : store_(store), ausgenommene_(std::move(ausgenommene)), im_chat_(im_chat) {}

  bool laesst_durch(const std::string& konto, const std::string& kennung) const {
    if (ausgenommene_.postfach(konto)) return false;
    if (im_chat_) return true;
    const std::string heute = heutige_kennung(store_, konto, kennung).value_or(kennung);
    const auto absender = absender_von(store_, konto, heute).value_or(std::nullopt);
    return !absender || !ausgenommene_.absender(*absender);
  }

  // Entries of a list go one by one. `konto` is that of whatever names none itself.
  Json gesiebt(const Json& wert, const std::string& konto) {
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

  const std::set<std::string>& verschwiegene() const { return verschwiegene_; }  // mailboxes

private:
  bool entspricht(const Json& eintrag, const std::string& konto) {
    const std::string* seines = eintrag["konto"].text();
    const std::string& ihres = seines ? *seines : konto;
    if (ausgenommene_.postfach(ihres)) verschwiegene_.insert(ihres);
    return laesst_durch(ihres, eintrag["kennung"].text_or());
  }

  tamrek_store::Store& store_;
  const tamrek_app::Ausgenommene ausgenommene_;
  const bool im_chat_;
  std::set<std::string> verschwiegene_;
};

tamrek::Result<tamrek_app::Ausgenommene> ausgenommene(tamrek_app::Leser& leser) {
  return TRY(tamrek_app::Ausgenommene::lesen(leser.store()));
}

}  // namespace

Result<Json> erlaubte_ereignisse(AppState& state, const Json& ereignisse) {
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(state.datenverzeichnis));
  Json vorhandene = Json::list();
  for (size_t i = 0; i < ereignisse.size(); ++i) {
    Json jedes = ereignisse.at(i);
    const auto art = base::enum_from<tamrek_store::Eintragsart>(jedes["art"].text_or());
    if (!art) continue;
    auto kennung =
        TRY(einblick.heutige_kennung(*art, {jedes["konto"].text_or(), jedes["kennung"].text_or()}));
    if (kennung) vorhandene.push_back(std::move(jedes.set("kennung", std::move(*kennung))));
  }
  auto leser = TRY(sperren(*state.leser, "leser"));
  Sieb sieb(leser->store(), TRY(ausgenommene(*leser)), /*im_chat=*/false);
  return sieb.gesiebt(vorhandene, "");
}

tamrek::Result<void> bezug_erlaubt(const Gang& gang, const werkzeuge::Werkzeug& werkzeug,
                                   const Json& argumente) {
  // What is new there says nothing of what lies there.
  static constexpr std::string_view bezuege[] = {"kennung", "antwortAuf", "weiterleitungVon", "quelle",
                                                 "ausEntwurf"};
  auto leser = TRY(sperren(*gang.state.leser, "leser"));
  const auto alle = TRY(ausgenommene(*leser));
  const Sieb sieb(leser->store(), alle, gang.im_chat());
  const std::string konto = argumente["konto"].text_or();
  if (alle.postfach(konto) && werkzeug.liest()) return std::unexpected(tamrek_app::ki_ausgeschaltet(konto));
  for (const std::string_view jeder : bezuege) {
    const std::string kennung = argumente[jeder].text_or(),
                      seines = jeder == "quelle" ? werkzeuge::konto_der_quelle(argumente) : konto;
    if (!base::blank(kennung) && !sieb.laesst_durch(seines, kennung))
      return std::unexpected(alle.postfach(seines) ? tamrek_app::ki_ausgeschaltet(seines) : gesperrt);
  }
  const Json& anhaenge = argumente["anhaenge"];
  for (size_t i = 0; anhaenge.is_list() && i < anhaenge.size(); ++i)
    if (const std::string ihres = anhaenge.at(i)["konto"].text_or(konto); alle.postfach(ihres))
      return std::unexpected(tamrek_app::ki_ausgeschaltet(ihres));
  return {};
}

tamrek::Result<Json> erlaubtes(const Gang& gang, const Json& argumente, const Json& gelesen) {
  auto leser = TRY(sperren(*gang.state.leser, "leser"));
  Sieb sieb(leser->store(), TRY(ausgenommene(*leser)), gang.im_chat());
  const std::string konto = argumente["konto"].text_or();
  if (!sieb.laesst_durch(konto, argumente["kennung"].text_or())) return Json::object({{"fehler", gesperrt}});
  Json rest = sieb.gesiebt(gelesen, konto);
  if (gang.im_chat() && !sieb.verschwiegene().empty() && rest.is_object())
    rest.set("hinweis",
             tamrek_app::ki_ausgeschaltet(base::join(
                 std::vector<std::string>(sieb.verschwiegene().begin(), sieb.verschwiegene().end()), ", ")));
  return rest;
}

}  // namespace tamrek::mitarbeiter
