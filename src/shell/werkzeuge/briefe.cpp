#include "shell/werkzeuge/briefe.h"

#include <algorithm>
#include <set>

#include "app/dto/konto.h"
#include "app/dto/sendung.h"
#include "app/entwurf.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "app/leser/antwortempfaenger.h"
#include "app/leser/mail.h"
#include "app/leser/senden.h"
#include "app/postfach.h"
#include "app/postfaecher.h"
#include "app/texte.h"
#include "base/bytes.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/html_stuecke.h"
#include "core/modell.h"
#include "core/textabgleich.h"
#include "core/texte.h"
#include "shell/abgleich/postausgang.h"
#include "shell/mail/entwuerfe.h"
#include "shell/werkzeuge/anhang.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/katalog.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"

// Mail that tools write. It goes out exactly as the user has seen it: preparing a call completes it and marks
// it with fingerprints of all that it refers to, and carrying it out refuses when one of them has changed.
namespace tamrek::werkzeuge {

using base::Json;
using tamrek_app::Leser;
using tamrek_app::MessageDetailDto;

namespace {

// As the compose window writes it.
constexpr const char* zitatanfang =
    "<blockquote style=\"margin: 0 0 0 4px; padding-left: 10px; border-left: 2px solid #b9bcc6\">";

constexpr std::string_view merkmal_bezug = "_vemraBezug", merkmal_anhaenge = "_vemraAnhaenge",
                           merkmal_bleibt = "_vemraBleibt", merkmal_absender = "_vemraAbsender",
                           merkmal_entwurf = "_vemraEntwurf", merkmal_wortlaut = "_vemraWortlaut";

std::string abdruck(std::string_view inhalt) {
  return base::hex(base::sha256(inhalt));
}

// The message that is answered or forwarded.
struct Bezug {
  MessageDetailDto nachricht;
  bool weiterleitung = false;
  Json merkmal;  // changes with what the message says
};

Result<std::optional<Bezug>> bezug(const AppState& state, const Argumente& argumente) {
  const std::string antwort = argumente.text("antwortAuf"),
                    weiterleitung = argumente.text("weiterleitungVon");
  if (!antwort.empty() && !weiterleitung.empty())
    return std::unexpected("Eine Nachricht kann hier entweder Antwort oder Weiterleitung sein.");
  const std::string& kennung = antwort.empty() ? weiterleitung : antwort;
  if (kennung.empty()) return std::nullopt;
  const std::string konto = argumente.text("konto");
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
  auto nachricht = TRY(message(leser, konto, kennung));
  if (!nachricht) {
    for (const auto& jedes : TRY(konten_uebersicht(leser)))
      if (TRY(message(leser, jedes.adresse, kennung)))
        return std::unexpected("Die Bezugsnachricht liegt in einem anderen Postfach: " + jedes.adresse + ".");
    return std::unexpected("Die Bezugsnachricht ist nicht mehr vorhanden.");
  }
  // Models that look for the message anew find it first. Its own words would be quoted to whoever gets the
  // letter.
  if (!antwort.empty() && TRY(ist_entwurf(leser.store(), konto, nachricht->id)))
    return std::unexpected(
        "„antwortAuf\" ist ein Entwurf, den noch niemand hat. Nenne die Nachricht, die er beantwortet.");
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

Result<Anhaenge> laden(AppState& state, const Argumente& argumente) {
  constexpr uint64_t hoechstens = 20 * 1024 * 1024;
  Anhaenge alle;
  const Json& gewaehlte = argumente["anhaenge"];
  if (!gewaehlte.is_list()) return alle;
  if (gewaehlte.size() > 12) return std::unexpected("Höchstens zwölf Anhänge pro Nachricht.");
  uint64_t summe = 0;
  for (size_t i = 0; i < gewaehlte.size(); ++i) {
    const Anhang anhang = TRY(anhang_info(state, Argumente(gewaehlte.at(i))));
    if (anhang.datei.groesse > hoechstens) return std::unexpected("Ein Anhang ist größer als 20 MiB.");
    std::string inhalt = TRY(anhang.holen(state));
    summe += inhalt.size();
    if (summe > hoechstens) return std::unexpected("Die Anhänge sind zusammen größer als 20 MiB.");
    alle.merkmal.push_back(Json::object({{"konto", anhang.konto},
                                         {"kennung", anhang.nachricht},
                                         {"anhang", gewaehlte.at(i)["anhang"]},  // it may be filed since
                                         {"name", anhang.datei.name},
                                         {"bytes", uint64_t{inhalt.size()}},
                                         {"sha256", abdruck(inhalt)}}));
    alle.dateien.push_back({anhang.datei.name, anhang.datei.art, std::move(inhalt)});
  }
  return alle;
}

// The files of a forwarded message, or of the draft that is sent, that don't go with the letter, as the user
// knows them.
Result<Json> bleibt_hier(Leser& leser, const MessageDetailDto& nachricht, const Argumente& argumente) {
  std::set<std::string> gehen_mit;
  const std::string konto = argumente.text("konto");
  const auto& gewaehlte = argumente["anhaenge"];
  for (size_t i = 0; gewaehlte.is_list() && i < gewaehlte.size(); ++i) {
    const std::string genannt = gewaehlte.at(i)["anhang"].text_or();
    const auto heute = TRY(heutiger_anhang(leser.store(), konto, nachricht.id, genannt));
    gehen_mit.insert(heute.anhang);
  }
  Json namen = Json::list();
  for (const auto& datei : nachricht.anhaenge)
    if (!gehen_mit.contains(datei.id)) namen.push_back(datei.name);
  if (nachricht.anhaenge.empty() && nachricht.hasAttachments) namen.push_back("alle Anhänge");
  return namen;
}

// A quotation holds words alone. What somebody has pasted between them, such as a screenshot, isn't among the
// files.
bool zeigt_bilder(const MessageDetailDto& nachricht) {
  const std::string_view html = nachricht.html ? std::string_view(*nachricht.html) : "";
  return html.contains("src=\"cid:") || html.contains("src=\"data:image");
}

// Models forget them, and whoever gets the letter looks in vain. So they have to say what becomes of them.
Result<void> anhaenge_bedacht(const Ruf& ruf, Leser& leser, const char* wer,
                              const MessageDetailDto& nachricht, Json& argumente) {
  Json fehlende = TRY(bleibt_hier(leser, nachricht, Argumente(argumente)));
  if (fehlende.size() == 0) return {};
  if (!ruf.von_modell() || argumente["anhaenge"].is_list()) {
    argumente.set(merkmal_bleibt, std::move(fehlende));
    return {};
  }
  Json alle = Json::list();
  std::string namen;
  for (const auto& datei : nachricht.anhaenge) {
    alle.push_back(Json::object({{"kennung", nachricht.id}, {"anhang", datei.id}}));
    namen += (namen.empty() ? "" : ", ") + datei.name;
  }
  return std::unexpected(wer + std::string(" hat Anhänge") + (namen.empty() ? "" : ": " + namen) +
                         ". Damit sie mitgehen, gib „anhaenge\" an" +
                         (namen.empty() ? "" : ": " + alle.write()) +
                         ". Sollen sie nicht mit, nenne „anhaenge\" unter „leeren\".");
}

// What a letter says of the message that it answers or forwards. It stands in the letter's text, so that the
// user sees all that leaves.
struct Zitat {
  std::string kopf, text;
  std::vector<std::string> worte;  // the same as it may come back: as models read it, or a window quotes it

  std::string block() const { return "\n\n" + kopf + "\n\n" + text; }
};
Zitat zitat(const Bezug& bezug) {
  const MessageDetailDto& nachricht = bezug.nachricht;
  std::vector<std::string> worte = {base::join(nachricht.body, "\n\n")};
  std::string text = worte[0];
  if (nachricht.html) {
    const std::string brief = tamrek_core::brieftext(*nachricht.html);
    text.clear();
    // Without empty lines: the user reads it on a card.
    for (const std::string_view zeile : base::split(brief, '\n'))
      if (!base::blank(zeile)) (text += text.empty() ? "" : "\n") += zeile;
    worte.push_back(tamrek_core::text_mit_verweisen(*nachricht.html));
  }
  if (bezug.weiterleitung) return {weiterleitungskopf(nachricht), std::move(text), std::move(worte)};
  return {"Am " + empfangstext(nachricht) + " schrieb " +
              (base::blank(nachricht.fromLabel) ? nachricht.fromEmail : nachricht.fromLabel) + ":",
          std::move(text), std::move(worte)};
}

// Where the end of a text begins that says the same as another one, by `gleiche_worte`.
std::optional<size_t> beginn_des_endes(std::string_view text, std::string_view ende) {
  const auto zeichen = [](std::string_view wo) {
    std::vector<std::pair<char32_t, size_t>> alle;  // and where it stands
    for (size_t i = 0; i < wo.size();) {
      const size_t hier = i;
      if (const char32_t jedes = base::next_char(wo, i); base::is_alnum(jedes))
        alle.emplace_back(jedes, hier);
    }
    return alle;
  };
  const auto ganzes = zeichen(text), gesucht = zeichen(ende);
  if (gesucht.size() > ganzes.size()) return std::nullopt;
  const auto ab = ganzes.end() - static_cast<ptrdiff_t>(gesucht.size());
  const auto gleich = [](const auto& a, const auto& b) { return a.first == b.first; };
  if (!std::equal(ab, ganzes.end(), gesucht.begin(), gleich)) return std::nullopt;
  return ab == ganzes.end() ? text.size() : ab->second;
}

// … and what is written above it. Whoever reads a letter and writes it anew copies the quotation with it. It
// is the program's below the line that introduces it, or below another one that does, as windows write it.
std::string eigener_text(std::string text, const Zitat& unten) {
  while (true) {
    auto zitat = beginn_des_endes(text, unten.text);
    for (const std::string& worte : unten.worte)
      if (!zitat) zitat = beginn_des_endes(text, worte);
    if (!zitat) return text;
    const std::string_view davor = base::trim_end(std::string_view(text).substr(0, *zitat));
    auto kopf = beginn_des_endes(davor, unten.kopf);
    if (!kopf && !base::blank(unten.text) && davor.ends_with(':')) kopf = davor.size();
    if (!kopf) return text;
    const size_t zeile = davor.substr(0, *kopf).rfind('\n');
    text.resize(zeile == davor.npos ? 0 : base::trim_end(davor.substr(0, zeile)).size());
  }
}

std::string brief_als_html(const std::string& text, const std::optional<Bezug>& bezug) {
  if (!bezug) return text_als_html(text);
  const Zitat unten = zitat(*bezug);
  return text_als_html(eigener_text(text, unten) + "\n\n" + unten.kopf) + zitatanfang +
         text_als_html(unten.text) + "</blockquote>";
}

tamrek_app::NeueSendung sendung(const Argumente& argumente, const std::optional<Bezug>& bezug = {},
                                Anhaenge anhaenge = {}) {
  return {.an = argumente.liste("an"),
          .cc = argumente.liste("kopie"),
          .bcc = argumente.liste("blindkopie"),
          .betreff = argumente.text("betreff"),
          .html = brief_als_html(argumente["text"].text_or(), bezug),
          .anhaenge = std::move(anhaenge.dateien)};
}

Json eingereiht(const std::string& marke, const Json& anhaenge) {
  return Json::object({{"eingereiht", true},
                       {"marke", marke},
                       {"anhaenge", anhaenge},
                       {"hinweis", "Zum Versand eingereiht, noch keine Zustellbestätigung."}});
}

// The message that is answered, by this letter or by the draft that it was. Known only before the letter
// takes the draft's place.
Result<std::optional<tamrek_store::Nachrichtenstelle>> vermerkte(Leser& leser, const std::string& konto,
                                                                 const std::optional<Bezug>& bezug,
                                                                 const tamrek_app::NeueSendung& brief) {
  if (bezug) return tamrek_store::Nachrichtenstelle{konto, bezug->nachricht.id};
  if (!brief.ersetzt) return std::nullopt;
  return TRY(beantwortete(leser.store(), brief.ersetzt->konto, brief.ersetzt->id));
}

// Whether one of them gets the letter.
bool bekommt_eine(const Argumente& argumente, const std::vector<tamrek_app::AdresseDto>& leute) {
  for (const char* feld : {"an", "kopie", "blindkopie"})
    for (const std::string& empfaenger : argumente.liste(feld))
      for (const auto& jeder : leute)
        if (base::lower(tamrek_app::blanke_adresse(empfaenger)) == base::lower(jeder.email)) return true;
  return false;
}

// ---- the draft whose place the letter takes

// All that leaves with it. Somebody else may have written it, and the user answers for it.
std::string wortlaut(const MessageDetailDto& entwurf) {
  return entwurf.html ? tamrek_core::ganzer_text(*entwurf.html) : base::join(entwurf.body, "\n\n");
}
// … and its HTML, which says nothing else: comments stay here.
std::string html_davon(const MessageDetailDto& entwurf) {
  if (!entwurf.html) return text_als_html(wortlaut(entwurf));
  std::string html;
  tamrek_core::HtmlStuecke stuecke(*entwurf.html);
  while (stuecke.weiter()) html += stuecke.quelle();
  return html;
}

// Whether the letter is to say what the draft says. Models give its text once more, and often without the
// letter that it quotes.
bool bleibt_woertlich(const std::string& text, const MessageDetailDto& entwurf) {
  const std::string genannt = base::collapse_space(text);
  const auto sagt_es = [&](const std::string& ganzer) {
    return genannt == base::collapse_space(ganzer) ||
           genannt == base::collapse_space(tamrek_core::ohne_zitat(ganzer));
  };
  return genannt.empty() || sagt_es(base::join(entwurf.body, "\n\n")) ||
         (entwurf.html && sagt_es(tamrek_core::text_mit_tabellen(*entwurf.html)));
}

// Whom it goes to, and what it is called.
Json anschrift(const MessageDetailDto& entwurf) {
  const auto adressen = [](const std::vector<tamrek_app::AdresseDto>& leute) {
    Json alle = Json::list();
    for (const auto& jeder : leute) alle.push_back(jeder.email);
    return alle;
  };
  return Json::object({{"an", adressen(entwurf.anListe)},
                       {"kopie", adressen(entwurf.ccListe)},
                       {"blindkopie", adressen(entwurf.bccListe)},
                       {"betreff", entwurf.subject}});
}

// Whether the call leaves it as the draft has it. An empty "kopie" does not: nobody is to get one.
bool bleibt_offen(const std::string& feld, const Json& genannt) {
  return genannt.is_null() || genannt == Json("") || (feld == "an" && genannt == Json::list());
}

// What the call puts something else in the place of, or nothing.
Json bisheriges(const MessageDetailDto& entwurf, const Json& argumente) {
  Json bisher = Json::object(), alles = anschrift(entwurf);
  alles.set("text", entwurfstext(entwurf));
  for (const auto& [feld, wert] : alles.members())
    if (const Json* neu = argumente.find(feld); neu && !bleibt_offen(feld, *neu) && *neu != wert)
      bisher.set(feld, wert);
  return bisher;
}

// Changes with all that the user answers for. How it looks is none of that: providers write a draft's HTML
// anew.
std::string abdruck_davon(const MessageDetailDto& entwurf) {
  constexpr std::string_view bild = ";base64,";
  Json alles = Json::list({base::collapse_space(wortlaut(entwurf)), anschrift(entwurf)});
  for (const auto& datei : entwurf.anhaenge) alles.push_back(datei.name);
  const std::string_view html = entwurf.html ? std::string_view(*entwurf.html) : "";
  for (size_t i = html.find(bild); i != html.npos; i = html.find(bild, i + 1))
    alles.push_back(abdruck(html.substr(i, html.find_first_of("\"') ", i) - i)));
  return abdruck(alles.write());
}

void ergaenzen(const Json& seine, Json& argumente) {
  Json ergaenzte = Json::list();
  for (const auto& [feld, wert] : seine.members()) {
    const Json genannt = argumente[feld];
    if (!bleibt_offen(feld, genannt) && base::lower(genannt.write()) != base::lower(wert.write())) continue;
    ergaenzte.push_back(feld);
    if (wert != Json::list()) argumente.set(feld, wert);
  }
  argumente.set(ergaenzt, std::move(ergaenzte));
}

// Whether it says more than its words.
bool ist_gestaltet(const MessageDetailDto& entwurf) {
  static constexpr std::string_view schlichte[] = {"html", "head", "meta",       "title", "body",
                                                   "div",  "p",    "blockquote", "br"};
  if (!entwurf.html) return false;
  tamrek_core::HtmlStuecke stuecke(*entwurf.html);
  while (stuecke.weiter())
    if (stuecke.art() == tamrek_core::HtmlStuecke::Art::anfang &&
        std::ranges::count(schlichte, stuecke.name()) == 0)
      return true;
  return false;
}

// The words in its tables, lists and links.
std::string eingefasstes(std::string_view html) {
  static constexpr std::string_view fassungen[] = {"table", "ul", "ol", "a"};
  std::string worte;
  int offen = 0;
  for (tamrek_core::HtmlStuecke stuecke(html); stuecke.weiter();) {
    using Art = tamrek_core::HtmlStuecke::Art;
    if (stuecke.art() == Art::text && offen > 0)
      worte += stuecke.text();
    else if (stuecke.art() != Art::text && std::ranges::count(fassungen, stuecke.name()) != 0)
      offen += stuecke.art() == Art::anfang ? 1 : stuecke.art() == Art::ende ? -1 : 0;
  }
  return worte;
}

std::vector<std::string> zeilen(const std::string& text) {
  std::vector<std::string> alle;
  for (const std::string_view zeile : base::split(text, '\n'))
    if (!base::blank(zeile)) alle.push_back(base::collapse_space(zeile));
  return alle;
}

// What stands above a quotation.
std::string eigenes(std::string_view text) {
  text.remove_suffix(tamrek_core::zitat_unten(text).size());
  return std::string(base::trim_end(text));
}

// The draft with other words, as long as its tables, lists and links keep theirs. None: it has to be written
// anew.
std::optional<std::string> mit_worten(const MessageDetailDto& entwurf, const std::string& text) {
  if (!ist_gestaltet(entwurf)) return std::nullopt;
  std::string html = html_davon(entwurf);
  // The same lines without the bars that show a model the cells.
  const auto gelesene = zeilen(entwurfstext(entwurf)), ihre = zeilen(tamrek_core::text_mit_verweisen(html));
  if (gelesene.size() != ihre.size()) return std::nullopt;
  std::vector<std::string> gewollte;
  for (const std::string_view zeile : base::split(text, '\n')) {
    const auto wie = std::ranges::find(gelesene, base::collapse_space(zeile));
    gewollte.push_back(wie == gelesene.end() ? std::string(zeile)
                                             : ihre[static_cast<size_t>(wie - gelesene.begin())]);
  }
  const std::string ganzer = base::join(gewollte, "\n");
  std::string gelesen = tamrek_core::text_mit_verweisen(html);
  const auto gelungen = [&](const std::string& neu, const std::string& eingefasst) {
    return eingefasstes(neu) == eingefasst && zeilen(tamrek_core::text_mit_verweisen(neu)) == zeilen(ganzer);
  };
  using tamrek_core::html_mit_text, tamrek_core::zitat_unten;
  if (const size_t zitat = zitat_unten(gelesen).size(); zitat > 0 && zitat_unten(ganzer).empty()) {
    constexpr std::string_view schnitt = "[…schnitt…]";  // it goes with its pictures
    html = html_mit_text(html, gelesen.insert(gelesen.size() - zitat, schnitt));
    html.resize(std::min(html.size(), html.find(schnitt)));
    gelesen = tamrek_core::text_mit_verweisen(html);
  }
  std::string neu = html_mit_text(html, ganzer);
  if (gelungen(neu, eingefasstes(html))) return neu;
  // What it quotes stays in its own form, whatever becomes of the words above: the new ones come in front of
  // the former ones, which then go.
  const std::string_view zitat = zitat_unten(gelesen);
  if (zitat.empty()) return std::nullopt;
  const std::string oben = ganzer.substr(0, ganzer.size() - zitat_unten(ganzer).size());
  neu = html_mit_text(html_mit_text(html, oben + gelesen), ganzer);
  if (!gelungen(neu, eingefasstes(html_mit_text(html, zitat)))) return std::nullopt;
  return neu;
}

std::unexpected<Absage> lautet_anders() {
  return std::unexpected(Absage("Der Entwurf wurde eben geändert und lautet jetzt anders."));
}

// A model that writes a draft anew has read it before. What somebody has written in it since would be lost.
Result<void> noch_wie_gelesen(tamrek_store::Store& store, const tamrek_app::Vorgaenger& gelesener,
                              const std::string& heute) {
  TRY(tamrek_app::noch_gueltig(store, gelesener));
  const std::string jetzt = TRY(heutige_fassung(store, gelesener.konto, heute));
  if (jetzt.empty() || jetzt == TRY(tamrek_app::gesehene_fassung(store, gelesener))) return {};
  return lautet_anders();
}

// In the version that it has while the user decides. What stands there leaves as it is. Answers the draft
// when words that differ take its place.
Result<std::optional<MessageDetailDto>> entwurf_vorbereiten(const Ruf& ruf, Json& argumente) {
  const Json ersetzt = argumente[ersetzter_entwurf];
  const std::string id = ersetzt["kennung"].text_or(Argumente(argumente).text("ausEntwurf"));
  if (id.empty()) return std::nullopt;
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  tamrek_store::Store& store = leser.store();
  const std::string konto = ersetzt.is_object()
                                ? ersetzt["konto"].text_or()
                                : TRY(tamrek_app::heutiges_konto(store, Argumente(argumente).konto()));
  const std::string heute = TRY(heutige_kennung(store, konto, id));
  TRY(tamrek_app::noch_gueltig(store, {konto, heute, ""}));
  if (!TRY(message_row(store, konto, heute)))
    return std::unexpected("Im Postfach " + konto + " gibt es diesen Entwurf nicht, oder nicht mehr.");
  const MessageDetailDto ganzer = TRY(ganzer_entwurf(ruf.state, leser, konto, heute));
  if (const Json* fassung = ersetzt.find("fassung")) {
    TRY(noch_wie_gelesen(store, {konto, id, fassung->text_or()}, ganzer.id));
    argumente.set(std::string(ersetzter_entwurf), Json::object({{"konto", konto}, {"kennung", id}}));
  }
  if (ersetzt.is_object()) argumente.set("_vemraBisher", bisheriges(ganzer, argumente));
  ergaenzen(als_aufruf(ganzer, konto), argumente);
  argumente.set(merkmal_entwurf, Json::object({{"betreff", ganzer.subject},
                                               {"konto", konto},
                                               {"kennung", ganzer.id},
                                               {"fassung", TRY(heutige_fassung(store, konto, ganzer.id))},
                                               {"abdruck", abdruck_davon(ganzer)}}));
  TRY(anhaenge_bedacht(ruf, leser, "Der Entwurf", ganzer, argumente));
  if (const Json* weg = argumente.find(merkmal_bleibt); weg && ersetzt.is_object()) {
    Json bisher = argumente["_vemraBisher"];
    argumente.set("_vemraBisher", bisher.set("anhaenge", *weg));
  }
  // What it quotes stays, as models leave that to the program, until it is named among what is to be empty.
  const std::string bisher = entwurfstext(ganzer), zitat(tamrek_core::zitat_unten(bisher));
  const bool ohne_zitat = ruf.von_modell() && argumente["antwortAuf"] == Json("") && !zitat.empty();
  if (ohne_zitat) {
    const std::string neuer = argumente["text"].text_or();
    argumente.set("text", eigenes(base::blank(neuer) ? bisher : neuer));
  } else if (bleibt_woertlich(argumente["text"].text_or(), ganzer)) {
    argumente.set("text", "").set(merkmal_wortlaut, wortlaut(ganzer));
    return std::nullopt;
  }
  const std::string worte = wortabdruck(ganzer);
  if (argumente[gemeint].text_or(worte) != worte) return lautet_anders();
  argumente.set(gemeint, worte);
  // The program's own drafts name what they answer. Of any other one only its text has the quotation.
  if (const std::string neuer = argumente["text"].text_or();
      !ohne_zitat && !ersetzt.is_object() && tamrek_core::zitat_unten(neuer).empty())
    argumente.set("text", std::string(base::trim_end(neuer + "\n\n" + zitat)));
  if (ersetzt["vonHand"] == Json(true)) argumente.set(text_geht, true);
  return ganzer;
}

// The draft is gone afterwards, with what the user may have meant to send.
void verluste_nennen(const MessageDetailDto& entwurf, Json& argumente) {
  Json bleibt = argumente[merkmal_bleibt];
  if (ist_gestaltet(entwurf) && !mit_worten(entwurf, argumente["text"].text_or()))
    bleibt.push_back("Formatierung und Bilder des Entwurfs");
  // Else it was to be another one, or only has more to say.
  const std::string neuer = base::collapse_space(argumente["text"].text_or());
  if (!argumente[ersetzter_entwurf].is_object() &&
      !std::ranges::all_of(zeilen(eigenes(entwurfstext(entwurf))),
                           [&](const std::string& zeile) { return neuer.contains(zeile); }))
    bleibt.push_back("Wortlaut des Entwurfs");
  if (!bleibt.is_null()) argumente.set(merkmal_bleibt, std::move(bleibt));
}

// The last letter that left this conversation was just the same. An impatient user asks for it twice.
Result<bool> schon_gesendet(const mitarbeiter::Gang& gang, const Json& argumente) {
  const auto voriger = TRY(gang.speicher.letzte_tat(gang.gespraech, "mail.senden", gang.id));
  return voriger &&
         std::ranges::all_of(std::array{std::string_view("an"), std::string_view("betreff"),
                                        std::string_view("text"), merkmal_wortlaut},
                             [&](auto feld) { return voriger->argumente[feld] == argumente[feld]; });
}

// Says now what would be refused later.
template <bool senden>
Result<void> brief_vorbereiten(const Ruf& ruf, Json& argumente) {
  for (const char* feld : {"an", "kopie", "blindkopie"})
    if (const auto genannte = Argumente(argumente).liste(feld); !genannte.empty())
      argumente.set(feld, TRY(mailadressen(genannte)));
  if (const std::string* betreff = argumente["betreff"].text())  // one line, here as in the letter
    argumente.set("betreff", base::collapse_space(*betreff));
  const auto umgeschriebener = TRY(entwurf_vorbereiten(ruf, argumente));
  const bool woertlich = argumente.find(merkmal_wortlaut) != nullptr;
  const auto gefunden = TRY(bezug(ruf.state, Argumente(argumente)));
  if (gefunden) {
    auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
    argumente.set(merkmal_bezug, gefunden->merkmal);
    if (gefunden->weiterleitung) {
      if (!argumente.find(merkmal_entwurf)) {  // it has those that the user wants
        TRY(anhaenge_bedacht(ruf, leser, "Die weitergeleitete Nachricht", gefunden->nachricht, argumente));
        if (zeigt_bilder(gefunden->nachricht)) {
          Json bleibt = argumente[merkmal_bleibt];
          bleibt.push_back("Bilder im Text");
          argumente.set(merkmal_bleibt, std::move(bleibt));
        }
      }
    } else {
      const auto empfaenger = TRY(tamrek_app::antwort_empfaenger(leser, Argumente(argumente).text("konto"),
                                                                 gefunden->nachricht.id, /*allen=*/false));
      Json an;
      for (const auto& jeder : empfaenger.an) an.push_back(jeder.email);
      if (Argumente(argumente).liste("an").empty())
        argumente.set("an", std::move(an));
      else if (!bekommt_eine(Argumente(argumente), empfaenger.an))
        argumente.set(merkmal_absender, std::move(an));
    }
    const Zitat unten = zitat(*gefunden);
    const std::string text = eigener_text(argumente["text"].text_or(), unten);
    if (base::blank(text) && !gefunden->weiterleitung && !woertlich)
      return std::unexpected("Die Antwort hat keinen Text.");
    if (!woertlich) argumente.set("text", text + unten.block());
  }
  if (umgeschriebener) verluste_nennen(*umgeschriebener, argumente);
  const Argumente ganze(argumente);
  if (senden && ganze.liste("an").empty()) return std::unexpected("Ohne Empfänger geht das nicht.");
  TRY(ganze.pflicht("betreff"));
  if (!woertlich) TRY(ganze.pflicht("text"));
  TRY(tamrek_app::empfaenger_pruefen(sendung(ganze), senden));
  argumente.set(merkmal_anhaenge, TRY(laden(ruf.state, ganze)).merkmal);
  if (senden && ruf.gang && TRY(schon_gesendet(*ruf.gang, argumente))) argumente.set("_vemraSchon", true);
  return {};
}

// Puts the draft into the letter, when it is what the user has seen, with the words that take the place of
// its own.
Result<void> entwurf_uebernehmen(AppState& state, Leser& leser, const Argumente& argumente,
                                 tamrek_app::NeueSendung& brief) {
  const Json& gesehen = argumente[merkmal_entwurf];
  tamrek_app::Vorgaenger entwurf{gesehen["konto"].text_or(), gesehen["kennung"].text_or(),
                                 gesehen["fassung"].text_or()};
  const MessageDetailDto ganzer = TRY(ganzer_entwurf(state, leser, entwurf.konto, entwurf.id));
  if (abdruck_davon(ganzer) != gesehen["abdruck"].text_or())
    return std::unexpected("Der Entwurf wurde seit der Vorschau geändert. Bitte neu vorbereiten.");
  entwurf.id = ganzer.id;
  entwurf.fassung = TRY(heutige_fassung(leser.store(), entwurf.konto, entwurf.id));
  if (argumente[merkmal_wortlaut].text())
    brief.html = html_davon(ganzer);
  else if (auto neuer = mit_worten(ganzer, argumente["text"].text_or()))
    brief.html = std::move(*neuer);
  brief.ersetzt = std::move(entwurf);
  return {};
}

// What is sent under the same `ruf.einmalig` goes out once, however often this is called.
template <bool senden>
Ausgang brief_schreiben(const Ruf& ruf, const Argumente& argumente) {
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  // Before anything is compared: sending it has marked the message that it answers.
  if (TRY(tamrek_app::eingereiht(leser, ruf.einmalig, senden)))
    return eingereiht("", argumente[merkmal_anhaenge]);
  const auto gefunden = TRY(bezug(ruf.state, argumente));
  if ((gefunden ? gefunden->merkmal : Json()) != argumente[merkmal_bezug])
    return std::unexpected("Die Bezugsnachricht wurde seit der Vorschau geändert. Bitte neu vorbereiten.");
  Anhaenge anhaenge = TRY(laden(ruf.state, argumente));
  if (anhaenge.merkmal != argumente[merkmal_anhaenge])
    return std::unexpected("Ein Anhang wurde seit der Vorschau geändert. Bitte die Mail neu vorbereiten.");

  Json merkmal = std::move(anhaenge.merkmal);
  tamrek_app::NeueSendung brief = sendung(argumente, gefunden, std::move(anhaenge));
  brief.kennung = ruf.einmalig;
  if (gefunden && !gefunden->weiterleitung)
    brief.antwort_auf = {argumente.text("konto"), gefunden->nachricht.id};
  if (argumente[merkmal_entwurf].is_object()) TRY(entwurf_uebernehmen(ruf.state, leser, argumente, brief));
  const auto worauf = TRY(vermerkte(leser, argumente.text("konto"), gefunden, brief));
  TRY(ruf.weiter());
  const std::string marke =
      senden ? TRY(senden_voll(leser, argumente.konto(), std::move(brief), now_ms()))
             : TRY(entwurf_speichern(leser, argumente.konto(), std::move(brief), now_ms()));
  const bool weitergeleitet = gefunden && gefunden->weiterleitung;
  if (worauf && (senden || !weitergeleitet)) {  // what is to be forwarded is no prepared answer
    const std::string ganzer = argumente[merkmal_wortlaut].text_or(argumente["text"].text_or()),
                      text = gefunden ? eigener_text(ganzer, zitat(*gefunden)) : ganzer;
    const auto vermerkt = senden ? antwort_setzen(leser, worauf->konto, worauf->id,
                                                  weitergeleitet ? tamrek_core::Antwort::weitergeleitet
                                                                 : tamrek_core::Antwort::geantwortet,
                                                  now_ms(), marke)
                                 : entwurf_vermerken(leser, worauf->konto, worauf->id,
                                                     argumente.text("betreff"), text, now_ms(), marke);
    // The mail is on its way by now: this must not look like a failure of sending it.
    if (!vermerkt) leistung::fehler("Vermerk an der Bezugsnachricht: " + vermerkt.error().text());
  }
  ++*ruf.state.sync_stand;
  postausgang_im_hintergrund(ruf.state);
  if (senden) return eingereiht(marke, merkmal);
  return Json::object({{"entwurf", marke}, {"anhaenge", std::move(merkmal)}});
}

}  // namespace

std::string eigener_text(const AppState& state, const Json& argumente, std::string text) {
  const auto gefunden = bezug(state, Argumente(argumente));  // whoever has thrown it away sees all
  return gefunden && *gefunden ? eigener_text(std::move(text), zitat(**gefunden)) : text;
}

std::string entwurfstext(const MessageDetailDto& entwurf) {
  if (!entwurf.html) return base::join(entwurf.body, "\n\n");
  std::string zu_sehen = tamrek_core::text_mit_verweisen(*entwurf.html),
              alles = base::replace_all(tamrek_core::ganzer_text(*entwurf.html), "[Bild]", "");
  return gleiche_worte(alles, zu_sehen) ? alles : zu_sehen;
}

std::string wortabdruck(const MessageDetailDto& entwurf) {
  return abdruck(base::collapse_space(wortlaut(entwurf)));
}

bool gleiche_worte(std::string_view a, std::string_view b) {
  return beginn_des_endes(a, b) && beginn_des_endes(b, a);
}

Json als_aufruf(const MessageDetailDto& entwurf, const std::string& konto) {
  Json aufruf = anschrift(entwurf), anhaenge = Json::list();
  for (const auto& datei : entwurf.anhaenge)
    anhaenge.push_back(Json::object({{"konto", konto}, {"kennung", entwurf.id}, {"anhang", datei.id}}));
  return aufruf.set("anhaenge", std::move(anhaenge));
}

std::vector<Werkzeug> briefwerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  using namespace haeufig;
  constexpr Argument anhaenge = {
      "anhaenge",
      R"("type":"array","maxItems":12,"items":{"type":"object","properties":{"konto":{"type":"string"},)"
      R"("kennung":{"type":"string"},"anhang":{"type":"string"}},"required":["kennung","anhang"],)"
      R"("additionalProperties":false})"};
  constexpr const char* eigener = "Ohne Zitat: Was beantwortet oder weitergeleitet wird, kommt darunter";
  return {
      {.name = "mail.entwurf",
       .recht = R::mail_schreiben,
       .wirkung = W::aendert,
       .rumpf = brief_schreiben<false>,
       .argumente = {hauptkonto, auch_leer(texte("an", "Optional; ohne Empfänger bleibt der Entwurf offen")),
                     auch_leer(muss(text("betreff"))), auch_leer(muss(text("text", eigener))),
                     auch_leer(text("antwortAuf")), auch_leer(texte("kopie")), auch_leer(texte("blindkopie")),
                     text("weiterleitungVon"), auch_leer(anhaenge)},
       .beschreibung = "Speichert einen E-Mail-Entwurf. Empfänger optional; sendet nichts.",
       .vorbereiten = brief_vorbereiten<false>,
       .frage = "Einen Entwurf[ an {an}] speichern — Betreff „{betreff}“.",
       .ziel = Ziel::mail,
       .legt_an = true,
       .ohne_frage = "E-Mail-Entwürfe speichern",
       .mit_quelle = true},
      {.name = "mail.senden",
       .recht = R::mail_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = brief_schreiben<true>,
       .argumente = {hauptkonto, auch_leer(muss(texte("an"))), auch_leer(texte("kopie")),
                     auch_leer(muss(text("betreff"))), auch_leer(muss(text("text", eigener))),
                     auch_leer(texte("blindkopie")), auch_leer(text("antwortAuf")), text("weiterleitungVon"),
                     auch_leer(anhaenge),
                     text("ausEntwurf",
                          "Kennung des Entwurfs; was leer ist, bleibt wie dort. "
                          "Ohne Verlauf: antwortAuf leeren")},
       .beschreibung = "Sendet eine Nachricht. Sie verlässt damit das Haus.",
       .vorbereiten = brief_vorbereiten<true>,
       .frage = "Eine Nachricht[ aus dem Postfach {konto}] an {an}[, in Kopie an {kopie}][, verdeckt an "
                "{blindkopie}] senden — Betreff „{betreff}“[, mit {anhaenge}][, ohne {bleibt}]. Sie verlässt "
                "damit das Haus.",
       .ziel = Ziel::mail,
       .legt_an = true},
  };
}

}  // namespace tamrek::werkzeuge
