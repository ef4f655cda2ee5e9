#include "shell/mitarbeiter/ausfuehrung.h"

#include <algorithm>

#include "app/anbindungen/anbindungen.h"
#include "app/leser.h"
#include "base/shutdown.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/texte.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/kontext.h"
#include "mitarbeiter/ortszeit.h"
#include "shell/mitarbeiter/gruppen.h"
#include "shell/mitarbeiter/katalog.h"
#include "shell/mitarbeiter/lage.h"
#include "shell/mitarbeiter/protokoll.h"
#include "shell/mitarbeiter/scheitern.h"
#include "shell/mitarbeiter/vorenthalten.h"
#include "shell/werkzeuge/vorbereiten.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Kreis;
using werkzeuge::Werkzeug;
using werkzeuge::Ziel;

Result<void> melden(Gang& gang, std::string_view text) {
  if (base::blank(text)) return {};
  return gang.speicher.sagen(gang.id, "assistent", ohne_zustimmungen(std::string(text)), now_ms());
}

Result<std::string> auftragsworte(const Gang& gang) {
  if (gang.im_chat()) return gang.inhalt.text;
  std::string worte = gang.inhalt.anlass;
  for (const Wissen& jedes : TRY(gang.speicher.wissen(gang.gespraech)))
    if (jedes.art == "regel") worte += " " + jedes.text;
  return worte;
}

namespace {

constexpr size_t ergebnis_zeichen = 24'000, fortschritt_zeichen = 2'000;

Json ohne(const Json& objekt, std::string_view weg) {
  Json rest = Json::object();
  for (const auto& [name, wert] : objekt.members())
    if (name != weg) rest.set(name, wert);
  return rest;
}

// A call as it is recorded, shown and carried out.
struct Aufruf {
  std::string name;
  Json argumente;
  const Werkzeug* werkzeug = nullptr;  // null pointer: there is none of that name for the assistant
};

Aufruf aufruf_von(const AppState& state, std::string name, Json argumente) {
  const Werkzeug* werkzeug = werkzeuge::finden(state, name);
  if (werkzeug && urteilen(rufer(), *werkzeug, argumente).entscheid == werkzeuge::Entscheid::nein)
    werkzeug = nullptr;
  return {std::move(name), std::move(argumente), werkzeug};
}

werkzeuge::Ruf ruf(Gang& gang, const Aufruf& aufruf) {
  return {.state = gang.state, .gang = &gang, .name = aufruf.name};
}

bool schon_gehoert(const Json& dialog, const Aufruf& aufruf, const Json& ergebnis) {
  for (size_t i = 1; i < dialog.size(); ++i)
    if (dialog.at(i)["ergebnis"] == ergebnis && dialog.at(i - 1)["werkzeug"] == Json(aufruf.name) &&
        dialog.at(i - 1)["argumente"] == aufruf.argumente)
      return true;
  return false;
}

// The next step goes on with this result. A model that learns nothing new by it again and again would do so
// until the job's limit.
Result<void> weiter(Gang& gang, const Aufruf& aufruf, Json ergebnis, bool gelungen = true) {
  Auftrag& inhalt = gang.inhalt;
  inhalt.stillstand = gelungen && !schon_gehoert(inhalt.dialog, aufruf, ergebnis) ? 0 : inhalt.stillstand + 1;
  if (inhalt.stillstand >= 5)
    return std::unexpected(
        "Die KI kam nicht weiter: Sie hat immer wieder dasselbe versucht. Was bis dahin getan ist, steht "
        "darüber.");
  inhalt.dialog.push_back(Json::object({{"werkzeug", aufruf.name}, {"argumente", aufruf.argumente}}));
  inhalt.dialog.push_back(Json::object({{"ergebnis", std::move(ergebnis)}}));
  inhalt.bereitMs = 0;
  inhalt.serverversuche = 0;
  return gang.speicher.fortsetzen(gang.id, gang.inhalt);
}

bool legt_aufgabe_an(const Aufruf& aufruf) {
  return aufruf.werkzeug->ziel == Ziel::aufgabe && aufruf.werkzeug->macht_neues(aufruf.argumente);
}

std::string ohne_punkt(std::string satz) {
  if (satz.ends_with('.')) satz.pop_back();
  return satz;
}

// Models put the "Z" of UTC behind a time out of habit, and the appointment would be an hour or two late. At
// midnight it stands for whole days.
std::optional<std::string_view> in_weltzeit(const Aufruf& aufruf) {
  if (aufruf.werkzeug->liest() || aufruf.werkzeug->ziel != Ziel::termin) return std::nullopt;
  const std::string beginn = aufruf.argumente["beginnMs"].text_or(aufruf.argumente["endeMs"].text_or());
  if (!beginn.contains('T') || beginn.contains("T00:00") || !beginn.ends_with('Z')) return std::nullopt;
  return "„beginnMs\" und „endeMs\" sind Ortszeiten, JJJJ-MM-TTTHH:MM ohne Z. Meint der Nutzer eine andere "
         "Zeitzone, rechne mit zeit.umrechnen um.";
}

// New entries carry a mark that is looked for before they are made, so asking for the same one again makes no
// second one.
bool darf_wiederholt_werden(const Aufruf& aufruf) {
  const auto ziel = aufruf.werkzeug->ziel;
  return aufruf.werkzeug->macht_neues(aufruf.argumente) &&
         (ziel == Ziel::aufgabe || ziel == Ziel::notiz || ziel == Ziel::kontakt);
}

// ---- carrying it out

// What comes again and again, a reminder or the news of a day, makes the same task each time. This is the one
// that is there already, as an answer. Where the user asks for a task he gets it, whatever others are called.
tamrek::Result<std::optional<Json>> doppelte_aufgabe(const Gang& gang, const Json& argumente) {
  const std::string konto = argumente["konto"].text_or();
  if (konto.empty()) return std::unexpected("Kein Konto gewählt.");
  auto einblick = tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis);
  if (!einblick) return std::unexpected(einblick.error().meldung());
  const auto kennung =
      einblick->gleiche_aufgabe(konto, argumente["quelle"].text_or(), argumente["titel"].text_or());
  if (!kennung) return std::unexpected(kennung.error().meldung());
  if (!*kennung) return std::nullopt;
  return Json::object(
      {{"kennung", **kennung}, {"bereitsVorhanden", true}, {"hinweis", "Keine doppelte Aufgabe angelegt."}});
}

