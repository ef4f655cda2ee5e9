#include <algorithm>

#include "app/dto/assistent.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "app/leser/ki.h"
#include "app/leser/mail.h"
#include "app/leser/suche.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "shell/werkzeuge/eintrag.h"
#include "shell/werkzeuge/katalog.h"

namespace tamrek::werkzeuge {
namespace {

using std::string;
using tamrek_app::KontoDto;

struct Fund {
  string konto;
  tamrek_app::MessageDetailDto nachricht;
};

// The message that the call is about.
Result<Fund> genannte(Leser& leser, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  string konto = TRY(gemeintes_konto(leser, argumente.konto()));
  auto nachricht = TRY(message(leser, konto, kennung));
  if (!nachricht) return std::unexpected(string(keine_nachricht) + kennung);
  return Fund{std::move(konto), std::move(*nachricht)};
}

// ---- reading

// "Was ist mit Holger Brandt" asks for Holger Brandt. These words only make a question of it.
constexpr std::string_view frageworte[] = {
    "was",   "wer",   "wen",    "wem",     "wo",      "wohin",   "woher",   "wann", "wie",   "warum",
    "wieso", "der",   "die",    "das",     "den",     "dem",     "des",     "ein",  "eine",  "einen",
    "einem", "einer", "welche", "welcher", "welches", "welchen", "welchem", "von",  "vom",   "mit",
    "bei",   "beim",  "zu",     "zum",     "zur",     "in",      "im",      "an",   "am",    "auf",
    "aus",   "für",   "über",   "um",      "nach",    "wegen",   "seit",    "und",  "oder",  "ich",
    "wir",   "er",    "sie",    "es",      "mir",     "mich",    "uns",     "mein", "meine", "meinem",
    "ist",   "sind",  "war",    "waren",   "hat",     "habe",    "haben",   "gibt", "gab"};
string suchworte(const string& frage) {
  string worte;
  for (const std::string_view wort : base::split(frage, ' '))
    if (std::ranges::count(frageworte, base::lower(wort)) == 0) worte += string(wort) + " ";
  return base::blank(worte) ? frage : worte;
}

// What the user sees of a message in a list, also whether it waits for his answer.
Result<Json> zeile(Leser& leser, const string& konto, const tamrek_app::MessageDto& nachricht) {
  Json zeile = Json::object({{"kennung", nachricht.id},
                             {"konto", konto},
                             {"betreff", nachricht.subject},
                             {"von", mit_adresse({nachricht.fromEmail, nachricht.fromLabel})},
                             {"wannMs", nachricht.receivedAt},
                             {"gelesen", nachricht.isRead}});
  if (!nachricht.antwort.empty())
    zeile.set("antwort", nachricht.antwort);
  else if (const auto gemerkt = TRY(assist_gemerkt(leser, konto, nachricht.id));
           gemerkt && gemerkt->needsReply)
    zeile.set("antwortErwartet", true);
  return zeile;
}

Ausgang mail_suchen(Leser& leser, const Argumente& argumente) {
  const string frage = suchworte(TRY(argumente.pflicht("frage")));
  const auto konto = argumente.konto();
  tamrek_app::Suchauftrag auftrag{.anfrage = frage,
                                  .weite = konto ? "postfach" : "alles",
                                  .konto = konto,
                                  .grenze = argumente.grenze(20),
                                  .nach_datum = true};  // "the newest mail from Eva"
  auto ergebnis = TRY(suche(leser, auftrag));
  // Models ask in whole sentences, and no message has all of their words.
  const bool mit_allen = ergebnis.gesamt > 0;
  if (!mit_allen) {
    auftrag.filter.ein_wort_genuegt = true;
    auftrag.nach_datum = false;  // those with most of the words
    ergebnis = TRY(suche(leser, std::move(auftrag)));
  }
  Json treffer = Json::list();
  for (const auto& jeder : ergebnis.treffer)
    if (const auto nachricht = TRY(message(leser, jeder.konto, jeder.id)))
      treffer.push_back(TRY(zeile(leser, jeder.konto, *nachricht)).set("ordner", jeder.ordnerName));
  Json antwort = Json::object({{"gesamt", ergebnis.gesamt}, {"treffer", treffer}});
  if (!mit_allen && ergebnis.gesamt > 0)
    antwort.set("hinweis", "Keine Nachricht enthält alle Suchwörter. Diese enthalten einen Teil davon.");
  return antwort;
}

Ausgang mail_lesen(Leser& leser, const Argumente& argumente) {
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  return as_json(nachricht).set("konto", konto);
}

Ausgang mail_liste(Leser& leser, const Argumente& argumente) {
  const string konto = TRY(gemeintes_konto(leser, argumente.konto()));
  auto ordner = argumente.gefuellt("ordner");
  if (!ordner)
    for (const auto& jeder : TRY(folders(leser, konto)))
      if (jeder.role == base::text_of(tamrek_core::FolderRole::inbox)) ordner = jeder.id;
  Json nachrichten = Json::list();
  for (const auto& jede : TRY(messages(leser, konto, ordner, argumente.grenze(25))))
    nachrichten.push_back(TRY(zeile(leser, konto, jede)));
  return Json::object({{"nachrichten", nachrichten}});
}

Ausgang mail_ordner(Leser& leser, const Argumente& argumente) {
  const auto gewaehlt = argumente.konto();
  const string gesucht = base::lower(argumente.gefuellt("name").value_or(""));
  Json ordner = Json::list(), postfaecher = Json::list();
  for (const KontoDto& konto : TRY(konten_uebersicht(leser))) {
    if (gewaehlt && konto.adresse != *gewaehlt) continue;
    postfaecher.push_back(
        Json::object({{"konto", konto.adresse}, {"name", konto.name}, {"hauptpostfach", konto.verbunden}}));
    for (const auto& jeder : TRY(folders(leser, konto.adresse))) {
      if (!base::lower(jeder.name).contains(gesucht)) continue;
      ordner.push_back(Json::object({{"kennung", jeder.id},
                                     {"konto", jeder.konto},
                                     {"name", jeder.name},
                                     {"art", jeder.role},
                                     {"nachrichten", std::max(jeder.total, jeder.onlineTotal)},
                                     {"ungelesen", jeder.unread}}));
    }
  }
  return Json::object({{"ordner", ordner}, {"postfaecher", postfaecher}});
}

Ausgang mail_gespraech(Leser& leser, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  return Json::object({{"nachrichten", as_json(TRY(buero_gespraech(leser, argumente.konto(), kennung,
                                                                   argumente.grenze(30))))}});
}

Ausgang mail_postausgang(Leser& leser, const Argumente&) {
  return Json::object({{"auftraege", as_json(TRY(postausgang(leser)))}});
}

Ausgang mail_aktionsstand(Leser& leser, const Argumente& argumente) {
  const auto stand = TRY(auftrag_stand(leser, TRY(argumente.pflicht("marke"))));
  if (!stand) return Json::object({{"bekannt", false}});
  return Json::object({{"bekannt", true}, {"fertig", stand->erledigt}, {"neueKennung", stand->new_id}});
}

// ---- changing: done here at once, and queued for the provider

Ausgang mail_verschieben(Leser& leser, const Argumente& argumente) {
  const string ordner = TRY(argumente.pflicht("ordner"));
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  if (std::ranges::count(TRY(folders(leser, konto)), ordner, &tamrek_app::FolderDto::id) == 0)
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + ordner);
  const string marke = TRY(verschieben(leser, konto, nachricht.id, ordner, now_ms()));
  return Json::object({{"eingereiht", true},
                       {"hinweis", "Zum Verschieben eingereiht."},
                       {"marke", marke},
                       {"verschoben", true}});
}

Ausgang mail_entfernen(Leser& leser, const Argumente& argumente) {
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  return Json::object(
      {{"entfernenEingereiht", true}, {"marke", TRY(loeschen(leser, konto, nachricht.id, now_ms()))}});
}

Result<void> markierung_vorbereiten(const Ruf&, Json& argumente) {
  if (argumente["gelesen"].boolean() || argumente["markiert"].boolean()) return {};
  return std::unexpected("Weder „gelesen\" noch „markiert\" genannt — es gäbe nichts zu tun.");
}

Ausgang mail_markieren(Leser& leser, const Argumente& argumente) {
  const auto gelesen = argumente.ja_nein("gelesen"), markiert = argumente.ja_nein("markiert");
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  Json gesetzt = Json::list();
  if (gelesen) {
    TRY(gelesen_setzen(leser, konto, nachricht.id, *gelesen, now_ms()));
    gesetzt.push_back(*gelesen ? "gelesen" : "ungelesen");
  }
  if (markiert) {
    TRY(markiert_setzen(leser, konto, nachricht.id, *markiert, now_ms()));
    gesetzt.push_back(*markiert ? "markiert" : "nicht markiert");
  }
  return Json::object({{"gesetzt", gesetzt}});
}

Ausgang mail_kategorien(Leser& leser, const Argumente& argumente) {
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  const auto kategorien = argumente.danach("kategorien", nachricht.kategorien);
  TRY(kategorien_setzen(leser, konto, nachricht.id, kategorien, now_ms()));
  return Json::object({{"eingereiht", true}});
}

Ausgang mail_ordner_anlegen(Postfach& postfach, const Argumente& argumente) {
  const string name = TRY(argumente.pflicht("name"));
  return Json::object(
      {{"ordner", as_json(TRY(postfach.ordner_anlegen(name, argumente.wortlaut("eltern"))))}});
}

bool ohne_lesestand(const Json& argumente) {
  return !argumente.find("gelesen") && argumente["markiert"].boolean();
}

}  // namespace

