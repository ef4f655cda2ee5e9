#include "shell/mitarbeiter/wiederholung.h"

#include <algorithm>

#include "agent/belege.h"
#include "app/dto/sendung.h"
#include "app/leser.h"
#include "base/unicode.h"
#include "mitarbeiter/worte.h"
#include "shell/werkzeuge/derselbe_brief.h"
#include "store/einblick.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Werkzeug;
using werkzeuge::Ziel;

namespace {

// mehr: the same, with something that wasn't said before. vielleicht: the same in other words, or something
// else.
enum class Inhalt { anderer, vielleicht, derselbe, mehr };

bool gleich(const Json& a, const Json& b) {
  if (!a.text() || !b.text()) return a == b;
  return base::lower(base::collapse_space(*a.text())) == base::lower(base::collapse_space(*b.text()));
}

// Two that are called something else and were made of the same mail, begin at the same time or have a name in
// the same words. Where each tells a day, a number or a person that the other doesn't, they are two.
bool wohl_dasselbe(const Werkzeug& werkzeug, const Json& frueher, const Json& jetzt) {
  if (werkzeug.ziel == Ziel::mail) return werkzeuge::derselbe_brief(frueher, jetzt);
  for (const char* feld : {"beginnMs", "faelligMs", "quelle", "konto"})
    if (const Json* damals = frueher.find(feld), *nun = jetzt.find(feld); damals && nun && *damals != *nun)
      return false;
  const std::string damals = frueher["titel"].text_or(), nun = jetzt["titel"].text_or();
  if (damals.empty() || nun.empty() ||
      (!tamrek_agent::unbelegt(damals, "", nun).empty() && !tamrek_agent::unbelegt(nun, "", damals).empty()))
    return false;
  if (jetzt.find("beginnMs") || (jetzt.find("quelle") && frueher.find("quelle"))) return true;
  return meist_gesagt(damals, nun) && meist_gesagt(nun, damals);
}

// What is new may be told with more or less of it, and a letter that has left in other words. A change is the
// same only when it changes just that.
Inhalt vergleichen(const Werkzeug& werkzeug, const Json& frueher, const Json& jetzt) {
  const bool neu = werkzeug.macht_neues(jetzt);
  if (neu && werkzeug.ziel == Ziel::mail && werkzeug.wirkung == werkzeuge::Wirkung::folgenreich)
    return werkzeuge::derselbe_brief(frueher, jetzt) ? Inhalt::derselbe : Inhalt::anderer;
  const bool vergleichbar = neu && werkzeug.ziel != Ziel::mail && werkzeug.macht_neues(frueher);
  Inhalt inhalt = Inhalt::derselbe;
  for (const auto& [name, wert] : jetzt.members()) {
    const Json* damals = frueher.find(name);
    if (name.starts_with("_vemra") || (damals && gleich(*damals, wert))) continue;
    // How long it takes may have been left open.
    if (!vergleichbar || (damals && name != "endeMs"))
      return neu && werkzeug.macht_neues(frueher) && wohl_dasselbe(werkzeug, frueher, jetzt)
                 ? Inhalt::vielleicht
                 : Inhalt::anderer;
    inhalt = Inhalt::mehr;
  }
  for (const auto& [name, _] : frueher.members())
    if (!vergleichbar && !name.starts_with("_vemra") && !jetzt.find(name)) return Inhalt::anderer;
  return inhalt;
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

// "An Müller, an Meier und …": all that the later one adds to the name stands in the order.
bool beide_verlangt(const Gang& gang, const Json& frueher, const Json& jetzt) {
  const std::string damals = frueher["titel"].text_or(), &auftrag = gang.inhalt.text;
  auto neue = worte(jetzt["titel"].text_or());
  std::erase_if(neue, [&](const std::string& jedes) { return gedeckt(jedes, damals); });
  return !neue.empty() &&
         std::ranges::all_of(neue, [&](const std::string& jedes) { return gedeckt(jedes, auftrag); });
}

bool ist_wohl_da(const Aktion& aktion) {
  using enum Aktionsstand;
  return aktion.status == erledigt || aktion.status == ausgang_pruefen || aktion.status == ausgang_unbekannt;
}

// Only the model knows. Once it has heard of the first, the same call again means another entry. A letter it
// never writes in the same words twice.
bool schon_gefragt(const Gang& gang, std::string_view name, const Json& argumente) {
  const auto ohne_text = [](Json ruf) { return ruf.set("text", Json()); };
  const Json &dialog = gang.inhalt.dialog, gemeint = ohne_text(argumente);
  for (size_t i = 0; i + 1 < dialog.size(); i += 2)
    if (dialog.at(i)["werkzeug"] == Json(name) && !dialog.at(i + 1)["ergebnis"]["fehler"].is_null() &&
        ohne_text(dialog.at(i)["argumente"]) == gemeint)
      return true;
  return false;
}
// … and where it says no more, the user reads what he has and what not.
Json rueckfrage(const Gang& gang, const Aktion& frueher) {
  const std::string name = frueher.argumente["titel"].text_or(frueher.argumente["betreff"].text_or());
  Json antwort = Json::object(
      {{"kennung", frueher.ergebnis["kennung"]},
       {"fehler", "Für diesen Auftrag hast du eben „" + name +
                      "“ angelegt. Ist jetzt dasselbe gemeint, ist es getan. Ist es etwas anderes, rufe noch "
                      "einmal genauso auf."}});
  if (!gang.im_chat()) return antwort;
  return antwort.set("ausgefuehrt", false).set("grund", "Angelegt ist dazu schon „" + name + "“.");
}

// The tool that changes what this one makes.
std::string aenderndes(const Werkzeug& werkzeug) {
  return std::string(werkzeug.ziel == Ziel::termin ? "kalender.speichern" : werkzeug.name);
}

Json bescheid(const Gang& gang, const Werkzeug& werkzeug, const Aktion& frueher, Inhalt inhalt) {
  const std::string kennung = frueher.ergebnis["kennung"].text_or();
  if (!gang.im_chat() && werkzeug.ziel == Ziel::aufgabe && !kennung.empty())
    return Json::object(
        {{"kennung", kennung}, {"bereitsVorhanden", true}, {"hinweis", "Keine doppelte Aufgabe angelegt."}});
  if (inhalt == Inhalt::mehr && !kennung.empty())
    return Json::object({{"ausgefuehrt", false},
                         {"fehler", "Das hast du für diesen Auftrag schon angelegt, Kennung " + kennung +
                                        ". Was daran noch fehlt, ergänze mit " + aenderndes(werkzeug) +
                                        " und dieser Kennung."},
                         {"grund", "Es gibt den Eintrag schon, aber nicht mit allen Angaben."}});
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
  for (const Frueheres& jedes : TRY(gang.speicher.bisher(gang.id, name))) {
    const Inhalt inhalt = vergleichen(werkzeug, jedes.aktion.argumente, argumente);
    if (inhalt == Inhalt::vielleicht && jedes.selbst && ist_wohl_da(jedes.aktion) &&
        !schon_gefragt(gang, name, argumente) && !beide_verlangt(gang, jedes.aktion.argumente, argumente))
      return rueckfrage(gang, jedes.aktion);
    const bool derselbe = inhalt == Inhalt::derselbe || inhalt == Inhalt::mehr;
    if (jedes.selbst ? derselbe : TRY(gilt_noch(gang, werkzeug, jedes.aktion, argumente, derselbe)))
      return bescheid(gang, werkzeug, jedes.aktion, inhalt);
  }
  return std::nullopt;
}

Result<std::optional<Json>> neue_fassung_wovon(const Gang& gang, const Werkzeug& werkzeug,
                                               std::string_view name, const Json& argumente,
                                               const Berichtigung& gesagtes) {
  if (!gang.im_chat() || !werkzeug.macht_neues(argumente) || gesagtes.karte ||
      schon_gefragt(gang, name, argumente))
    return std::nullopt;
  std::string was, nummer;
  if (!gesagtes.nein) {
    if (const auto karte = TRY(aehnliche_karte(gang.speicher, gang.gespraech, name, argumente))) {
      was = "eine offene Freigabe";
      nummer = std::to_string(*karte);
    }
  }
  if (was.empty() && name == "mail.entwurf") {
    auto leser = TRY(tamrek_app::Leser::oeffnen(gang.state.datenverzeichnis));
    if (TRY(werkzeuge::genannter_entwurf(gang, leser.store(), argumente))) return std::nullopt;
    if (const auto entwurf = TRY(werkzeuge::aehnlicher_entwurf(gang, leser.store(), argumente))) {
      was = "einen Entwurf";
      nummer = entwurf->id;
    }
  }
  if (was.empty()) return std::nullopt;
  return Json::object(
      {{"ausgefuehrt", false},
       {"fehler", "Dazu gibt es schon " + was +
                      ". Ist das eine neue Fassung davon, rufe noch einmal auf und gib im Argument "
                      "ersetzt \"" +
                      nummer + "\" an. Ist es etwas anderes, rufe noch einmal genauso auf."},
       {"grund", "Dazu gibt es schon " + was + "."}});
}

}  // namespace tamrek::mitarbeiter