// The tool that changes what this one makes.
std::string aenderndes(const Werkzeug& werkzeug) {
  return std::string(werkzeug.ziel == Ziel::termin ? "kalender.speichern" : werkzeug.name);
}

// Models call twice for one entry, and say more or less of it the second time. Where both may be true of it,
// it is the one that this job has made already: the answer to the second call.
std::optional<Json> schon_angelegt(const Json& dialog, const Aufruf& aufruf) {
  const Werkzeug& werkzeug = *aufruf.werkzeug;
  for (size_t i = 0; werkzeug.macht_neues(aufruf.argumente) && i + 1 < dialog.size(); i += 2) {
    const Json& frueher = dialog.at(i)["argumente"];
    const Json ergebnis = Json::parse(dialog.at(i + 1)["ergebnis"].text_or()).value_or(Json());
    const std::string* kennung = ergebnis["kennung"].text();
    if (!kennung || dialog.at(i)["werkzeug"] != Json(aufruf.name) || !werkzeug.macht_neues(frueher)) continue;
    bool ein_anderer = false, sagt_mehr = false;
    for (const auto& [name, wert] : aufruf.argumente.members()) {
      const Json* damals = frueher.find(name);
      if (name.starts_with("_vemra") || (damals && *damals == wert)) continue;
      // How long it takes may have been left open.
      (damals && name != "endeMs" ? ein_anderer : sagt_mehr) = true;
    }
    if (ein_anderer) continue;
    if (!sagt_mehr)
      return Json::object({{"status", base::text_of(Aktionsstand::erledigt)}, {"ergebnis", ergebnis}});
    return Json::object({{"ausgefuehrt", false},
                         {"fehler", "Das hast du für diesen Auftrag schon angelegt, Kennung " + *kennung +
                                        ". Was daran noch fehlt, ergänze mit " + aenderndes(werkzeug) +
                                        " und dieser Kennung."},
                         {"grund", "Es gibt den Eintrag schon, aber nicht mit allen Angaben."}});
  }
  return std::nullopt;
}

