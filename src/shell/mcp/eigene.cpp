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
using werkzeuge::Argumente;
using werkzeuge::Ruf;

namespace {

// ---- attachments

// Tables are often sent as some file or other.
bool ist_text(const std::string& art, const std::string& name) {
  const bool irgendeine = art == "application/octet-stream" || art == "application/vnd.ms-excel";
  return art.starts_with("text/") || art == "application/json" || art == "application/csv" ||
         art.ends_with("+xml") || (irgendeine && base::lower_ascii(name).ends_with(".csv"));
}

werkzeuge::Ausgang anhang_laden(const Ruf& ruf, const Argumente& argumente) {
  constexpr uint64_t hoechstens = 5 * 1024 * 1024;
  constexpr const char* zu_gross =
      "Der Anhang ist für die MCP-Antwort zu groß (maximal 5 MiB). Bitte mail.anhang_speichern verwenden.";
  const auto anhang = TRY(werkzeuge::anhang_info(ruf.state, argumente));
  if (anhang.datei.groesse > hoechstens) return std::unexpected(zu_gross);
  const auto [art, inhalt] =
      TRY(TRY(ruf.state.postfaecher->oeffnen(anhang.konto)).anhang_holen(anhang.nachricht, anhang.datei.id));
  TRY(ruf.weiter());
  if (inhalt.size() > hoechstens) return std::unexpected(zu_gross);
  const bool lesbar = ist_text(art, anhang.datei.name) && base::is_valid_utf8(inhalt);
  return Json::object({{"art", art},
                       {"groesse", uint64_t{inhalt.size()}},
                       {"inhalt", lesbar ? inhalt : base::base64_encode(inhalt)},
                       {"kodierung", lesbar ? "utf-8" : "base64"},
                       {"name", anhang.datei.name}});
}

// ---- a message for the user to finish

Result<Json> fensterinhalt(const Argumente& argumente) {
  const std::string betreff = argumente.text("betreff"), text = argumente.text("text"),
                    konto = argumente.text("konto");
  if (betreff.empty() || betreff.size() > 500 || text.empty() || text.size() > 100'000)
    return std::unexpected("Betreff und Text sind erforderlich (maximal 500 bzw. 100.000 Zeichen).");
  const auto an = argumente.liste("an");
  if (an.size() > 50) return std::unexpected("Empfänger müssen eine Liste mit höchstens 50 Adressen sein.");
  if (std::ranges::any_of(an, [](const auto& adresse) { return adresse.size() > 320; }))
    return std::unexpected("Ungültiger Empfänger.");
  if (konto.size() > 320) return std::unexpected("Die Postfachkennung ist zu lang.");
  return Json::object({{"an", base::join(an, ", ")},
                       {"cc", ""},
                       {"bcc", ""},
                       {"betreff", betreff},
                       {"html", werkzeuge::text_als_html(text)},
                       {"mailId", ""},
                       {"konto", konto},
                       {"modus", "antwort"}});
}

werkzeuge::Ausgang fenster(const Ruf& ruf, const Argumente& argumente) {
  Json inhalt = TRY(fensterinhalt(argumente));
  inhalt.set("vorbereitetVon", ruf.agent.value_or(""));
  TRY(ruf.weiter());
  AppState& state = ruf.state;
  const auto token = state.mcp->vorbereiten(std::move(inhalt));
  if (!token) return std::unexpected("Zu viele vorbereitete MCP-Fenster sind offen.");
  const std::string label = "verfassen-" + *token;
  const auto offen = state.plattform->oeffnen({.label = label,
                                               .seite = "index.html?fenster=verfassen&token=" + *token,
                                               .titel = argumente.text("betreff"),
                                               .breite = 1080,
                                               .hoehe = 780,
                                               .min_breite = 560,
                                               .min_hoehe = 420,
                                               .ungefragt = true});
  if (!offen) {
    state.mcp->abholen(*token);
    return std::unexpected("Das Verfassen-Fenster liess sich nicht öffnen: " + offen.error());
  }
  if (const auto weiter = ruf.weiter(); !weiter) {
    (void)state.plattform->schliessen(label);
    return std::unexpected(weiter.error());
  }
  return Json::object({{"fenster", "geoeffnet"}, {"gesendet", false}, {"gespeichert", false}});
}

}  // namespace

}  // namespace tamrek::mcp

namespace tamrek::werkzeuge {

std::vector<Werkzeug> agentenwerkzeuge() {
  return {
      {.name = "mail.fenster",
       .kreis = Kreis::agenten,
       .recht = Recht::mail_schreiben,
       .wirkung = Wirkung::zeigt,
       .rumpf = mcp::fenster,
       .argumente = {texte("an", "Optional; ohne Empfänger im Fenster ergänzen"),
                     text("konto", "Optionales Postfach aus mail.ordner; ohne Auswahl das Hauptpostfach"),
                     muss(text("betreff")), muss(text("text"))},
       .beschreibung =
           "Öffnet eine vorbereitete E-Mail im QXV Vemra-Verfassen-Fenster. Empfänger optional; speichert "
           "und sendet nichts. Der Nutzer prüft und sendet selbst."},
      {.name = "mail.anhang_laden",
       .kreis = Kreis::agenten,
       .recht = Recht::mail_lesen,
       .wirkung = Wirkung::liest,
       .rumpf = mcp::anhang_laden,
       .argumente = {muss(text("kennung", "Nachrichtenkennung")),
                     muss(text("anhang", "Anhang-ID aus mail.lesen")),
                     text("konto", "Optionales Postfach aus mail.suchen")},
       .beschreibung =
           "Lädt den Inhalt eines vorhandenen Mailanhangs für den KI-Client. Text kommt als UTF-8, andere "
           "Inhalte als Base64; maximal 5 MiB. Kennung und Anhang-ID stehen in mail.lesen.",
       .abriss = "Das Holen des Anhangs brach ab: ",
       .ziel = Ziel::mail},
  };
}

}  // namespace tamrek::werkzeuge
