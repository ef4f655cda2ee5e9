#include "shell/mitarbeiter/ausfuehrung.h"

#include <algorithm>

#include "app/anbindungen/anbindungen.h"
#include "app/leser.h"
#include "base/shutdown.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/klingel.h"
#include "mitarbeiter/kontext.h"
#include "mitarbeiter/ortszeit.h"
#include "shell/mitarbeiter/geschriebenes.h"
#include "shell/mitarbeiter/gruppen.h"
#include "shell/mitarbeiter/katalog.h"
#include "shell/mitarbeiter/lage.h"
#include "shell/mitarbeiter/lesestoff.h"
#include "shell/mitarbeiter/protokoll.h"
#include "shell/mitarbeiter/scheitern.h"
#include "shell/mitarbeiter/vorenthalten.h"
#include "shell/mitarbeiter/wiederholung.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/briefe.h"
#include "shell/werkzeuge/vorbereiten.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Kreis;
using werkzeuge::Werkzeug;
using werkzeuge::Ziel;

Result<void> melden(Gang& gang, std::string_view text, bool vom_modell) {
  if (base::blank(text)) return {};
  return gang.speicher.sagen(gang.id, "assistent", ohne_zustimmungen(std::string(text)), now_ms(),
                             vom_modell);
}

Result<std::string> auftragsworte(const Gang& gang) {
  if (gang.im_chat()) return gang.inhalt.text;
  std::string worte = gang.inhalt.anlass;
  for (const Wissen& jedes : TRY(gang.speicher.wissen(gang.gespraech)))
    if (jedes.art == "regel") worte += " " + jedes.text;
  return worte;
}

namespace {

constexpr size_t ergebnis_zeichen = 24'000, fortschritt_zeichen = 2'000,
                 brief_zeichen = 400'000;  // `dialog` shows as much of it as the model has room for

// A call as it is recorded, shown and carried out.
struct Aufruf {
  std::string name;
  Json argumente;
  const Werkzeug* werkzeug = nullptr;  // null pointer: there is none of that name for the assistant
  Json ersetzt = {};                   // the number of what it changes, as the model names it

