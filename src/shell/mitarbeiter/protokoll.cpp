#include "shell/mitarbeiter/protokoll.h"

#include <algorithm>
#include <span>

#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/ortszeit.h"
#include "mitarbeiter/worte.h"
#include "shell/mitarbeiter/beauftragt.h"
#include "shell/mitarbeiter/gruppen.h"
#include "shell/mitarbeiter/vorenthalten.h"
#include "shell/werkzeuge/anhang.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "store/einblick.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Werkzeug;

namespace {

constexpr size_t laengste_angabe = 2'000,  // characters: the page loads them with each look at the chat
    laengster_titel = 120;                 // … and the model reads a hundred of them

struct Eintragung {
  std::string_view werkzeug;
  std::string was;
  Json argumente;
  std::string grund;  // "": it has happened
};

Result<void> eintragen(Gang& gang, const Eintragung& eintragung, const std::string& was_fuer_modell) {
  const bool getan = eintragung.grund.empty();
  std::string vermerk(eintragung.werkzeug);
  if (!was_fuer_modell.empty()) vermerk += " „" + was_fuer_modell + "“";
  vermerk += (vermerk.empty() ? "" : ": ") + (getan ? "ausgeführt" : "nicht ausgeführt. " + eintragung.grund);
  const Json text = Json::object({{"argumente", eintragung.argumente},
                                  {"grund", getan ? Json() : Json(eintragung.grund)},
                                  {"vermerk", vermerk},
                                  {"was", eintragung.was},
                                  {"werkzeug", eintragung.werkzeug}});
  Speicher& speicher = gang.speicher;
  TRY(
      speicher.db().run("INSERT INTO nachrichten(rolle,text,zeit,gespraech,arbeit,frage) "
                        "VALUES('aktion',?,?,?,?,?)",
                        text.write(), now_ms(), speicher.gespraech, gang.id, speicher.frage));
  return {};
}

// The title of the entry that a call names by its id; "" when there is none.
Result<std::string> titel_von(const Gang& gang, const Werkzeug* werkzeug, const Json& argumente) {
  const std::string kennung(base::trim(argumente["kennung"].text_or()));
  if (!werkzeug || !werkzeug->ziel || kennung.empty()) return std::string();
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis));
  return TRY(einblick.titel(*werkzeug->ziel, argumente["konto"].text_or(), kennung)).value_or("");
}

// Also what a text has taken the place of, which lies in an object of its own.
Json gekuerzt(const Json& angaben) {
  Json kurze = Json::object();
  for (const auto& [name, wert] : angaben.members()) {
    if (name == "_vemraStand") continue;
    const std::string text = wert.text_or();
    const std::string_view anfang = base::first_chars(text, laengste_angabe);
    kurze.set(name, wert.is_object()              ? gekuerzt(wert)
                    : anfang.size() < text.size() ? Json(std::string(anfang) + " …")
                                                  : wert);
  }
  return kurze;
}

// … as the chat has told it. Mail that was moved has another id since then.
Result<std::string> titel_damals(const Gang& gang, int64_t aktion) {
  const auto titel = TRY(gang.speicher.db().first<std::string>(
      "SELECT json_extract(n.text,'$.was') FROM aktionen a JOIN nachrichten n ON n.arbeit=a.arbeit WHERE "
      "a.id=? AND n.rolle='aktion' AND CASE WHEN json_valid(n.text) AND json_valid(a.argumente) THEN "
      "json_extract(n.text,'$.werkzeug')=a.werkzeug AND json_extract(n.text,'$.argumente.kennung')="
      "json_extract(a.argumente,'$.kennung') END",
      aktion));
  return titel.value_or("");
}

// ---- what was refused

struct Versuch {
  const Werkzeug* werkzeug = nullptr;  // null pointer: there is none of that name
  std::string name;
  Json argumente;
  std::string grund;        // of a refusal
  std::string nutzergrund;  // … as the user has to read it
  bool hat_karte = false;   // it says already that this hasn't happened

  std::string kennung() const { return std::string(base::trim(argumente["kennung"].text_or())); }
  // All that the page has to know of a call that came to nothing: whether it was about something new. What is
  // done already can't be.
  Json anlass() const {
    const bool neu = kennung().empty() && argumente["erledigt"] != Json(true);
    return neu ? Json::object() : Json::object({{"kennung", "?"}});
  }
};

// Of a tool that doesn't exist only its name tells whether it was to change something.
bool klingt_lesend(std::string_view name) {
  static constexpr std::string_view worte[] = {"such",  "find", "les",  "list",   "zeig",   "hol",  "termine",
                                               "stand", "get",  "read", "search", "abfrag", "pruef"};
  const std::string letztes = base::lower(name.substr(name.rfind('.') + 1));
  return std::ranges::any_of(worte, [&](std::string_view wort) { return letztes.contains(wort); });
}

