#include "app/sperrwerk/anmeldung.h"
#include "app/sperrwerk/sperrwerk.h"
#include "base/try.h"
#include "shell/werkzeuge/katalog.h"

namespace tamrek::werkzeuge {
namespace {

// The user is asked about the server that really gets the call, however its address was written.
Result<void> server_nennen(const Ruf&, Json& argumente) {
  argumente.set("server", TRY(tamrek_app::sperrwerk::basis(argumente["server"].text_or())));
  return {};
}

template <tamrek_app::sperrwerk::Aktion aktion>
Ausgang quarantaene(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->ausfuehren(aktion, argumente["verbindung"].uint64(),
                                     argumente["id"].uint64().value_or(0));
}

Ausgang quarantaene_anmelden(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->anmelden(argumente["server"].text_or());
}

Ausgang quarantaene_verbinden(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->verbinden(argumente["server"].text_or(), argumente["token"].text_or());
}

Ausgang quarantaene_trennen(AppState& state, const Argumente&) {
  TRY(state.sperrwerk->trennen());
  return Json::object({{"getrennt", true}});
}

Ausgang quarantaene_liste(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->liste(argumente["seite"].uint64().value_or(1));
}

}  // namespace

std::vector<Werkzeug> quarantaenewerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  using tamrek_app::sperrwerk::Aktion;
  constexpr std::string_view ab_eins = R"("type":"integer","minimum":1)";
  constexpr Argument quarantaene_id = {"id", ab_eins, "", "", true}, verbindung = muss(zahl("verbindung"));
  std::vector<Werkzeug> alle = {
      {.name = "quarantaene.anmelden",
       .recht = R::quarantaene_lesen,
       .wirkung = W::folgenreich,
       .rumpf = quarantaene_anmelden,
       .argumente = {muss(text("server"))},
       .beschreibung = "Verbindet das eigene Postfach nach Browser-Bestätigung für 30 Tage.",
       .vorbereiten = server_nennen,
       .frage =
           "{server} im Browser öffnen und dein Postfach mit diesem Server verbinden? Er erfährt dann auch, "
           "was du als Spam meldest."},
      {.name = "quarantaene.verbinden",
       .recht = R::quarantaene_lesen,
       .wirkung = W::folgenreich,
       .rumpf = quarantaene_verbinden,
       .argumente = {muss(text("server")), muss(text("token"))},
       .beschreibung = "Verbindet das eigene Postfach mit Sperrwerk. Schlüssel nur im Sitzungsspeicher.",
       .vorbereiten = server_nennen,
       .frage =
           "Den Schlüssel an {server} senden und dein Postfach mit diesem Server verbinden? Er erfährt dann "
           "auch, was du als Spam meldest."},
      {.name = "quarantaene.trennen",
       .recht = R::quarantaene_lesen,
       .wirkung = W::aendert,
       .rumpf = quarantaene_trennen,
       .argumente = {},
       .beschreibung = "Entfernt die Sperrwerk-Verbindung aus dem Sitzungsspeicher."},
      {.name = "quarantaene.liste",
       .recht = R::quarantaene_lesen,
       .wirkung = W::liest,
       .rumpf = quarantaene_liste,
       .argumente = {{"seite", ab_eins}},
       .beschreibung = "Liest maximal 50 zurückgehaltene Nachrichten des verbundenen Postfachs."},
      {.name = "quarantaene.freigeben",
       .recht = R::quarantaene_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = quarantaene<Aktion::freigeben>,
       .argumente = {quarantaene_id, verbindung},
       .beschreibung = "Gibt eine eigene Quarantäne-Nachricht frei.",
       .frage = "Diese Nachricht aus der Quarantäne freigeben?"},
      {.name = "quarantaene.whitelisten",
       .recht = R::quarantaene_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = quarantaene<Aktion::absender_erlauben>,
       .argumente = {quarantaene_id, verbindung},
       .beschreibung = "Erlaubt den Absender in der Organisation und gibt die Nachricht frei.",
       .frage = "Den Absender für die Organisation erlauben und die Nachricht freigeben?"},
      {.name = "quarantaene.spam",
       .recht = R::quarantaene_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = quarantaene<Aktion::spam_melden>,
       .argumente = {quarantaene_id, verbindung},
       .beschreibung = "Meldet eine eigene Quarantäne-Nachricht als Spam und löscht sie.",
       .frage = "Diese Quarantäne-Nachricht als Spam melden und löschen?"},
      {.name = "quarantaene.blockieren",
       .recht = R::quarantaene_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = quarantaene<Aktion::absender_blockieren>,
       .argumente = {quarantaene_id, verbindung},
       .beschreibung = "Blockiert den Absender einer eigenen Quarantäne-Nachricht in deren Organisation und "
                       "löscht die Nachricht.",
       .frage = "Den Absender dieser Quarantäne-Nachricht für deren Organisation blockieren und die "
                "Nachricht löschen?"},
  };
  for (Werkzeug& jedes : alle) jedes.abriss = "Sperrwerk-Aufruf abgebrochen.";
  return alle;
}

}  // namespace tamrek::werkzeuge