struct Angelegtes {
  std::string titel, kennung;
  FIELDS(titel, kennung)
};

// "No, at half past ten" changes what the last order has made, and models make another all the same, with
// more or less in its name. The user may as well have asked for a second one, so a model that knows of the
// first and calls again gets it.
Result<std::optional<Json>> eben_angelegt(const Gang& gang, const Aufruf& aufruf) {
  const std::string titel = aufruf.argumente["titel"].text_or();
  if (!gang.im_chat() || titel.empty() || !aufruf.werkzeug->macht_neues(aufruf.argumente))
    return std::nullopt;
  const auto eben = TRY(gang.speicher.db().first<Angelegtes>(
      "SELECT titel,kennung FROM (SELECT id,json_extract(argumente,'$.titel') titel,json_extract(ergebnis,"
      "'$.kennung') kennung FROM aktionen WHERE arbeit=(SELECT max(id) FROM arbeit WHERE gespraech=?1 AND "
      "id<?2 AND art='chat') AND werkzeug=?3 AND status=?4 AND json_valid(argumente) AND "
      "json_valid(ergebnis)) WHERE titel!='' AND typeof(kennung)='text' AND (instr(titel,?5) OR "
      "instr(?5,titel)) ORDER BY id DESC LIMIT 1",
      gang.gespraech, gang.id, aufruf.name, Aktionsstand::erledigt, titel));
  if (!eben) return std::nullopt;
  const Json absage = Json::object(
      {{"ausgefuehrt", false},
       {"fehler", "„" + eben->titel + "“ hast du eben schon angelegt, Kennung " + eben->kennung +
                      ". Hat der Nutzer das nur berichtigt, ändere es mit " + aenderndes(*aufruf.werkzeug) +
                      " und dieser Kennung. Will er einen zweiten Eintrag, rufe noch einmal genauso auf."},
       {"grund", "Einen Eintrag dieses Namens gibt es schon."}});
  const Json& dialog = gang.inhalt.dialog;
  for (size_t i = 1; i < dialog.size(); i += 2)
    if (dialog.at(i)["ergebnis"] == absage) return std::nullopt;
  auto einblick = TRY(tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis));
  const std::string konto = aufruf.argumente["konto"].text_or();
  if (!TRY(einblick.titel(*aufruf.werkzeug->ziel, konto, eben->kennung))) return std::nullopt;
  return absage;
}

struct Ergebnisstand {
  werkzeuge::Ausgang ergebnis;
  bool gestoppt = false;  // before anything happened
};

// `einmalig`: of a letter that goes out once.
Ergebnisstand rufen(Gang& gang, const Aufruf& aufruf, std::string einmalig = {}) {
  bool gestoppt = false;  // while the tool waited for the mailbox or for files
  const auto noch_erlaubt = [&]() -> tamrek::Result<void> {
    const auto abgebrochen = gang.speicher.abgebrochen(gang.id);
    if (!abgebrochen) return std::unexpected(abgebrochen.error().text());
    gestoppt = *abgebrochen || base::shutdown_token().stop_requested();
    if (gestoppt) return std::unexpected("Der Auftrag wurde gestoppt.");
    return {};
  };
  werkzeuge::Ruf ganzer = ruf(gang, aufruf);
  ganzer.noch_erlaubt = noch_erlaubt;
  ganzer.einmalig = std::move(einmalig);
  auto ergebnis = werkzeuge::ausfuehren(ganzer, *aufruf.werkzeug, aufruf.argumente);
  return {std::move(ergebnis), gestoppt};
}

// So that the assistant doesn't take its own work for news.
Result<void> als_gesehen_merken(Speicher& speicher, const Aufruf& aufruf, const Json& ergebnis) {
  const Werkzeug& werkzeug = *aufruf.werkzeug;
  const std::string* kennung = ergebnis["kennung"].text();
  if (werkzeug.ziel && !werkzeug.liest() && kennung)
    TRY(speicher.gesehen(base::text_of(*werkzeug.ziel), aufruf.argumente["konto"].text_or(), *kennung));
  return {};
}

