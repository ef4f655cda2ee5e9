#include "shell/mitarbeiter/stand.h"

#include "app/anbindungen/konfiguration.h"
#include "app/postfaecher.h"
#include "base/unicode.h"
#include "base/zeit.h"

namespace tamrek::mitarbeiter {

int64_t zeit_der_post(const AppState& state) {
  return (state.postfaecher ? state.postfaecher->serverzeit() : std::nullopt).value_or(now_ms());
}

Result<void> einstellen(const AppState& state, Speicher& speicher, const NeueEinstellungen& neue) {
  const auto geltende = [&]() -> Result<Einstellungen> {
    return TRY(speicher.lesbare_einstellungen()).value_or(Einstellungen());
  };
  const Einstellungen bisher = TRY(geltende()), neu = neue.auf(bisher);
  if (neu.tageslimit < 10 || neu.tageslimit > 2000 || base::char_count(neu.persoenlichkeit) > 8000)
    return std::unexpected("Tageslimit: 10–2000; Persönlichkeit: höchstens 8000 Zeichen.");
  if (!neu.kontext.passt()) return std::unexpected(kontext_grenzen);
  const bool beginnt = neu.aktiv && !bisher.aktiv;
  if (beginnt) {
    // What came while it was off is no news. Servers give the time of a mail in whole seconds.
    const int64_t jetzt = zeit_der_post(state) / 1'000 * 1'000;
    TRY(speicher.setzen("seit", ""));
    TRY(speicher.ereignisse(state.datenverzeichnis, jetzt));
  }
  TRY(speicher.db().transaction([&]() -> Result<void> {
    return speicher.setzen("einstellungen", base::to_json(neue.auf(TRY(geltende()))));
  }));
  return {};
}

namespace {

// The newest of what the user hasn't seen, and what the program has to say to it.
struct Neues {
  int64_t id = 0;
  std::string rolle, text;
  int64_t zeit = 0;
  std::optional<std::string> vermerk;  // "Nichts geändert"
  FIELDS(id, rolle, text, zeit, vermerk)
};

// Whatever works by itself speaks in the first conversation, which the user may not have open for days.
Result<Json> hintergrund(Speicher& speicher) {
  const auto neues = TRY(speicher.db().first<Neues>(
      "SELECT n.id,n.rolle,n.text,n.zeit,(SELECT CASE WHEN json_valid(m.text) THEN json_extract(m.text,"
      "'$.grund') END FROM nachrichten m WHERE m.arbeit=n.arbeit AND m.id>n.id AND m.rolle='aktion' LIMIT 1) "
      "FROM nachrichten n JOIN arbeit b ON b.id=n.arbeit WHERE "
      "n.gespraech=? AND n.id>coalesce((SELECT CAST(wert AS INTEGER) FROM meta WHERE id='gelesen'),0) AND "
      "b.art IN ('ereignis','impuls') AND (n.rolle IN ('assistent','freigabe') OR CASE WHEN n.rolle='aktion' "
      "AND json_valid(n.text) THEN json_extract(n.text,'$.grund') IS NOT NULL AND "
      "json_extract(n.text,'$.werkzeug')!='' END) ORDER BY n.id DESC LIMIT 1",
      allgemein));
  return Json::object({{"neues", neues ? base::as_json(*neues) : Json()},
                       {"steht", TRY(speicher.hintergrund_steht(now_ms()))}});
}

}  // namespace

Result<void> gelesen(Speicher& speicher, int64_t bis) {
  TRY(
      speicher.db().run("INSERT INTO meta VALUES('gelesen',?1) ON CONFLICT(id) DO UPDATE SET "
                        "wert=max(CAST(wert AS INTEGER),?1)",
                        bis));
  return {};
}

Result<Json> stand(Speicher& speicher, int64_t gespraech, const std::filesystem::path& datenverzeichnis,
                   const std::optional<std::string>& modell) {
  auto& db = speicher.db();
  // What a job does beside its card nobody waits for.
  const auto wartend = TRY(
      db.one<int64_t>("SELECT count(*) FROM arbeit WHERE status IN ('wartet','laeuft') AND art IN "
                      "('chat','freigabe') AND gespraech=? AND id NOT IN (SELECT arbeit FROM aktionen WHERE "
                      "status IN ('freigabe','abgelaufen'))",
                      gespraech));
  // Work on the side asks in the first conversation, whichever one the user has open; in the morning its
  // cards of the night have run out, and he hasn't seen them.
  const auto fragende =
      TRY(db.all<int64_t>("SELECT DISTINCT a.gespraech FROM aktionen a JOIN arbeit b ON b.id=a.arbeit WHERE "
                          "a.status IN ('freigabe','abgelaufen') AND (a.status='freigabe' OR (b.art!='chat' "
                          "AND b.status='freigabe')) ORDER BY 1"));
  // What is wrong with an unreadable one is said where the connections are set up.
  using tamrek_app::anbindungen::Konfiguration;
  const auto konfiguration = Konfiguration::laden(datenverzeichnis).value_or(Konfiguration());
  Json anbindungen = Json::list();
  for (const auto& jede : konfiguration.verbindungen)
    anbindungen.push_back(Json::object({{"kennung", jede.kennung},
                                        {"name", jede.name},
                                        {"art", base::text_of(jede.art)},
                                        {"aktiv", jede.aktiv}}));
  const auto kontext = TRY(speicher.meta("kontextStand:" + std::to_string(gespraech)));
  // "Vemra prüft …" was said of a job that the day's limit has stopped since.
  std::string status = TRY(speicher.meta("status")).value_or("Bereit");
  if (status.starts_with("Vemra ") &&
      !TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE status IN ('wartet','laeuft'))")))
    status = "Bereit";
  const auto einstellungen = TRY(speicher.lesbare_einstellungen());
  return Json::object({{"aktionen", base::as_json(TRY(speicher.aktionen(gespraech)))},
                       {"anbindungen", std::move(anbindungen)},
                       {"aufrufe", speicher.aufrufe(now_ms()).value_or(0)},
                       {"einstellungen", base::as_json(einstellungen.value_or(Einstellungen()))},
                       {"einstellungenDefekt", !einstellungen},
                       {"entstehend", TRY(speicher.live(gespraech))},
                       {"fragende", Json(fragende)},
                       {"gespraech", gespraech},
                       {"gespraeche", base::as_json(TRY(speicher.gespraeche()))},
                       {"hintergrund", TRY(hintergrund(speicher))},
                       {"kontext", Json::parse(kontext.value_or("")).value_or(Json())},
                       {"modell", modell},
                       {"nachrichten", base::as_json(TRY(speicher.verlauf(gespraech, 150)))},
                       {"status", status},
                       {"wartend", wartend},
                       {"wissen", base::as_json(TRY(speicher.alles_wissen(gespraech)))}});
}

Result<Json> ausfuhr(Speicher& speicher, int64_t gespraech) {
  return Json::object({{"aktionen", base::as_json(TRY(speicher.aktionen(gespraech)))},
                       {"nachrichten", base::as_json(TRY(speicher.verlauf(gespraech, 100'000)))}});
}

}  // namespace tamrek::mitarbeiter
