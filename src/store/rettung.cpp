#include "store/rettung.h"

#include <mutex>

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

void wegraeumen(const fs::path& datei) {
  std::error_code egal;
  for (const char* endung : zubehoer) fs::remove(daneben(datei, endung), egal);
}

}  // namespace

fs::path schadensmarke(const fs::path& datei) {
  return daneben(datei, ".beschaedigt");
}

Result<std::optional<fs::path>> beschaedigte_beiseitelegen(const fs::path& datei, int64_t jetzt,
                                                           const Rettung& rettung) {
  std::error_code egal;
  if (!fs::exists(datei, egal)) return std::nullopt;
  const bool war_leer = fs::file_size(datei, egal) == 0 && fs::exists(rettung.kopie, egal);
  auto geprueft = pruefen(datei, rettung.immer_gruendlich || fs::exists(schadensmarke(datei), egal));
  if (geprueft && war_leer) geprueft = std::unexpected(StoreError::beschaedigt());
  if (geprueft || geprueft.error().art() != StoreError::Art::beschaedigt) {
    if (geprueft) fs::remove(schadensmarke(datei), egal);
    return std::nullopt;
  }

  const fs::path beiseite =
      datei.parent_path() / (datei.stem().string() + "-beschaedigt-" + std::to_string(jetzt) + ".db");
  const fs::path neu = daneben(datei, ".neu"), kopie = daneben(datei, ".kopie");
  wegraeumen(neu);  // of a run that was killed
  TRY(rettung.anlegen(neu));
  const fs::path quelle = TRY(lesbar_machen(datei, kopie, neu));
  const auto tabellen = rettung.behalten.empty() ? TRY(alle_tabellen(neu)) : rettung.behalten;
  // Answers whether there is anything of the first table.
  const auto uebernehmen = [&](const fs::path& woher) {
    bool erste = false;
    for (const auto& tabelle : tabellen)
      erste |=
          zeilen_bergen(neu, woher, tabelle.name, tabelle.bedingung) > 0 && &tabelle == &tabellen.front();
    return erste;
  };
  if (!uebernehmen(quelle) && fs::exists(rettung.kopie, egal)) {
    uebernehmen(rettung.kopie);
    TRY(TRY(Datenbank::open(neu))->script(rettung.nach_kopie));
    uebernehmen(quelle);  // what was written last may still be in the log, and is newer
  }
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

namespace {

// What no provider has, or what it takes to reach them.
const std::vector<Rettung::Tabelle>& nur_hier() {
  static const std::vector<Rettung::Tabelle> tabellen = {
      {"accounts"},         {"outbox", "done_at IS NULL"},
      {"neuanlagen"},       {"notizen"},
      {"aufgaben"},         {"meta", "key <> 'volltext_aufbau'"},
      {"account_settings"}, {"folder_settings"},
      {"eigene_adressen"},  {"gesendet_an"},
      {"anreden"},          {"llm_verbrauch"}};
  return tabellen;
}

fs::path sicherheitskopie(const fs::path& datei) {
  return datei.parent_path() / (datei.stem().string() + "-sicherheitskopie.db");
}

Result<void> anlegen(const fs::path& neu) {
  TRY(Store::open(neu));
  return {};
}

// The copy doesn't know what was sent since: such mail waits for the user. Other changes may be long
// outdated.
constexpr const char* alte_auftraege =
    "DELETE FROM outbox WHERE client_token NOT GLOB 'qd-*';"
    "UPDATE outbox SET attempts = 5, last_error = 'Die Datenbank war verloren, und diese Nachricht kommt aus "
    "der "
    "Sicherheitskopie. Vielleicht ist sie schon versandt: Bitte erst in den gesendeten Nachrichten "
    "nachsehen.'";

}  // namespace

Result<std::optional<fs::path>> beschaedigte_beiseitelegen(const fs::path& datei, int64_t jetzt) {
  return beschaedigte_beiseitelegen(datei, jetzt,
                                    {.anlegen = anlegen,
                                     .behalten = nur_hier(),
                                     .kopie = sicherheitskopie(datei),
                                     .nach_kopie = alte_auftraege});
}

Result<void> sicherheitskopie_erneuern(const fs::path& datei) {
  static std::mutex one_at_a_time;
  const std::lock_guard lock(one_at_a_time);
  const fs::path kopie = sicherheitskopie(datei);
  TRY(anlegen(kopie));  // or its tables are those of an earlier version
  const auto db = TRY(Datenbank::open(kopie));
  TRY(db->run("ATTACH ?1 AS quelle", datei.string()));
  std::string sql = "BEGIN;";
  for (const auto& [name, bedingung] : nur_hier()) {
    const std::string dort = "SELECT * FROM quelle." + name + " WHERE " + bedingung,
                      hier = "SELECT * FROM main." + name;
    sql += "DELETE FROM main." + name + " WHERE EXISTS (" + dort + " EXCEPT " + hier + ") OR EXISTS (" +
           hier + " EXCEPT " + dort + ");";
    sql += "INSERT INTO main." + name + " " + dort + " AND NOT EXISTS (" + hier + ");";
  }
  return db->script(sql + "COMMIT");
}

void sicherheitskopie_loeschen(const fs::path& datei) {
  wegraeumen(sicherheitskopie(datei));
}

}  // namespace tamrek_store
