#include <algorithm>

#include "app/postfaecher.h"
#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/backend.h"
#include "fenster/plattform.h"
#include "shell/mcp/backend.h"
#include "shell/mcp/zugang.h"
#include "shell/werkzeuge/anhang.h"
#include "shell/werkzeuge/argumente.h"

namespace tamrek::mcp {

using base::Json;
using werkzeuge::Einspruch;
using werkzeuge::muss;
using werkzeuge::text;

namespace {

Antwort<void> braucht(const Json& argumente, std::initializer_list<const char*> felder) {
  for (const char* feld : felder) {
    const std::string wert(base::trim(argumente[feld].text_or()));
    if (wert.empty() || wert.size() > 4096)
      return std::unexpected("Das Feld „" + std::string(feld) + "“ fehlt, ist leer oder zu lang.");
  }
  return {};
}

// ---- attachments

// Tables are often sent as some file or other.
bool ist_text(const std::string& art, const std::string& name) {
  const bool irgendeine = art == "application/octet-stream" || art == "application/vnd.ms-excel";
  return art.starts_with("text/") || art == "application/json" || art == "application/csv" ||
         art.ends_with("+xml") || (irgendeine && base::lower_ascii(name).ends_with(".csv"));
}

Antwort<Json> anhang_laden(AppState& state, const Json& argumente, const Einspruch& noch_erlaubt) {
  constexpr uint64_t hoechstens = 5 * 1024 * 1024;
  constexpr const char* zu_gross =
      "Der Anhang ist für die MCP-Antwort zu groß (maximal 5 MiB). Bitte mail.anhang_speichern verwenden.";
  TRY(braucht(argumente, {"kennung", "anhang"}));
  const auto anhang = TRY(werkzeuge::anhang_info(state, argumente));
  if (anhang.datei.groesse > hoechstens) return std::unexpected(zu_gross);
  const auto [art, inhalt] =
      TRY(TRY(state.postfaecher->oeffnen(anhang.konto)).anhang_holen(anhang.nachricht, anhang.datei.id));
  TRY(noch_erlaubt());
  if (inhalt.size() > hoechstens) return std::unexpected(zu_gross);
  const bool lesbar = ist_text(art, anhang.datei.name) && base::is_valid_utf8(inhalt);
  return Json::object({{"art", art},
                       {"groesse", uint64_t{inhalt.size()}},
                       {"inhalt", lesbar ? inhalt : base::base64_encode(inhalt)},
                       {"kodierung", lesbar ? "utf-8" : "base64"},
                       {"name", anhang.datei.name}});
}

Antwort<Json> anhang_speichern(AppState& state, const Json& argumente, const Einspruch& noch_erlaubt) {
  TRY(braucht(argumente, {"kennung", "anhang", "ordner"}));
  return werkzeuge::anhang_speichern(state, argumente, noch_erlaubt);
}

// ---- a message for the user to finish

Antwort<Json> fensterinhalt(const Json& argumente) {
  const std::string betreff(base::trim(argumente["betreff"].text_or())),
      text(base::trim(argumente["text"].text_or())), konto(base::trim(argumente["konto"].text_or()));
  if (betreff.empty() || betreff.size() > 500 || text.empty() || text.size() > 100'000)
    return std::unexpected("Betreff und Text sind erforderlich (maximal 500 bzw. 100.000 Zeichen).");
  std::vector<std::string> an;
  if (const Json* liste = argumente.find("an")) {
    if (!liste->is_list() || liste->size() > 50)
      return std::unexpected("Empfänger müssen eine Liste mit höchstens 50 Adressen sein.");
    for (size_t i = 0; i < liste->size(); ++i) {
      const std::string* adresse = liste->at(i).text();
      if (!adresse || adresse->size() > 320) return std::unexpected("Ungültiger Empfänger.");
      an.push_back(*adresse);
    }
  }
  if (konto.size() > 320) return std::unexpected("Die Postfachkennung ist zu lang.");
  return Json::object({{"an", base::join(an, ", ")},
                       {"cc", ""},
                       {"bcc", ""},
                       {"betreff", betreff},
                       {"html", werkzeuge::absaetze(text)},
                       {"mailId", ""},
                       {"konto", konto},
                       {"modus", "antwort"}});
}

Antwort<Json> fenster(AppState& state, const Json& argumente, const Einspruch& noch_erlaubt) {
  Json inhalt = TRY(fensterinhalt(argumente));
  TRY(noch_erlaubt());
  const auto token = state.mcp->vorbereiten(std::move(inhalt));
  if (!token) return std::unexpected("Zu viele vorbereitete MCP-Fenster sind offen.");
  const std::string label = "verfassen-" + *token;
  const auto offen = state.plattform->oeffnen({.label = label,
                                               .seite = "index.html?fenster=verfassen&token=" + *token,
                                               .titel = argumente["betreff"].text_or(),
                                               .breite = 1080,
                                               .hoehe = 780,
                                               .min_breite = 560,
                                               .min_hoehe = 420});
  if (!offen) {
    state.mcp->abholen(*token);
    return std::unexpected("Das Verfassen-Fenster liess sich nicht öffnen: " + offen.error());
  }
  if (const auto weiter = noch_erlaubt(); !weiter) {
    (void)state.plattform->schliessen(label);
    return std::unexpected(weiter.error());
  }
  return Json::object({{"fenster", "geoeffnet"}, {"gesendet", false}, {"gespeichert", false}});
}

}  // namespace

const std::vector<EigenesWerkzeug>& eigene_werkzeuge() {
  using R = tamrek_app::Recht;
  static const std::vector<EigenesWerkzeug> alle = {
      {.name = "mail.fenster",
       .recht = R::mail_schreiben,
       .argumente = {werkzeuge::texte("an", "Optional; ohne Empfänger im Fenster ergänzen"),
                     text("konto", "Optionales Postfach aus mail.ordner; ohne Auswahl das Hauptpostfach"),
                     muss(text("betreff")), muss(text("text"))},
       .beschreibung =
           "Öffnet eine vorbereitete E-Mail im QXV Vemra-Verfassen-Fenster. Empfänger optional; speichert "
           "und sendet nichts. Der Nutzer prüft und sendet selbst.",
       .rumpf = fenster},
      {.name = "mail.anhang_laden",
       .recht = R::mail_lesen,
       .liest = true,
       .argumente = {muss(text("kennung", "Nachrichtenkennung")),
                     muss(text("anhang", "Anhang-ID aus mail.lesen")),
                     text("konto", "Optionales Postfach aus mail.suchen")},
       .beschreibung =
           "Lädt den Inhalt eines vorhandenen Mailanhangs für den KI-Client. Text kommt als UTF-8, andere "
           "Inhalte als Base64; maximal 5 MiB. Kennung und Anhang-ID stehen in mail.lesen.",
       .rumpf = anhang_laden},
      {.name = "mail.anhang_speichern",
       .recht = R::mail_lesen,
       .argumente = {muss(text("kennung", "Nachrichtenkennung")),
                     muss(text("anhang", "Anhang-ID aus mail.lesen")),
                     text("konto", "Optionales Postfach aus mail.suchen"),
                     muss(text("ordner", "Lokaler Zielordner; im QXV Vemra-Fenster zu bestätigen")),
                     text("dateiname", "Optionaler neuer Dateiname")},
       .beschreibung = "Speichert einen vorhandenen Mailanhang ohne Einzelabfrage in einem lokalen Ordner; "
                       "überschreibt keine vorhandene Datei.",
       .rumpf = anhang_speichern},
  };
  return alle;
}

}  // namespace tamrek::mcp