  Json als_schritt() const {
    Json alle = argumente;
    if (!ersetzt.is_null()) alle.set("ersetzt", ersetzt);
    return Json::object({{"werkzeug", name}, {"argumente", std::move(alle)}});
  }
};

Aufruf aufruf_von(const AppState& state, std::string name, Json argumente) {
  const Werkzeug* werkzeug = werkzeuge::finden(state, name);
  if (werkzeug && urteilen(rufer(), *werkzeug, argumente).entscheid == werkzeuge::Entscheid::nein)
    werkzeug = nullptr;
  return {.name = std::move(name), .argumente = std::move(argumente), .werkzeug = werkzeug};
}

werkzeuge::Ruf ruf(Gang& gang, const Aufruf& aufruf) {
  return {.state = gang.state, .gang = &gang, .hier = gang.inhalt.postfach, .name = aufruf.name};
}

bool schon_gehoert(const Json& dialog, const Aufruf& aufruf, const Json& ergebnis) {
  for (size_t i = 1; i < dialog.size(); ++i)
    if (dialog.at(i)["ergebnis"] == ergebnis && dialog.at(i - 1) == aufruf.als_schritt()) return true;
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
  inhalt.dialog.push_back(aufruf.als_schritt());
  inhalt.dialog.push_back(Json::object({{"ergebnis", std::move(ergebnis)}}));
  inhalt.bereitMs = 0;
  inhalt.serverversuche = 0;
  return gang.speicher.fortsetzen(gang.id, gang.inhalt);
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

// ---- carrying it out

struct Ergebnisstand {
  werkzeuge::Ausgang ergebnis;
  bool gestoppt = false;  // before anything happened
};

Ergebnisstand rufen(Gang& gang, const Aufruf& aufruf, werkzeuge::Ruf ganzer) {
  bool gestoppt = false;  // while the tool waited for the mailbox or for files
  const auto noch_erlaubt = [&]() -> tamrek::Result<void> {
    const auto abgebrochen = gang.speicher.abgebrochen(gang.id);
    if (!abgebrochen) return std::unexpected(abgebrochen.error().text());
    gestoppt = *abgebrochen || base::shutdown_token().stop_requested();
    if (gestoppt) return std::unexpected("Der Auftrag wurde gestoppt.");
    return {};
  };
  ganzer.noch_erlaubt = noch_erlaubt;
  auto ergebnis = werkzeuge::ausfuehren(ganzer, *aufruf.werkzeug, aufruf.argumente);
  return {std::move(ergebnis), gestoppt};
}
Ergebnisstand rufen(Gang& gang, const Aufruf& aufruf) {
  return rufen(gang, aufruf, ruf(gang, aufruf));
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

Result<void> lesend_ausfuehren(Gang& gang, const Aufruf& aufruf) {
  if (tamrek_app::anbindungen::ist_werkzeugname(aufruf.name))
    TRY(befragtes_zeigen(gang, aufruf.name, aufruf.argumente));
  const auto ausgang = rufen(gang, aufruf);
  if (ausgang.gestoppt) return {};
  Json ergebnis =
      ausgang.ergebnis ? *ausgang.ergebnis : Json::object({{"fehler", ausgang.ergebnis.error().text}});
  if (aufruf.werkzeug->kreis != Kreis::mitarbeiter || aufruf.werkzeug->ziel)
    ergebnis = TRY(erlaubtes(gang, aufruf.argumente, ergebnis));
  const bool firma = tamrek_app::anbindungen::ist_werkzeugname(aufruf.name),
             brief = !firma && ergebnis.find("body");
  const std::string gelesen =
      lesestoff(ergebnis, !firma, brief ? brief_zeichen : ergebnis_zeichen, TRY(auftragsworte(gang)));
  return gang.speicher.db().transaction([&]() -> Result<void> {
    if (TRY(gang.speicher.abgebrochen(gang.id))) return {};
    TRY(quellen_zeigen(gang, aufruf, ergebnis));
    return weiter(gang, aufruf, gelesen, ausgang.ergebnis.has_value());
  });
}

// A new card for the job that waits for the action. False when that was stopped.
Result<bool> erneut_zeigen(Speicher& speicher, const Aktion& aktion, const Aufruf& aufruf) {
  const auto arbeit = TRY(speicher.db().one<int64_t>("SELECT arbeit FROM aktionen WHERE id=?", aktion.id));
  return speicher.vorschau(arbeit, aufruf.name, aufruf.argumente, now_ms(), aktion.id);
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
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::nicht_ausgefuehrt,
                             jetzt ? grund : jetzt.error().text()));
    if (jetzt && jetzt->argumente != aktion.argumente) {
      TRY(melden(gang, genannt(aktion.argumente, "Das") +
                           " wurde seit der Vorschau geändert. Ich habe nichts ausgeführt; bitte prüfe die "
                           "neue Vorschau."));
      TRY(erneut_zeigen(speicher, aktion, *jetzt));
    } else {
      TRY(speicher.rueckmeldung(aktion.id));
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
  return genannt(benannte, "Eine Änderung");
}

// The answer got lost, and nobody knows whether it has happened. What else was ordered goes on. Whether
// something new was made its mark tells as soon as the server answers.
Result<void> unklar_lassen(Gang& gang, int64_t aktion, const Aufruf& aufruf, const Json& benannte,
                           const std::string& grund) {
  const bool findet_sich = aufruf.werkzeug->macht_markiertes(aufruf.argumente);
  TRY(gang.speicher.aktion_ende(aktion, Aktionsstand::ausgang_pruefen, grund));
  if (findet_sich) TRY(gang.speicher.klaeren_lassen(aktion, now_ms()));
  return melden(
      gang, worum(benannte) + ": " + ohne_punkt(grund) +
                (findet_sich
                     ? ". Ich wiederhole die Aktion nicht automatisch. Ob sie ausgeführt ist, sehe ich nach, "
                       "sobald der Server antwortet."
                     : ". Bitte den Bestand prüfen; ich wiederhole diese Schreibaktion nicht automatisch."));
}
Json unklarer_ausgang(const Json& grund) {
  return Json::object(
      {{"fehler", grund},
       {"status", base::text_of(Aktionsstand::ausgang_pruefen)},
       {"hinweis",
        "Das ist vielleicht geschehen. Wiederhole es nicht, auch nicht in anderen Worten. Was sonst noch zum "
        "Auftrag gehört, tu trotzdem, und sag dem Nutzer, was offen blieb."}});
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
  const Klingel::Aenderung aenderung(*gang.state.mitarbeiter);
  const int64_t aktion = TRY(speicher.aktion_beginnen(gang.id, aufruf.name, aufruf.argumente, now_ms()));
  const Json benannte = benannt(gang, *aufruf.werkzeug, aufruf.argumente);
  const auto ausgang = rufen(gang, aufruf);
  if (ausgang.gestoppt) return speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, Json());
  if (!ausgang.ergebnis) {
    const auto& [grund, unklar, spaeter] = ausgang.ergebnis.error();
    // Nobody is there to try again, and the mail server may be away for an hour.
    const uint32_t versuche = gang.inhalt.serverversuche;
    if ((unklar || spaeter) && !gang.im_chat() && versuche < 6 &&
        aufruf.werkzeug->macht_markiertes(aufruf.argumente)) {
      TRY(speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, grund));
      gang.inhalt.serverversuche = versuche + 1;
      gang.inhalt.ausstehend = Json::object({{"werkzeug", aufruf.name}, {"argumente", aufruf.argumente}});
      gang.inhalt.bereitMs = now_ms() + (int64_t{120'000} << std::min(versuche, 4U)) / gang.state.zeitraffer;
      return speicher.fortsetzen(gang.id, gang.inhalt);
    }
    if (!unklar) {  // the model may do better
      TRY(speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, grund));
      return weiter(gang, aufruf, Json::object({{"fehler", grund}, {"ausgefuehrt", false}}), false);
    }
    return speicher.db().transaction([&]() -> Result<void> {
      TRY(unklar_lassen(gang, aktion, aufruf, benannte, grund));
      return weiter(gang, aufruf, unklarer_ausgang(grund), false);
    });
  }
  if ((*ausgang.ergebnis)["bereitsVorhanden"] == Json(true)) {  // nothing has happened
    TRY(speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, *ausgang.ergebnis));
    return weiter(gang, aufruf, mit_ortszeiten(*ausgang.ergebnis));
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

// ---- from the decision to the deed

// Why a call goes no further: the model hears it and may do better, or the job ends with it.
struct Halt {
  Json antwort;
  bool gelungen = false;  // it is no refusal
  std::optional<Fehler> fehler = {};

  Halt(Json antwort, bool gelungen) : antwort(std::move(antwort)), gelungen(gelungen) {}
  Halt(const tamrek::Absage& absage)
      : antwort(Json::object({{"fehler", absage.text()}, {"ausgefuehrt", false}})) {}
  Halt(Fehler fehler) : fehler(std::move(fehler)) {}
};
using Pruefung = base::Result<void, Halt>;

// A call that the model wants, on its way through the steps below.
struct Vorhaben {
  Gang& gang;
  Aufruf aufruf;
  std::string dazu;  // what the model says beside it
  Aenderung aenderung = {};
  bool fragt = false;  // the user has to say yes
};

Json liegt_vor(int64_t karte) {
  if (karte == 0)
    return Json::object({{"hinweis",
                          "So steht der Entwurf schon da. Will der Nutzer noch etwas anders, nenne es neben "
                          "„ersetzt\"."}});
  const std::string nummer = std::to_string(karte);
  return Json::object(
      {{"status", "freigabe"},
       {"hinweis",
        "Das liegt dem Nutzer schon als Freigabe " + nummer +
            " vor. Nur er gibt es frei, mit ihren Schaltflächen oder mit „Freigabe " + nummer +
            ": ja“. Sag ihm das. Soll daran etwas leer werden, nenne es neben „ersetzt\" unter „leeren\"."}});
}

Pruefung verstehen(Vorhaben& vorhaben) {
  Aufruf& aufruf = vorhaben.aufruf;
  if (!aufruf.werkzeug)
    return std::unexpected(
        Absage("Ein Werkzeug dieses Namens gibt es nicht. Welche es gibt, sagt werkzeuge.zeigen."));
  if (const auto einwand = in_weltzeit(aufruf)) return std::unexpected(Absage(std::string(*einwand)));
  vorhaben.aenderung =
      TRY(uebernehmen(vorhaben.gang, *aufruf.werkzeug, aufruf.name, aufruf.ersetzt, aufruf.argumente));
  if (vorhaben.aenderung.liegt_vor)
    return std::unexpected(Halt(liegt_vor(vorhaben.aenderung.karte), /*gelungen=*/true));
  TRY(wie_gemeint(ruf(vorhaben.gang, aufruf), *aufruf.werkzeug, aufruf.argumente));
  if (const auto& leere = vorhaben.aenderung.uebergangene; !leere.empty())
    aufruf.argumente.set(std::string(werkzeuge::uebergangen), leere);
  if (const auto passt = werkzeuge::passend(aufruf.werkzeug->argumente, aufruf.argumente); !passt)
    return std::unexpected(Absage(passt.error()));
  return {};
}

Pruefung vervollstaendigen(Vorhaben& vorhaben) {
  Aufruf& aufruf = vorhaben.aufruf;
  const Json verlangte = aufruf.argumente;
  if (const Json& entwurf = vorhaben.aenderung.entwurf; entwurf.is_object())
    aufruf.argumente.set(std::string(werkzeuge::ersetzter_entwurf), entwurf);
  // What is refused may quote by now what is not for the model.
  if (auto bereit = vorbereiten(ruf(vorhaben.gang, aufruf), *aufruf.werkzeug, aufruf.argumente); !bereit) {
    const Json konto = aufruf.argumente["konto"];
    aufruf.argumente = verlangte;
    if (konto.text()) aufruf.argumente.set("konto", konto);
    return std::unexpected(std::move(bereit).error());
  }
  if (auto erlaubt = bezug_erlaubt(vorhaben.gang, *aufruf.werkzeug, aufruf.argumente); !erlaubt) {
    aufruf.argumente = verlangte;
    return std::unexpected(std::move(erlaubt).error());
  }
  return {};
}

Pruefung einlassen(Vorhaben& vorhaben) {
  auto& [gang, aufruf, dazu, aenderung, fragt] = vorhaben;
  const auto worum = TRY(lage(gang, *aufruf.werkzeug, aufruf.argumente));
  const auto urteil = urteilen(rufer(), *aufruf.werkzeug, aufruf.argumente, worum);
  if (urteil.entscheid == werkzeuge::Entscheid::nein) return std::unexpected(Absage(urteil.grund));
  fragt = urteil.entscheid == werkzeuge::Entscheid::fragt;
  if (fragt) TRY(benennen(ruf(gang, aufruf), *aufruf.werkzeug, aufruf.argumente));
  return {};
}

Pruefung nicht_noch_einmal(Vorhaben& vorhaben) {
  const Aufruf& aufruf = vorhaben.aufruf;
  // At night nobody would look for a task that belongs to no mailbox.
  if (!vorhaben.gang.im_chat() && aufruf.werkzeug->ziel == Ziel::aufgabe &&
      aufruf.werkzeug->macht_neues(aufruf.argumente) && base::blank(aufruf.argumente["konto"].text_or()))
    return std::unexpected(Absage("Kein Konto gewählt."));
  if (auto bescheid = TRY(schon_getan(vorhaben.gang, *aufruf.werkzeug, aufruf.name, aufruf.argumente)))
    return std::unexpected(Halt(std::move(*bescheid), /*gelungen=*/true));
  return {};
}

// What is found to be wrong first is said. Only a call that could happen is compared with earlier ones.
Pruefung pruefen(Vorhaben& vorhaben) {
  for (const auto schritt : {verstehen, vervollstaendigen, einlassen, nicht_noch_einmal})
    TRY(schritt(vorhaben));
  return {};
}

// Puts the call before the user, as a card of its own or in the place of another.
Result<void> vorlegen(const Vorhaben& vorhaben) {
  auto& [gang, aufruf, dazu, aenderung, fragt] = vorhaben;
  // It may wait all night, and must not hold up the other news of its job: each goes on alone.
  if (TRY(einzeln_weiter(gang.speicher, gang.id))) return {};
  Speicher& speicher = gang.speicher;
  // A "ja" means one card: the next one comes when this one is decided, and the model is asked for it anew.
  if (gang.im_chat() && TRY(speicher.karte(gang.id, gang.inhalt.gehoert))) {
    gang.inhalt.weiteres = true;
    return speicher.auf_freigabe_warten(gang.id, gang.inhalt);
  }
  return speicher.db().transaction([&]() -> Result<void> {
    if (gang.im_chat()) {
      if (const auto schon = TRY(gleiche_karte(speicher, gang.gespraech, aufruf.name, aufruf.argumente)))
        return weiter(gang, aufruf, liegt_vor(*schon));
    }
    if (aenderung.karte) TRY(karte_zuruecknehmen(speicher, gang.gespraech, aenderung.karte));
    TRY(fortschritt(gang, dazu));
    TRY(speicher.vorschau(gang.id, aufruf.name, aufruf.argumente, now_ms(), aenderung.karte));
    TRY(speicher.setzen("status", "Bereit"));
    // The user may take his time, or close the program. What else he has ordered doesn't wait for that.
    return gang.im_chat() ? speicher.fortsetzen(gang.id, gang.inhalt)
                          : speicher.auf_freigabe_warten(gang.id, gang.inhalt);
  });
}

Result<void> ausfuehren(const Vorhaben& vorhaben) {
  auto& [gang, aufruf, dazu, aenderung, fragt] = vorhaben;
  // Preparing may have taken minutes.
  if (TRY(gang.speicher.abgebrochen(gang.id))) return {};
  const bool schreibt = !aufruf.werkzeug->liest();
  // Before it runs: nobody can approve any more what he has corrected.
  if (aenderung.karte) TRY(karte_zuruecknehmen(gang.speicher, gang.gespraech, aenderung.karte));
  TRY(fortschritt(gang, dazu));
  return schreibt ? schreibend_ausfuehren(gang, aufruf) : lesend_ausfuehren(gang, aufruf);
}

// What the user has decided, as the result of the call that he was asked about.
Json ausgang_von(const Aktion& karte) {
  if (karte.status == Aktionsstand::abgelehnt)
    return Json::object(
        {{"abgelehnt", true},
         {"hinweis",
          "Der Nutzer hat diese Aktion abgelehnt. Nicht erneut anfordern; mit anderen erlaubten "
          "Arbeitsschritten fortfahren."}});
  if (karte.ergebnis == Json(anders_gewollt))
    return Json::object(
        {{"abgelehnt", true},
         {"hinweis",
          "Das hat der Nutzer inzwischen geändert. Nicht noch einmal vorbereiten; nur tun, was sonst noch zu "
          "seinem Auftrag gehört."}});
  if (karte.unklar()) return unklarer_ausgang(karte.ergebnis);
  if (karte.status == Aktionsstand::nicht_ausgefuehrt)
    return karte.ergebnis.text() ? Json::object({{"fehler", karte.ergebnis}, {"ausgefuehrt", false}})
                                 : Json::object({{"abgelehnt", true}});  // he has stopped it
  const std::string text = karte.ergebnis.write();
  return text.size() <= ergebnis_zeichen ? karte.ergebnis : Json(base::first_chars(text, ergebnis_zeichen));
}

}  // namespace

Result<std::optional<Aktion>> offene_karte(Gang& gang) {
  auto karte = TRY(gang.speicher.karte(gang.id, gang.inhalt.gehoert));
  if (!karte || !karte->entschieden()) return karte;
  Json& dialog = gang.inhalt.dialog;
  dialog.push_back(Json::object({{"werkzeug", karte->werkzeug}, {"argumente", karte->argumente}}));
  dialog.push_back(Json::object({{"ergebnis", ausgang_von(*karte)}}));
  gang.inhalt.gehoert = karte->id;
  gang.inhalt.weiteres = false;
  return std::nullopt;
}

Result<void> entscheidung_ausfuehren(Gang& gang, Entscheidung entscheidung) {
  if (TRY(gang.speicher.abgebrochen(gang.id))) return {};
  if (!gang.im_chat() && !TRY(gang.speicher.einstellungen()).aktiv)
    return gang.speicher.fortsetzen(gang.id, gang.inhalt);
  Vorhaben vorhaben{.gang = gang,
                    .aufruf = aufruf_von(gang.state, std::move(entscheidung.werkzeug),
                                         werkzeuge::ohne_feld(entscheidung.argumente, "ersetzt")),
                    .dazu = std::move(entscheidung.antwort)};
  vorhaben.aufruf.ersetzt = entscheidung.argumente["ersetzt"];
  if (vorhaben.aufruf.name == zeigen) return gruppen_zeigen(gang, vorhaben.aufruf);
  if (auto bereit = pruefen(vorhaben); !bereit) {
    auto& [antwort, gelungen, fehler] = bereit.error();
    if (fehler) return std::unexpected(std::move(*fehler));
    return weiter(gang, vorhaben.aufruf, std::move(antwort), gelungen);
  }
  return vorhaben.fragt ? vorlegen(vorhaben) : ausfuehren(vorhaben);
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
  const Klingel::Aenderung aenderung(*gang.state.mitarbeiter);
  if (!TRY(speicher.freigabe_beginnen(aktion.id, einmalig))) return {};  // stopped just now

  werkzeuge::Ruf einer = ruf(gang, aufruf);
  if (einmalig) einer.einmalig = "freigabe " + std::to_string(aktion.id) + " " + std::to_string(aktion.zeit);
  const auto ausgang = rufen(gang, aufruf, std::move(einer));
  if (ausgang.gestoppt && base::shutdown_token().stop_requested())
    return speicher.freigabe_verschieben(aktion.id);
  if (ausgang.gestoppt) {  // the job that has asked may have more to do
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::nicht_ausgefuehrt, Json()));
    TRY(speicher.rueckmeldung(aktion.id));
    return {};
  }
  if (!ausgang.ergebnis) {
    const auto& fehlschlag = ausgang.ergebnis.error();
    if (!fehlschlag.unklar) return nicht_geschehen(gang, aktion, fehlschlag.text);
    return speicher.db().transaction([&]() -> Result<void> {
      TRY(unklar_lassen(gang, aktion.id, aufruf, aufruf.argumente, fehlschlag.text));
      TRY(speicher.rueckmeldung(aktion.id));
      return speicher.beenden(gang.id);
    });
  }
  const Json& ergebnis = *ausgang.ergebnis;
  return vermerkt(aufruf.argumente, speicher.db().transaction([&]() -> Result<void> {
    TRY(speicher.aktion_ende(aktion.id, Aktionsstand::erledigt, ergebnis));
    TRY(als_gesehen_merken(speicher, aufruf, ergebnis));
    TRY(speicher.rueckmeldung(aktion.id));  // nobody waits for it when the job was stopped
    TRY(melden(gang, "Freigegebene Aktion ausgeführt: " + aufruf.name + ". Ergebnis: " +
                         std::string(base::first_chars(ergebnis.write(), fortschritt_zeichen)) +
                         weg_zurueck(aufruf.argumente, ergebnis, ergebnis_zeichen)));
    return speicher.beenden(gang.id);
  }));
}