Result<void> quellen_zeigen(Gang& gang, const Aufruf& aufruf, const Json& ergebnis) {
  const Json& quellen = ergebnis["quellen"];
  if (!tamrek_app::anbindungen::ist_werkzeugname(aufruf.name) || !quellen.is_list() || quellen.size() == 0)
    return {};
  Json gezeigte = Json::list();
  for (size_t i = 0; i < quellen.size(); ++i) {
    const Json& jede = quellen.at(i);
    gezeigte.push_back(Json::object({{"titel", jede["titel"]},
                                     {"url", jede["url"]},
                                     {"kennung", jede["kennung"]},
                                     {"stelle", jede["stelle"]}}));
  }
  return gang.speicher.sagen(
      gang.id, "quellen",
      Json::object({{"anbindung", ergebnis["anbindung"]}, {"quellen", std::move(gezeigte)}}).write(),
      now_ms());
}

// Of a busy fortnight all appointments have to be seen. What says nothing about one is left out.
bool sagt_nichts(const Json& termin, std::string_view name, const Json& wert) {
  return termin.find("ganztaegig") && (wert == Json(false) || wert == Json::list() ||
                                       (name == "organisator" && termin["zusage"] == Json(name)));
}

// A page in HTML takes the room of many texts, and tells a model less. What else only the list of mail needs
// says nothing that a letter doesn't say.
Json ohne_seiten(const Json& wert) {
  static constexpr std::string_view fuer_listen[] = {"html", "an", "preview", "initials"};
  if (wert.is_list()) {
    Json liste = Json::list();
    for (size_t i = 0; i < wert.size(); ++i) liste.push_back(ohne_seiten(wert.at(i)));
    return liste;
  }
  if (!wert.is_object()) return wert;
  const bool brief = wert.find("html") && wert.find("body");
  Json neu = Json::object();
  for (const auto& [name, teil] : wert.members())
    if (!sagt_nichts(wert, name, teil) && (!brief || std::ranges::count(fuer_listen, name) == 0))
      neu.set(name, ohne_seiten(teil));
  if (const std::string seite = wert["html"].text_or(); brief && !seite.empty()) {
    Json text(tamrek_core::text_mit_tabellen(seite));
    neu.set("body", wert["body"].is_list() ? Json::list({std::move(text)}) : std::move(text));
  }
  return neu;
}

// Cut off anywhere a text looks as if it were whole.
Json mit_kuerzerem_text(Json ergebnis) {
  const std::string text = ergebnis["text"].text_or();
  if (text.size() < ergebnis_zeichen / 2) return ergebnis;  // something else makes it long
  for (size_t platz = ergebnis_zeichen; platz > 1'000 && ergebnis.write().size() > ergebnis_zeichen;
       platz = platz * 3 / 4)
    ergebnis.set("text", std::string(base::first_chars(text, platz)))
        .set("gekuerzt", "Der Text ist länger, und sein Ende fehlt hier. Sag das dem Nutzer.");
  return ergebnis;
}

Result<void> lesend_ausfuehren(Gang& gang, const Aufruf& aufruf) {
  const auto ausgang = rufen(gang, aufruf);
  if (ausgang.gestoppt) return {};
  Json ergebnis =
      ausgang.ergebnis ? *ausgang.ergebnis : Json::object({{"fehler", ausgang.ergebnis.error().text}});
  if (aufruf.werkzeug->kreis != Kreis::mitarbeiter || aufruf.werkzeug->ziel)
    ergebnis = TRY(erlaubtes(gang, aufruf.argumente, ergebnis));
  if (TRY(liest_fremdes(gang, *aufruf.werkzeug, aufruf.argumente, ergebnis))) gang.inhalt.fremdes = true;
  if (!tamrek_app::anbindungen::ist_werkzeugname(aufruf.name)) ergebnis = ohne_seiten(ergebnis);
  ergebnis = mit_kuerzerem_text(mit_ortszeiten(ergebnis));
  if (Json kuerzer = mit_kuerzeren_listen(ergebnis, ergebnis_zeichen, TRY(auftragsworte(gang)));
      kuerzer.is_object())
    ergebnis = std::move(kuerzer);
  return gang.speicher.db().transaction([&]() -> Result<void> {
    if (TRY(gang.speicher.abgebrochen(gang.id))) return {};
    TRY(quellen_zeigen(gang, aufruf, ergebnis));
    return weiter(gang, aufruf, base::first_chars(ergebnis.write(), ergebnis_zeichen),
                  ausgang.ergebnis.has_value());
  });
}

