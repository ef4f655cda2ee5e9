#include "store/rettung.h"

#include "store/bergung.h"
#include "store/store.h"

namespace tamrek_store {

namespace fs = std::filesystem;

namespace {

constexpr const char* zubehoer[] = {"", "-wal", "-shm"};  // the files of one database

fs::path daneben(fs::path datei, const char* endung) {
  return datei += endung;
}

Result<void> pruefen(const fs::path& datei, bool gruendlich) {
  if (!kopf_lesbar(datei)) return std::unexpected(StoreError::beschaedigt());
  const auto db = TRY(Datenbank::open(datei));
  TRY(db->one<int64_t>("SELECT COUNT(*) FROM sqlite_schema"));
  if (gruendlich && TRY(db->one<std::string>("PRAGMA quick_check(1)")) != "ok")
    return std::unexpected(StoreError::beschaedigt());
  return {};
}

Result<std::vector<Rettung::Tabelle>> alle_tabellen(const fs::path& datei) {
  std::vector<Rettung::Tabelle> tabellen;
  const auto db = TRY(Datenbank::open(datei));
  for (std::string& name : TRY(db->all<std::string>(
           "SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT GLOB "
           "'sqlite_*'")))
    tabellen.push_back({std::move(name)});
  return tabellen;
}

}  // namespace

fs::path schadensmarke(const fs::path& datei) {
  return daneben(datei, ".beschaedigt");
}

Result<std::optional<fs::path>> beschaedigte_beiseitelegen(const fs::path& datei, int64_t jetzt,
                                                           const Rettung& rettung) {
  std::error_code egal;
  if (!fs::exists(datei, egal)) return std::nullopt;
  const auto geprueft = pruefen(datei, rettung.immer_gruendlich || fs::exists(schadensmarke(datei), egal));
  if (geprueft || geprueft.error().art() != StoreError::Art::beschaedigt) {
    if (geprueft) fs::remove(schadensmarke(datei), egal);
    return std::nullopt;
  }

  const fs::path beiseite =
      datei.parent_path() / (datei.stem().string() + "-beschaedigt-" + std::to_string(jetzt) + ".db");
  const fs::path neu = daneben(datei, ".neu"), kopie = daneben(datei, ".kopie");
  const auto wegraeumen = [&](const fs::path& was) {
    for (const char* endung : zubehoer) fs::remove(daneben(was, endung), egal);
  };
  wegraeumen(neu);  // of a run that was killed
  TRY(rettung.anlegen(neu));
  const fs::path quelle = TRY(lesbar_machen(datei, kopie, neu));
  for (const auto& [name, bedingung] : rettung.behalten.empty() ? TRY(alle_tabellen(neu)) : rettung.behalten)
    zeilen_bergen(neu, quelle, name, bedingung);
  wegraeumen(kopie);
  fs::remove(schadensmarke(kopie), egal);

  // Only now does it take the place of the old one: whoever is killed before begins again.
  std::error_code fehler;
  fs::create_hard_link(datei, beiseite, fehler);
  if (fehler) fs::copy_file(datei, beiseite, fehler);
  if (fehler) return std::unexpected(StoreError::datenbank(fehler.message()));
  fs::rename(daneben(datei, "-wal"), daneben(beiseite, "-wal"), egal);
  fs::remove(daneben(datei, "-shm"), egal);
  fs::rename(neu, datei, fehler);
  if (fehler) return std::unexpected(StoreError::datenbank(fehler.message()));
  fs::remove(schadensmarke(datei), egal);
  return beiseite;
}

Result<std::optional<fs::path>> beschaedigte_beiseitelegen(const fs::path& datei, int64_t jetzt) {
  return beschaedigte_beiseitelegen(datei, jetzt,
                                    {.anlegen = [](const fs::path& neu) -> Result<void> {
                                       TRY(Store::open(neu));
                                       return {};
                                     },
                                     .behalten = {{"accounts"},
                                                  {"outbox", "done_at IS NULL"},
                                                  {"neuanlagen"},
                                                  {"notizen"},
                                                  {"aufgaben"},
                                                  {"meta", "key <> 'volltext_aufbau'"},
                                                  {"account_settings"},
                                                  {"folder_settings"},
                                                  {"eigene_adressen"},
                                                  {"gesendet_an"},
                                                  {"anreden"},
                                                  {"llm_verbrauch"}}});
}

}  // namespace tamrek_store
