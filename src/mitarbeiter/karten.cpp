#include "mitarbeiter/karten.h"

#include <algorithm>

#include "base/number.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

struct Karte {
  int64_t id = 0;
  std::string werkzeug, argumente;
  int64_t gefragt = 0;
  bool bestellt = false;  // the user has asked for it here; else it comes from the work on the side
  FIELDS(id, werkzeug, argumente, gefragt, bestellt)
};

Result<std::vector<Karte>> offene(Speicher& speicher, int64_t gespraech) {
  return TRY(speicher.db().all<Karte>(
      "SELECT a.id,a.werkzeug,a.argumente,a.gefragt,b.art='chat' FROM aktionen a JOIN arbeit b ON "
      "b.id=a.arbeit WHERE a.status='freigabe' AND a.gespraech=? ORDER BY a.id",
      gespraech));
}

// What was asked or done last before a job of the user's; 0: nothing.
Result<int64_t> letztes_vor(Speicher& speicher, int64_t gespraech, int64_t arbeit) {
  return TRY(speicher.db().one<int64_t>(
      "SELECT coalesce(max(a.id),0) FROM aktionen a JOIN arbeit b ON b.id=a.arbeit WHERE a.gespraech=? AND "
      "a.arbeit<? AND b.art='chat'",
      gespraech, arbeit));
}

// Without what the program has added for the user, and with the beginnings of long texts.
Json gekuerzt(const Json& argumente) {
  constexpr size_t zeichen = 300;
  Json kurze = Json::object();
  for (const auto& [name, wert] : argumente.members())
    if (!name.starts_with("_vemra"))
      kurze.set(name, wert.text() ? Json(base::first_chars(*wert.text(), zeichen)) : wert);
  return kurze;
}

// Whether both change the same entry, and each something else of it.
bool ergaenzen_sich(const Json& eine, const Json& andere) {
  if (eine["ergaenzen"] == Json(true) && andere["ergaenzen"] == Json(true)) return true;
  bool aendert = false;
  for (const auto& [name, wert] : eine.members()) {
    if (name.starts_with("_vemra") || name == "konto" || name == "kennung") continue;
    if (andere.find(name)) return false;
    aendert = true;
  }
  return aendert && !eine["kennung"].is_null();
}

// The entry that a call is about: a draft that it sends is gone afterwards.
const Json& gemeinter_eintrag(const Json& argumente) {
  const Json& entwurf = argumente["_vemraEntwurf"]["kennung"];
  return entwurf.is_null() ? argumente["kennung"] : entwurf;
}

// Whether the second call takes the place of the first one, because it is about the same entry or answers the
// same mail. With the same tool it may also change something else of the entry; another order about an entry
// is a change of mind. What only bears the same name is something else: "and the same for Tuesday".
bool gleiches_vorhaben(const Karte& karte, std::string_view werkzeug, const Json& argumente) {
  const Json alte = flaches_json(karte.argumente).value_or(Json());
  const auto gilt = [](const Json& a, const Json& b) { return a == b && !a.is_null() && a != Json(""); };
  const auto gleich = [&](std::string_view name) { return gilt(alte[name], argumente[name]); };
  const bool selber_eintrag = gilt(gemeinter_eintrag(alte), gemeinter_eintrag(argumente));
  const auto bereich = [](std::string_view name) { return name.substr(0, name.find('.')); };
  if (karte.werkzeug != werkzeug)
    return selber_eintrag || (gleich("id") && bereich(karte.werkzeug) == bereich(werkzeug));
  return !ergaenzen_sich(alte, argumente) && (selber_eintrag || gleich("id") || gleich("antwortAuf"));
}

}  // namespace

std::string sache(const Json& argumente) {
  for (const char* name : {"_vemraEintrag", "betreff", "titel", "name"})
    if (std::string wert = base::collapse_space(argumente[name].text_or()); !wert.empty()) return wert;
  return "";
}

Result<Json> offene_karten(Speicher& speicher, int64_t gespraech) {
  Json karten = Json::list();
  for (const Karte& jede : TRY(offene(speicher, gespraech)))
    karten.push_back(
        Json::object({{"freigabe", jede.id},
                      {"werkzeug", jede.werkzeug},
                      {"argumente", gekuerzt(flaches_json(jede.argumente).value_or(Json::object()))},
                      {"abgelaufen", speicher.laufzeit() - jede.gefragt > freigabe_gilt_ms}}));
  if (karten.size() == 0) return Json();
  return Json::object(
      {{"karten", std::move(karten)},
       {"hinweis",
        "Das liegt dem Nutzer schon vor und ist noch nicht geschehen. Bereite es nicht noch einmal vor: Er "
        "entscheidet mit den Schaltflächen der Vorschau. Will er es anders, rufe das passende Werkzeug mit "
        "allen Angaben auf und gib im Argument ersetzt die Nummer der Freigabe an. Will er es nicht mehr, "
        "antworte ohne Werkzeug und mit ersetzt als einzigem Argument."}});
}

Result<std::optional<int64_t>> gleiche_karte(Speicher& speicher, int64_t gespraech, std::string_view werkzeug,
                                             const Json& argumente) {
  for (const Karte& jede : TRY(offene(speicher, gespraech)))
    if (jede.werkzeug == werkzeug && flaches_json(jede.argumente) == argumente &&
        speicher.laufzeit() - jede.gefragt <= freigabe_gilt_ms)
      return jede.id;
  return std::nullopt;
}

Result<std::optional<int64_t>> aehnliche_karte(Speicher& speicher, int64_t gespraech,
                                               std::string_view werkzeug, const Json& argumente) {
  std::optional<int64_t> karte;
  for (const Karte& jede : TRY(offene(speicher, gespraech))) {
    const Json ihre = flaches_json(jede.argumente).value_or(Json());
    if (!jede.bestellt || jede.werkzeug != werkzeug || ihre["konto"] != argumente["konto"]) continue;
    if (ihre == argumente || gleiches_vorhaben(jede, werkzeug, argumente)) return std::nullopt;
    const bool zugleich = !ihre["beginnMs"].is_null() && ihre["beginnMs"] == argumente["beginnMs"];
    if (zugleich || base::lower(sache(ihre)) == base::lower(sache(argumente))) karte = jede.id;
  }
  return karte;
}

std::optional<int64_t> genannte_karte(const Json& argumente) {
  const Json& genannt = argumente["ersetzt"];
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

Result<void> karten_ersetzen(Speicher& speicher, int64_t gespraech, std::string_view werkzeug,
                             const Json& argumente, const Berichtigung& berichtigung) {
  const int64_t letztes = TRY(letztes_vor(speicher, gespraech, berichtigung.nein));
  for (const Karte& jede : TRY(offene(speicher, gespraech))) {
    const bool verneint = jede.id == letztes && jede.werkzeug == werkzeug;
    const bool gemeint =
        jede.id == berichtigung.karte || verneint || gleiches_vorhaben(jede, werkzeug, argumente);
    if (!jede.bestellt || !gemeint) continue;
    TRY(speicher.aktion_ende(jede.id, Aktionsstand::nicht_ausgefuehrt,
                             "Das hast du inzwischen anders gewollt."));
    TRY(
        speicher.db().run("UPDATE arbeit SET status='erledigt' WHERE status='freigabe' AND id=(SELECT arbeit "
                          "FROM aktionen WHERE id=?)",
                          jede.id));
  }
  return {};
}

}  // namespace tamrek::mitarbeiter
