#include "store/rettung.h"

#include <mutex>

#include "base/systemfehler.h"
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

bool aufbereiten(const fs::path& kopie, const std::string& sql) {
  const auto db = Datenbank::open(kopie);
  return db && (*db)->script(sql);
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
  bool verloren = false;
  for (const auto& tabelle : tabellen)
    verloren |=
        zeilen_bergen(neu, quelle, tabelle.name, tabelle.bedingung) == 0 && &tabelle == &tabellen.front();
  // What was written last may still be in the log, and is newer than the copy.
  if (fs::exists(rettung.kopie, egal) && aufbereiten(rettung.kopie, rettung.kopie_aufbereiten))
    for (const auto& tabelle : tabellen)
      if (verloren || tabelle.loescht_nichts)
        zeilen_bergen(neu, rettung.kopie, tabelle.name, tabelle.bedingung, Vorhandene::bleiben);
  wegraeumen(kopie);
  fs::remove(schadensmarke(kopie), egal);

  // Only now does it take the place of the old one: whoever is killed before begins again.
  std::error_code fehler;
  fs::create_hard_link(datei, beiseite, fehler);
  if (fehler) fs::copy_file(datei, beiseite, fehler);
  if (fehler) return std::unexpected(StoreError::datenbank(base::systemfehler(fehler)));
  fs::rename(daneben(datei, "-wal"), daneben(beiseite, "-wal"), egal);
  fs::remove(daneben(datei, "-shm"), egal);
  fs::rename(neu, datei, fehler);
  if (fehler) return std::unexpected(StoreError::datenbank(base::systemfehler(fehler)));
  fs::remove(schadensmarke(datei), egal);
  return beiseite;
}

namespace {

// What no provider has, or what it takes to reach them.
const std::vector<Rettung::Tabelle>& nur_hier() {
  static const std::vector<Rettung::Tabelle> tabellen = {
      {"accounts"},
      // Mail that is sent counts, too: a window that never heard of it may send it once more.
      {"outbox", "(done_at IS NULL OR client_token GLOB 'qd-*')", true},
      {"neuanlagen"},
      {"notizen"},
      {"aufgaben"},
      {"meta", "key <> 'volltext_aufbau'"},
      {"account_settings"},
      {"folder_settings"},
      {"eigene_adressen"},
      {"gesendet_an"},
      {"anreden"},
      {"llm_verbrauch"}};
  return tabellen;
}

fs::path sicherheitskopie(const fs::path& datei) {
  return datei.parent_path() / (datei.stem().string() + "-sicherheitskopie.db");
}

// Whoever writes the copy.
std::mutex& einer_zugleich() {
  static std::mutex mutex;
  return mutex;
}

Result<void> anlegen(const fs::path& neu) {
  TRY(Store::open(neu));
  return {};
}

// The copy doesn't know what was sent in the last moments. Before new mail goes out, the provider is asked
// for its mark, as after every crash. Older mail waits for the user, who may have moved it since, and other
// changes may be long outdated.
constexpr int64_t neu_ms = 600'000;
std::string alte_auftraege(int64_t jetzt) {
  return "DELETE FROM outbox WHERE client_token NOT GLOB 'qd-*';"
         "UPDATE outbox SET attempts = 5, last_error = 'Die Datenbank war verloren, und diese Nachricht "
         "kommt aus "
         "der "
         "Sicherheitskopie. Vielleicht ist sie schon versandt: Bitte erst in den gesendeten Nachrichten "
         "nachsehen.' WHERE done_at IS NULL AND created_at < " +
         std::to_string(jetzt - neu_ms);
}

std::string abgleichen(const Rettung::Tabelle& tabelle) {
  const auto& [name, bedingung, loescht_nichts] = tabelle;
  const std::string dort = "SELECT * FROM quelle." + name + " WHERE " + bedingung;
  // Without a look at the payloads, which hold all attachments.
  if (name == "outbox")
    return "DELETE FROM main.outbox WHERE client_token NOT IN (SELECT client_token FROM quelle.outbox);"
           "INSERT OR REPLACE INTO main.outbox " +
           dort +
           " AND NOT EXISTS (SELECT 1 FROM main.outbox hier WHERE hier.client_token = "
           "quelle.outbox.client_token AND hier.done_at IS quelle.outbox.done_at)";
  const std::string hier = "SELECT * FROM main." + name;
  return "DELETE FROM main." + name + " WHERE EXISTS (" + dort + " EXCEPT " + hier + ") OR EXISTS (" + hier +
         " EXCEPT " + dort + ");INSERT INTO main." + name + " " + dort + " AND NOT EXISTS (" + hier + ")";
}

Result<std::unique_ptr<Datenbank>> kopie_oeffnen(const fs::path& datei) {
  const fs::path kopie = sicherheitskopie(datei);
  TRY(anlegen(kopie));  // or its tables are those of an earlier version
  return Datenbank::open(kopie);
}

}  // namespace

Result<std::optional<fs::path>> beschaedigte_beiseitelegen(const fs::path& datei, int64_t jetzt) {
  return beschaedigte_beiseitelegen(datei, jetzt,
                                    {.anlegen = anlegen,
                                     .behalten = nur_hier(),
                                     .kopie = sicherheitskopie(datei),
                                     .kopie_aufbereiten = alte_auftraege(jetzt)});
}

Result<void> sicherheitskopie_erneuern(const fs::path& datei, std::string_view nur) {
  std::unique_lock lock(einer_zugleich());
  const auto db = TRY(kopie_oeffnen(datei));
  TRY(db->run("ATTACH ?1 AS quelle", datei.string()));
  for (const auto& tabelle : nur_hier()) {
    if (!nur.empty() && nur != tabelle.name) continue;
    // An immediate transaction would keep others from writing into the original, too.
    TRY(db->script("BEGIN;" + abgleichen(tabelle) + ";COMMIT"));
    lock.unlock();  // mail that is being sent waits no longer than for one of them
    lock.lock();
  }
  return {};
}

Result<std::unique_lock<std::mutex>> vorab_sichern(const fs::path& datei, std::string_view client_token,
                                                   std::string_view account, std::string_view payload,
                                                   int64_t created_at) {
  std::error_code egal;
  // One with this mail alone would know no account that could send it.
  if (!fs::exists(sicherheitskopie(datei), egal)) TRY(sicherheitskopie_erneuern(datei));
  std::unique_lock lock(einer_zugleich());
  TRY(TRY(kopie_oeffnen(datei))
          ->run("INSERT OR IGNORE INTO outbox (client_token, account, payload, created_at) "
                "VALUES (?1, ?2, ?3, ?4)",
                client_token, account, payload, created_at));
  return lock;
}

void sicherheitskopie_loeschen(const fs::path& datei) {
  const std::lock_guard lock(einer_zugleich());
  wegraeumen(sicherheitskopie(datei));
}

}  // namespace tamrek_store
