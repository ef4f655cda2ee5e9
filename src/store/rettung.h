#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/fehler.h"
#include "store/postausgang.h"

namespace tamrek_store {

// What of a database is worth saving, and how. It has a table `meta` of two columns, name and value, where
// the state of its safety copy is noted as "sicherung".
struct Rettung {
  struct Tabelle {
    std::string name, bedingung = "1";  // of the rows
    // What is missing can only be lost: the copy fills it in even when the rest is there.
    bool loescht_nichts = false;
    bool gesichert = true;  // is in the safety copy, too
  };
  std::function<Result<void>(const std::filesystem::path&)> anlegen;  // makes a new file with all tables
  std::vector<Tabelle> behalten;                                      // in this order
  int64_t fassung = 0;                                                // see fassung_verlangen()
  bool immer_gruendlich = false;  // reads the whole file at each start: for small ones
  // SQL, run on what comes out of the copy, and on a file that is older than it: both may have missed
  // something.
  std::string aufbereiten = {};
  // SQL that empties what is made from the rest and fills itself again: when every page is sound and somebody
  // came across damage all the same, it was there.
  std::string suche_erneuern = {};
};

struct Gerettet {
  enum class Anlass {
    beschaedigt,
    frueher,       // of an earlier build
    verschwunden,  // missing or empty, though there is a copy
    veraltet,      // sound, but without the latest changes
    suche,         // only what was made from the rest
  };
  Anlass anlass;
  std::filesystem::path beiseite;        // where the old file lies; empty: there is none
  std::vector<std::string> lueckenhaft;  // tables that couldn't be read as a whole, and are not in the copy
};

// Makes a database whole again: what can't be read of a table comes from the safety copy. A damaged file, or
// one of an earlier build, is put aside; connections of this process that have it open go on with the new
// one. Answers none when nothing was wrong. Killed at any moment, or on a full disk, it has lost nothing and
// begins again the next time.
Result<std::optional<Gerettet>> datenbank_retten(const std::filesystem::path& datei, int64_t jetzt,
                                                 const Rettung& rettung);

// A copy of what nobody else has, for the day when the file can't be read. Brings it up to date, or one table
// alone; what didn't change isn't written. Fails when the file has less to give than the copy already holds.
Result<void> sicherheitskopie_erneuern(const std::filesystem::path& datei, const Rettung& rettung,
                                       std::string_view nur = {});
// For when something was removed that must not stay anywhere.
void sicherheitskopie_loeschen(const std::filesystem::path& datei);

// The same for tamrek.db: accounts, settings, unsent mail, notes and tasks are kept; all else comes again
// from the providers.
Result<std::optional<Gerettet>> datenbank_retten(const std::filesystem::path& datei, int64_t jetzt);
Result<void> sicherheitskopie_erneuern(const std::filesystem::path& datei, std::string_view nur = {});
// Puts outgoing mail and drafts there before they are queued: whatever happens from then on, none is lost or
// sent a second time without the user. The answer is to be kept until it lies in the outbox.
Result<std::unique_lock<std::mutex>> vorab_sichern(const std::filesystem::path& datei,
                                                   const NeuerAuftrag& auftrag);

// Refuses a file whose `PRAGMA user_version` is lower, which is of an earlier build: it is put aside like a
// damaged one.
Result<void> fassung_verlangen(Datenbank& db, int64_t mindestens);

// The file beside the database that is there once an operation found it damaged: not every part of a database
// is read at the start.
std::filesystem::path schadensmarke(const std::filesystem::path& datei);
// Leaves that mark, and calls what bei_schaden() was given: on any thread, which may hold any lock.
void schaden_melden(const std::filesystem::path& datei);
void bei_schaden(std::function<void(const std::filesystem::path&)> melder);

}  // namespace tamrek_store
