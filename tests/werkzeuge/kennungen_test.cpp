// Whoever may use a tool may name any id with it. Many calls are asked about by nobody.
#include "app/abgleich.h"
#include "app/dto/ablage.h"
#include "core/backend.h"
#include "werkzeuge/pruefstand.h"

namespace tamrek::werkzeuge {
namespace {

TEST_F(Werkzeuge, ReachOnlyWhatTheyAreMadeForInTheNamedMailbox) {
  server::Mailbox& fremdes = site.add_mailbox("bernd@firma.example", "Bernd Kolb");
  site.grant(postfach::anna, fremdes.address);
  const auto nachbar = anbieter.backend(fremdes.address), eigenes = anbieter.backend();
  const int64_t morgen = now_ms() + 24 * stunde;

  std::vector<std::pair<Ziel, std::string>> alle;
  for (tamrek_core::Backend* backend : {eigenes.get(), nachbar.get()}) {
    server::Mailbox& dort = backend == eigenes.get() ? box : fremdes;
    alle.insert(
        alle.end(),
        {{Ziel::mail, dort.deliver("carla@kunde.example", "Angebot", "Text")},
         {Ziel::termin, OK(backend->event_create(
                            {.titel = "Planung", .beginn_ms = morgen, .ende_ms = morgen + stunde}, {"t"}))},
         {Ziel::kontakt, OK(backend->contact_create({.display_name = "Carla Kant"}, {"k"}))},
         {Ziel::aufgabe, OK(backend->task_create({.title = "Anrufen"}, {"a"}))},
         {Ziel::notiz, OK(backend->note_create({.title = "Einkauf"}, {"n"}))},
         {Ziel::ordner, OK(backend->folder_create("Ablage", {}, {"o"})).id},
         {Ziel::aufgabenordner,
          OK(backend->collection_create(tamrek_core::Sammlung::aufgaben, "Haus", {"ao"})).id},
         {Ziel::notizordner,
          OK(backend->collection_create(tamrek_core::Sammlung::notizen, "Ideen", {"no"})).id}});
  }
  const size_t eigene = alle.size() / 2;
  for (const char* id : {"..", "x' or '1'='1", "\"/><a", "a\nb"}) alle.emplace_back(Ziel::ordner, id);
  OK(sync_now(api, now_ms()));
  OK(postfach(postfach::anna).sync_zubehoer(now_ms()));
  const auto eigener = [&](Ziel art) {
    return std::ranges::find(alle, art, &decltype(alle)::value_type::first)->second;
  };

  // Whatever a tool needs beside the id, and what makes it do something.
  const auto aufruf = [&](const Werkzeug& werkzeug, const std::string& kennung, const std::string& ordner) {
    const Json werte = Json::object({{"konto", postfach::anna},
                                     {"kennung", kennung},
                                     {"ordner", ordner},
                                     {"titel", "Neu"},
                                     {"name", "Neu"},
                                     {"text", "Neu"},
                                     {"markiert", true},
                                     {"kategorien", Json::list({"Neu"})},
                                     {"antwort", "absagen"}});
    Json argumente = Json::object();
    for (const Argument& jedes : werkzeug.argumente)
      if (const Json* wert = werte.find(jedes.name)) argumente.set(jedes.name, *wert);
    return argumente;
  };
  const std::string vorher = serverstand();
  int gerufen = 0;
  for (const Werkzeug& werkzeug : katalog()) {
    const auto nimmt = [&](std::string_view name) {
      return std::ranges::count(werkzeug.argumente, name, &Argument::name) != 0;
    };
    if (!werkzeug.ziel || !nimmt("kennung")) continue;
    const Ziel ordnerart = *werkzeug.ziel == Ziel::aufgabe ? Ziel::aufgabenordner
                           : *werkzeug.ziel == Ziel::notiz ? Ziel::notizordner
                                                           : Ziel::ordner;
    for (size_t i = 0; i < alle.size(); ++i) {
      const auto& [art, id] = alle[i];
      const bool richtig = i < eigene && art == *werkzeug.ziel;
      // A right entry may still be meant for a wrong folder.
      if (richtig && (!nimmt("ordner") || werkzeug.liest())) continue;
      const std::string ordner = eigener(richtig ? Ziel::mail : ordnerart);
      const auto ausgang = versuchen(werkzeug.name, aufruf(werkzeug, id, ordner));
      const bool nichts_gelesen = ausgang && werkzeug.liest() && ausgang->members()[0].second.is_null();
      EXPECT_TRUE(!ausgang || nichts_gelesen) << werkzeug.name << " " << i;
      ++gerufen;
    }
  }
  EXPECT_GT(gerufen, 300);
  bald([&] { return rufen("mail.postausgang")["auftraege"].size() == 0; });
  EXPECT_EQ(serverstand(), vorher);
}

}  // namespace
}  // namespace tamrek::werkzeuge
