#include "mitarbeiter/standbild.h"

#include <functional>

#include "base/try.h"
#include "base/unicode.h"
#include "core/zeit.h"
#include "mitarbeiter/karten.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

struct Tat {
  std::string text;
  bool karte = false;
  int64_t zeit = 0;
  FIELDS(text, karte, zeit)

  Json eintrag() const {
    const Json jede = Json::parse(text).value_or(Json());
    return Json::object({{"grund", jede["grund"]},
                         {"konto", jede["argumente"]["konto"]},
                         {"neues", jede["argumente"]["kennung"].text_or().empty()},
                         {"was", karte ? Json(sache(jede["argumente"])) : jede["was"]},
                         {"werkzeug", jede["werkzeug"]},
                         {"zeit", zeit}});
  }
};
struct Offene {
  int64_t id = 0;
  std::string werkzeug, argumente;
  FIELDS(id, werkzeug, argumente)

  Json eintrag() const {
    const Json alle = Json::parse(argumente).value_or(Json());
    // What is remembered must not stand where nobody looks for it when it is to be forgotten.
    const bool gemerktes = alle["id"].int64().has_value();
    return Json::object({{"id", id},
                         {"neues", alle["kennung"].text_or().empty()},
                         {"was", gemerktes ? "" : sache(alle)},
                         {"werkzeug", werkzeug}});
  }
};

// Ids: what the user has made it forget is nowhere to be read again.
Result<Json> gemerktes(Speicher& speicher, int64_t gespraech) {
  Json ids = Json::list();
  for (const Wissen& jedes : TRY(speicher.wissen(gespraech))) ids.push_back(jedes.id);
  return ids;
}

Result<Json> hintergrund(Speicher& speicher, int64_t gespraech, int64_t jetzt) {
  const Einstellungen einstellungen = TRY(speicher.einstellungen());
  Json getan = Json::list();
  // A card was carried out when its action says so; everything else is a message of its own.
  for (const Tat& jede : TRY(speicher.db().all<Tat>(
           "SELECT n.text,n.rolle='freigabe',n.zeit FROM nachrichten n LEFT JOIN arbeit b ON b.id=n.arbeit "
           "WHERE n.zeit>?1 AND n.rolle IN ('aktion','freigabe') AND (n.gespraech=?2 OR b.art IN "
           "('ereignis','impuls')) AND CASE WHEN NOT json_valid(n.text) THEN 0 WHEN n.rolle='aktion' THEN "
           "json_extract(n.text,'$.werkzeug')!='' ELSE EXISTS(SELECT 1 FROM aktionen a WHERE "
           "a.id=json_extract(n.text,'$.id') AND a.status='erledigt') END ORDER BY n.id DESC LIMIT 20",
           jetzt - tamrek_core::zeit::tag_ms, gespraech)))
    getan.push_back(jede.eintrag());
  // The night's cards are too old for a yes in the morning, and wait all the same.
  Json offen = Json::list();
  for (const Offene& jede : TRY(speicher.db().all<Offene>(
           "SELECT a.id,a.werkzeug,a.argumente FROM aktionen a LEFT JOIN arbeit b ON b.id=a.arbeit WHERE "
           "(a.status='freigabe' OR a.status='abgelaufen' AND a.zeit>?1) AND (a.gespraech=?2 OR b.art IN "
           "('ereignis','impuls')) AND json_valid(a.argumente) ORDER BY a.id",
           jetzt - tamrek_core::zeit::tag_ms, gespraech)))
    offen.push_back(jede.eintrag());
  return Json::object({{"aktiv", einstellungen.aktiv},
                       {"aufrufe", TRY(speicher.aufrufe(jetzt))},
                       {"getan", std::move(getan)},
                       {"offen", std::move(offen)},
                       {"proaktiv", einstellungen.proaktiv},
                       {"steht", TRY(speicher.hintergrund_steht(jetzt))},
                       {"tageslimit", einstellungen.tageslimit}});
}

using Inhalt = std::function<Result<std::string>()>;

Result<void> fuellen(std::string& antwort, const std::string& name, const Inhalt& inhalt) {
  const std::string anfang = "```" + name, ende = "```";
  for (size_t stelle = 0; (stelle = antwort.find(anfang, stelle)) != antwort.npos;) {
    const size_t danach = stelle + anfang.size();
    const bool ist_block = (stelle == 0 || antwort[stelle - 1] == '\n') &&
                           (danach == antwort.size() || std::string_view(" \r\n`").contains(antwort[danach]));
    if (!ist_block) {
      stelle = danach;
      continue;
    }
    const size_t schluss = antwort.find(ende, danach);
    // In JSON the other form means the same, and doesn't end the block.
    const std::string block = anfang + "\n" + base::replace_all(TRY(inhalt()), "`", "\\u0060") + ende;
    antwort.replace(stelle, schluss == antwort.npos ? antwort.npos : schluss + ende.size() - stelle, block);
    stelle += block.size();
  }
  return {};
}

}  // namespace

Result<std::string> mit_standbild(Speicher& speicher, int64_t gespraech, std::string antwort, int64_t jetzt) {
  TRY(fuellen(antwort, "regeln",
              [&]() -> Result<std::string> { return TRY(gemerktes(speicher, gespraech)).write() + "\n"; }));
  TRY(fuellen(antwort, "hintergrund", [&]() -> Result<std::string> {
    return TRY(hintergrund(speicher, gespraech, jetzt)).write() + "\n";
  }));
  return antwort;
}

std::string ohne_standbild(std::string antwort) {
  for (const char* name : {"regeln", "hintergrund"})
    (void)fuellen(antwort, name, []() -> Result<std::string> { return std::string(); });
  return antwort;
}

}  // namespace tamrek::mitarbeiter
