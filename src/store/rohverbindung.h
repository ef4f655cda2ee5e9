#pragma once

#include <sqlite3.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "store/protokoll.h"

namespace tamrek_store {

// A connection without any of the checks that the program's own ones make, for files that are damaged or half
// done. What fails answers nothing; callers that must know look at fehlercode().
class Rohverbindung {
public:
  struct Schliessen {
    void operator()(sqlite3* db) const { sqlite3_close(db); }
    void operator()(sqlite3_stmt* stmt) const { sqlite3_finalize(stmt); }
  };
  using Anweisung = std::unique_ptr<sqlite3_stmt, Schliessen>;

  explicit Rohverbindung(const std::filesystem::path& datei, int flags = SQLITE_OPEN_READWRITE,
                         const char* vfs = nullptr) {
    sqlite3* roh = nullptr;
    sqlite3_open_v2(datei.c_str(), &roh, flags | SQLITE_OPEN_NOMUTEX, vfs);
    db_.reset(roh);
    sqlite3_busy_timeout(roh, 5000);
    // Triggers would do their work a second time.
    sqlite3_db_config(roh, SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);
  }
  Anweisung vorbereiten(const std::string& sql) const {
    sqlite3_stmt* stmt = nullptr;
    sqlite3_prepare_v2(db_.get(), sql.c_str(), -1, &stmt, nullptr);
    return Anweisung(stmt);
  }
  std::vector<std::string> texte(const std::string& sql) const {
    std::vector<std::string> alle;
    const Anweisung frage = vorbereiten(sql);
    while (frage && sqlite3_step(frage.get()) == SQLITE_ROW) {
      const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(frage.get(), 0));
      alle.emplace_back(text ? text : "");
    }
    return alle;
  }
  // Several statements; false when one failed.
  bool ausfuehren(const std::string& sql) const {
    return sqlite3_exec(db_.get(), sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK;
  }
  // The file as SQLite has it open; null when it is not.
  sqlite3_file* datei() const {
    sqlite3_file* datei = nullptr;
    sqlite3_file_control(db_.get(), "main", SQLITE_FCNTL_FILE_POINTER, &datei);
    return datei && datei->pMethods ? datei : nullptr;
  }
  bool sichern() const { return protokoll_sichern(db_.get()); }  // what was written is on the disk
  const char* meldung() const { return sqlite3_errmsg(db_.get()); }
  int fehlercode() const { return sqlite3_errcode(db_.get()) & 0xff; }

private:
  std::unique_ptr<sqlite3, Schliessen> db_;
};

}  // namespace tamrek_store
