#include "shell/mitarbeiter/protokoll.h"

#include <algorithm>

#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/ortszeit.h"
#include "shell/mitarbeiter/gruppen.h"
#include "shell/mitarbeiter/vorenthalten.h"
#include "shell/werkzeuge/anhang.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "store/einblick.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Werkzeug;

namespace {

constexpr size_t laengste_angabe = 20'000,  // characters: the page loads them with each look at the chat
    laengster_titel = 120;                  // … and the model reads a hundred of them

struct Eintragung {
  std::string_view werkzeug;
  std::string was;
  Json argumente;
  std::string grund = {};    // "": it has happened
  std::string hinweis = {};  // what the tool can't do of what he may expect
  std::string zurueck = {};  // see `weg_zurueck`
};

Result<void> eintragen(Gang& gang, const Eintragung& eintragung, const std::string& was_fuer_modell) {
  const bool getan = eintragung.grund.empty();
  const std::string was = was_fuer_modell.empty() ? "" : " „" + was_fuer_modell + "“";
  const Json text = Json::object(
      {{"argumente", eintragung.argumente},
       {"grund", getan ? Json() : Json(eintragung.grund)},
       {"hinweis", eintragung.hinweis.empty() ? Json() : Json(eintragung.hinweis)},
       {"vermerk", std::string(eintragung.werkzeug) + was + ": " +
                       (getan ? "ausgeführt" : "nicht ausgeführt. " + eintragung.grund) + eintragung.zurueck},
       {"was", eintragung.was},
       {"werkzeug", eintragung.werkzeug}});
  return gang.speicher.sagen(gang.id, "aktion", text.write(), now_ms());
}

// Of a note: it tells what a company system was asked.
#define BEFRAGT \
  "(json_extract(text,'$.werkzeug') LIKE 'anbindung.%' AND json_extract(text,'$.grund') IS NULL)"

// The answer may say otherwise, and nobody can tell from its words. So it stands below every one, and is
// short: that nothing was changed, and how many cards wait for a yes.
Result<void> stand_der_dinge(Gang& gang, bool geaendert) {
  const int64_t offene = TRY(offene_karten(gang.speicher, gang.gespraech));
  if (geaendert && (offene == 0 || !gang.im_chat())) return {};
  const bool befragt = TRY(gang.speicher.db().one<bool>(
      "SELECT EXISTS(SELECT 1 FROM nachrichten WHERE arbeit=? AND rolle='aktion' AND " BEFRAGT ")", gang.id));
  const std::string freigaben = offene == 1 ? "eine Freigabe" : std::to_string(offene) + " Freigaben",
                    nichts =
                        befragt ? "Nichts geändert, nur ein Unternehmenssystem gefragt" : "Nichts geändert",
                    grund = geaendert     ? "Noch offen: " + freigaben
                            : offene == 0 ? nichts
                                          : nichts + ", noch offen: " + freigaben;
  const Json text = Json::object({{"argumente", Json()},
                                  {"grund", grund},
                                  {"vermerk", geaendert ? grund + "." : "Nichts geändert, nichts gesendet."},
                                  {"was", ""},
                                  {"werkzeug", ""}});
  return gang.speicher.sagen(gang.id, "aktion", text.write(), now_ms());
}

// Whether the conversation tells already what became of the job: a note, or a card that was approved. So does
// silence, which claims nothing; only in the chat there is always an answer.
Result<bool> steht_etwas_dahinter(const Gang& gang) {
  // What an earlier part of the job has done stands in the dialogue.
  const Json& dialog = gang.inhalt.dialog;
  for (size_t i = 1; i < dialog.size(); i += 2)
    if (dialog.at(i)["ergebnis"]["status"] == Json(base::text_of(Aktionsstand::erledigt))) return true;
  return TRY(gang.speicher.db().one<bool>(
      "SELECT EXISTS(SELECT 1 FROM nachrichten WHERE arbeit=?1 AND rolle='aktion' AND "
      "json_extract(text,'$.werkzeug')!='' AND NOT " BEFRAGT
      ") OR EXISTS(SELECT 1 FROM aktionen WHERE arbeit=?1 AND status NOT IN (?2,?3)) OR NOT (?4 OR "
      "EXISTS(SELECT 1 FROM nachrichten "
      "WHERE arbeit=?1 AND rolle='assistent'))",
      gang.id, Aktionsstand::nicht_ausgefuehrt, Aktionsstand::abgelehnt, gang.im_chat()));
}

// The title of the entry that a call names by its id; "" when there is none.
Result<std::string> titel_von(const Gang& gang, const Werkzeug* werkzeug, const Json& argumente) {
  const std::string kennung(base::trim(argumente["kennung"].text_or()));
  if (!werkzeug || !werkzeug->ziel || kennung.empty()) return std::string();
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis));
  return TRY(einblick.titel(*werkzeug->ziel, argumente["konto"].text_or(), kennung)).value_or("");
}

