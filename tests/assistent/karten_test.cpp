#include "base/bytes.h"
#include "server/inhalt.h"
#include "umgebung.h"

// Another device does something with an entry while its card waits. There is an equal one beside it.
namespace tamrek::mitarbeiter {
namespace {

template <class Anbieter>
struct Karten : AssistentBei<Anbieter> {
  static constexpr bool exchange = std::is_same_v<Anbieter, postfach::Exchange>;
  static constexpr int64_t stunde = 3'600'000;

  // What a yes does, and what is seen of it at the server.
  struct Tat {
    std::string werkzeug;
    std::vector<Json::Member> argumente;
    std::string danach;  // "" when it is gone
  };
  struct Art {
    std::string name, ordner, klasse;
    std::function<std::string()> neu;  // answers its id here
    std::vector<Tat> taten;
    bool verschiebbar = true;  // so that it still shows here
    bool wiedererkannt = true;
  };

  void abgleichen() {
    OK(sync_now(this->api, now_ms()));
    OK(this->postfach().sync_zubehoer(now_ms()));
  }
  std::vector<std::string> bild(const Art& art) {
    std::vector<std::string> alle;
    for (const auto& [wo, ordner] : {std::pair("hier", art.ordner), {"zwei", zwei}, {"drei", drei}})
      if (!ordner.empty())
        for (server::Item eintrag : this->box.items(ordner)) {
          const auto* aufgabe = eintrag.template as<server::Task>();
          const bool erledigt = aufgabe && aufgabe->status == "Completed";
          alle.push_back(std::string(wo) + " " + eintrag.title() + (erledigt ? " erledigt" : "") +
                         (eintrag.properties.contains("0x1090") ? " markiert" : ""));
        }
    return alle;
  }
  std::string zwei, drei;
};
TYPED_TEST_SUITE(Karten, tamrek_app::AlleAnbieter, tamrek_app::Namen);

TYPED_TEST(Karten, AYesReachesTheEntryOfItsCardOrNothing) {
  using Art = typename TestFixture::Art;
  const int64_t morgen = now_ms() + 24 * this->stunde;
  OK(this->speicher.setzen("einstellungen", R"({"aktiv":true,"tageslimit":2000})"));
  OK(this->speicher.merken(this->hier, "regel", "Aufräumen", "Nutzer", now_ms()));
  const std::vector<Art> arten = {
      {"kontakte",
       "contacts",
       "IPF.Contact",
       [&] { return OK(this->postfach().kontakt_speichern({.name = "Angebot"})); },
       {{"entfernen", {}, ""},
        {"speichern", {{"name", "Neu"}}, "Neu"},
        {"verschieben", {{"ordner", "DREI"}}, "drei"}}},
      {"aufgaben",
       "tasks",
       "IPF.Task",
       [&] {
         return OK(this->postfach().aufgabe_speichern({.titel = "Angebot", .formular = base::random_uuid()}));
       },
       {{"entfernen", {}, ""},
        {"speichern", {{"titel", "Neu"}}, "Neu"},
        {"verschieben", {{"ordner", "DREI"}}, "drei"}},
       true,
       this->exchange},
      {"notizen",
       "notes",
       "IPF.StickyNote",
       [&] {
         return OK(this->postfach().notiz_speichern(
             {.titel = "Angebot", .text = "x", .formular = base::random_uuid()}, now_ms()));
       },
       {{"entfernen", {}, ""}, {"speichern", {{"titel", "Neu"}}, "Neu"}},
       this->exchange},
      {"kalender",
       "calendar",
       "",
       [&] {
         return OK(this->postfach().termin_speichern({.titel = "Angebot",
                                                      .beginnMs = morgen,
                                                      .endeMs = morgen + this->stunde,
                                                      .formular = base::random_uuid()}));
       },
       {{"absagen", {}, ""}, {"speichern", {{"titel", "Neu"}}, "Neu"}},
       false},
      {"mail",
       "inbox",
       "IPF.Note",
       [&] { return this->mail("bernd@kunde.example", "Angebot", "Passt?"); },
       {{"entfernen", {}, ""}, {"verschieben", {{"ordner", "DREI"}}, "drei"}}}};
  for (const Art& art : arten) {
    const auto ordner = [&](const char* name) {
      return art.klasse.empty() ? ""
                                : this->box.text('F', this->box.create_folder(name, art.ordner, art.klasse));
    };
    this->zwei = art.verschiebbar ? ordner("Zwei") : "";
    this->drei = art.verschiebbar ? ordner(art.name.c_str()) : "";
    this->abgleichen();
    const auto ziel = OK(this->api.store().db().template first<std::string>(
        "SELECT id FROM kontaktordner WHERE name = ?1 UNION ALL SELECT id FROM aufgabenordner WHERE name = "
        "?1 "
        "UNION ALL SELECT id FROM folders WHERE name = ?1",
        art.name));
    for (const auto& tat : art.taten)
      for (const std::string was : {"moved", "copied", "deleted", "changed"})
        for (const bool bemerkt : {false, true}) {
          if (!art.verschiebbar && (was == "moved" || was == "copied")) continue;
          SCOPED_TRACE(art.name + "." + tat.werkzeug + " " + tat.danach + ", " + was +
                       (bemerkt ? ", seen" : ""));
          const std::string diese = art.neu();
          art.neu();
          this->abgleichen();
          std::vector<Json::Member> argumente = tat.argumente;
          argumente.push_back({"kennung", diese});
          for (auto& [_, wert] : argumente)
            if (wert == Json("DREI")) wert = ziel.value();
          Json alle = Json::object();
          for (const auto& [name, wert] : argumente) alle.set(name, wert);
          this->modell->antwortet(Drehbuch::schritt("", art.name + "." + tat.werkzeug, alle).write());
          // Work on the side asks about every change.
          OK(this->speicher.auftrag(this->hier, Auftragsart::impuls, {.anlass = "Räum auf"}, now_ms()));
          EXPECT_EQ(this->arbeiten(), "");
          ASSERT_THAT(this->aktionen(), testing::EndsWith("freigabe"))
              << base::to_json(OK(this->speicher.verlauf(this->hier, 3))) << this->ergebnis().write();

          if (was == "moved") this->box.move(diese, this->zwei);
          if (was == "copied") this->box.copy(diese, this->zwei);
          if (was == "deleted") this->box.discard(diese);
          if (was == "changed") this->box.rename(diese, "Fremd");
          if (bemerkt) this->abgleichen();
          this->modell->sagt("Fertig.");
          OK(this->speicher.entscheiden(this->hier, OK(this->speicher.aktionen(this->hier)).front().id,
                                        /*ja=*/true, now_ms()));
          EXPECT_EQ(this->arbeiten(), "");
          this->abgleichen();

          // What has changed since is shown on a new card, and nothing has happened yet.
          const bool neue_karte = this->aktionen().ends_with("freigabe");
          const std::string wo = was == "moved" ? "zwei " : "hier ",
                            titel = was == "changed" ? "Fremd" : "Angebot";
          std::vector<std::string> erwartet{"hier Angebot"};
          if (was == "copied") erwartet.push_back("zwei Angebot");
          if (neue_karte || (was == "moved" && !art.wiedererkannt)) {
            if (was != "deleted") erwartet.push_back(wo + titel);
          } else if (was != "deleted" && !tat.danach.empty()) {
            erwartet.push_back(tat.danach == "drei"  ? "drei " + titel
                               : tat.danach == "Neu" ? wo + "Neu"
                                                     : wo + titel + " " + tat.danach);
          }
          EXPECT_THAT(this->bild(art), testing::UnorderedElementsAreArray(erwartet))
              << this->letzte() << "\n"
              << base::to_json(OK(this->speicher.aktionen(this->hier)).front());
          EXPECT_TRUE(neue_karte || was != "changed" || !tat.danach.empty())
              << "it isn't what the card named";

          this->modell->verstummt();
          OK(this->speicher.db().run("UPDATE arbeit SET status='abgebrochen'"));
          OK(this->speicher.db().run("DELETE FROM aktionen"));
          for (const std::string& jeder : {art.ordner, this->zwei, this->drei})
            if (!jeder.empty())
              for (const server::Item& rest : this->box.items(jeder)) this->box.remove(rest.id);
          this->abgleichen();
        }
  }
}

}  // namespace
}  // namespace tamrek::mitarbeiter
