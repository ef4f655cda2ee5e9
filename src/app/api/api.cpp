#include "app/api.h"
#include "base/result.h"

#include <algorithm>
#include <map>

#include "app/ablage.h"
#include "app/anbieter.h"
#include "app/einbetter.h"
#include "app/kein_konto.h"
#include "app/konto.h"
#include "app/postfaecher.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/unicode.h"
#include "search/textpflege.h"
#include "search/vektorindex.h"
#include "store/konten.h"
#include "store/verirrtes.h"

namespace tamrek_app {

using tamrek_core::Backend;
using tamrek_store::Store;

Api::Api(Engine haupt, Verzeichnis datenverzeichnis, uint64_t breite)
    : haupt_(std::move(haupt)), datenverzeichnis_(std::move(datenverzeichnis)) {
  // Nobody can do without the kernel, and the disk may be slow: the text half of the index opens by itself,
  // the other one when it is needed. Without a model that is only when mail comes or goes.
  const tamrek_search::IndexSettings einstellungen{.dimensions = breite, .geduld = {}};
  const auto ordner = datenverzeichnis_ ? std::optional(*datenverzeichnis_ / "index") : std::nullopt;
  vektoren_ = std::make_shared<tamrek_search::Vektorindex>(ordner, einstellungen);
  if (ordner)
    textpflege_ = std::make_shared<tamrek_search::Textpflege>(
        [datei = *datenverzeichnis_ / "tamrek.db"] { return Store::open(datei); }, *ordner, einstellungen);
}
Api::Api(Api&&) noexcept = default;
Api& Api::operator=(Api&&) noexcept = default;
Api::~Api() = default;

Result<Api> Api::bauen(const Verzeichnis& datenverzeichnis, std::unique_ptr<Backend> backend,
                       const std::string& konto) {
  Store store = datenverzeichnis ? TRY(store_oeffnen(*datenverzeichnis)) : TRY(Store::open_in_memory());
  if (datenverzeichnis) TRY(kernrecht_nehmen(*datenverzeichnis));
  const auto breite =
      base::parse_u32(meta(store, "llm_einbett_breite").value_or("").value_or("")).value_or(0);
  return Api(Engine(new tamrek_sync::SyncEngine{std::move(backend), std::move(store), konto}),
             datenverzeichnis, breite ? breite : tamrek_search::demo_breite);
}

Result<Api> Api::mit_backend(const Verzeichnis& datenverzeichnis, std::unique_ptr<Backend> backend,
                             const std::string& konto, const std::string& anzeigename) {
  Api api = TRY(bauen(datenverzeichnis, std::move(backend), konto));
  TRY(ensure_account(api.store(), konto, anzeigename));
  return api;
}

Result<Api> Api::ohne_konto(const Verzeichnis& datenverzeichnis) {
  return bauen(datenverzeichnis, std::make_unique<KeinKonto>(), "");
}

tamrek_sync::SyncEngine* Api::engine_von(const std::string& konto) {
  if (konto == konto_id()) return haupt_.get();
  const auto eine = std::ranges::find(teilkonten_, konto, [](const Engine& e) { return e->account; });
  return eine == teilkonten_.end() ? nullptr : eine->get();
}

void Api::engine_abmelden(const std::string& konto) {
  const auto* engine = engine_von(konto);
  if (!engine) return;
  engine->absprache->beenden();
  engine->backend->abmelden();
}

void Api::bekanntgeben() {
  if (!postfaecher_) return;
  if (const auto heim = tamrek_store::verirrtes_heimholen(store(), haupt_->account); !heim)
    tamrek::leistung::fehler("Verirrte Notizen und Aufgaben: " + heim.error().text());
  std::vector<Anschluss> alle{{haupt_->account, haupt_->backend, haupt_->absprache}};
  for (const Engine& jede : teilkonten_) alle.push_back({jede->account, jede->backend, jede->absprache});
  // The page offers what they can, also before they are attached again.
  for (const Anschluss& jeder : alle)
    if (const std::string kann = base::to_json(jeder.backend->capabilities());
        !jeder.konto.empty() && konto_wert(store(), jeder.konto, "kann") != kann)
      nur_vermerken(set_konto_wert(store(), jeder.konto, "kann", kann));
  postfaecher_->setzen(std::move(alle), unverbunden_);
}

void Api::unverbundene_nennen(const std::map<std::string, base::Klage>& gruende) {
  unverbunden_.insert(gruende.begin(), gruende.end());
  bekanntgeben();
}

Result<std::optional<std::string>> Api::konto() {
  return hauptkonto(store());
}
Result<std::vector<std::string>> Api::konten() {
  return TRY(accounts(store()));
}
Result<void> Api::store_schreiben(const std::string& schluessel, const std::string& wert) {
  TRY(set_meta(store(), schluessel, wert));
  return {};
}
Result<uint32_t> Api::aufbewahrung() {
  return tamrek_app::aufbewahrung(store(), konto_id());
}
Result<void> Api::set_aufbewahrung(uint32_t tage) {
  return aufbewahrung_setzen(store(), konto_id(), tage);
}

base::Result<void> kern_tauschen(Api& kern, const std::filesystem::path& datenverzeichnis,
                                 const std::function<base::Result<Api>()>& bauen) {
  // Calls that work with a mailbox go on during the exchange, and must still hear of the new kernel's work.
  std::map<std::string, std::shared_ptr<tamrek_sync::Absprache>> absprachen;
  kern.jede_engine([&](auto& engine) { absprachen[engine.account] = engine.absprache; });
  // The new kernel's index has the width of this embedder, for the data directory remembers it.
  const auto einsetzen = [&, einbetter = kern.einbetter_, postfaecher = kern.postfaecher_](Api neu) {
    if (!neu.einbetter_) neu.einbetter_ = einbetter;
    neu.postfaecher_ = postfaecher;
    neu.jede_engine([&](auto& engine) {
      if (const auto alte = absprachen.find(engine.account); alte != absprachen.end())
        engine.absprache = alte->second;
    });
    // The new index waits for the files by itself.
    kern.vektoren_->loslassen();
    if (kern.textpflege_) kern.textpflege_->loslassen();
    kern = std::move(neu);
    if (kern.einbetter_) kern.vektoren_->laden();
  };
  const auto geschlossen = [&]() -> Result<void> {
    if (kern.datenverzeichnis_) einsetzen(TRY(Api::ohne_konto(std::nullopt)));
    return {};
  }();

  auto neu = geschlossen ? bauen() : std::unexpected(geschlossen.error().text());
  if (neu)
    einsetzen(std::move(*neu));
  else if (auto ersatz = Api::ohne_konto(datenverzeichnis))
    einsetzen(std::move(*ersatz));
  kern.bekanntgeben();
  if (!neu) return std::unexpected(std::move(neu).error());
  return {};
}

}  // namespace tamrek_app