// A new card for the job that waits for the action. False when that was stopped.
Result<bool> erneut_zeigen(Speicher& speicher, const Aktion& aktion, const Aufruf& aufruf) {
  const auto arbeit = TRY(speicher.db().one<int64_t>("SELECT arbeit FROM aktionen WHERE id=?", aktion.id));
  return speicher.vorschau(arbeit, aufruf.name, aufruf.argumente, now_ms());
}

// What the card has to show today. It fails when what the call is about is gone.
tamrek::Result<Aufruf> neu_vorbereitet(Gang& gang, const Aktion& aktion) {
  Aufruf aufruf = aufruf_von(gang.state, aktion.werkzeug, aktion.argumente);
  if (!aufruf.werkzeug) return std::unexpected("Werkzeug nicht verfügbar.");
  TRY(vorbereiten(ruf(gang, aufruf), *aufruf.werkzeug, aufruf.argumente));
  TRY(benennen(ruf(gang, aufruf), *aufruf.werkzeug, aufruf.argumente));
  return aufruf;
}

// Ends an action of which nothing has happened: with a new card when it would look different by now, else the
// model hears why.
Result<void> nicht_geschehen(Gang& gang, const Aktion& aktion, const std::string& grund) {
  const auto jetzt = neu_vorbereitet(gang, aktion);
  Speicher& speicher = gang.speicher;
  return speicher.db().transaction([&]() -> Result<void> {
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::nicht_ausgefuehrt, grund));
    if (jetzt && jetzt->argumente != aktion.argumente) {
      const std::string was = sache(aktion.argumente);
      TRY(melden(gang, (was.empty() ? "Das" : "„" + was + "“") +
                           " wurde seit der Vorschau geändert. Ich habe nichts ausgeführt; bitte prüfe die "
                           "neue Vorschau."));
      TRY(erneut_zeigen(speicher, aktion, *jetzt));
    } else {
      TRY(speicher.rueckmeldung(aktion.id, Json::object({{"fehler", jetzt ? grund : jetzt.error().text()},
                                                         {"ausgefuehrt", false}})));
    }
    return speicher.beenden(gang.id);
  });
}

// The time for a yes is over, and the user wants to decide all the same.
Result<void> neu_vorlegen(Gang& gang, int64_t nummer) {
  Speicher& speicher = gang.speicher;
  const Aktion aktion = TRY(speicher.freigabe(gang.gespraech, nummer, /*verfallene=*/true));
  const auto jetzt = neu_vorbereitet(gang, aktion);
  if (!jetzt) return std::unexpected(jetzt.error());
  // An invitation of last night may have been for this morning.
  if (jetzt->werkzeug->ziel == Ziel::termin && jetzt->werkzeug->macht_neues(jetzt->argumente) &&
      jetzt->argumente["endeMs"].int64().value_or(0) < now_ms())
    return std::unexpected("Dieser Termin wäre inzwischen vorbei. Bitte nenne eine neue Zeit.");
  return speicher.db().transaction([&]() -> Result<void> {
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::nicht_ausgefuehrt, Json()));
    if (!TRY(erneut_zeigen(speicher, aktion, *jetzt)))
      TRY(melden(gang, "Der Auftrag zu dieser Vorschau wurde gestoppt. Bitte stelle ihn neu."));
    return speicher.beenden(gang.id);
  });
}

// What a call was about, where its failure ends the job: users know their entries, and no tools.
std::string worum(const Json& benannte) {
  const std::string was = sache(benannte);
  return was.empty() ? "Eine Änderung" : "„" + was + "“";
}

// What is done is done, whatever becomes of its record: nobody may take it for a failure and do it again.
Result<void> vermerkt(const Json& benannte, const Result<void>& vermerk) {
  if (vermerk) return {};
  return std::unexpected(
      worum(benannte) +
      ": Die Aktion ist ausgeführt, nur ihr Protokoll ließ sich nicht speichern. Bitte nicht wiederholen. (" +
      vermerk.error().text() + ")");
}

