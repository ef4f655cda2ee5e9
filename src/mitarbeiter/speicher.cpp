#include "mitarbeiter/speicher.h"

#include <algorithm>

#include "base/try.h"
#include "mitarbeiter/schema.h"
#include "store/eingerichtet.h"

namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Datenbank;

namespace {

constexpr const char* dateiname = "mitarbeiter.db";

tamrek_store::Eingerichtete eingerichtete;

tamrek_store::Result<void> anlegen(const std::filesystem::path& datei) {
  const auto db = TRY(Datenbank::open(datei));
  TRY(db->use_write_ahead_log());
  const auto angelegt = db->transaction([&] { return schema_einrichten(*db); });
  if (!angelegt) return std::unexpected(tamrek_store::StoreError::datenbank(angelegt.error().text()));
  return {};
}

// Everything but the search, which is made from the rest. The copy does without what nobody would miss: an
// old state of the jobs would have them done twice.
tamrek_store::Rettung rettungsplan() {
  tamrek_store::Rettung rettung{.anlegen = anlegen, .behalten = {}, .suche_erneuern = suche_neu};
  const auto muster = Datenbank::open_in_memory();
  if (!muster || !schema_einrichten(**muster)) return rettung;
  const auto namen = (*muster)->all<std::string>(
      "SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT GLOB "
      "'sqlite_*' ORDER BY name <> 'gespraeche', name");
  for (const std::string& name : namen.value_or(std::vector<std::string>()))
    rettung.behalten.push_back(
        {.name = name,
         .bedingung = name == "meta" ? "id <> 'sicherung'" : "1",
         .gesichert = name != "arbeit" && name != "gesehen" && name != "gedaechtnis_vektoren"});
  return rettung;
}

}  // namespace

Result<Speicher> Speicher::oeffnen(const std::filesystem::path& datenverzeichnis) {
  const auto datei = datenverzeichnis / dateiname;
  const bool fertig = eingerichtete.enthaelt(datei);
  auto db = TRY(Datenbank::open(datei));
  TRY(db->einstellen("PRAGMA secure_delete = ON"));
  if (!fertig) {
    TRY(db->use_write_ahead_log());
    TRY(db->transaction([&] { return schema_einrichten(*db); }));
    eingerichtete.aufnehmen(datei);
  }
  return Speicher(std::move(db));
}

std::optional<Json> flaches_json(std::string_view text) {
  constexpr int hoechste_tiefe = 64;  // the reader takes twice as much
  const auto flach = [](const auto& selbst, const Json& wert, int rest) -> bool {
    if (rest < 0) return false;
    for (const auto& [name, jeder] : wert.members())
      if (!selbst(selbst, jeder, rest - 1)) return false;
    for (size_t i = 0; wert.is_list() && i < wert.size(); ++i)
      if (!selbst(selbst, wert.at(i), rest - 1)) return false;
    return true;
  };
  auto gelesen = Json::parse(text);
  if (!gelesen || !flach(flach, *gelesen, hoechste_tiefe)) return std::nullopt;
  return std::move(*gelesen);
}

Result<std::optional<tamrek_store::Gerettet>> Speicher::retten(const std::filesystem::path& datenverzeichnis,
                                                               int64_t jetzt) {
  const auto datei = datenverzeichnis / dateiname;
  tamrek_store::Rettung rettung = rettungsplan();
  std::error_code fehlt;
  rettung.immer_gruendlich = std::filesystem::file_size(datei, fehlt) < 64 << 20;  // takes a moment at most
  auto gerettet = TRY(tamrek_store::datenbank_retten(datei, jetzt, rettung));
  if (!gerettet) return gerettet;
  const auto db = TRY(Datenbank::open(datei));
  TRY(db->script(suche_neu));  // what was copied is not in it yet
  // Or everything that the assistant has seen would be news to it.
  if (std::ranges::count(gerettet->lueckenhaft, "gesehen")) {
    TRY(db->run("UPDATE meta SET wert = ?1 WHERE id = 'seit'", std::to_string(jetzt)));
    TRY(db->run("DELETE FROM meta WHERE id LIKE 'basis:%'"));
  }
  return gerettet;
}

Result<void> Speicher::sichern(const std::filesystem::path& datenverzeichnis) {
  TRY(tamrek_store::sicherheitskopie_erneuern(datenverzeichnis / dateiname, rettungsplan()));
  return {};
}

Result<std::optional<std::string>> Speicher::meta(std::string_view schluessel) {
  return TRY(db_->first<std::string>("SELECT wert FROM meta WHERE id=?", schluessel));
}
Result<void> Speicher::setzen(std::string_view schluessel, std::string_view wert) {
  TRY(db_->run("INSERT INTO meta VALUES (?1,?2) ON CONFLICT(id) DO UPDATE SET wert=excluded.wert", schluessel,
               wert));
  return {};
}

Result<Einstellungen> Speicher::einstellungen() {
  const auto text = TRY(meta("einstellungen"));
  if (!text) return Einstellungen{};
  return TRY(base::from_json<Einstellungen>(*text));
}

Result<std::optional<Einstellungen>> Speicher::lesbare_einstellungen() {
  TRY(meta("einstellungen"));
  auto gelesene = einstellungen();
  if (!gelesene) return std::nullopt;
  return std::move(*gelesene);
}

Result<bool> Speicher::budget(int64_t now, uint32_t grenze) {
  const int64_t tag = limittag(now);
  TRY(db_->run("INSERT OR IGNORE INTO verbrauch(tag) VALUES (?)", tag));
  return TRY(db_->changed("UPDATE verbrauch SET aufrufe=aufrufe+1 WHERE tag=? AND aufrufe<?", tag, grenze)) ==
         1;
}

Result<int64_t> Speicher::aufrufe(int64_t now) {
  return TRY(db_->first<int64_t>("SELECT aufrufe FROM verbrauch WHERE tag=?", limittag(now))).value_or(0);
}

Result<void> Speicher::budget_zurueck(int64_t now) {
  TRY(db_->run("UPDATE verbrauch SET aufrufe=aufrufe-1 WHERE tag=? AND aufrufe>0", limittag(now)));
  return {};
}

Result<bool> Speicher::gesehen(std::string_view art, std::string_view konto, std::string_view id) {
  return TRY(db_->changed("INSERT OR IGNORE INTO gesehen VALUES (?,?,?)", art, konto, id)) == 1;
}

KontextEinstellungen KontextEinstellungen::hoechstens(uint32_t token) const {
  KontextEinstellungen kleiner = *this;
  if (token == 0 || token >= fensterToken) return kleiner;
  kleiner.fensterToken = token;
  kleiner.antwortToken = std::min(antwortToken, token / 6);
  kleiner.erinnerungToken = std::min(erinnerungToken, token / 8);
  return kleiner;
}

bool KontextEinstellungen::passt(uint32_t mindestens) const {
  const auto zwischen = [](auto wert, auto von, auto bis) { return wert >= von && wert <= bis; };
  return zwischen(fensterToken, mindestens, 1'048'576u) && zwischen(antwortToken, 1'024u, 16'384u) &&
         antwortToken <= fensterToken / 3 && zwischen(erinnerungToken, 1'000u, 32'000u) &&
         erinnerungToken <= fensterToken / 3 && zwischen(verdichtenAbProzent, 40u, 85u) &&
         zwischen(letzteRunden, size_t{2}, size_t{20});
}

}  // namespace tamrek::mitarbeiter
