#include <sys/stat.h>

#include <thread>

#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/einbetter.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/sperre.h"
#include "kern_hilfen.h"
#include "search/vektorindex.h"
#include "store/assistent.h"
#include "store/einbettung.h"
#include "store/postausgang.h"

namespace tamrek_app {
namespace {

using namespace tamrek_core;
using testing::StartsWith;

template <class Anbieter>
using KernTausch = Kern<Anbieter>;
TYPED_TEST_SUITE(KernTausch, AlleAnbieter, Namen);

// Accounts are connected and removed while everything else goes on: watchers sync, local edits go out,
// commands ask, lists are read.
TYPED_TEST(KernTausch, DisturbsNeitherWatchersNorOutboxNorCommands) {
  constexpr int mails = 20;
  for (int i = 0; i < mails; ++i)
    this->box.deliver("bernd@kunde.example", "Nr. " + std::to_string(i), "Text");
  OK(sync_now(this->api, this->jetzt));
  const std::string eingang = this->ordner(FolderRole::inbox);
  const auto gespeichert = OK(mailliste(this->api.store(), anna));
  ASSERT_EQ(gespeichert.size(), size_t{mails});
  this->postfach();  // announces it
  base::Sperre<Api> kern(std::move(this->api));
  const auto postausgang_leeren = [&] {
    for (const std::string& konto : this->postfaecher->konten())
      OK(OK(this->postfaecher->oeffnen(konto)).postausgang_leeren(this->jetzt));
  };
  {
    std::vector<std::jthread> faeden;
    const auto immer_wieder = [&](auto tun) {
      faeden.emplace_back([tun](std::stop_token stop) {
        while (!stop.stop_requested()) tun(stop);
      });
    };
    immer_wieder([&, waechter = std::shared_ptr(this->anbieter.backend())](std::stop_token stop) {
      waechter->watch(eingang, stop);
      OK(Api::ordner_abgleichen(gehalten(**kern.lock()), anna, eingang, this->jetzt));
    });
    immer_wieder([&](std::stop_token) {
      postausgang_leeren();
      std::this_thread::yield();
    });
    immer_wieder([&](std::stop_token) {
      OK((*kern.lock())->status());
      OK(this->postfaecher->oeffnen({})).abwesenheit();
    });
    immer_wieder([&, leser = std::make_shared<Leser>(OK(Leser::oeffnen(this->daten.pfad)))](std::stop_token) {
      OK(messages(*leser, anna, std::nullopt, 100));
    });

    Leser leser = OK(Leser::oeffnen(this->daten.pfad));
    for (int i = 0; i < mails; ++i) {
      OK(enqueue(leser.store(),
                 tamrek_store::NeuerAuftrag::aus("lese-" + std::to_string(i), anna,
                                                 MarkRead{gespeichert[i].id, true}, this->jetzt + i)));
      auto griff = *kern.lock();
      const auto getauscht =
          kern_tauschen(*griff, this->daten.pfad, [&]() -> std::expected<Api, std::string> {
            if (i % 4 == 0) return std::unexpected("kein Kennwort");
            return this->kern();
          });
      EXPECT_EQ(getauscht.has_value(), i % 4 != 0);
      EXPECT_EQ(griff->konto_id(), getauscht ? anna : "");
      EXPECT_EQ(OK(griff->status()).storage, "Platte") << "nothing the user saves may be lost";
    }
    for (auto& faden : faeden) faden.request_stop();
  }
  postausgang_leeren();
  EXPECT_EQ(OK(outbox_stand((*kern.lock())->store(), 5)).offen, 0u);
  for (const server::Item& mail : this->box.items("inbox"))
    EXPECT_TRUE(mail.template as<server::Mail>()->read) << mail.subject;
}

struct Modell : Einbetter {
  std::expected<Vektoren, tamrek_search::EmbedError> embed(const std::vector<std::string>& texte,
                                                           std::stop_token) override {
    verbrauch.push_back({.eingabe_token = static_cast<uint32_t>(10 * texte.size())});
    return Vektoren(texte.size(), std::vector<float>(8, 0.5f));
  }
  std::string modellname() const override { return "einbett-8"; }
  std::vector<tamrek_agent::Verbrauch> verbrauch_nehmen() override { return std::exchange(verbrauch, {}); }
  std::vector<tamrek_agent::Verbrauch> verbrauch;
};

TYPED_TEST(KernTausch, TakesTheEmbeddingModelAlong) {
  const auto einbetten = [&]() -> uint64_t {
    const auto einbetter = this->api.text_einbetter();
    if (!einbetter) return 0;
    auto& store = this->api.store();
    const auto offene = OK(embed_pending(store, 64));
    const auto bericht = OK(tamrek_search::queue::ablegen(store, *this->api.vektoren(),
                                                          tamrek_search::queue::rechnen(*einbetter, offene)));
    if (this->api.einbetter()) this->api.einbettverbrauch_buchen(*this->api.einbetter(), this->jetzt);
    return bericht.embedded;
  };
  const auto einsetzen = [&](const std::shared_ptr<Einbetter>& neu) {
    return OK(Api::einbetter_setzen([&](const Api::Schritt& tun) { return tun(this->api); }, neu, 8));
  };
  const auto vektoren = [&] { return OK(this->api.status()).indexedVectors; };
  this->box.deliver("bernd@kunde.example", "Angebot", "Text");
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(einsetzen(std::make_shared<Modell>()), 1u);
  EXPECT_EQ(OK(sync_now(this->api, this->jetzt)).restored, 1u);
  EXPECT_EQ(einbetten(), 1u);
  EXPECT_EQ(OK(verbrauch_summe(this->api.store(), 0)).eingabe, 10u);

  this->api.vektoren()->sichern(true);
  this->box.deliver("bernd@kunde.example", "Nachfrage", "Text");
  EXPECT_TRUE(kern_tauschen(this->api, this->daten.pfad,
                            [&]() -> std::expected<Api, std::string> { return this->kern(); }));
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(einbetten(), 1u);
  EXPECT_EQ(vektoren(), 2u);

  this->api.vektoren()->sichern(true);

  // While the model is away, its vectors stay and new mail waits for it.
  einsetzen(nullptr);
  this->api = OK(Api::ohne_konto(std::nullopt));
  this->api = this->kern();
  this->box.deliver("bernd@kunde.example", "Erinnerung", "Text");
  for (int i = 0; i < 6; ++i) EXPECT_EQ(OK(sync_now(this->api, this->jetzt)).embedBacklog, 1u);
  EXPECT_EQ(einbetten(), 0u);
  EXPECT_EQ(einsetzen(std::make_shared<Modell>()), 0u);
  EXPECT_EQ(einbetten(), 1u);
  EXPECT_EQ(vektoren(), 3u);

  // A message that went while the model worked gets no vector.
  this->box.deliver("bernd@kunde.example", "Irrtum", "Text");
  OK(sync_now(this->api, this->jetzt));
  const auto ladung =
      tamrek_search::queue::rechnen(*this->api.text_einbetter(), OK(embed_pending(this->api.store(), 9)));
  ASSERT_EQ(ladung.texte.size(), 1u);
  OK(embed_done(this->api.store(), ladung.texte[0].key));
  EXPECT_EQ(OK(tamrek_search::queue::ablegen(this->api.store(), *this->api.vektoren(), ladung)).embedded, 0u);
  EXPECT_EQ(vektoren(), 3u);
}

TEST(KernOhneKonto, AnswersWithASentence) {
  Testordner ort;
  const auto postfaecher = std::make_shared<Postfaecher>(ort.pfad);
  Api api = OK(Api::ohne_konto(std::nullopt));
  api.postfaecher_setzen(postfaecher);
  api.bekanntgeben();
  Postfach postfach = OK(postfaecher->oeffnen(" "));
  EXPECT_EQ(base::to_json(OK(sync_now(api, 0))), base::to_json(SyncResultDto{}));
  EXPECT_FALSE(OK(postfach.nachricht_auffrischen("x")));
  EXPECT_EQ(
      postfach.regeln().error().text(),
      "Synchronisierung: Adapter: Unerwartete Antwort des Anbieters: Regeln führt dieser Anbieter nicht.");
  EXPECT_EQ(OK(postfaecher->oeffnen(" fremd@firma.example ")).backend().error().text(),
            "Ablage: fremd@firma.example ist hier nicht angebunden.");
  EXPECT_EQ(postfach.termin_speichern({.titel = "x"}).error().text(),
            "Postfach: Nicht unterstützt: Dieses Postfach kann keine Termine schreiben.");
  EXPECT_THAT(OK(postfach.aufgabe_speichern({.titel = "Nur hier"})), StartsWith("a"));
  EXPECT_EQ(OK(api.status()).storage, "Arbeitsspeicher");
  EXPECT_EQ(api.geteilt_anbinden("team@firma.example", nullptr).error().text(),
            "Ablage: Freigegebene Postfächer brauchen eine Ablage auf der Platte.");
}

TEST(KernOhneKonto, MakesItsFilesForTheUserAlone) {
  Testordner ort;
  const auto daten = ort.pfad / "neu" / "TAMREK";
  { Api api = OK(Api::ohne_konto(daten)); }
  struct stat angaben {};
  ASSERT_EQ(::stat(daten.c_str(), &angaben), 0);
  EXPECT_EQ(angaben.st_mode & 0777, 0700u);
  const auto belegt = Api::ohne_konto(daten / "tamrek.db");
  ASSERT_FALSE(belegt);
  EXPECT_THAT(belegt.error().text(), StartsWith("Ablage: "));
}

}  // namespace
}  // namespace tamrek_app