// The record says "laeuft" before anything happens and what came of it together with the job's progress. So a
// process that dies in between leaves a call that nobody makes again.
Result<void> schreibend_ausfuehren(Gang& gang, const Aufruf& aufruf) {
  Speicher& speicher = gang.speicher;
  const int64_t aktion = TRY(speicher.aktion_beginnen(gang.id, aufruf.name, aufruf.argumente, now_ms()));
  const Json benannte = benannt(gang, *aufruf.werkzeug, aufruf.argumente);
  const auto ausgang = rufen(gang, aufruf);
  if (ausgang.gestoppt) return speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, Json());
  if (!ausgang.ergebnis) {
    const auto& [grund, unklar, spaeter] = ausgang.ergebnis.error();
    // Nobody is there to try again, and the mail server may be away for an hour.
    const uint32_t versuche = gang.inhalt.serverversuche;
    if ((unklar || spaeter) && !gang.im_chat() && versuche < 6 && darf_wiederholt_werden(aufruf)) {
      TRY(speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, grund));
      gang.inhalt.serverversuche = versuche + 1;
      gang.inhalt.ausstehend = Json::object({{"werkzeug", aufruf.name}, {"argumente", aufruf.argumente}});
      gang.inhalt.bereitMs = now_ms() + (int64_t{120'000} << versuche) / gang.state.zeitraffer;
      return speicher.fortsetzen(gang.id, gang.inhalt);
    }
    if (!unklar) {  // the model may do better
      TRY(speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, grund));
      return weiter(gang, aufruf, Json::object({{"fehler", grund}, {"ausgefuehrt", false}}), false);
    }
    TRY(speicher.aktion_ende(aktion, Aktionsstand::ausgang_pruefen, grund));
    return std::unexpected(
        worum(benannte) + ": " + ohne_punkt(grund) +
        ". Bitte den Bestand prüfen; ich wiederhole diese Schreibaktion nicht automatisch.");
  }
  return vermerkt(benannte, speicher.db().transaction([&]() -> Result<void> {
    TRY(speicher.aktion_ende(aktion, Aktionsstand::erledigt, *ausgang.ergebnis));
    TRY(als_gesehen_merken(speicher, aufruf, *ausgang.ergebnis));
    TRY(getanes_zeigen(gang, aufruf.name, benannte, *ausgang.ergebnis));
    return weiter(gang, aufruf, base::first_chars(ausgang.ergebnis->write(), ergebnis_zeichen));
  }));
}

// The groups of tools that the model wants to know: the next step describes them.
Result<void> gruppen_zeigen(Gang& gang, const Aufruf& aufruf) {
  const Json frage = Json::object({{"werkzeug", zeigen}, {"argumente", aufruf.argumente}});
  return weiter(gang, aufruf,
                gebraucht(Json::list({frage})).empty()
                    ? Json::object({{"fehler", "gruppen: eine Liste mit Namen aus dem Verzeichnis"}})
                    : Json("Die Werkzeuge sind jetzt beschrieben."));
}

// What the model says on the way.
Result<void> fortschritt(Gang& gang, std::string_view text) {
  if (base::blank(text)) return {};
  return gang.speicher.sagen(gang.id, "fortschritt", base::first_chars(text, fortschritt_zeichen), now_ms());
}

// Puts the call before the user, as a card of its own or in the place of `ersetzt`.
Result<void> vorlegen(Gang& gang, const Aufruf& aufruf, std::string_view dazu,
                      std::optional<int64_t> ersetzt) {
  // It may wait all night, and must not hold up the other news of its job: each goes on alone.
  if (TRY(einzeln_weiter(gang.speicher, gang.id))) return {};
  Speicher& speicher = gang.speicher;
  return speicher.db().transaction([&]() -> Result<void> {
    if (gang.im_chat()) {
      if (const auto schon = TRY(gleiche_karte(speicher, gang.gespraech, aufruf.name, aufruf.argumente)))
        return weiter(
            gang, aufruf,
            Json::object({{"status", "freigabe"},
                          {"hinweis", "Das liegt dem Nutzer schon als Freigabe " + std::to_string(*schon) +
                                          " vor. Er entscheidet mit den Schaltflächen darunter."}}));
      TRY(karten_ersetzen(speicher, gang.gespraech, aufruf.name, aufruf.argumente, ersetzt));
    }
    TRY(fortschritt(gang, dazu));
    TRY(speicher.vormerken(gang.id, gang.inhalt));  // whose words it has read
    TRY(speicher.vorschau(gang.id, aufruf.name, aufruf.argumente, now_ms()));
    return speicher.setzen("status", "Bereit");
  });
}

}  // namespace

