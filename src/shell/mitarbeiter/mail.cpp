#include "shell/mitarbeiter/mail.h"

#include "app/dto/sendung.h"
#include "app/leser.h"
#include "base/bytes.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/modell.h"
#include "shell/abgleich/postausgang.h"
#include "shell/werkzeuge/anhang.h"

namespace tamrek::mitarbeiter::mail {

using tamrek_app::Leser;
using tamrek_app::MessageDetailDto;

namespace {

constexpr std::string_view merkmal_bezug = "_vemraBezug", merkmal_anhaenge = "_vemraAnhaenge";

std::string abdruck(std::string_view inhalt) {
  return base::hex(base::sha256(inhalt));
}

std::vector<std::string> liste(const Json& argumente, std::string_view name) {
  std::vector<std::string> texte;
  const Json& werte = argumente[name];
  for (size_t i = 0; werte.is_list() && i < werte.size(); ++i)
    if (const std::string* text = werte.at(i).text()) texte.push_back(*text);
  return texte;
}

// The message that is answered or forwarded.
struct Bezug {
  MessageDetailDto nachricht;
  bool weiterleitung = false;
  Json merkmal;  // changes with what the message says
};

Antwort<std::optional<Bezug>> bezug(const AppState& state, const Json& argumente) {
  const std::string antwort = argumente["antwortAuf"].text_or(),
                    weiterleitung = argumente["weiterleitungVon"].text_or();
  if (!antwort.empty() && !weiterleitung.empty())
    return std::unexpected("Eine Nachricht kann hier entweder Antwort oder Weiterleitung sein.");
  const std::string& kennung = antwort.empty() ? weiterleitung : antwort;
  if (kennung.empty()) return std::nullopt;
  const std::string konto = argumente["konto"].text_or();
  if (konto.empty()) return std::unexpected("Zum Mailbezug fehlt das Postfach.");
  auto nachricht = TRY(TRY(Leser::oeffnen(state.datenverzeichnis)).message(konto, kennung));
  if (!nachricht) return std::unexpected("Die Bezugsnachricht ist nicht mehr vorhanden.");
  // Not with whether it was read: the user may look at it before he decides.
  const Json inhalt = Json::list({nachricht->subject, nachricht->fromEmail, Json(nachricht->body)});
  Json merkmal = Json::object({{"kennung", kennung},
                               {"konto", konto},
                               {"betreff", nachricht->subject},
                               {"stand", abdruck(inhalt.write())}});
  return Bezug{std::move(*nachricht), antwort.empty(), std::move(merkmal)};
}

struct Anhaenge {
  std::vector<tamrek_app::mime::NeuerAnhang> dateien;
  Json merkmal = Json::list();
};

Antwort<Anhaenge> laden(AppState& state, const Json& argumente) {
  constexpr uint64_t hoechstens = 20 * 1024 * 1024;
  Anhaenge alle;
  const Json& gewaehlte = argumente["anhaenge"];
  if (!gewaehlte.is_list()) return alle;
  if (gewaehlte.size() > 12) return std::unexpected("Höchstens zwölf Anhänge pro Nachricht.");
  uint64_t summe = 0;
  for (size_t i = 0; i < gewaehlte.size(); ++i) {
    Json wahl = gewaehlte.at(i);
    if (wahl["konto"].text_or().empty()) wahl.set("konto", argumente["konto"]);
    const werkzeuge::Anhang anhang = TRY(werkzeuge::anhang_info(state, werkzeuge::Argumente(wahl)));
    if (anhang.datei.groesse > hoechstens) return std::unexpected("Ein Anhang ist größer als 20 MiB.");
    std::string inhalt = TRY(anhang.holen(state));
    summe += inhalt.size();
    if (summe > hoechstens) return std::unexpected("Die Anhänge sind zusammen größer als 20 MiB.");
    alle.merkmal.push_back(Json::object({{"konto", anhang.konto},
                                         {"kennung", anhang.nachricht},
                                         {"anhang", anhang.datei.id},
                                         {"name", anhang.datei.name},
                                         {"bytes", uint64_t{inhalt.size()}},
                                         {"sha256", abdruck(inhalt)}}));
    alle.dateien.push_back({anhang.datei.name, anhang.datei.art, std::move(inhalt)});
  }
  return alle;
}

std::string weitergeleitet(std::string text, const MessageDetailDto& nachricht) {
  const std::string block = "\n\n--- Weitergeleitete Nachricht ---\nVon: " + nachricht.fromEmail +
                            "\nBetreff: " + nachricht.subject + "\n\n" + base::join(nachricht.body, "\n\n");
  return text.ends_with(block) ? text : std::move(text) + block;
}

std::string als_html(std::string_view text) {
  std::string html;
  if (text.ends_with('\n')) text.remove_suffix(1);
  for (std::string_view zeile : base::split(text, '\n')) {
    if (zeile.ends_with('\r')) zeile.remove_suffix(1);
    const std::string ohne_und = base::replace_all(zeile, "&", "&amp;");
    html += "<div>" + base::replace_all(base::replace_all(ohne_und, "<", "&lt;"), ">", "&gt;") + "</div>";
  }
  return html;
}

tamrek_app::NeueSendung sendung(const Json& argumente, Anhaenge anhaenge) {
  return {.an = liste(argumente, "an"),
          .cc = liste(argumente, "kopie"),
          .bcc = liste(argumente, "blindkopie"),
          .betreff = argumente["betreff"].text_or(),
          .html = als_html(argumente["text"].text_or()),
          .anhaenge = std::move(anhaenge.dateien)};
}

Json eingereiht(const std::string& marke, const Json& anhaenge) {
  return Json::object({{"eingereiht", true},
                       {"marke", marke},
                       {"anhaenge", anhaenge},
                       {"hinweis", "Zum Versand eingereiht, noch keine Zustellbestätigung."}});
}

// Marks the message that was answered. The mail is on its way by then, so a failure must not look like one of
// sending it.
void vermerken(Leser& leser, const Bezug& bezug, bool entwurf, const Json& argumente) {
  const auto konto = argumente["konto"].text_or();
  const auto ergebnis =
      entwurf ? leser.entwurf_vermerken(konto, bezug.nachricht.id, argumente["betreff"].text_or(),
                                        argumente["text"].text_or(), now_ms())
              : leser.antwort_setzen(konto, bezug.nachricht.id,
                                     bezug.weiterleitung ? tamrek_core::Antwort::weitergeleitet
                                                         : tamrek_core::Antwort::geantwortet,
                                     now_ms());
  if (!ergebnis) leistung::fehler("Vermerk an der Bezugsnachricht: " + ergebnis.error().text());
}

}  // namespace

bool schreibt(const werkzeuge::Werkzeug& werkzeug) {
  return werkzeug.legt_an && werkzeug.ziel == werkzeuge::Ziel::mail;
}

bool sendet(const werkzeuge::Werkzeug& werkzeug) {
  return schreibt(werkzeug) && werkzeug.wirkung == werkzeuge::Wirkung::folgenreich;
}

Antwort<void> vorbereiten(AppState& state, const werkzeuge::Werkzeug& werkzeug, Json& argumente) {
  if (const auto gefunden = TRY(bezug(state, argumente))) {
    argumente.set(merkmal_bezug, gefunden->merkmal);
    if (!gefunden->weiterleitung && liste(argumente, "an").empty())
      argumente.set("an", Json::list({gefunden->nachricht.fromEmail}));
    if (gefunden->weiterleitung)
      argumente.set("text", weitergeleitet(argumente["text"].text_or(), gefunden->nachricht));
  }
  TRY(Leser::empfaenger_pruefen(sendung(argumente, {}), sendet(werkzeug)));
  argumente.set(merkmal_anhaenge, TRY(laden(state, argumente)).merkmal);
  return {};
}

Antwort<Json> ausfuehren(const werkzeuge::Ruf& ruf, const werkzeuge::Werkzeug& werkzeug,
                         const Json& argumente, const std::string& kennung) {
  AppState& state = ruf.state;
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
  // Before anything is compared: sending it has marked the message that it answers.
  if (TRY(leser.eingereiht(kennung))) return eingereiht("", argumente[merkmal_anhaenge]);
  const auto gefunden = TRY(bezug(state, argumente));
  if ((gefunden ? gefunden->merkmal : Json()) != argumente[merkmal_bezug])
    return std::unexpected("Die Bezugsnachricht wurde seit der Vorschau geändert. Bitte neu vorbereiten.");
  Anhaenge anhaenge = TRY(laden(state, argumente));
  if (anhaenge.merkmal != argumente[merkmal_anhaenge])
    return std::unexpected("Ein Anhang wurde seit der Vorschau geändert. Bitte die Mail neu vorbereiten.");
  if (!argumente["text"].text()) return std::unexpected("Der Mailtext fehlt.");
  if (!argumente["betreff"].text()) return std::unexpected("Der Betreff fehlt.");

  Json merkmal = std::move(anhaenge.merkmal);
  tamrek_app::NeueSendung brief = sendung(argumente, std::move(anhaenge));
  brief.kennung = kennung;
  const tamrek_app::Kontowahl konto = argumente["konto"].text_or();
  const bool entwurf = !sendet(werkzeug);
  TRY(ruf.weiter());
  const std::string marke = entwurf ? TRY(leser.entwurf_speichern(konto, std::move(brief), now_ms()))
                                    : TRY(leser.senden_voll(konto, std::move(brief), now_ms()));
  if (gefunden) vermerken(leser, *gefunden, entwurf, argumente);
  ++*state.sync_stand;
  postausgang_im_hintergrund(state, /*zaehlen=*/true, /*klagen=*/true);
  if (entwurf) return Json::object({{"entwurf", marke}, {"anhaenge", std::move(merkmal)}});
  return eingereiht(marke, merkmal);
}

}  // namespace tamrek::mitarbeiter::mail