// Reasons that name an argument, as in „beginnMs", another tool or a list to hand over tell the model how to
// call it better.
std::string fuer_menschen(const Werkzeug& werkzeug, const std::string& grund) {
  if (grund.starts_with(werkzeuge::schon_da))
    return "Diese Datei gibt es schon: " + grund.substr(werkzeuge::schon_da.size());
  const bool technisch =
      grund.contains("[{") ||
      std::ranges::any_of(
          werkzeug.argumente,
          [&](const auto& jedes) { return grund.contains("„" + std::string(jedes.name) + "\""); }) ||
      std::ranges::any_of(werkzeuge::katalog(),
                          [&](const Werkzeug& jedes) { return grund.contains(jedes.name); });
  return technisch ? "Vemra hat dazu falsche Angaben gemacht." : grund;
}

std::vector<Versuch> schreibversuche(const Gang& gang) {
  std::vector<Versuch> alle;
  const Json& dialog = gang.inhalt["dialog"];
  for (size_t i = 0; dialog.is_list() && i + 1 < dialog.size(); ++i) {
    const std::string* name = dialog.at(i)["werkzeug"].text();
    if (!name || *name == zeigen) continue;
    const Werkzeug* werkzeug = werkzeuge::finden(gang.state, *name);
    if (werkzeug ? werkzeug->liest() : klingt_lesend(*name)) continue;
    const Json& ergebnis = dialog.at(i + 1)["ergebnis"];
    Versuch versuch{.werkzeug = werkzeug, .name = *name, .argumente = dialog.at(i)["argumente"]};
    if (ergebnis["ausgefuehrt"] == Json(false)) {
      versuch.grund = ergebnis["fehler"].text_or("Unbekannter Grund.");
      versuch.nutzergrund = werkzeug ? fuer_menschen(*werkzeug, versuch.grund) : "Das kann Vemra nicht.";
      if (const std::string kennung = versuch.kennung(); !kennung.empty())
        versuch.nutzergrund = base::replace_all(versuch.nutzergrund, ": " + kennung, ".");
    } else if (ergebnis["abgelehnt"] == Json(true) || ergebnis["status"] == Json("freigabe")) {
      versuch.hat_karte = true;
      versuch.grund = versuch.nutzergrund = ergebnis["abgelehnt"] == Json(true)
                                                ? "Du hast das abgelehnt."
                                                : "Das wartet noch auf deine Freigabe.";
    }
    alle.push_back(std::move(versuch));
  }
  return alle;
}

// "Ist gelöscht." An answer that tells at length what others have done says it, too, but not at once. "Wurde
// gelöscht" may tell of them as well, unless the order was to delete.
bool meldet_vollzug(std::string_view antwort, std::string_view auftrag) {
  static constexpr std::string_view vollzogen[] = {
      "angelegt",       "eingetragen",   "gelöscht",   "gesendet",   "verschickt",  "geschickt",
      "verschoben",     "gespeichert",   "abgehakt",   "markiert",   "gemerkt",     "notiert",
      "geändert",       "erledigt",      "abgesagt",   "zugesagt",   "archiviert",  "abgelegt",
      "aktualisiert",   "ergänzt",       "vergessen",  "pausiert",   "eingestellt", "entfernt",
      "eingeschaltet",  "ausgeschaltet", "raus",       "erstellt",   "hinzugefügt", "versendet",
      "versandt",       "abgeschickt",   "eingeladen", "informiert", "beantwortet", "geantwortet",
      "eingerichtet",   "umbenannt",     "vorgemerkt", "übernommen", "einsortiert", "aufgeräumt",
      "weitergeleitet", "eingereiht",    "done",       "added",      "created",     "sent",
      "deleted",        "moved",         "saved",      "scheduled",  "updated",     "invited"};
  // "Petra hat ein Angebot erstellt" is about her.
  static constexpr std::string_view doch_nicht[] = {"nicht",  "kein", "keine", "keinen",
                                                    "nichts", "noch", "hat",   "haben"};
  const auto alle = saetze(antwort);
  if (alle.empty() || base::trim_end(alle.front()).ends_with('?')) return false;
  const auto erster = worte(alle.front()), verlangt = worte(auftrag);
  const auto sagt = [&](std::span<const std::string_view> eines) {
    return std::ranges::any_of(erster,
                               [&](const std::string& wort) { return std::ranges::count(eines, wort) != 0; });
  };
  if (erster.size() > 12 || !sagt(vollzogen) || sagt(doch_nicht)) return false;
  if (std::ranges::count(erster, "wurde") == 0) return true;
  // "Leg" and "angelegt", "trag" and "eingetragen".
  return std::ranges::any_of(verlangt, [&](const std::string& verb) {
    return base::char_count(verb) >= 3 && std::ranges::any_of(erster, [&](const std::string& wort) {
             return wort != verb && wort.contains(verb) && std::ranges::count(vollzogen, wort) != 0;
           });
  });
}

// "Wirst du mich morgen erinnern?", and not "Kannst du mich morgen erinnern?"
bool fragt_nur(std::string_view auftrag) {
  static constexpr std::string_view bitten[] = {"kannst", "könntest", "würdest", "magst", "bitte"};
  const auto gesagt = worte(auftrag);
  return base::trim_end(auftrag).ends_with('?') && !gesagt.empty() &&
         std::ranges::count(bitten, gesagt.front()) == 0;
}