Result<void> entscheidung_ausfuehren(Gang& gang, Entscheidung entscheidung) {
  Speicher& speicher = gang.speicher;
  if (TRY(speicher.abgebrochen(gang.id))) return {};
  const auto ersetzt = entscheidung.argumente["ersetzt"].int64();  // a card that this call corrects
  if (ersetzt) entscheidung.argumente = ohne(entscheidung.argumente, "ersetzt");
  Aufruf aufruf = aufruf_von(gang.state, std::move(entscheidung.werkzeug), std::move(entscheidung.argumente));
  const auto abweisen = [&](std::string_view grund) {  // the model may do better
    return weiter(gang, aufruf, Json::object({{"fehler", grund}, {"ausgefuehrt", false}}), false);
  };
  if (aufruf.name == zeigen) return gruppen_zeigen(gang, aufruf);
  if (!aufruf.werkzeug)
    return abweisen("Ein Werkzeug dieses Namens gibt es nicht. Welche es gibt, sagt werkzeuge.zeigen.");
  const werkzeuge::Ruf wer = ruf(gang, aufruf);
  if (const auto gemeint = wie_gemeint(wer, *aufruf.werkzeug, aufruf.argumente); !gemeint)
    return abweisen(gemeint.error().text());
  if (const auto passt = werkzeuge::passend(aufruf.werkzeug->argumente, aufruf.argumente); !passt)
    return abweisen(passt.error());
  if (!gang.im_chat() && !TRY(speicher.einstellungen()).aktiv)
    return speicher.fortsetzen(gang.id, gang.inhalt);
  if (const auto einwand = in_weltzeit(aufruf)) return abweisen(*einwand);
  const Json verlangte = aufruf.argumente;
  if (const auto bereit = vorbereiten(wer, *aufruf.werkzeug, aufruf.argumente); !bereit)
    return abweisen(bereit.error().text());
  if (const auto erlaubt = postfach_erlaubt(gang.state, *aufruf.werkzeug, aufruf.argumente); !erlaubt) {
    aufruf.argumente = verlangte;  // they may quote by now what is not for the model
    return abweisen(erlaubt.error().text());
  }

  const auto worum = TRY(lage(gang, *aufruf.werkzeug, aufruf.argumente));
  if (worum.fremdes) gang.inhalt.fremdes = true;
  const auto urteil = urteilen(rufer(), *aufruf.werkzeug, aufruf.argumente, worum);
  if (urteil.entscheid == werkzeuge::Entscheid::nein) return abweisen(urteil.grund);
  const bool fragt = urteil.entscheid == werkzeuge::Entscheid::fragt;
  if (fragt)
    if (const auto benannt = benennen(wer, *aufruf.werkzeug, aufruf.argumente); !benannt)
      return abweisen(benannt.error().text());

  const bool schreibt = !aufruf.werkzeug->liest();
  if (schreibt)
    if (const auto frueher = TRY(speicher.bisher(gang.id, aufruf.name, aufruf.argumente)))
      return weiter(
          gang, aufruf,
          Json::object({{"status", base::text_of(frueher->status)},
                        {"ergebnis", frueher->ergebnis},
                        {"hinweis",
                         "Derselbe Aufruf wurde bereits bearbeitet. Nicht erneut ausführen; bei "
                         "Ablehnung/unklarem Ausgang auch keine umformulierte Ersatzaktion versuchen."}}));
  if (schreibt)
    if (auto angelegt = schon_angelegt(gang.inhalt.dialog, aufruf))
      return weiter(gang, aufruf, std::move(*angelegt));
  if (auto absage = TRY(eben_angelegt(gang, aufruf)))
    return weiter(gang, aufruf, std::move(*absage), /*gelungen=*/false);
  if (!gang.im_chat() && legt_aufgabe_an(aufruf)) {
    const auto schon_da = doppelte_aufgabe(gang, aufruf.argumente);
    if (!schon_da) return abweisen(schon_da.error().text());
    if (*schon_da) return weiter(gang, aufruf, **schon_da);
  }
  if (fragt) return vorlegen(gang, aufruf, entscheidung.antwort, ersetzt);
  // Preparing may have taken minutes.
  if (TRY(speicher.abgebrochen(gang.id))) return {};
  // Before it runs: nobody can approve any more what he has corrected.
  if (schreibt && gang.im_chat())
    TRY(karten_ersetzen(speicher, gang.gespraech, aufruf.name, aufruf.argumente, ersetzt));
  TRY(fortschritt(gang, entscheidung.antwort));
  return schreibt ? schreibend_ausfuehren(gang, aufruf) : lesend_ausfuehren(gang, aufruf);
}

