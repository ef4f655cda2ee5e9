#include "search/queue.h"

#include <gmock/gmock.h>

#include "core/texte.h"
#include "search/vektorindex.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/postausgang.h"

namespace tamrek_search {
namespace {

constexpr const char* anna = "anna@firma.example";

// Answers what the test says, and the offline vectors when it says nothing.
struct Modell : Embedder {
  std::expected<Vektoren, EmbedError> embed(const std::vector<std::string>& texte, std::stop_token) override {
    ++aufrufe;
    if (antwort) return *antwort;
    return DemoEmbedder().embed(texte);
  }
  std::optional<std::expected<Vektoren, EmbedError>> antwort;
  int aufrufe = 0;
};

struct Warteschlange : testing::Test {
  tamrek_store::Store store = *tamrek_store::Store::open_in_memory();
  Vektorindex vektoren{std::nullopt, {}};
  Modell modell;

  void ablegen(const std::string& id, const std::string& betreff, const std::string& ordner = "eingang") {
    tamrek_core::Message mail;
    mail.id = id;
    mail.account = anna;
    mail.folder = ordner;
    mail.subject = betreff;
    mail.body_text = "Text von " + id;
    mail.received_at = 1000;
    ASSERT_TRUE(upsert_message(store, mail));
  }
  std::array<uint64_t, 4> lauf() {
    const auto report =
        queue::ablegen(store, vektoren, queue::rechnen(modell, embed_pending(store, 64).value()));
    EXPECT_TRUE(report) << report.error().text();
    return {report->embedded, report->deferred, report->given_up, report->backlog};
  }
  uint64_t nachtragen() { return queue::nachtragen(store, vektoren, anna, 7, {"papierkorb"}).value_or(999); }
};
using Zahlen = std::array<uint64_t, 4>;

TEST(Einbettfehler, SayOnceWhatHappened) {
  const std::string fehler = "Modell meldet einen Fehler (401): kein Zutritt";
  EXPECT_EQ(EmbedError::refused(fehler).text(), fehler);
  EXPECT_EQ(EmbedError::unreachable(fehler).text(), "Modell nicht erreichbar: " + fehler);
  EXPECT_EQ(EmbedError::model("zu lang").text(), "Modell meldet einen Fehler: zu lang");
}

TEST_F(Warteschlange, FailuresAreCountedAndAnHourWithoutTheModelHeals) {
  ASSERT_TRUE(ensure_account(store, anna, anna));
  ablegen("1", "Angebot");
  ablegen("2", "Rechnung");
  ablegen("3", "Automatische Antwort: Urlaub");
  ablegen("4", "Weg damit", "papierkorb");
  EXPECT_EQ(nachtragen(), 2u);
  EXPECT_EQ(nachtragen(), 0u);

  const struct {
    std::expected<Embedder::Vektoren, EmbedError> antwort;
    Zahlen erwartet;
  } faelle[] = {
      {std::unexpected(EmbedError::unreachable("weg")), {0, 2, 0, 2}},
      {std::unexpected(EmbedError::model("kaputt")), {0, 0, 2, 2}},
      {Embedder::Vektoren{std::vector<float>(64)}, {0, 2, 0, 2}},
      {Embedder::Vektoren(2, std::vector<float>(768)), {0, 0, 2, 2}},
      {std::unexpected(EmbedError::unreachable("weg")), {0, 0, 2, 2}},  // the fifth
      {std::unexpected(EmbedError::unreachable("weg")), {0, 0, 0, 2}},
  };
  for (const auto& fall : faelle) {
    modell.antwort = fall.antwort;
    EXPECT_EQ(lauf(), fall.erwartet);
  }
  EXPECT_EQ(modell.aufrufe, 7);  // a refused lot is tried text by text
  EXPECT_EQ(vektoren.anzahl(), 0u);

  modell.antwort.reset();
  EXPECT_EQ(lauf(), (Zahlen{0, 0, 0, 2}));
  EXPECT_EQ(nachtragen(), 2u);
  EXPECT_EQ(lauf(), (Zahlen{2, 0, 0, 0}));
  EXPECT_EQ(nachtragen(), 0u);
  EXPECT_TRUE(vektoren.hat(tamrek_core::doc_key(anna, "2")));
}

}  // namespace
}  // namespace tamrek_search
