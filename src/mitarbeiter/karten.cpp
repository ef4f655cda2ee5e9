#include "mitarbeiter/karten.h"

#include <algorithm>

#include "base/number.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

struct Karte {
  int64_t id = 0;
  std::string argumente;
  FIELDS(id, argumente)
};

struct Wartende {
  int64_t id = 0;
  bool weiter = false;
  std::string gesagtes;
  FIELDS(id, weiter, gesagtes)
};

}  // namespace

std::string sache(const Json& argumente) {
  for (const char* name : {"_vemraEintrag", "betreff", "titel", "name"})
    if (std::string wert = base::collapse_space(argumente[name].text_or()); !wert.empty()) return wert;
  return "";
}

std::string genannt(const Json& argumente, std::string_view sonst) {
  const std::string was = sache(argumente);
  return was.empty() ? std::string(sonst) : "„" + was + "“";
}

Result<int64_t> offene_karten(Speicher& speicher, int64_t gespraech) {
  return speicher.db().one<int64_t>("SELECT count(*) FROM aktionen WHERE status='freigabe' AND gespraech=?",
                                    gespraech);
}

Result<bool> schon_gezeigt(Speicher& speicher, int64_t gespraech, int64_t karte, int64_t nachricht) {
  return TRY(speicher.db().one<bool>(
      "SELECT EXISTS(SELECT 1 FROM nachrichten WHERE gespraech=? AND rolle='freigabe' AND id<? AND CASE WHEN "
      "json_valid(text) THEN text->>'$.id'=? END)",
      gespraech, nachricht, karte));
}

Result<std::optional<int64_t>> gleiche_karte(Speicher& speicher, int64_t gespraech, std::string_view werkzeug,
                                             const Json& argumente) {
  for (const Karte& jede : TRY(speicher.db().all<Karte>(
           "SELECT id,argumente FROM aktionen WHERE status='freigabe' AND gespraech=? AND werkzeug=? AND "
           "gefragt>=? ORDER BY id",
           gespraech, werkzeug, speicher.laufzeit() - freigabe_gilt_ms)))
    if (flaches_json(jede.argumente) == argumente) return jede.id;
  return std::nullopt;
}

Result<void> karte_zuruecknehmen(Speicher& speicher, int64_t gespraech, int64_t nummer) {
  const bool offen = TRY(
      speicher.db().one<bool>("SELECT EXISTS(SELECT 1 FROM aktionen WHERE id=? AND gespraech=? AND status IN "
                              "('freigabe','abgelaufen'))",
                              nummer, gespraech));
  if (!offen) return {};
  TRY(speicher.aktion_ende(nummer, Aktionsstand::nicht_ausgefuehrt, anders_gewollt));
  const auto arbeit = TRY(speicher.db().first<Wartende>(
      "UPDATE arbeit SET status=iif(json_extract(inhalt,'$.weiteres'),'wartet','erledigt') WHERE "
      "status='freigabe' AND id=(SELECT arbeit FROM aktionen WHERE id=?) RETURNING id,status='wartet',"
      "coalesce(json_extract(inhalt,'$.gesagtes'),'')",
      nummer));
  // It may have answered a question as well, and doesn't speak again.
  if (!arbeit || arbeit->weiter || base::blank(arbeit->gesagtes)) return {};
  return speicher.sagen(arbeit->id, "assistent", ohne_zustimmungen(arbeit->gesagtes), now_ms(),
                        /*vom_modell=*/true);
}

std::optional<int64_t> genannte_nummer(const Json& genannt) {
  const Json& eine = genannt.is_list() && genannt.size() == 1 ? genannt.at(0) : genannt;
  if (const auto nummer = eine.int64()) return nummer;
  const std::string text = eine.text_or();
  for (std::string_view wort : base::split(text, ' ')) {
    constexpr std::string_view zeichen = "#.,:()\"";
    wort.remove_prefix(std::min(wort.find_first_not_of(zeichen), wort.size()));
    if (const auto nummer = base::parse_number<int64_t>(wort.substr(0, wort.find_last_not_of(zeichen) + 1)))
      return nummer;
  }
  return std::nullopt;
}

}  // namespace tamrek::mitarbeiter