Result<void> freigabe_ausfuehren(Gang& gang) {
  Speicher& speicher = gang.speicher;
  if (gang.inhalt.neu) return neu_vorlegen(gang, gang.inhalt.aktion);
  const Aktion aktion = TRY(speicher.freigabe(gang.gespraech, gang.inhalt.aktion));
  const Aufruf aufruf = aufruf_von(gang.state, aktion.werkzeug, aktion.argumente);
  if (!aufruf.werkzeug) return std::unexpected("Werkzeug nicht verfügbar.");
  if (const auto noch = noch_wie_gefragt(ruf(gang, aufruf), *aufruf.werkzeug, aufruf.argumente); !noch)
    return nicht_geschehen(gang, aktion, noch.error());
  // A mail knows whether it is on its way. Of everything else nobody can tell after a crash.
  const bool einmalig = aufruf.werkzeug->ziel == Ziel::mail && aufruf.werkzeug->legt_an &&
                        aufruf.werkzeug->wirkung == werkzeuge::Wirkung::folgenreich;
  if (!TRY(speicher.freigabe_beginnen(aktion.id, einmalig))) return {};  // stopped just now

  const auto ausgang =
      rufen(gang, aufruf,
            einmalig ? "freigabe " + std::to_string(aktion.id) + " " + std::to_string(aktion.zeit) : "");
  if (ausgang.gestoppt && base::shutdown_token().stop_requested())
    return speicher.freigabe_verschieben(aktion.id);
  if (ausgang.gestoppt) {  // the job that has asked may have more to do
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::nicht_ausgefuehrt, Json()));
    TRY(speicher.rueckmeldung(aktion.id, Json::object({{"abgelehnt", true}})));
    return {};
  }
  if (!ausgang.ergebnis) {
    const auto& fehlschlag = ausgang.ergebnis.error();
    if (!fehlschlag.unklar) return nicht_geschehen(gang, aktion, fehlschlag.text);
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::ausgang_pruefen, fehlschlag.text));
    return std::unexpected(worum(aufruf.argumente) + ": " + ohne_punkt(fehlschlag.text) +
                           ". Ich wiederhole die Aktion nicht automatisch.");
  }
  const Json& ergebnis = *ausgang.ergebnis;
  return vermerkt(aufruf.argumente, speicher.db().transaction([&]() -> Result<void> {
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::erledigt, ergebnis));
    TRY(als_gesehen_merken(speicher, aufruf, ergebnis));
    // Nobody waits for it when the job was stopped.
    const std::string text = ergebnis.write();
    TRY(speicher.rueckmeldung(aktion.id, text.size() <= ergebnis_zeichen
                                             ? ergebnis
                                             : Json(base::first_chars(text, ergebnis_zeichen))));
    TRY(melden(gang, "Freigegebene Aktion ausgeführt: " + aufruf.name +
                         ". Ergebnis: " + std::string(base::first_chars(text, fortschritt_zeichen))));
    return speicher.beenden(gang.id);
  }));
}

}  // namespace tamrek::mitarbeiter