std::vector<Werkzeug> mailwerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  using namespace haeufig;
  return {
      {.name = "mail.aktionsstand",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_aktionsstand,
       .argumente = {muss(text("marke"))},
       .beschreibung =
           "Prüft den tatsächlichen Ausgang eines Postausgangsauftrags anhand seiner Marke, einschließlich "
           "neuer Kennung nach Verschieben. Keine Zustellbestätigung des Empfängers."},
      {.name = "mail.postausgang",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_postausgang,
       .argumente = {},
       .beschreibung = "Zeigt wartende oder fehlgeschlagene lokale Postausgangsaufträge."},
      {.name = "mail.gespraech",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_gespraech,
       .argumente = {konto, kennung, grenze},
       .beschreibung = "Liest den lokal verfügbaren Gesprächsverlauf einer Nachricht anhand ihrer Kennung.",
       .ziel = Ziel::mail},
      {.name = "mail.kategorien",
       .recht = R::mail_schreiben,
       .wirkung = W::aendert,
       .rumpf = mail_kategorien,
       .argumente = {konto, kennung, muss(texte("kategorien")), ergaenzen},
       .beschreibung = "Ersetzt die Kategorien einer vorhandenen Nachricht durch die angegebene Liste.",
       .frage = "Der Nachricht „{kennung}“ diese Kategorien geben[: {kategorien}].",
       .ziel = Ziel::mail,
       .ordnet_mail = true},
      {.name = "mail.entfernen",
       .recht = R::mail_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = mail_entfernen,
       .argumente = {konto, kennung},
       .beschreibung =
           "Entfernt eine Nachricht, wenn möglich in den Papierkorb. Vorschau und Freigabe erforderlich.",
       .frage = "Die Nachricht „{kennung}“ löschen.",
       .ziel = Ziel::mail},
      {.name = "mail.ordner_anlegen",
       .recht = R::mail_schreiben,
       .wirkung = W::aendert,
       .rumpf = mail_ordner_anlegen,
       .argumente = {konto, name, text("eltern")},
       .beschreibung = "Legt einen Mailordner im angegebenen Postfach an.",
       .frage = "Den Mailordner „{name}“ anlegen."},
      {.name = "mail.suchen",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_suchen,
       .argumente = {muss(text("frage", "Suchwörter")),
                     text("konto", "Optional: nur in diesem Postfach suchen; ohne Auswahl in allen"),
                     sonst(zahl("grenze", "Höchstens so viele Treffer"), "20")},
       .beschreibung = "Sucht Nachrichten im Volltext und gibt die Treffer mit Absender, Betreff, Datum und "
                       "Kennung zurück.",
       .ueberall = true},
      {.name = "mail.lesen",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_lesen,
       .argumente =
           {muss(text("kennung", "Die Kennung aus mail.suchen oder mail.liste")),
            text("konto",
                 "Postfach aus mail.suchen, mail.liste oder mail.ordner; ohne Auswahl das Hauptpostfach")},
       .beschreibung = "Liest eine Nachricht ganz — Text, Empfänger, Anhänge, Kategorien.",
       .ziel = Ziel::mail},
      {.name = "mail.liste",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_liste,
       .argumente = {text("konto", "Postfach aus mail.ordner; ohne Auswahl das Hauptpostfach"),
                     text("ordner", "Ordnerkennung; fehlt sie, gilt der Posteingang"), sonst(grenze, "25")},
       .beschreibung = "Zählt die Nachrichten eines Ordners auf, neueste zuerst.",
       .ziel = Ziel::ordner},
      {.name = "mail.ordner",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = mail_ordner,
       .argumente = {text("konto", "Optionales Postfach; ohne Auswahl alle Postfächer samt Ordnern"),
                     text("name", "Optional: nur Ordner, in deren Namen das vorkommt")},
       .beschreibung = "Nennt die Ordner der angebundenen Postfächer mit Kennung und Anzahl.",
       .ueberall = true},
      {.name = "mail.verschieben",
       .recht = R::mail_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = mail_verschieben,
       .argumente = {hauptkonto, kennung, ordner},
       .beschreibung = "Verschiebt eine Nachricht in einen anderen Ordner.",
       .frage = "Die Nachricht „{kennung}“[ aus dem Postfach {konto}] in den Ordner „{ordner}“ verschieben.",
       .ziel = Ziel::mail,
       .ordnet_mail = true},
      {.name = "mail.markieren",
       .recht = R::mail_schreiben,
       .wirkung = W::aendert,
       .rumpf = mail_markieren,
       .argumente = {hauptkonto, kennung, schalter("gelesen"), schalter("markiert")},
       .beschreibung = "Setzt Gelesen oder Markiert an einer Nachricht.",
       .vorbereiten = markierung_vorbereiten,
       .frage = "Die Nachricht „{kennung}“ kennzeichnen.",
       .ziel = Ziel::mail,
       .ohne_frage = "Nachrichten kennzeichnen (ohne Gelesen-Status)",
       .ohne_frage_wenn = ohne_lesestand,
       .ordnet_mail = true},
  };
}

}  // namespace tamrek::werkzeuge
