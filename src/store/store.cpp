#include "store/store.h"

#include "store/schema.h"
#include "store/spalten.h"

namespace tamrek_store {

Store::Store(std::unique_ptr<Datenbank> db, base::Clock uhr) : db_(std::move(db)), uhr_(std::move(uhr)) {}
Store::Store(Store&&) noexcept = default;
Store& Store::operator=(Store&&) noexcept = default;
Store::~Store() = default;

Result<Store> Store::open(const std::filesystem::path& pfad, base::Clock uhr) {
  return einrichten(TRY(Datenbank::open(pfad)), std::move(uhr));
}

Result<Store> Store::open_in_memory(base::Clock uhr) {
  return einrichten(TRY(Datenbank::open_in_memory()), std::move(uhr));
}

Result<Store> Store::einrichten(std::unique_ptr<Datenbank> db, base::Clock uhr) {
  TRY(fassung_pruefen(*db));
  // A new file will be able to give back free pages in small steps.
  if (TRY(db->one<int64_t>("PRAGMA page_count")) == 0)
    TRY(db->einstellen("PRAGMA auto_vacuum = INCREMENTAL"));
  TRY(db->use_write_ahead_log());  // stays without effect in memory
  TRY(db->einstellen("PRAGMA foreign_keys = ON"));
  TRY(db->einstellen("PRAGMA synchronous = NORMAL"));
  TRY(db->einstellen("PRAGMA temp_store = MEMORY"));
  // Emptying the log every 16 MB instead of every 4 stores mail about a fifth faster.
  db->protokoll_bis(4000);
  // A first sync beside long reads lets the log grow to hundreds of megabytes, which it gives back
  // afterwards.
  TRY(db->einstellen("PRAGMA journal_size_limit = 67108864"));
  TRY(schema_einrichten(*db));
  return Store(std::move(db), std::move(uhr));
}

Result<void> Store::gebuendelt(const std::function<Result<void>()>& arbeit) {
  if (db_->in_transaction()) return arbeit();
  return db_->transaction([&]() -> Result<void> {
    TRY(arbeit());
    return volltext_ergaenzen(*db_);
  });
}

Result<void> Store::dauerhaft(const std::function<Result<void>()>& arbeit) {
  TRY(gebuendelt(arbeit));
  return sichern();
}

Result<void> Store::sichern() {
  return db_->sichern();
}

Result<void> Store::fuer_grosse_mengen() {
  db_->auf_platte_warten();
  return db_->einstellen("PRAGMA cache_size = -32000");  // KiB
}

std::function<void()> Store::abbrecher() const {
  return db_->abbrecher();
}

bool Store::auf_platte() const {
  return db_->on_disk();
}

std::filesystem::path Store::datei() const {
  return db_->file();
}

}  // namespace tamrek_store
