#include <algorithm>

#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/dto/sendung.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "shell/werkzeuge/ruempfe.h"

namespace tamrek::werkzeuge {
namespace {

using std::string;
using tamrek_app::KontoDto;
using tamrek_app::NeueSendung;

// The one account of which something holds; ids are unique only within an account.
template <class F>
Antwort<std::optional<string>> einziges_konto(Leser& leser, const char* mehrere, F gilt) {
  std::optional<string> gefunden;
  for (const KontoDto& konto : TRY(leser.konten_uebersicht())) {
    if (!TRY(gilt(konto.adresse))) continue;
    if (gefunden) return std::unexpected(mehrere);
    gefunden = konto.adresse;
  }
  return gefunden;
}

struct Fund {
  string konto;
  tamrek_app::MessageDetailDto nachricht;
};

// The message that the call is about. Without an account it may be in any of them.
Antwort<Fund> genannte(Leser& leser, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  string konto = argumente.konto() ? *argumente.konto() : TRY(leser.konto()).value_or("");
  auto nachricht = TRY(leser.message(konto, kennung));
  if (!nachricht && !argumente.konto()) {
    const auto anderes =
        TRY(einziges_konto(leser, "Diese Kennung kommt in mehreren Postfächern vor. Bitte das Konto angeben.",
                           [&](const string& jedes) -> Antwort<bool> {
                             return TRY(leser.message(jedes, kennung)).has_value();
                           }));
    if (anderes) nachricht = TRY(leser.message(konto = *anderes, kennung));
  }
  if (!nachricht) return std::unexpected("Diese Nachricht gibt es im gewählten Postfach nicht: " + kennung);
  return Fund{std::move(konto), std::move(*nachricht)};
}

Antwort<bool> hat_ordner(Leser& leser, const string& konto, const string& kennung) {
  return std::ranges::count(TRY(leser.folders(konto)), kennung, &tamrek_app::FolderDto::id) != 0;
}

Antwort<NeueSendung> sendung(const Argumente& argumente, bool braucht_empfaenger) {
  if (argumente["anhaenge"].size() > 0)
    return std::unexpected(
        "Anhangverweise werden im Desktop-Mitarbeiter vor der Vorschau aufgelöst. Über diesen Zugang bitte "
        "die Mail im Verfassen-Fenster vorbereiten.");
  const auto an = argumente.liste("an");
  if (braucht_empfaenger && an.empty()) return std::unexpected("Ohne Empfänger geht das nicht.");
  const string betreff = TRY(argumente.pflicht("betreff"));
  return NeueSendung{.an = an,
                     .cc = argumente.liste("kopie"),
                     .bcc = argumente.liste("blindkopie"),
                     .betreff = betreff,
                     .html = absaetze(TRY(argumente.pflicht("text"))),
                     .anhaenge = {}};
}

}  // namespace

// ---- reading

Antwort<Json> mail_suchen(Leser& leser, const Argumente& argumente) {
  const string frage = TRY(argumente.pflicht("frage"));
  const auto konto = argumente.konto();
  const auto ergebnis = TRY(
      leser.suche(frage, konto ? "postfach" : "alles", konto, std::nullopt, {}, argumente.grenze(20), false));
  Json treffer = Json::list();
  for (const auto& jeder : ergebnis.treffer)
    treffer.push_back(Json::object({{"kennung", jeder.id},
                                    {"konto", jeder.konto},
                                    {"ordner", jeder.ordnerName},
                                    {"betreff", jeder.subject},
                                    {"von", jeder.fromLabel},
                                    {"wannMs", jeder.receivedAt},
                                    {"gelesen", jeder.gelesen}}));
  return Json::object({{"gesamt", ergebnis.gesamt}, {"treffer", treffer}});
}

Antwort<Json> mail_lesen(Leser& leser, const Argumente& argumente) {
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  return as_json(nachricht).set("konto", konto);
}

Antwort<Json> mail_liste(Leser& leser, const Argumente& argumente) {
  const auto ordner = argumente.gefuellt("ordner");
  auto konto = argumente.konto();
  if (!konto && ordner)
    konto = TRY(einziges_konto(
        leser, "Diese Ordnerkennung kommt in mehreren Postfächern vor. Bitte das Konto angeben.",
        [&](const string& jedes) { return hat_ordner(leser, jedes, *ordner); }));
  if (!konto) konto = TRY(leser.konto()).value_or("");
  Json nachrichten = Json::list();
  for (const auto& jede : TRY(leser.messages(*konto, ordner, argumente.grenze(25))))
    nachrichten.push_back(Json::object({{"kennung", jede.id},
                                        {"konto", *konto},
                                        {"betreff", jede.subject},
                                        {"von", jede.fromLabel},
                                        {"wannMs", jede.receivedAt},
                                        {"gelesen", jede.isRead}}));
  return Json::object({{"nachrichten", nachrichten}});
}

Antwort<Json> mail_ordner(Leser& leser, const Argumente& argumente) {
  const auto gewaehlt = argumente.konto();
  const string gesucht = base::lower(argumente.gefuellt("name").value_or(""));
  Json ordner = Json::list(), postfaecher = Json::list();
  for (const KontoDto& konto : TRY(leser.konten_uebersicht())) {
    if (gewaehlt && konto.adresse != *gewaehlt) continue;
    postfaecher.push_back(
        Json::object({{"konto", konto.adresse}, {"name", konto.name}, {"hauptpostfach", konto.verbunden}}));
    for (const auto& jeder : TRY(leser.folders(konto.adresse))) {
      if (!base::lower(jeder.name).contains(gesucht)) continue;
      ordner.push_back(Json::object({{"kennung", jeder.id},
                                     {"konto", jeder.konto},
                                     {"name", jeder.name},
                                     {"art", jeder.role},
                                     {"ungelesen", jeder.unread}}));
    }
  }
  if (gewaehlt && postfaecher.size() == 0)
    return std::unexpected("Dieses Postfach ist nicht in QXV Vemra vorhanden: " + *gewaehlt);
  return Json::object({{"ordner", ordner}, {"postfaecher", postfaecher}});
}

Antwort<Json> mail_gespraech(Leser& leser, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  return Json::object({{"nachrichten", as_json(TRY(leser.buero_gespraech(argumente.konto(), kennung,
                                                                         argumente.grenze(30))))}});
}

Antwort<Json> mail_postausgang(Leser& leser, const Argumente&) {
  return Json::object({{"auftraege", as_json(TRY(leser.postausgang()))}});
}

Antwort<Json> mail_aktionsstand(Leser& leser, const Argumente& argumente) {
  const auto stand = TRY(leser.auftrag_stand(TRY(argumente.pflicht("marke"))));
  if (!stand) return Json::object({{"bekannt", false}});
  return Json::object({{"bekannt", true}, {"fertig", stand->erledigt}, {"neueKennung", stand->new_id}});
}

// ---- changing: done here at once, and queued for the provider

Antwort<Json> mail_senden(Leser& leser, const Argumente& argumente) {
  const string marke = TRY(
      leser.senden_voll(argumente.konto(), TRY(sendung(argumente, /*braucht_empfaenger=*/true)), now_ms()));
  return Json::object({{"eingereiht", true},
                       {"hinweis", "Zum Versand eingereiht; noch keine Zustellbestätigung."},
                       {"marke", marke}});
}

Antwort<Json> mail_entwurf(Leser& leser, const Argumente& argumente) {
  return Json::object({{"entwurf", TRY(leser.entwurf_speichern(
                                       argumente.konto(),
                                       TRY(sendung(argumente, /*braucht_empfaenger=*/false)), now_ms()))}});
}

Antwort<Json> mail_verschieben(Leser& leser, const Argumente& argumente) {
  const string ordner = TRY(argumente.pflicht("ordner"));
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  if (!TRY(hat_ordner(leser, konto, ordner)))
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + ordner);
  const string marke = TRY(leser.verschieben(konto, nachricht.id, ordner, now_ms()));
  return Json::object({{"eingereiht", true},
                       {"hinweis",
                        "Zum Verschieben eingereiht; der Anbieter kann eine neue Kennung vergeben. "
                        "mail.aktionsstand zeigt den Ausgang."},
                       {"marke", marke},
                       {"verschoben", true}});
}

