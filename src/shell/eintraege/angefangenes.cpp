#include "shell/eintraege/angefangenes.h"

#include <algorithm>
#include <optional>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/leistung.h"

namespace tamrek {

namespace fs = std::filesystem;

Angefangenes::Angefangenes(fs::path ordner, base::Pool& pool) : ordner_(std::move(ordner)), pool_(pool) {
  std::error_code fehler;
  fs::create_directories(ordner_, fehler);
  const auto stand = stand_.lock_trotzdem();
  for (fs::directory_iterator da(ordner_, fehler); !fehler && da != fs::directory_iterator();
       da.increment(fehler)) {
    if (da->path().extension() != ".json") continue;
    const auto text = base::datei_lesen(da->path());
    if (!text || text->empty()) continue;
    auto blatt = base::from_json<Blatt>(*text);
    if (blatt)
      stand->eintraege[std::move(blatt->name)].wert = std::move(blatt->wert);
    else
      leistung::fehler("Angefangenes unlesbar: „" + da->path().string() + "“");
  }
}

std::vector<Angefangenes::Blatt> Angefangenes::alle(std::string_view anfang) {
  std::vector<Blatt> blaetter;
  const auto stand = stand_.lock_trotzdem();
  for (auto da = stand->eintraege.lower_bound(anfang);
       da != stand->eintraege.end() && da->first.starts_with(anfang); ++da)
    if (!da->second.wert.empty()) blaetter.push_back({da->first, da->second.wert});
  return blaetter;
}

void Angefangenes::merken(std::string name, std::string wert, std::string seite, uint64_t nummer) {
  const auto stand = stand_.lock_trotzdem();
  Eintrag& eintrag = stand->eintraege[std::move(name)];
  if (eintrag.seite == seite && eintrag.nummer > nummer) return;
  eintrag = {std::move(wert), std::move(seite), nummer, true};
  if (std::exchange(stand->schreibt, true)) return;
  pool_.post("Angefangenes", [this] { schreiben(); });
}

void Angefangenes::schreiben() {
  for (;;) {
    Blatt blatt;
    {
      const auto stand = stand_.lock_trotzdem();
      const auto da = std::ranges::find_if(stand->eintraege, [](auto& e) { return e.second.geaendert; });
      if (da == stand->eintraege.end()) {
        stand->schreibt = false;
        return;
      }
      da->second.geaendert = false;
      blatt = {da->first, da->second.wert};
    }
    // An empty file first: after a power cut a deleted one may be back with all that was in it.
    const auto geschrieben =
        base::datei_ersetzen(datei(blatt.name), blatt.wert.empty() ? "" : base::to_json(blatt));
    if (!geschrieben) leistung::fehler("Angefangenes nicht gesichert: " + geschrieben.error());
    std::error_code egal;
    if (blatt.wert.empty()) fs::remove(datei(blatt.name), egal);
  }
}

fs::path Angefangenes::datei(std::string_view name) const {
  return ordner_ / (base::hex(base::sha256(name)).substr(0, 32) + ".json");
}

}  // namespace tamrek
