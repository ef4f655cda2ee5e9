#include "store/datenbank.h"

#include <sqlite3.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <functional>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <string_view>
#include <thread>

#include "base/haltung.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "store/protokoll.h"
#include "store/rang.h"
#include "store/rettung.h"

namespace tamrek_store {

std::string ursache(int art, const char* sonst) {
  switch (art & 0xff) {
    case SQLITE_FULL:
      return "Der Datenträger ist voll.";
    case SQLITE_BUSY:
      return "Die Datenbank ist gerade belegt. Bitte gleich noch einmal versuchen.";
    case SQLITE_CANTOPEN:
      return "Die Datei lässt sich nicht öffnen.";
    case SQLITE_READONLY:
      return "Die Datei ist schreibgeschützt.";
    case SQLITE_IOERR:
      return "Der Datenträger hat einen Fehler gemeldet.";
    case SQLITE_NOMEM:
      return "Der Arbeitsspeicher reicht nicht.";
    default:
      return sonst;
  }
}

void Row::damaged(std::string meldung) {
  if (fehler_.empty()) fehler_ = std::move(meldung);
}

bool Row::verwirf() {
  if (fehler_.empty()) return false;
  tamrek::leistung::fehler("Eine Zeile der Datenbank ist nicht lesbar: " + std::exchange(fehler_, {}));
  return true;
}

uint64_t Row::abdruck() const {
  uint64_t abdruck = 0;
  for (int i = 0; i < sqlite3_column_count(stmt_); ++i) {
    const int art = sqlite3_column_type(stmt_, i);
    uint64_t inhalt = 0;
    if (art == SQLITE_INTEGER) {
      inhalt = static_cast<uint64_t>(sqlite3_column_int64(stmt_, i));
    } else if (art != SQLITE_NULL) {
      const auto* bytes = static_cast<const char*>(sqlite3_column_blob(stmt_, i));
      inhalt = std::hash<std::string_view>()({bytes, static_cast<size_t>(sqlite3_column_bytes(stmt_, i))});
    }
    abdruck = (std::rotl(abdruck, 5) ^ inhalt ^ static_cast<uint64_t>(art)) * 0x9e3779b97f4a7c15;
  }
  return abdruck ^ abdruck >> 32;
}

bool Row::is_null() const {
  return sqlite3_column_type(stmt_, spalte_) == SQLITE_NULL;
}
int64_t Row::next_integer() {
  return sqlite3_column_int64(stmt_, spalte_++);
}
double Row::next_real() {
  return sqlite3_column_double(stmt_, spalte_++);
}

std::string_view Row::next_text() {
  const int spalte = spalte_++;
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(stmt_, spalte));
  if (text) return {text, static_cast<size_t>(sqlite3_column_bytes(stmt_, spalte))};
  if (sqlite3_column_type(stmt_, spalte) != SQLITE_NULL) throw std::bad_alloc();
  return {};
}

// A byte that a bad disk has changed costs itself: no page and no model gets text that is no UTF-8.
void Row::next_string(std::string& ziel) {
  const bool text = sqlite3_column_type(stmt_, spalte_) == SQLITE_TEXT;
  ziel = next_text();
  if (text) ziel = base::valid_utf8(std::move(ziel));
}

namespace {

std::atomic<uint64_t> anzahl_austausche = 0;
// While a file is exchanged, no thread opens one: SQLite finds the log by its name, and would take the new
// one for that of the old file.
std::shared_mutex oeffnen;

}  // namespace

struct Datenbank::Verbindung {
  std::mutex mutex;
  sqlite3* db;  // null: closed
};

