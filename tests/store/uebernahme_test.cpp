#include <fstream>

#include "hilfen.h"
#include "store/packen.h"
#include "store/postausgang.h"

namespace tamrek_store {
namespace {

using tamrek_core::Auftragsart;

// A file of the version before jobs had columns for what they are about, with one of each kind waiting.
TEST(Uebernahme, JobsOfAnEarlierVersionGoOnWaiting) {
  const Ordner ordner;
  std::ifstream gepackte(DATEIEN "/fassung-9.db.zst", std::ios::binary);
  std::ofstream(ordner.datei(), std::ios::binary)
      << entpackt(std::string(std::istreambuf_iterator(gepackte), {}));
  ASSERT_EQ(sql(ordner.datei(), "PRAGMA user_version"), "9");
  sql(ordner.datei(),
      "INSERT INTO outbox (client_token, account, payload, created_at) SELECT "
      "'ersetzt-0123456789abcdef-' || client_token, account, "
      "'{\"DropDraft\":{\"id\":\"alt\",\"stand\":\"\"}}', "
      "created_at + 1 FROM outbox WHERE client_token GLOB 'qd-entwurf-*'");

  Store store = ok(Store::open(ordner.datei()));
  constexpr const char* anna = "anna.berg@nordlicht.example";
  const std::string archiv = sql(ordner.datei(), "SELECT id FROM folders WHERE name = 'Archiv'"),
                    papierkorb = sql(ordner.datei(),
                                     "SELECT id FROM folders WHERE role = 'trash' AND account LIKE 'anna%'"),
                    bekannte = sql(ordner.datei(), "SELECT id FROM messages");
  struct Erwartet {
    std::optional<Auftragsart> art;
    std::string betreff, ziel;
    bool operator==(const Erwartet&) const = default;
  };
  std::vector<Erwartet> offene;
  for (const auto& jeder : ok(outbox_offen(store, anna)))
    offene.push_back({jeder.art, jeder.betreff, jeder.ziel});
  EXPECT_EQ(offene,
            (std::vector<Erwartet>{{Auftragsart::MarkRead, "Kostenrunde Verladebrücke Rostock", ""},
                                   {Auftragsart::Flag, "Kostenrunde Verladebrücke Rostock", ""},
                                   {Auftragsart::SetCategories, "Kostenrunde Verladebrücke Rostock", ""},
                                   {Auftragsart::MarkAnswered, "", ""},
                                   {Auftragsart::Move, "Sommerfest: wer bringt was mit?", archiv},
                                   {Auftragsart::Move, "Aktualisiert: Sicherheitsunterweisung", papierkorb},
                                   {Auftragsart::Send, "", ""},
                                   {Auftragsart::SaveDraft, "", ""},
                                   {Auftragsart::DropDraft, "", ""}}));
  EXPECT_EQ(ok(outbox_aenderungen(store, anna)).size(), 7u);
  EXPECT_EQ(*betrifft(ok(outbox_aenderungen(store, anna)).front()), bekannte);
  for (const auto& jeder : ok(outbox_offen(store, anna)))
    if (ist_post(jeder.art.value())) {
      EXPECT_THAT(ok(outbox_inhalt(store, jeder.client_token))->payload,
                  testing::StartsWith("From: anna.berg@nordlicht.example\r\n"));
    }
  // The one that was moved before has another id by now.
  const std::string umgezogene =
      sql(ordner.datei(), "SELECT nachricht FROM outbox WHERE done_at AND new_id IS NOT NULL");
  EXPECT_EQ(ok(heutige_kennung(store, anna, umgezogene)),
            sql(ordner.datei(), "SELECT new_id FROM outbox WHERE done_at AND new_id IS NOT NULL"));
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

}  // namespace
}  // namespace tamrek_store
