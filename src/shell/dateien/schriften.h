#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "dokument/schriftkatalog.h"
#include "plugin/lager.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

struct SchriftenStandDto {
  bool da = false;  // a catalogue beside the package's own
  uint64_t familien = 0, dateien = 0;
  std::vector<std::string> quellen;
  std::string ordner;
  std::vector<std::string> klagen;  // of the building that it answers
  FIELDS(da, familien, dateien, quellen, ordner, klagen)
};

// The fonts of this computer for the office editor. Any thread may call any operation at any time; all but
// stand() block as long as the disk takes.
class Schriften {
public:
  explicit Schriften(const std::filesystem::path& datenverzeichnis);

  SchriftenStandDto stand() const;
  void wiederfinden(const tamrek_plugin::Geladen& editor);  // what an earlier run has built
  Result<SchriftenStandDto> bauen(const tamrek_plugin::Geladen& editor,
                                  const tamrek_dokument::schriftkatalog::Fortschritt& fortschritt);
  Result<SchriftenStandDto> verwerfen();

  // ---- for the editor's pages; none: the package has it
  std::optional<std::string> katalog() const;
  std::optional<Result<std::string>> datei(const std::string& id, const tamrek_plugin::Geladen* editor);

private:
  struct Stand {
    std::string text;
    std::map<std::string, tamrek_dokument::schriftkatalog::Eintrag> dateien;  // by id
    uint64_t neue_familien = 0, neue_dateien = 0;
  };
  // The newest first. Pages that were opened with an earlier one still ask for its files.
  struct Staende {
    std::shared_ptr<const Stand> aktuell;
    std::deque<std::shared_ptr<const Stand>> fruehere;
  };

  void abloesen(std::optional<tamrek_dokument::schriftkatalog::Katalog> katalog);

  const std::filesystem::path wurzel_;
  std::mutex bauen_;
  std::once_flag schluessel_gesucht_;
  std::string schluessel_;
  mutable base::Sperre<Staende> staende_;
};

}  // namespace tamrek