// Lets others write first, after a change. A single one needn't: only many in a row keep the user waiting.
void Datenbank::anstellen() const {
  constexpr std::chrono::milliseconds gleich_wieder(10);
  if (std::chrono::steady_clock::now() - freigegeben_um_ > gleich_wieder) return;
  for (int i = 0; i < 50 && protokoll_->wartende > 0; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void Datenbank::nicht_mehr_warten() {
  if (std::exchange(wartet_, false)) --protokoll_->wartende;
}

// While another connection writes, for some five seconds. By itself SQLite would soon try ten times a second
// only, and miss most of the moments in which long work lets others in.
int Datenbank::anstehen(void* selbst, int versuche) {
  constexpr std::chrono::milliseconds abstand(2), geduld(5000);
  auto& datenbank = *static_cast<Datenbank*>(selbst);
  if (versuche >= geduld / abstand || datenbank.ausgetauscht()) return 0;
  if (!std::exchange(datenbank.wartet_, true)) ++datenbank.protokoll_->wartende;
  std::this_thread::sleep_for(abstand);
  datenbank.schreibt_seit_ = std::chrono::steady_clock::now();
  return 1;
}

void Datenbank::freigegeben() {
  if (!schreibt_seit_) return;
  freigegeben_um_ = std::chrono::steady_clock::now();
  gehalten_ = freigegeben_um_ - *std::exchange(schreibt_seit_, std::nullopt);
  if (gehalten_ >= tamrek::leistung::kurz_gehalten && on_disk())
    tamrek::leistung::gehalten(file().filename().string(), gehalten_);
}

// The change is stored, and others may write again.
int Datenbank::nach_dem_schreiben(void* selbst, sqlite3*, const char*, int seiten) {
  auto& datenbank = *static_cast<Datenbank*>(selbst);
  datenbank.freigegeben();
  datenbank.protokoll_->gewachsen(datenbank.name_, seiten, datenbank.wartet_auf_platte_);
  if (seiten < datenbank.protokoll_bis_) return SQLITE_OK;
  const auto leeren = [&protokoll = *datenbank.protokoll_, name = datenbank.name_] {
    sqlite3* eigene = nullptr;
    if (verbinden(name.c_str(), SQLITE_OPEN_READWRITE, eigene) == SQLITE_OK) protokoll.leeren(eigene);
    trennen(eigene);
  };
  if (datenbank.wartet_auf_platte_ && seiten >= 3 * datenbank.protokoll_bis_)
    leeren();
  else
    datenbank.protokoll_->nebenher(leeren);
  return SQLITE_OK;
}

void Datenbank::austauschen(const std::function<void()>& tausch) {
  const std::unique_lock lock(oeffnen);
  tausch();
  ++anzahl_austausche;
}

uint64_t Datenbank::austausche() {
  return anzahl_austausche;
}

bool Datenbank::veraltet() const {
  return austausch_ != anzahl_austausche.load(std::memory_order_relaxed);
}

bool Datenbank::ausgetauscht() const {
  return veraltet() && !in_transaction();
}

Result<void> Datenbank::sichern() {
  if (!on_disk() || protokoll_sichern(db_)) return {};
  return std::unexpected(StoreError::datenbank(ursache(SQLITE_IOERR)));
}

void Datenbank::protokoll_lassen() {
  sqlite3_db_config(db_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
}

int Datenbank::verbinden(const char* name, int flags, sqlite3*& db) {
  const std::shared_lock lock(oeffnen);
  const int rc = sqlite3_open_v2(name, &db, flags | SQLITE_OPEN_NOMUTEX, nullptr);
  if (rc == SQLITE_OK) {
    sqlite3_busy_timeout(db, 1000);
    sqlite3_exec(db, "SELECT 1 FROM sqlite_schema LIMIT 1", nullptr, nullptr, nullptr);
  }
  return rc;
}

// The last one to close a database removes its log, by name: not that of the file that comes in its place.
void Datenbank::trennen(sqlite3* db) {
  const std::shared_lock lock(oeffnen);
  sqlite3_close(db);
}

void Datenbank::neu_verbinden() {
  const uint64_t austausch = anzahl_austausche;
  for (sqlite3_stmt* stmt = nullptr; (stmt = sqlite3_next_stmt(db_, stmt));)
    if (sqlite3_stmt_busy(stmt)) return;  // a row of it is being read
  int verschoben = 0;
  sqlite3_file_control(db_, "main", SQLITE_FCNTL_HAS_MOVED, &verschoben);
  if (on_disk() && verschoben) {
    sqlite3* neu = nullptr;
    if (verbinden(name_.c_str(), flags_ & ~SQLITE_OPEN_CREATE, neu) != SQLITE_OK) {
      sqlite3_close(neu);
      return;
    }
    for (auto& [sql, stmt] : bereit_) sqlite3_finalize(stmt);
    bereit_.clear();
    {
      const std::lock_guard lock(verbindung_->mutex);
      trennen(std::exchange(db_, neu));
      verbindung_->db = db_;
    }
    einrichten();
    for (const char* jede : einstellungen_) sqlite3_exec(db_, jede, nullptr, nullptr, nullptr);
    ++neuanfaenge_;
  }
  austausch_ = austausch;
}

int Datenbank::einrichten() {
  sqlite3_busy_handler(db_, anstehen, this);
  sqlite3_wal_hook(db_, nach_dem_schreiben, this);
  sqlite3_db_config(db_, SQLITE_DBCONFIG_ENABLE_TRIGGER, mit_ausloesern_ ? 1 : 0, nullptr);
  // SQLite calls just before the change is stored, when no other connection can read it yet.
  const auto bald = [](void* marke) { return *static_cast<bool*>(marke) = true, 0; };
  if (geaendert_) sqlite3_commit_hook(db_, bald, &zu_melden_);
  return suchfunktionen_einrichten(db_);
}

Result<std::unique_ptr<Datenbank>> Datenbank::open_file(const char* name, int flags) {
  const uint64_t austausch = anzahl_austausche;
  sqlite3* roh = nullptr;
  const int rc = verbinden(name, flags, roh);
  if (!roh) return std::unexpected(StoreError::datenbank(ursache(rc, sqlite3_errstr(rc))));
  std::unique_ptr<Datenbank> db(new Datenbank(roh, name, flags, austausch));
  if (rc != SQLITE_OK || db->einrichten() != SQLITE_OK) return std::unexpected(db->fehler());
  // SQLite quietly opens a write-protected file for reading only; better to fail here than at the first
  // change.
  if ((flags & SQLITE_OPEN_READWRITE) && sqlite3_db_readonly(roh, "main") == 1)
    return std::unexpected(StoreError::datenbank(ursache(SQLITE_READONLY)));
  return db;
}

Result<std::unique_ptr<Datenbank>> Datenbank::open(const std::filesystem::path& pfad) {
  return open_file(reinterpret_cast<const char*>(pfad.u8string().c_str()),
                   SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
}

Result<std::unique_ptr<Datenbank>> Datenbank::open_readonly(const std::filesystem::path& pfad) {
  return open_file(reinterpret_cast<const char*>(pfad.u8string().c_str()), SQLITE_OPEN_READONLY);
}

Result<std::unique_ptr<Datenbank>> Datenbank::open_in_memory() {
  return open_file(":memory:", SQLITE_OPEN_READWRITE | SQLITE_OPEN_MEMORY);
}

Result<void> Datenbank::einstellen(Sql pragma) {
  std::erase(einstellungen_, pragma.text());
  einstellungen_.push_back(pragma.text());
  return run(pragma);
}

Result<void> Datenbank::use_write_ahead_log() {
  // When several connections switch a new file at once, SQLite fails without waiting.
  const auto ende = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  for (;;) {
    auto umgestellt = einstellen("PRAGMA journal_mode = WAL");
    if (umgestellt || (sqlite3_errcode(db_) & 0xff) != SQLITE_BUSY || std::chrono::steady_clock::now() > ende)
      return umgestellt;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

Datenbank::Datenbank(sqlite3* db, std::string name, int flags, uint64_t austausch)
    : db_(db),
      name_(std::move(name)),
      flags_(flags),
      austausch_(austausch),
      verbindung_(std::make_shared<Verbindung>()),
      protokoll_(Protokoll::von(name_)) {
  verbindung_->db = db;
}

std::function<void()> Datenbank::abbrecher() const {
  return [verbindung = verbindung_] {
    const std::lock_guard lock(verbindung->mutex);
    if (verbindung->db) sqlite3_interrupt(verbindung->db);
  };
}

void Datenbank::on_change(std::function<void()> geaendert) {
  geaendert_ = std::move(geaendert);
  einrichten();
}

void Datenbank::melden() {
  if (zu_melden_ && !in_transaction()) {
    zu_melden_ = false;
    geaendert_();
  }
}

Datenbank::~Datenbank() {
  {
    const std::lock_guard lock(verbindung_->mutex);
    verbindung_->db = nullptr;
  }
  for (auto& [sql, stmt] : bereit_) sqlite3_finalize(stmt);
  trennen(db_);
  nicht_mehr_warten();
}

std::filesystem::path Datenbank::file() const {
  const char* name = sqlite3_db_filename(db_, "main");
  return name ? name : "";
}

Result<void> Datenbank::script(const std::string& sql) {
  if (ausgetauscht()) neu_verbinden();
  if (!in_transaction()) schreibt_seit_ = std::chrono::steady_clock::now();
  const int rc = sqlite3_exec(db_, sql.c_str(), nullptr, nullptr, nullptr);
  nicht_mehr_warten();
  if (rc != SQLITE_OK) return std::unexpected(fehler());
  melden();
  return {};
}

void Datenbank::Reset::operator()(sqlite3_stmt* stmt) const {
  sqlite3_reset(stmt);
  sqlite3_clear_bindings(stmt);
}

Result<Datenbank::Lauf> Datenbank::start(Sql sql) {
  if (ausgetauscht()) neu_verbinden();
  sqlite3_stmt*& stmt = bereit_[sql.text()];
  if (!stmt &&
      sqlite3_prepare_v3(db_, sql.text(), -1, SQLITE_PREPARE_PERSISTENT, &stmt, nullptr) != SQLITE_OK)
    return std::unexpected(fehler());
  if (!in_transaction()) {
    if (!sqlite3_stmt_readonly(stmt)) anstellen();
    schreibt_seit_ = std::chrono::steady_clock::now();
  }
  return Lauf(stmt);
}

Result<bool> Datenbank::step(Lauf& lauf) {
  const bool mehreres = in_transaction();
  const int rc = sqlite3_step(lauf.get());
  nicht_mehr_warten();
  switch (rc) {
    case SQLITE_ROW:
      return true;
    case SQLITE_DONE:
      if (mehreres && !in_transaction()) freigegeben();  // also when nothing was changed
      melden();
      return false;
    default:
      return std::unexpected(fehler());
  }
}

uint64_t Datenbank::changes() const {
  return static_cast<uint64_t>(sqlite3_changes64(db_));
}

bool Datenbank::in_transaction() const {
  return !sqlite3_get_autocommit(db_);
}

void Datenbank::ohne_ausloeser() {
  mit_ausloesern_ = false;
  einrichten();
}

void Datenbank::rollback() {
  if (!in_transaction()) return;
  sqlite3_exec(db_, "ROLLBACK", nullptr, nullptr, nullptr);
  freigegeben();
}

StoreError Datenbank::fehler() const {
  const int art = sqlite3_errcode(db_) & 0xff;
  if (art == SQLITE_CORRUPT || art == SQLITE_NOTADB) {
    if (on_disk() && !veraltet()) schaden_melden(file());
    return StoreError::beschaedigt();
  }
  return StoreError::datenbank(ursache(art, sqlite3_errmsg(db_)));
}

// What SQLite has no memory for would stand in the statement as NULL, and the row would lose it.
static void gebunden(int rc) {
  if (rc == SQLITE_NOMEM || rc == SQLITE_TOOBIG) throw std::bad_alloc();
}

void Datenbank::bind_integer(sqlite3_stmt* stmt, int nummer, int64_t wert) {
  sqlite3_bind_int64(stmt, nummer, wert);
}

void Datenbank::bind_bytes(sqlite3_stmt* stmt, int nummer, std::string_view wert) {
  gebunden(sqlite3_bind_blob64(stmt, nummer, wert.data(), wert.size(), SQLITE_STATIC));
}

void Datenbank::bind_text(sqlite3_stmt* stmt, int nummer, std::string_view wert) {
  // A null pointer would bind NULL.
  gebunden(sqlite3_bind_text64(stmt, nummer, wert.data() ? wert.data() : "", wert.size(), SQLITE_STATIC,
                               SQLITE_UTF8));
}

void Datenbank::bind_copy(sqlite3_stmt* stmt, int nummer, const std::string& wert) {
  gebunden(sqlite3_bind_text64(stmt, nummer, wert.data(), wert.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

}  // namespace tamrek_store
