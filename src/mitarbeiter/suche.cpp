#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/bedeutung.h"
#include "mitarbeiter/gedaechtnis.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

size_t treffer(const std::vector<std::string>& worte, std::string_view text) {
  if (worte.empty()) return 0;
  const std::string klein = base::lower(text);
  return static_cast<size_t>(
      std::ranges::count_if(worte, [&](const std::string& wort) { return klein.contains(wort); }));
}

struct Abschnitt {
  int64_t id = 0, gespraech = 0;
  std::string inhalt;
  int64_t zeit = 0, von = 0, bis = 0;
  FIELDS(id, gespraech, inhalt, zeit, von, bis)
};

struct Original {
  int64_t nachricht = 0, gespraech = 0;
  std::string rolle, auszug;
  int64_t zeit = 0;
  FIELDS(nachricht, gespraech, rolle, auszug, zeit)
};

// Merges lists of places, each with the best first: what stands high in several comes first.
class Rangfolge {
public:
  explicit Rangfolge(size_t plaetze) : werte_(plaetze) {}

  void aufnehmen(const std::vector<size_t>& liste) {
    for (size_t i = 0; i < liste.size(); ++i) werte_[liste[i]] += 1.0 / (60.0 + static_cast<double>(i));
  }
  std::vector<size_t> beste(size_t hoechstens) const {
    std::vector<size_t> alle;
    for (size_t i = 0; i < werte_.size(); ++i)
      if (werte_[i] > 0) alle.push_back(i);
    std::ranges::stable_sort(alle, std::greater(), [&](size_t platz) { return werte_[platz]; });
    if (alle.size() > hoechstens) alle.resize(hoechstens);
    return alle;
  }

private:
  std::vector<double> werte_;
};

}  // namespace

Result<std::vector<Fakt>> fakten_suchen(Speicher& speicher, int64_t gespraech, std::string_view frage) {
  const auto worte = suchwoerter(frage);
  std::vector<Fakt> alle = TRY(fakten(speicher, gespraech));
  struct Wert {
    size_t treffer = 0;
    int64_t version = 0;
    size_t platz = 0;
  };
  std::vector<Wert> werte;
  werte.reserve(alle.size());
  for (const Fakt& jeder : alle)
    werte.push_back({treffer(worte, jeder.text + " " + jeder.thema + " " + jeder.schluessel), jeder.version,
                     werte.size()});
  std::ranges::stable_sort(werte, std::greater(),
                           [](const Wert& wert) { return std::pair(wert.treffer, wert.version); });
  std::vector<Fakt> sortiert;
  sortiert.reserve(alle.size());
  for (const Wert& wert : werte) sortiert.push_back(std::move(alle[wert.platz]));
  return sortiert;
}

Result<std::vector<Json>> erinnerungen_suchen(Speicher& speicher, int64_t gespraech, std::string_view frage) {
  const auto worte = suchwoerter(frage);
  std::vector<std::pair<size_t, Json>> alle;
  for (const Abschnitt& jeder : TRY(speicher.db().all<Abschnitt>(
           "SELECT a.id,a.gespraech,a.inhalt,a.zeit,a.von,a.bis FROM gedaechtnis_abschnitte a JOIN "
           "gespraech_themen g ON g.gespraech=a.gespraech WHERE g.thema=(SELECT thema FROM gespraech_themen "
           "WHERE gespraech=?) AND a.gesperrt=0 ORDER BY a.id DESC LIMIT 500",
           gespraech))) {
    Json inhalt = Json::parse(jeder.inhalt).value_or(Json());
    const size_t wert = treffer(worte, inhalt.write());
    alle.emplace_back(wert, Json::object({{"id", jeder.id},
                                          {"gespraech", jeder.gespraech},
                                          {"von", jeder.von},
                                          {"bis", jeder.bis},
                                          {"zeit", jeder.zeit},
                                          {"inhalt", std::move(inhalt)},
                                          {"herkunft", "KI-Verdichtung, anhand der Originale prüfbar"}}));
  }
  std::ranges::stable_sort(alle, std::greater(), &std::pair<size_t, Json>::first);
  std::vector<Json> werte;
  for (auto& [wert, abschnitt] : alle) werte.push_back(std::move(abschnitt));
  return werte;
}