Antwort<Json> mail_entfernen(Leser& leser, const Argumente& argumente) {
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  return Json::object(
      {{"entfernenEingereiht", true}, {"marke", TRY(leser.loeschen(konto, nachricht.id, now_ms()))}});
}

Antwort<Json> mail_markieren(Leser& leser, const Argumente& argumente) {
  const auto gelesen = argumente.ja_nein("gelesen"), markiert = argumente.ja_nein("markiert");
  if (!gelesen && !markiert)
    return std::unexpected("Weder „gelesen\" noch „markiert\" genannt — es gäbe nichts zu tun.");
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  Json gesetzt = Json::list();
  if (gelesen) {
    TRY(leser.gelesen_setzen(konto, nachricht.id, *gelesen, now_ms()));
    gesetzt.push_back(*gelesen ? "gelesen" : "ungelesen");
  }
  if (markiert) {
    TRY(leser.markiert_setzen(konto, nachricht.id, *markiert, now_ms()));
    gesetzt.push_back(*markiert ? "markiert" : "nicht markiert");
  }
  return Json::object({{"gesetzt", gesetzt}});
}

Antwort<Json> mail_kategorien(Leser& leser, const Argumente& argumente) {
  const auto [konto, nachricht] = TRY(genannte(leser, argumente));
  TRY(leser.kategorien_setzen(konto, nachricht.id, argumente.liste("kategorien"), now_ms()));
  return Json::object({{"eingereiht", true}});
}

Antwort<Json> mail_ordner_anlegen(Postfach& postfach, const Argumente& argumente) {
  const string name = TRY(argumente.pflicht("name"));
  return Json::object(
      {{"ordner", as_json(TRY(postfach.ordner_anlegen(name, argumente.wortlaut("eltern"))))}});
}

}  // namespace tamrek::werkzeuge
