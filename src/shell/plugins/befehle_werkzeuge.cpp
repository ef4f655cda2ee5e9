// The tools that plugin pages call through the window.
#include "shell/plugins/plugins.h"
#include "shell/rahmen/befehl.h"
#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/rueckfragen.h"
#include "shell/werkzeuge/vorbereiten.h"

namespace tamrek {
namespace {

using base::Json;
using std::string;
using tamrek_app::Recht;
using werkzeuge::OffenerRuf;

// How a page gets to know a tool.
struct Werkzeugangabe {
  std::string_view name, beschreibung;
  Recht recht;
  bool folgenreich = false;
  string schema;
  FIELDS(name, beschreibung, recht, folgenreich, schema)
};

struct Rueckfrage {
  string marke, werkzeug, text;
  Json argumente;  // as they will be used, with what the ids among them stand for
  FIELDS(marke, werkzeug, text, argumente)
};

struct Rufantwort {
  std::optional<Json> ergebnis;
  std::optional<Rueckfrage> rueckfrage;
  FIELDS(ergebnis, rueckfrage)
};

Result<Rufer> als_plugin(const AppState& state, string plugin) {
  auto rechte = TRY(rechte_von(state, plugin));
  return Rufer{Ruferart::plugin, std::move(plugin), std::move(rechte)};
}

Result<std::vector<Werkzeugangabe>> liste(AppState& state, string plugin) {
  std::vector<Werkzeugangabe> angaben;
  for (const auto* jedes : werkzeuge::erreichbar(TRY(als_plugin(state, std::move(plugin)))))
    angaben.push_back({jedes->name, jedes->beschreibung, jedes->recht.value(),
                       jedes->wirkung == werkzeuge::Wirkung::folgenreich, jedes->schema()});
  return angaben;
}

struct Werkzeugruf {
  string plugin, werkzeug;
  Json argumente;
  std::optional<string> postfach;  // that the user has before him
  FIELDS(plugin, werkzeug, argumente, postfach)
};

Result<Rufantwort> rufen(AppState& state, Werkzeugruf ruf) {
  auto& [plugin, name, argumente, postfach] = ruf;
  Rufer rufer = TRY(als_plugin(state, std::move(plugin)));
  const auto [werkzeug, fragt] =
      TRY(werkzeuge::annehmen({.state = state, .hier = postfach.value_or("")}, rufer, name, argumente));
  if (!fragt) return Rufantwort{.ergebnis = TRY(werkzeuge::ausfuehren({state}, *werkzeug, argumente))};
  Rueckfrage frage{
      .werkzeug = name, .text = werkzeuge::frage_text(*werkzeug, argumente), .argumente = argumente};
  frage.marke = TRY(state.rueckfragen->stellen({.rufer = std::move(rufer),
                                                .werkzeug = std::move(name),
                                                .argumente = std::move(argumente),
                                                .frage = frage.text}));
  return Rufantwort{.rueckfrage = std::move(frage)};
}

// Whatever the answer, the question is gone: a call is carried out once at most.
Result<Rufantwort> freigeben(AppState& state, string marke, bool ja) {
  const std::optional<OffenerRuf> ruf = state.rueckfragen->herausnehmen(Ruferart::plugin, marke);
  if (!ruf)
    return std::unexpected(
        "Diese Rückfrage gilt nicht mehr — sie ist entweder beantwortet oder zu alt. Der Chat muss sie neu "
        "stellen.");
  if (!ja) return Rufantwort{.ergebnis = Json::object({{"abgelehnt", true}, {"werkzeug", ruf->werkzeug}})};
  // The plugin may have lost the right since.
  const Rufer rufer = TRY(als_plugin(state, ruf->rufer.kennung));
  const auto [werkzeug, fragt] = TRY(werkzeuge::einlassen(rufer, ruf->werkzeug, ruf->argumente));
  TRY(werkzeuge::noch_wie_gefragt({state}, *werkzeug, ruf->argumente));
  return Rufantwort{.ergebnis = TRY(werkzeuge::ausfuehren({state}, *werkzeug, ruf->argumente))};
}

}  // namespace

BEFEHLE(werkzeuge) {
  return {
      befehl("werkzeug_freigeben", freigeben, "marke", "ja").nebenher(),
      befehl("werkzeug_liste", liste, "plugin").nebenher(),
      befehl(
          "werkzeug_rechte",
          [](AppState& state, string plugin) -> Result<std::vector<std::pair<string, string>>> {
            return erklaert(TRY(rechte_von(state, plugin)));
          },
          "plugin")
          .nebenher(),
      befehl("werkzeug_rufen", rufen).nebenher(),
  };
}

}  // namespace tamrek
