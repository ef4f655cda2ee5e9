#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/grund.h"
#include "base/json.h"
#include "base/record.h"
#include "base/result.h"
#include "base/sperre.h"
#include "base/worker.h"

namespace tamrek {

// What the user has typed and nothing else keeps yet: letters, notes, half-filled forms. All windows read it
// at once, and a moment later it lies on the disk, a file each, where neither a killed program nor a power
// cut takes it. Any thread may call any operation.
class Angefangenes {
public:
  struct Blatt {
    std::string name, wert;
    std::optional<base::Klage> klage = {};  // why it wasn't saved, when no page was there to hear of it
    uint64_t fassung = 0;                   // another one with each change
    FIELDS(name, wert, klage)
  };
  struct Stand {
    uint64_t fassung = 0;
    std::optional<std::string> wert = {};  // what it says, unless that was just written
    FIELDS(fassung, wert)
  };

  // `nochmal_nach`: when it tries again to write what the disk has refused. `geaendert` is called when
  // ungesichert() answers otherwise than before.
  Angefangenes(
      std::filesystem::path ordner, base::Pool& pool, std::chrono::milliseconds nochmal_nach,
      std::function<void()> geaendert = [] {});

  std::vector<Blatt> alle(std::string_view anfang);  // those whose names begin so
  // An empty value forgets it. What a page says may arrive in another order: `nummer` counts it.
  void merken(std::string name, std::string wert, std::string seite, uint64_t nummer);
  // For what several windows write in: changes nothing when the sheet isn't the version `auf` any more, or
  // without a value, and answers what it says.
  Stand merken_auf(std::string name, std::optional<std::string> wert, uint64_t auf);
  void sichern(const std::string& name);  // has it on the disk before it returns, if that takes anything
  // What the sheets of this form say by now. Notes aren't among them: their windows write on in them while
  // they are being saved, and see to them.
  std::vector<std::string> abdruecke(const std::string& formular);
  // Forgets those sheets that still say the same, also on the disk. Whatever was typed since stays.
  void vergessen(const std::vector<std::string>& abdruecke);
  // The form with this number wasn't saved. False: it isn't here. The sheet of a note says already that it
  // has grown from what was being saved, and gets back what it had grown from before.
  bool beklagen(const std::string& formular, const base::Klage& klage, const base::Json& vorher);
  bool schreiben();  // brings to the disk what isn't there yet; false: not all of it
  static std::string abdruck(const Blatt& blatt);
  // Why some of it would be lost with the program; none while all is safe.
  std::optional<std::string> ungesichert() const;

private:
  struct Eintrag {
    std::string wert, seite;
    uint64_t nummer = 0;
    bool geaendert = false;
    uint64_t fassung = 0;
    std::optional<base::Klage> klage = {};
  };
  using Eintraege = std::map<std::string, Eintrag, std::less<>>;

  // The number of the form that is kept there; the program's orders name it.
  static std::string formular(const Blatt& blatt);
  std::filesystem::path datei(std::string_view name) const;
  base::Result<void> ablegen(const Blatt& blatt) const;

  const std::filesystem::path ordner_;
  const std::function<void()> geaendert_;
  mutable base::Sperre<std::optional<std::string>> klage_;
  base::Sperre<Eintraege> eintraege_;
  std::mutex datei_;  // held from reading a sheet until it is on the disk, or an older one could come last
  std::atomic<uint64_t> fassungen_ = 0;
  base::Worker schreiber_;
};

}  // namespace tamrek
