#include "shell/rahmen/angefangenes.h"

#include <algorithm>
#include <utility>

#include "base/at_end.h"
#include "base/bytes.h"
#include "base/datei.h"
#include "base/json.h"
#include "base/leistung.h"

namespace tamrek {

namespace fs = std::filesystem;

static constexpr std::string_view notizen = "notiz/";

Angefangenes::Angefangenes(fs::path ordner, base::Pool& pool, std::chrono::milliseconds nochmal_nach,
                           std::function<void()> geaendert)
    : ordner_(std::move(ordner)),
      geaendert_(std::move(geaendert)),
      schreiber_(
          pool, "Angefangenes", [this] { return schreiben(); }, nochmal_nach) {
  std::error_code fehler;
  const auto eintraege = eintraege_.lock_trotzdem();
  for (fs::directory_iterator da(ordner_, fehler); !fehler && da != fs::directory_iterator();
       da.increment(fehler)) {
    if (da->path().extension() != ".json") continue;
    const auto text = base::datei_lesen(da->path());
    if (!text || text->empty()) continue;
    auto blatt = base::from_json<Blatt>(*text);
    if (blatt)
      (*eintraege)[std::move(blatt->name)] = {
          .wert = std::move(blatt->wert), .fassung = ++fassungen_, .klage = std::move(blatt->klage)};
    else
      leistung::fehler("Angefangenes unlesbar: „" + da->path().string() + "“");
  }
}

std::vector<Angefangenes::Blatt> Angefangenes::alle(std::string_view anfang) {
  std::vector<Blatt> blaetter;
  const auto eintraege = eintraege_.lock_trotzdem();
  for (auto da = eintraege->lower_bound(anfang); da != eintraege->end() && da->first.starts_with(anfang);
       ++da)
    if (!da->second.wert.empty())
      blaetter.push_back({da->first, da->second.wert, da->second.klage, da->second.fassung});
  return blaetter;
}

void Angefangenes::merken(std::string name, std::string wert, std::string seite, uint64_t nummer) {
  {
    const auto eintraege = eintraege_.lock_trotzdem();
    Eintrag& eintrag = (*eintraege)[std::move(name)];
    if (eintrag.seite == seite && eintrag.nummer > nummer) return;
    eintrag = {std::move(wert), std::move(seite), nummer, true, ++fassungen_};
  }
  schreiber_.wake();
}

Angefangenes::Stand Angefangenes::merken_auf(std::string name, std::optional<std::string> wert,
                                             uint64_t auf) {
  const auto eintraege = eintraege_.lock_trotzdem();
  Eintrag& eintrag = (*eintraege)[std::move(name)];
  if (!wert || eintrag.fassung != auf) return {eintrag.fassung, eintrag.wert};
  eintrag = {.wert = std::move(*wert), .geaendert = true, .fassung = ++fassungen_};
  schreiber_.wake();
  return {eintrag.fassung};
}

void Angefangenes::sichern(const std::string& name) {
  const std::lock_guard schreibt(datei_);
  Blatt blatt{name, ""};
  {
    const auto eintraege = eintraege_.lock_trotzdem();
    const auto da = eintraege->find(name);
    if (da == eintraege->end()) return;
    blatt.wert = da->second.wert;
  }
  (void)ablegen(blatt);  // the writer comes for it, too, and says what is wrong
}

std::string Angefangenes::abdruck(const Blatt& blatt) {
  return base::hex(base::sha256(blatt.name + "\n" + blatt.wert)).substr(0, 32);
}

std::vector<std::string> Angefangenes::abdruecke(const std::string& formular) {
  std::vector<std::string> seine;
  for (const Blatt& blatt : alle(""))
    if (!formular.empty() && Angefangenes::formular(blatt) == formular && !blatt.name.starts_with(notizen))
      seine.push_back(abdruck(blatt));
  return seine;
}

void Angefangenes::vergessen(const std::vector<std::string>& abdruecke) {
  for (const Blatt& blatt : alle("")) {
    if (std::ranges::find(abdruecke, abdruck(blatt)) == abdruecke.end()) continue;
    // A form may have been begun over another one that isn't finished.
    const base::Json davor = base::Json::parse(blatt.wert).value_or(base::Json())["davor"];
    merken_auf(blatt.name, davor.is_null() ? "" : davor.write(), blatt.fassung);
    sichern(blatt.name);
  }
}

bool Angefangenes::beklagen(const std::string& formular, const base::Klage& klage, const base::Json& vorher) {
  bool da = false;
  for (const Blatt& blatt : alle(""))
    if (!formular.empty() && Angefangenes::formular(blatt) == formular) {
      const auto eintraege = eintraege_.lock_trotzdem();
      Eintrag& eintrag = (*eintraege)[blatt.name];
      eintrag.klage = klage;
      da = eintrag.geaendert = true;
      if (auto notiz = base::Json::parse(eintrag.wert); notiz && blatt.name.starts_with(notizen)) {
        eintrag.wert = notiz->set("vorher", vorher).write();
        eintrag.fassung = ++fassungen_;
      }
    }
  schreiber_.wake();
  return da;
}

// Those that can be under way several times are named by it, the others hold it.
std::string Angefangenes::formular(const Blatt& blatt) {
  if (!blatt.name.starts_with("formular/")) return blatt.name.substr(blatt.name.find('/') + 1);
  return base::Json::parse(blatt.wert).value_or(base::Json())["nummer"].text_or();
}

bool Angefangenes::schreiben() {
  std::error_code egal;
  fs::create_directories(ordner_, egal);
  bool alles = true;
  std::optional<std::string> klage;
  for (std::optional<std::string> bis;;) {
    const std::lock_guard schreibt(datei_);
    Blatt blatt;
    {
      const auto eintraege = eintraege_.lock_trotzdem();
      const auto da = std::find_if(bis ? eintraege->upper_bound(*bis) : eintraege->begin(), eintraege->end(),
                                   [](const auto& jeder) { return jeder.second.geaendert; });
      if (da == eintraege->end()) break;
      blatt = {da->first, da->second.wert, da->second.klage};
      bis = blatt.name;
      da->second.geaendert = false;
    }
    bool abgelegt = false;
    const base::AtEnd noch_offen([&] {
      if (!abgelegt) (*eintraege_.lock_trotzdem())[blatt.name].geaendert = true;
    });
    const auto geschrieben = ablegen(blatt);
    abgelegt = geschrieben.has_value();
    alles &= abgelegt;
    if (abgelegt || blatt.wert.empty()) continue;
    leistung::fehler("Angefangenes nicht gesichert: " + geschrieben.error());
    klage = geschrieben.error();
  }
  if (std::exchange(*klage_.lock_trotzdem(), klage) != klage) geaendert_();
  return alles;
}

std::optional<std::string> Angefangenes::ungesichert() const {
  return *klage_.lock_trotzdem();
}

base::Result<void> Angefangenes::ablegen(const Blatt& blatt) const {
  const fs::path hier = datei(blatt.name);
  // An empty file first: after a power cut a deleted one may be back with all that was in it.
  auto geschrieben = base::datei_ersetzen(hier, blatt.wert.empty() ? "" : base::to_json(blatt));
  std::error_code egal;
  if (blatt.wert.empty()) fs::remove(hier, egal);
  return geschrieben;
}

fs::path Angefangenes::datei(std::string_view name) const {
  return ordner_ / (base::hex(base::sha256(name)).substr(0, 32) + ".json");
}

}  // namespace tamrek