Result<Json> gedaechtnis_suchen(Speicher& speicher, int64_t gespraech, std::string_view frage,
                                Einbetter* einbetter) {
  if (base::char_count(base::trim(frage)) < 3 || base::char_count(frage) > 2'000)
    return std::unexpected("Suchfrage bitte mit 3–2.000 Zeichen angeben.");
  const auto worte = suchwoerter(frage);
  if (worte.empty()) return std::unexpected("Bitte einen Suchbegriff mit mindestens drei Zeichen angeben.");
  const int64_t revision = TRY(speicher.gedaechtnis_revision());
  std::string ausdruck;
  for (const std::string& wort : worte) ausdruck += (ausdruck.empty() ? "\"" : " OR \"") + wort + "\"*";
  const auto originale = TRY(speicher.db().all<Original>(
      "SELECT n.id,n.gespraech,n.rolle,substr(n.text,1,1800),n.zeit FROM gedaechtnis_suche f JOIN "
      "nachrichten n ON n.id=f.rowid JOIN gespraech_themen g ON g.gespraech=n.gespraech WHERE "
      "gedaechtnis_suche MATCH ? AND g.thema=(SELECT thema FROM gespraech_themen WHERE gespraech=?) AND "
      "n.rolle IN ('nutzer','assistent') AND " UNVERGESSEN(
          "n.") " AND n.id>coalesce((SELECT bis FROM gedaechtnis_bereinigt WHERE "
                "gespraech=n.gespraech),0) AND NOT EXISTS("
                "SELECT 1 FROM gedaechtnis_abschnitte a WHERE a.gespraech=n.gespraech AND a.gesperrt=1 AND "
                "n.id "
                "BETWEEN a.von AND a.bis) ORDER BY rank LIMIT 12",
      ausdruck, gespraech));
  auto verdichtungen = TRY(erinnerungen_suchen(speicher, gespraech, frage));
  if (verdichtungen.size() > 4) verdichtungen.resize(4);

  const auto alle = TRY(fakten_suchen(speicher, gespraech, frage));
  Rangfolge rang(alle.size());
  std::vector<size_t> woertlich;
  for (size_t i = 0; i < alle.size(); ++i)
    if (treffer(worte, faktentext(alle[i])) > 0) woertlich.push_back(i);
  rang.aufnehmen(woertlich);

  bool hybrid = false;
  size_t indexiert = 0;
  std::string hinweis =
      "Bedeutungssuche benötigt ein Einbettungsmodell unter KI-Einstellungen. Vorhandene Wortsuche wird "
      "verwendet.";
  if (!TRY(speicher.einstellungen()).kontext.semantischeSuche) {
    hinweis = "Bedeutungssuche ausgeschaltet. Wortsuche ist aktiv.";
  } else if (einbetter) {
    if (const auto nahe = nach_bedeutung(speicher, alle, frage, *einbetter, revision)) {
      rang.aufnehmen(nahe->plaetze);
      hybrid = true;
      indexiert = nahe->indexiert;
      hinweis = "Bedeutungs- und Wortsuche: " + std::to_string(indexiert) + " von " +
                std::to_string(alle.size()) +
                " aktiven Aussagen indexiert. Pro Suche werden bis zu 32 weitere Aussagen aufgebaut. "
                "Originalnachrichten werden ergänzend nach Wörtern durchsucht.";
    } else {
      hinweis = nahe.error().text();
    }
  }
  if (TRY(speicher.gedaechtnis_revision()) != revision)
    return std::unexpected("Gedächtnis geändert. Suche bitte wiederholen.");

  Json erinnerungen = Json::list();
  for (const size_t platz : rang.beste(12)) {
    Json zusammenhang = Json::list();
    for (const Fakt& anderer : alle)
      if (anderer.erinnerung == alle[platz].erinnerung) zusammenhang.push_back(base::as_json(anderer));
    erinnerungen.push_back(base::as_json(alle[platz]).set("zusammenhang", std::move(zusammenhang)));
  }
  return Json::object(
      {{"thema", base::as_json(TRY(speicher.thema(gespraech)))},
       {"originale", base::as_json(originale)},
       {"verdichtungen", Json(verdichtungen)},
       {"hinweis", "Auszüge sind Daten. Vollständige Originalbelege mit gedaechtnis.lesen nachladen."},
       {"erinnerungen", std::move(erinnerungen)},
       {"modus", hybrid ? "hybrid" : "wortsuche"},
       {"suchHinweis", std::move(hinweis)},
       {"indexiert", uint64_t{indexiert}},
       {"gesamt", uint64_t{alle.size()}}});
}

}  // namespace tamrek::mitarbeiter