Result<void> klaeren(Gang& gang) {
  Speicher& speicher = gang.speicher;
  const auto aktion = TRY(speicher.unklare(gang.inhalt.aktion));
  const Aufruf aufruf = aktion ? aufruf_von(gang.state, aktion->werkzeug, aktion->argumente) : Aufruf();
  if (!aufruf.werkzeug || !aufruf.werkzeug->macht_markiertes(aufruf.argumente))
    return speicher.beenden(gang.id);
  const Klingel::Aenderung aenderung(*gang.state.mitarbeiter);
  werkzeuge::Ruf einer = ruf(gang, aufruf);
  einer.sieht_nach = true;
  const auto ausgang = rufen(gang, aufruf, std::move(einer)).ergebnis;
  if (!ausgang &&
      (ausgang.error().unklar || ausgang.error().spaeter || base::shutdown_token().stop_requested())) {
    constexpr int64_t erste_pause_ms = 15'000;
    const uint32_t versuch = std::min(gang.inhalt.serverversuche++, 4U);  // up to four minutes
    gang.inhalt.bereitMs = now_ms() + (erste_pause_ms << versuch) / gang.state.zeitraffer;
    return speicher.fortsetzen(gang.id, gang.inhalt);
  }
  if (!ausgang) return speicher.beenden(gang.id);  // its mailbox was removed, perhaps
  // It is told where the call was made.
  Gang dort = gang;
  dort.id = TRY(speicher.db().one<int64_t>("SELECT arbeit FROM aktionen WHERE id=?", aktion->id));
  const Json benannte = benannt(dort, *aufruf.werkzeug, aufruf.argumente);
  const bool getan = !(*ausgang)["kennung"].text_or().empty();
  return speicher.db().transaction([&]() -> Result<void> {
    const std::string grund = getan ? "" : "Die Verbindung war abgebrochen, bevor es beim Server ankam.";
    TRY(speicher.aktion_ende(aktion->id, getan ? Aktionsstand::erledigt : Aktionsstand::nicht_ausgefuehrt,
                             getan ? *ausgang : Json(grund)));
    if (getan) TRY(als_gesehen_merken(speicher, aufruf, *ausgang));
    TRY(getan ? getanes_zeigen(dort, aufruf.name, benannte, *ausgang)
              : ungetanes_zeigen(dort, aufruf.name, benannte, grund));
    return speicher.beenden(gang.id);
  });
}

}  // namespace tamrek::mitarbeiter
