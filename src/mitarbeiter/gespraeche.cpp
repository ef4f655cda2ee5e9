#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "mitarbeiter/speicher.h"

namespace tamrek::mitarbeiter {

Result<std::vector<Gespraech>> Speicher::gespraeche() {
  return TRY(
      db_->all<Gespraech>("SELECT id,titel,zeit,archiviert FROM gespraeche ORDER BY archiviert,id DESC"));
}

Result<int64_t> Speicher::gespraech_neu(std::string_view titel, int64_t now) {
  titel = base::trim(titel);
  if (titel.empty() || base::char_count(titel) > 200)
    return std::unexpected("Ein Gespräch braucht einen Titel mit höchstens 200 Zeichen.");
  return db_->transaction([&]() -> Result<int64_t> {
    const auto id =
        TRY(db_->one<int64_t>("INSERT INTO gespraeche(titel,zeit) VALUES(?,?) RETURNING id", titel, now));
    const auto thema =
        TRY(db_->one<int64_t>("INSERT INTO gedaechtnis_themen(titel) VALUES(?) RETURNING id", titel));
    TRY(db_->run("INSERT INTO gespraech_themen VALUES(?,?)", id, thema));
    return id;
  });
}

Result<void> Speicher::gespraech_aendern(int64_t id, std::string_view titel, bool archiviert) {
  if (base::char_count(titel) > 200 || base::blank(titel))
    return std::unexpected("Bitte einen Titel mit höchstens 200 Zeichen eingeben.");
  if (!TRY(db_->changed("UPDATE gespraeche SET titel=?,archiviert=? WHERE id=?", base::trim(titel),
                        archiviert, id)))
    return std::unexpected("Gespräch nicht gefunden.");
  return {};
}

Result<void> Speicher::gespraech_pruefen(int64_t id) {
  if (!TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM gespraeche WHERE id=?)", id)))
    return std::unexpected(Fehler::fehlend("Dieses Gespräch ist nicht vorhanden."));
  return {};
}

Result<int64_t> Speicher::nachricht(int64_t gespraech, std::string_view rolle, std::string_view text,
                                    int64_t zeit, int64_t frage) {
  return TRY(db_->one<int64_t>(
      "INSERT INTO nachrichten(rolle,text,zeit,gespraech,frage) VALUES (?,?,?,?,?) RETURNING id", rolle, text,
      zeit, gespraech, frage));
}

Result<std::vector<Chatnachricht>> Speicher::verlauf(int64_t gespraech, int64_t anzahl) {
  return TRY(db_->all<Chatnachricht>(
      "SELECT id,rolle,text,zeit,vom_modell FROM (SELECT * FROM nachrichten WHERE gespraech=? AND NOT "
      "(rolle='fortschritt' AND arbeit IN (SELECT arbeit FROM aktionen WHERE status IN "
      "('freigabe','abgelaufen'))) ORDER BY id DESC "
      "LIMIT ?) ORDER BY CASE frage WHEN 0 THEN id ELSE frage END,id",
      gespraech, anzahl));
}

Result<void> Speicher::merken(int64_t gespraech, std::string_view art, std::string_view text,
                              std::string_view quelle, int64_t zeit) {
  if ((art != "regel" && art != "erinnerung") || base::blank(text) || text.size() > 8000)
    return std::unexpected("Ungültiger Gedächtniseintrag.");
  const int64_t wo = art == "regel" ? 0 : gespraech;  // rules hold in every conversation
  TRY(db_->run(
      "INSERT INTO wissen(id,art,text,quelle,zeit,gespraech) SELECT " NEUES_GEMERKTES
      ",?1,?2,?3,?4,?5 WHERE NOT EXISTS(SELECT 1 FROM wissen WHERE art=?1 AND text=?2 AND gespraech=?5)",
      art, text, quelle, zeit, wo));
  return {};
}

Result<std::vector<Wissen>> Speicher::wissen(int64_t gespraech) {
  auto alles = TRY(alles_wissen(gespraech));
  const auto verborgen =
      TRY(db_->all<int64_t>("SELECT id FROM gedaechtnis_entfernt WHERE art='wissen' ORDER BY id"));
  std::erase_if(alles, [&](const Wissen& jedes) { return std::ranges::binary_search(verborgen, jedes.id); });
  return alles;
}

Result<std::vector<Wissen>> Speicher::alles_wissen(int64_t gespraech) {
  return TRY(db_->all<Wissen>(
      "SELECT id,art,text,quelle,zeit FROM wissen WHERE art IN ('regel','erinnerung') AND (gespraech=0 OR "
      "gespraech IN (SELECT gespraech FROM gespraech_themen WHERE thema=(SELECT thema FROM gespraech_themen "
      "WHERE gespraech=?))) ORDER BY CASE art WHEN 'regel' THEN 0 ELSE 1 END,id DESC",
      gespraech));
}

}  // namespace tamrek::mitarbeiter
