#include "shell/mitarbeiter/wiederholung.h"

#include "base/unicode.h"
#include "store/einblick.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Werkzeug;
using werkzeuge::Ziel;

namespace {

// What the call asks for, without the program's notes: they change with what has happened since.
Json verlangtes(const Json& argumente) {
  Json alles = Json::object();
  for (const auto& [name, wert] : argumente.members())
    if (!name.starts_with("_vemra")) alles.set(name, wert);
  return alles;
}

// A task is known by its title, as far as nothing else tells the two apart.
bool selbe_aufgabe(const Json& frueher, const Json& jetzt) {
  const auto titel = [](const Json& wo) { return base::lower(base::collapse_space(wo["titel"].text_or())); };
  for (const char* feld : {"faelligMs", "quelle", "konto"})
    if (const Json* damals = frueher.find(feld), *nun = jetzt.find(feld); damals && nun && *damals != *nun)
      return false;
  return titel(frueher) == titel(jetzt);
}

// The news that a call of the work on the side is about.
std::string anlass(const Json& argumente) {
  return argumente["quelle"].text_or(argumente["antwortAuf"].text_or());
}

// All that happens on the side follows the same lasting orders. What another job has done for the same news
// is done, whatever it was called. What comes without any, as a reminder does each day, is the same as long
// as the entry of the last time still waits there.
Result<bool> gilt_noch(const Gang& gang, const Werkzeug& werkzeug, const Aktion& aktion,
                       const Json& argumente, bool derselbe) {
  if (const std::string seiner = anlass(argumente); !seiner.empty())
    return seiner == anlass(aktion.argumente);
  if (!derselbe || !werkzeug.macht_neues(argumente)) return false;
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis));
  return TRY(einblick.steht_noch(werkzeug.ziel.value(),
                                 {argumente["konto"].text_or(), aktion.ergebnis["kennung"].text_or()}));
}

// Nobody knows whether the task was made, and at night nobody is there to look.
bool ist_unklar(const Gang& gang, const Aktion& aktion, const Json& argumente) {
  using enum Aktionsstand;
  return !gang.im_chat() && (aktion.status == ausgang_pruefen || aktion.status == ausgang_unbekannt) &&
         !anlass(argumente).empty() && anlass(argumente) == anlass(aktion.argumente);
}

Json bescheid(const Werkzeug& werkzeug, const Aktion& frueher) {
  const std::string kennung = frueher.ergebnis["kennung"].text_or();
  if (werkzeug.ziel == Ziel::aufgabe && !kennung.empty())
    return Json::object(
        {{"kennung", kennung},
         {"bereitsVorhanden", true},
         {"hinweis", "Keine doppelte Aufgabe angelegt. Was an ihr noch fehlt, ergänze mit ihrer Kennung."}});
  return Json::object({{"status", base::text_of(frueher.status)},
                       {"ergebnis", frueher.ergebnis},
                       {"hinweis",
                        "Derselbe Aufruf wurde bereits bearbeitet. Nicht erneut ausführen; bei "
                        "Ablehnung/unklarem Ausgang auch keine umformulierte Ersatzaktion versuchen."}});
}

}  // namespace

Result<std::optional<Json>> schon_getan(const Gang& gang, const Werkzeug& werkzeug, std::string_view name,
                                        const Json& argumente) {
  if (werkzeug.liest()) return std::nullopt;
  const Json verlangt = verlangtes(argumente);
  for (const Frueheres& jedes : TRY(gang.speicher.bisher(gang.id, name))) {
    const Json& damals = jedes.aktion.argumente;
    const bool aufgabe = werkzeug.ziel == Ziel::aufgabe && werkzeug.macht_neues(damals) &&
                         werkzeug.macht_neues(argumente),
               derselbe = verlangtes(damals) == verlangt || (aufgabe && selbe_aufgabe(damals, argumente));
    if (jedes.selbst ? derselbe || ist_unklar(gang, jedes.aktion, argumente)
                     : TRY(gilt_noch(gang, werkzeug, jedes.aktion, argumente, derselbe)))
      return bescheid(werkzeug, jedes.aktion);
  }
  return std::nullopt;
}

}  // namespace tamrek::mitarbeiter