// Whether the later call was another attempt at the same. Models correct ids and times, and seldom names.
bool selbes_vorhaben(const Versuch& frueher, const std::string& titel, const Versuch& spaeter) {
  if (frueher.werkzeug && frueher.name != spaeter.name)  // the refusal may say which one to take instead
    return frueher.grund.contains(spaeter.name) && spaeter.grund.empty();
  if (!frueher.kennung().empty() && !spaeter.kennung().empty()) {
    if (frueher.kennung() == spaeter.kennung()) return true;
    if (!titel.empty()) return false;  // two entries that both are there
  }
  const std::string a = base::lower(sache(frueher.argumente)), b = base::lower(sache(spaeter.argumente));
  return a.contains(b) || b.contains(a);
}

}  // namespace

Json benannt(Gang& gang, const Werkzeug& werkzeug, Json argumente) {
  // Without the names the ids have to do.
  (void)werkzeuge::benennen({.state = gang.state, .gang = &gang}, werkzeug, argumente, /*frisch=*/false);
  return gekuerzt(argumente);
}

Result<void> getanes_zeigen(Gang& gang, std::string_view werkzeug, const Json& benannte,
                            const Json& ergebnis) {
  const std::string was = sache(benannte);
  if (ergebnis["bereitsVorhanden"] != Json(true))
    return eintragen(gang, {.werkzeug = werkzeug, .was = was, .argumente = benannte, .grund = ""}, was);
  // What comes again and again finds its task there each time, and nobody has asked for another.
  if (!gang.im_chat()) return {};
  return eintragen(
      gang, {.werkzeug = werkzeug, .was = was, .argumente = Json::object(), .grund = "Das gibt es schon."},
      was);
}

Result<Json> taten(const Gang& gang) {
  Json liste = Json::list();
  for (const Aktion& jede : TRY(gang.speicher.aktionen(/*nebenher=*/true))) {
    const auto behalten = gang.speicher.db().first<bool>(
        "SELECT coalesce(json_extract(b.inhalt,'$.bereinigt'),0)=0 FROM aktionen a JOIN arbeit b ON "
        "b.id=a.arbeit WHERE a.id=?",
        jede.id);
    if (!behalten || !behalten->value_or(false)) continue;
    std::string was = sache(jede.argumente);
    if (was.empty()) was = TRY(titel_von(gang, werkzeuge::finden(gang.state, jede.werkzeug), jede.argumente));
    if (was.empty()) was = TRY(titel_damals(gang, jede.id));
    Json tat = Json::object({{"konto", jede.argumente["konto"].text_or()},
                             {"status", jede.status},
                             {"was", base::first_chars(was, laengster_titel)},
                             {"werkzeug", jede.werkzeug},
                             {"zeit", ortszeit(jede.zeit)}});
    if (jede.status != "erledigt" && jede.ergebnis.text())
      tat.set("grund", base::first_chars(*jede.ergebnis.text(), laengster_titel));
    liste.push_back(std::move(tat));
  }
  return TRY(erlaubtes(gang, Json::object(), liste));
}

Result<void> verweigertes_zeigen(Gang& gang, std::string_view antwort) {
  const std::vector<Versuch> alle = schreibversuche(gang);
  const std::string auftrag = gang.inhalt["text"].text_or();
  const bool vollzogen = meldet_vollzug(antwort, auftrag);
  const auto nichts_getan = [&](std::string grund) {
    return eintragen(gang, {.werkzeug = "", .was = "", .argumente = {}, .grund = std::move(grund)}, "");
  };
  if (alle.empty() && gang.im_chat()) {
    // Whoever relies on "Mach ich" misses what he wanted to be reminded of.
    if (will_geweckt_werden(auftrag) && !fragt_nur(auftrag) && !base::blank(antwort) &&
        !antwort.contains('?'))
      return nichts_getan("Erinnert wird nur an Termine, und es wurde keiner angelegt.");
    if (vollzogen && verlangt_aenderung(auftrag)) return nichts_getan("Vemra hat dafür nichts getan.");
  }
  const std::string gesagt = base::collapse_space(antwort);
  for (auto versuch = alle.begin(); versuch != alle.end(); ++versuch) {
    if (versuch->grund.empty() || gesagt.contains(base::collapse_space(versuch->grund)) ||
        (versuch->hat_karte && !vollzogen))
      continue;
    const std::string titel = TRY(titel_von(gang, versuch->werkzeug, versuch->argumente)),
                      genannt = sache(versuch->argumente);
    if (std::any_of(versuch + 1, alle.end(),
                    [&](const Versuch& spaeter) { return selbes_vorhaben(*versuch, titel, spaeter); }))
      continue;
    // An entry's title may come from a mailbox that is not for the model.
    TRY(eintragen(gang,
                  {.werkzeug = versuch->name,
                   .was = titel.empty() ? genannt : titel,
                   .argumente = versuch->anlass(),
                   .grund = versuch->nutzergrund},
                  genannt));
  }
  return {};
}

}  // namespace tamrek::mitarbeiter
