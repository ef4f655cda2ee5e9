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

namespace tamrek_store {

struct Rettung {
  struct Tabelle {
    std::string name, bedingung = "1";  // of the rows
    // What is missing can only be lost: the copy fills it in even when the rest is there.
    bool loescht_nichts = false;
  };
  std::function<Result<void>(const std::filesystem::path&)> anlegen;  // makes a new file with all tables
  std::vector<Tabelle> behalten;                                      // in this order; empty: all tables
  bool immer_gruendlich = false;  // reads the whole file at each start: for small ones
  // Fills in for a file that has nothing left of the first table. With it, an empty file is a damaged one.
  std::filesystem::path kopie = {};
  std::string kopie_aufbereiten = {};  // SQL, run there before: it may have missed something
};

// Puts a damaged database aside and makes a new one, with what can still be read of the tables to keep.
// Answers where the old file lies, none when nothing was wrong. Nobody else may have the file open.
Result<std::optional<std::filesystem::path>> beschaedigte_beiseitelegen(const std::filesystem::path& datei,
                                                                        int64_t jetzt,
                                                                        const Rettung& rettung);

// For tamrek.db: accounts, settings, unsent mail, notes and tasks are kept; all else comes again from the
// providers.
Result<std::optional<std::filesystem::path>> beschaedigte_beiseitelegen(const std::filesystem::path& datei,
                                                                        int64_t jetzt);

// A copy of what tamrek.db keeps and no provider has, for the day when nothing of the file can be read.
// Brings it up to date, or one table alone; what didn't change isn't written.
Result<void> sicherheitskopie_erneuern(const std::filesystem::path& datei, std::string_view nur = {});
// Puts outgoing mail there before it is queued: whatever happens from then on, it is neither lost nor sent a
// second time without the user. The answer is to be kept until it lies in the outbox.
Result<std::unique_lock<std::mutex>> vorab_sichern(const std::filesystem::path& datei,
                                                   std::string_view client_token, std::string_view account,
                                                   std::string_view payload, int64_t created_at);
// For when something was removed that must not stay anywhere.
void sicherheitskopie_loeschen(const std::filesystem::path& datei);

// The file beside the database that is there once an operation found it damaged: not every part of a database
// is read at the start.
std::filesystem::path schadensmarke(const std::filesystem::path& datei);

}  // namespace tamrek_store