// Where an entry lies that a call files elsewhere.
Result<std::optional<std::string>> bisheriger_ordner(const Gang& gang, const Werkzeug& werkzeug,
                                                     const Json& argumente) {
  if (!werkzeug.ziel || werkzeug.ordner_ist_pfad || !argumente["ordner"].text() ||
      !argumente["_vemraBisher"].is_object())
    return std::nullopt;
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis));
  return TRY(einblick.ordner(*werkzeug.ziel, {argumente["konto"].text_or(), argumente["kennung"].text_or()}));
}

// Also what a text has taken the place of, which lies in an object of its own.
Json gekuerzt(const Json& angaben, size_t laenge) {
  Json kurze = Json::object();
  for (const auto& [name, wert] : angaben.members()) {
    if (name == "_vemraStand") continue;
    const std::string text = wert.text_or();
    const std::string_view anfang = base::first_chars(text, laenge);
    kurze.set(name, wert.is_object()              ? gekuerzt(wert, laenge)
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
  const Werkzeug* werkzeug = nullptr;
  Json argumente;
  std::string absage;  // of a refusal
  std::string grund;   // … as the user has to read it

  std::string kennung() const { return std::string(base::trim(argumente["kennung"].text_or())); }
  // All that the page has to know of a call that came to nothing: whether it was about something new. What is
  // done already can't be.
  Json anlass() const {
    const bool neu = kennung().empty() && argumente["erledigt"] != Json(true);
    return neu ? Json::object() : Json::object({{"kennung", "?"}});
  }
};

// Reasons that name an argument, as in „beginnMs", another tool or a list to hand over tell the model how to
// call it better.
std::string fuer_menschen(const Werkzeug& werkzeug, const std::string& grund) {
  if (grund.starts_with(werkzeuge::schon_da))
    return "Diese Datei gibt es schon: " + grund.substr(werkzeuge::schon_da.size());
  const auto nennt = [&](std::string_view feld) { return grund.contains("„" + std::string(feld) + "\""); };
  const bool technisch = grund.contains("[{") || nennt("ersetzt") ||
                         std::ranges::any_of(werkzeug.argumente, nennt, &werkzeuge::Argument::name) ||
                         std::ranges::any_of(werkzeuge::katalog(), [&](const Werkzeug& jedes) {
                           return grund.contains(jedes.name);
                         });
  return technisch ? "Vemra hat dazu falsche Angaben gemacht." : grund;
}

std::vector<Versuch> schreibversuche(const Gang& gang) {
  std::vector<Versuch> alle;
  const Json& dialog = gang.inhalt.dialog;
  for (size_t i = 0; i + 1 < dialog.size(); i += 2) {
    const Werkzeug* werkzeug = werkzeuge::finden(gang.state, dialog.at(i)["werkzeug"].text_or());
    if (!werkzeug || werkzeug->liest()) continue;
    const Json& ergebnis = dialog.at(i + 1)["ergebnis"];
    Versuch versuch{.werkzeug = werkzeug, .argumente = dialog.at(i)["argumente"]};
    if (ergebnis["ausgefuehrt"] == Json(false)) {
      versuch.absage = ergebnis["fehler"].text_or("Unbekannter Grund.");
      versuch.grund = ergebnis["grund"].text_or(fuer_menschen(*werkzeug, versuch.absage));
      for (const std::string_view feld : {"kennung", "ordner", "quelle"})
        if (const std::string id(base::trim(versuch.argumente[feld].text_or()));
            !id.empty() && !(feld == "ordner" && werkzeug->ordner_ist_pfad))
          versuch.grund = base::replace_all(versuch.grund, ": " + id, ".");
    }
    alle.push_back(std::move(versuch));
  }
  return alle;
}

// Whether the later call was another attempt at the same. Models correct ids and times, and seldom names.
bool selbes_vorhaben(const Versuch& frueher, const std::string& titel, const Versuch& spaeter) {
  if (frueher.werkzeug != spaeter.werkzeug)  // the refusal may say which one to take instead
    return frueher.absage.contains(spaeter.werkzeug->name) && spaeter.grund.empty();
  if (!frueher.kennung().empty() && !spaeter.kennung().empty()) {
    if (frueher.kennung() == spaeter.kennung()) return true;
    if (!titel.empty()) return false;  // two entries that both are there
  }
  const std::string a = base::lower(sache(frueher.argumente)), b = base::lower(sache(spaeter.argumente));
  return a.contains(b) || b.contains(a);
}

}  // namespace

std::string weg_zurueck(const Json& benannte, const Json& ergebnis, size_t zeichen) {
  std::string weg;
  for (const Json* kennung : {&ergebnis["kennung"], &ergebnis["entwurf"], &benannte["kennung"]})
    if (weg.empty() && !base::blank(kennung->text_or())) weg = ", Kennung " + kennung->text_or();
  Json werte = benannte["_vemraBisher"];
  if (werte.size() == 0) return weg;
  // The days of an appointment that still lasts whole days are no times.
  if (const Json* tage = benannte.find("ganztaegig"); tage && !werte.find("ganztaegig"))
    werte.set("ganztaegig", *tage);
  return weg + ", davor " + mit_ortszeiten(gekuerzt(werte, zeichen)).write();
}

Json benannt(Gang& gang, const Werkzeug& werkzeug, Json argumente) {
  // Without the names the ids have to do.
  (void)werkzeuge::benennen({.state = gang.state, .gang = &gang}, werkzeug, argumente, /*frisch=*/false);
  if (const auto woher = bisheriger_ordner(gang, werkzeug, argumente); woher && *woher) {
    Json bisher = argumente["_vemraBisher"];
    argumente.set("_vemraBisher", bisher.set("ordner", **woher));
  }
  return gekuerzt(argumente, laengste_angabe);
}

Result<void> getanes_zeigen(Gang& gang, std::string_view werkzeug, const Json& benannte,
                            const Json& ergebnis) {
  const std::string was = sache(benannte);
  return eintragen(gang,
                   {.werkzeug = werkzeug,
                    .was = was,
                    .argumente = benannte,
                    .hinweis = ergebnis["eingereiht"] == Json(true) ? "" : ergebnis["hinweis"].text_or(),
                    .zurueck = weg_zurueck(benannte, ergebnis, laengster_titel)},
                   was);
}
Result<void> ungetanes_zeigen(Gang& gang, std::string_view werkzeug, const Json& benannte,
                              const std::string& grund) {
  const std::string was = sache(benannte);
  return eintragen(gang, {.werkzeug = werkzeug, .was = was, .argumente = benannte, .grund = grund}, was);
}

namespace {

std::string worte(const Json& wert) {
  if (wert.is_null() || wert.text()) return wert.text_or();
  if (!wert.is_list() && !wert.is_object()) return wert.write();
  std::vector<std::string> alle;
  for (size_t i = 0; wert.is_list() && i < wert.size(); ++i) alle.push_back(worte(wert.at(i)));
  if (wert.is_object())
    for (const auto& [name, teil] : wert.members())
      if (!name.starts_with("_vemra")) alle.push_back(worte(teil));
  std::erase(alle, "");
  return base::join(alle, ", ");
}

class Fachquellen : public Quellenleser {
public:
  explicit Fachquellen(Gang& gang) : gang_(gang), leser_(anbindungen_leser(gang.state.datenverzeichnis)) {}

  Result<std::string> abdruck(const Fachreferenz& referenz) override { return leser_->abdruck(referenz); }
  Result<Json> lesen(const Fachreferenz& referenz, const std::string& abdruck) override {
    Json argumente = referenz.argumente;
    argumente.set("_vemraAnbindungStand", abdruck);  // they are that system's own, for the page as well
    TRY(befragtes_zeigen(gang_, "anbindung." + referenz.anbindung + "." + referenz.werkzeug, argumente));
    return leser_->lesen(referenz, abdruck);
  }

private:
  Gang& gang_;
  const std::unique_ptr<Quellenleser> leser_;
};

}  // namespace

Result<void> befragtes_zeigen(Gang& gang, std::string_view werkzeug, const Json& argumente) {
  const std::string alle = base::collapse_space(worte(argumente)),
                    anfang(base::first_chars(alle, laengster_titel));
  return eintragen(gang, {.werkzeug = werkzeug, .was = alle, .argumente = argumente},
                   anfang.size() < alle.size() ? anfang + " …" : alle);
}

std::unique_ptr<Quellenleser> fachquellen(Gang& gang) {
  return std::make_unique<Fachquellen>(gang);
}

Result<Json> taten(const Gang& gang) {
  Json liste = Json::list();
  for (const Aktion& jede : TRY(gang.speicher.aktionen(gang.gespraech, /*nebenher=*/true))) {
    const auto behalten = gang.speicher.db().first<bool>(
        "SELECT coalesce(json_extract(b.inhalt,'$.bereinigt'),0)=0 FROM aktionen a JOIN arbeit b ON "
        "b.id=a.arbeit WHERE a.id=?",
        jede.id);
    if (!behalten || !behalten->value_or(false)) continue;
    std::string was = sache(jede.argumente);
    if (was.empty()) was = TRY(titel_von(gang, werkzeuge::finden(gang.state, jede.werkzeug), jede.argumente));
    if (was.empty()) was = TRY(titel_damals(gang, jede.id));
    Json tat = Json::object({{"konto", jede.argumente["konto"].text_or()},
                             {"status", base::text_of(jede.status)},
                             {"was", base::first_chars(was, laengster_titel)},
                             {"werkzeug", jede.werkzeug},
                             {"zeit", ortszeit(jede.zeit)}});
    if (const Json* empfaenger = jede.argumente.find("_vemraEmpfaenger"))
      tat.set("benachrichtigt", jede.status == Aktionsstand::erledigt ? *empfaenger : Json::list());
    if (jede.status != Aktionsstand::erledigt && jede.ergebnis.text())
      tat.set("grund", base::first_chars(*jede.ergebnis.text(), laengster_titel));
    liste.push_back(std::move(tat));
  }
  return TRY(erlaubtes(gang, Json::object(), liste));
}

Result<void> bilanz_zeigen(Gang& gang) {
  const std::vector<Versuch> alle = schreibversuche(gang);
  for (auto versuch = alle.begin(); versuch != alle.end(); ++versuch) {
    if (versuch->grund.empty()) continue;
    const std::string titel = TRY(titel_von(gang, versuch->werkzeug, versuch->argumente)),
                      genannt = sache(versuch->argumente);
    if (std::any_of(versuch + 1, alle.end(),
                    [&](const Versuch& spaeter) { return selbes_vorhaben(*versuch, titel, spaeter); }))
      continue;
    // An entry's title may come from a mailbox that is not for the model.
    TRY(eintragen(gang,
                  {.werkzeug = versuch->werkzeug->name,
                   .was = titel.empty() ? genannt : titel,
                   .argumente = versuch->anlass(),
                   .grund = versuch->grund},
                  genannt));
  }
  return stand_der_dinge(gang, TRY(steht_etwas_dahinter(gang)));
}

}  // namespace tamrek::mitarbeiter
