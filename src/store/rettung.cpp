#include "store/rettung.h"

#include "store/datenbank.h"
#include "store/store.h"

namespace tamrek_store {

namespace fs = std::filesystem;

namespace {

constexpr const char* zubehoer[] = {"", "-wal", "-shm"};  // the files of one database

// What exists nowhere else, each with a condition.
constexpr std::pair<const char*, const char*> behalten[] = {
    {"meta", "key <> 'volltext_aufbau'"},
    {"accounts", "1"},
    {"account_settings", "1"},
    {"folder_settings", "1"},
    {"outbox", "done_at IS NULL"},
    {"neuanlagen", "1"},
    {"gesendet_an", "1"},
    {"eigene_adressen", "1"},
    {"anreden", "1"},
    {"aufgaben", "1"},
    {"notizen", "1"},
    {"llm_verbrauch", "1"},
};

Result<void> pruefen(const fs::path& datei, bool gruendlich) {
  const auto db = TRY(Datenbank::open(datei));
  TRY(db->one<int64_t>("SELECT COUNT(*) FROM sqlite_schema"));
  if (gruendlich && TRY(db->one<std::string>("PRAGMA quick_check(1)")) != "ok")
    return std::unexpected(StoreError::beschaedigt());
  return {};
}

// Each table for itself: where one breaks off, the others may still be whole.
void uebernehmen(Datenbank& neu, const fs::path& alt) {
  if (!neu.run("ATTACH ?1 AS alt", alt.string())) return;
  for (const auto& [tabelle, bedingung] : behalten) {
    // The old file may lack columns that came later.
    const auto spalten = neu.one<std::optional<std::string>>(
        "SELECT group_concat(name) FROM pragma_table_info(?1, 'main') "
        "WHERE name IN (SELECT name FROM pragma_table_info(?1, 'alt'))",
        std::string_view(tabelle));
    if (!spalten || !*spalten) continue;
    (void)neu.script("INSERT OR IGNORE INTO main." + std::string(tabelle) + " (" + **spalten + ") SELECT " +
                     **spalten + " FROM alt." + tabelle + " WHERE " + bedingung);
  }
}

}  // namespace

fs::path schadensmarke(const fs::path& datei) {
  fs::path marke = datei;
  return marke += ".beschaedigt";
}

Result<std::optional<fs::path>> beschaedigte_beiseitelegen(const fs::path& datei, int64_t jetzt) {
  std::error_code egal;
  if (!fs::exists(datei, egal)) return std::nullopt;
  const auto geprueft = pruefen(datei, fs::exists(schadensmarke(datei), egal));
  if (geprueft || geprueft.error().art() != StoreError::Art::beschaedigt) {
    if (geprueft) fs::remove(schadensmarke(datei), egal);
    return std::nullopt;
  }

  const fs::path beiseite =
      datei.parent_path() / (datei.stem().string() + "-beschaedigt-" + std::to_string(jetzt) + ".db");
  for (const char* endung : zubehoer) {
    fs::path von = datei, nach = beiseite;
    std::error_code fehler;
    fs::rename(von += endung, nach += endung, fehler);
    if (fehler && !*endung) return std::unexpected(StoreError::datenbank(fehler.message()));
  }
  TRY(Store::open(datei));  // makes the tables
  uebernehmen(*TRY(Datenbank::open(datei)), beiseite);
  fs::remove(schadensmarke(datei), egal);
  return beiseite;
}

}  // namespace tamrek_store
