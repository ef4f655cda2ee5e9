#include "app/postfaecher.h"

#include <algorithm>

#include "app/ablage.h"
#include "app/konto.h"
#include "base/try.h"
#include "store/konten.h"

namespace tamrek_app {

tamrek_sync::SyncEngine::Anderes anderes_von(std::vector<Anschluss> alle,
                                             std::filesystem::path datenverzeichnis) {
  return [alle = std::move(alle), datenverzeichnis = std::move(datenverzeichnis)](
             const std::string& konto) -> std::unique_ptr<tamrek_sync::SyncEngine> {
    const auto dort = std::ranges::find(alle, konto, &Anschluss::konto);
    if (dort == alle.end() || !dort->backend) return nullptr;
    auto store = store_oeffnen(datenverzeichnis);
    if (!store) return nullptr;
    return std::unique_ptr<tamrek_sync::SyncEngine>(
        new tamrek_sync::SyncEngine{dort->backend, std::move(*store), dort->konto, dort->absprache});
  };
}

std::vector<Anschluss> Postfaecher::anschluesse() {
  std::unique_lock lock(mutex_);
  wiederhergestellt_.wait(lock, [&] { return !anschluesse_.empty(); });
  return anschluesse_;
}

void Postfaecher::setzen(std::vector<Anschluss> anschluesse, std::map<std::string, base::Klage> unverbunden) {
  const std::lock_guard lock(mutex_);
  anschluesse_ = std::move(anschluesse);
  unverbunden_ = std::move(unverbunden);
  wiederhergestellt_.notify_all();
}

Result<Postfach> Postfaecher::oeffnen(const Kontowahl& konto) {
  auto alle = anschluesse();
  auto store = TRY(store_oeffnen(datenverzeichnis_));
  std::string id = konto_oder_verbundenes(konto, alle.front().konto);
  // The remembered one may not have been restored; what the user writes belongs to it all the same.
  if (id.empty()) id = TRY(hauptkonto(store)).value_or("");
  id = TRY(account_mit_adresse(store, id)).value_or(std::move(id));
  const auto gemeint = std::ranges::find(alle, id, &Anschluss::konto);
  if (gemeint != alle.end()) {
    Anschluss dieser = *gemeint;
    return Postfach(std::move(dieser), std::move(store), anderes_von(std::move(alle), datenverzeichnis_));
  }
  Anschluss keiner{.konto = id, .backend = nullptr};
  // A shared mailbox is opened by its owner's account.
  const std::string haupt = TRY(konto_wert(store, id, "eas_haupt")).value_or(id);
  const std::lock_guard lock(mutex_);
  if (const auto warum = unverbunden_.find(haupt); warum != unverbunden_.end()) keiner.fehlt = warum->second;
  return Postfach(std::move(keiner), std::move(store));
}

std::optional<int64_t> Postfaecher::serverzeit() {
  const std::lock_guard lock(mutex_);
  std::optional<int64_t> frueheste;
  for (const Anschluss& jeder : anschluesse_)
    if (const auto zeit = jeder.backend ? jeder.backend->serverzeit() : std::nullopt)
      frueheste = std::min(frueheste.value_or(*zeit), *zeit);
  return frueheste;
}

std::vector<std::string> Postfaecher::konten() {
  std::vector<std::string> konten;
  for (const Anschluss& jeder : anschluesse())
    if (!jeder.konto.empty()) konten.push_back(jeder.konto);
  return konten;
}

}  // namespace tamrek_app
