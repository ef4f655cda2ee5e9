#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/record.h"
#include "shell/rahmen/sperren.h"

// The user's own files, for the file browser, attachments and tools. Everything blocks as long as the disk or
// the network drive takes. All errors are German sentences. Names that are no valid UTF-8 are shown with
// replacement characters, and found again by them.
namespace tamrek::dateien {

// Where something lies that was shown as this text. What can't be told apart by its text is not guessed.
std::filesystem::path auf_platte(const std::string& gezeigt);

struct Ort {
  std::string name, pfad;
  bool laufwerk = false;  // a drive, otherwise a place in the home folder
  FIELDS(name, pfad, laufwerk)
};
std::vector<Ort> orte();

struct Eintrag {
  std::string name, pfad;
  bool ordner = false;
  std::optional<uint64_t> groesse;  // none for folders
  std::optional<int64_t> geaendert;
  bool zeigbar = false;
  bool verweis = false;  // a link; it is no folder here, but may lead to one
  FIELDS(name, pfad, ordner, groesse, geaendert, zeigbar, verweis)
};
struct Ordnerinhalt {
  std::string pfad, name;
  std::optional<std::string> aufwaerts;
  std::vector<Eintrag> eintraege;  // folders first
  bool gekuerzt = false;           // there are more than 5000
  FIELDS(pfad, name, aufwaerts, eintraege, gekuerzt)
};
Result<Ordnerinhalt> ordner(const std::string& pfad);  // without hidden entries

// The last part of the path; the whole path when it has none.
std::string dateiname(const std::string& pfad);
bool zeigbar(std::string_view name);  // whether the viewer can show such a file
// A file for the viewer, as long as it is no larger than the limit.
Result<std::string> datei_lesen(const std::string& pfad, uint64_t hoechstens);
Result<std::string> anfang_lesen(const std::string& pfad, uint64_t bytes);

struct Anhangdatei {
  std::string name, art;  // media type
  uint64_t groesse = 0;
  std::string daten;  // in base64
  FIELDS(name, art, groesse, daten)
};
struct Anhanginhalt {
  std::string name, art, inhalt;
};
Result<Anhanginhalt> anhang_inhalt(const std::string& pfad);  // refuses what no server would take
Result<Anhangdatei> anhang_lesen(const std::string& pfad);

}  // namespace tamrek::dateien
