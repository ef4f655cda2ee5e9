#include "shell/werkzeuge/eintrag.h"
#include "app/konto.h"
#include "app/leser/mail.h"

#include <algorithm>
#include <ctime>

#include "app/anbieter.h"
#include "app/dto/ablage.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/leser/dto.h"
#include "app/postfaecher.h"
#include "base/bytes.h"
#include "base/unicode.h"
#include "core/namen.h"
#include "shell/rahmen/hilfen.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/termine.h"

namespace tamrek::werkzeuge {

using base::Json;
using std::string;
using tamrek_app::Leser;

// ---- the mailbox

namespace {

Result<std::vector<string>> postfaecher(Leser& leser) {
  auto konten = accounts(leser.store());
  if (!konten) return std::unexpected(konten.error().text());
  return std::move(*konten);
}

}  // namespace

Result<string> postfach_namens(Leser& leser, std::string_view genannt) {
  const string gesucht = base::lower(base::trim(genannt));
  for (const string& adresse : TRY(postfaecher(leser)))
    if (base::lower(adresse) == gesucht) return adresse;
  const auto alle = TRY(konten_uebersicht(leser));
  const auto heisst_so = [&](const auto& konto) { return base::lower(base::trim(konto.name)) == gesucht; };
  if (std::ranges::count_if(alle, heisst_so) == 1) return std::ranges::find_if(alle, heisst_so)->adresse;
  string vorhandene;
  for (const auto& konto : alle)
    vorhandene += (vorhandene.empty() ? "" : ", ") + konto.adresse +
                  (konto.name.empty() || konto.name == konto.adresse ? "" : " (" + konto.name + ")");
  return std::unexpected(
      "Dieses Postfach ist nicht in QXV Vemra vorhanden: " + string(base::trim(genannt)) +
      (vorhandene.empty() ? ". Es ist keines verbunden." : ". Es gibt: " + vorhandene + "."));
}

Result<bool> ist_geteilt(Leser& leser, const string& konto) {
  const auto art = TRY(tamrek_app::postfachart(leser.store(), konto));
  return art && art->geteilt;
}

// ---- the entry

string mit_adresse(const tamrek_core::Address& person) {
  return tamrek_core::empfaengerzeile({&person, 1});
}

namespace {

string abdruck(const Json& inhalt) {
  return base::hex(base::sha256(inhalt.write())).substr(0, 32);
}

string ohne_umbruch(const std::optional<string>& text) {
  return base::collapse_space(text.value_or(""));
}

// "Abnahme (02.03.2026, 14:00)": weeks of meetings have the same name. Whole days lie between UTC midnights.
string termintitel(const tamrek_app::TerminDto& termin) {
  const std::time_t beginn = termin.beginnMs / 1000;
  std::tm zeit{};
  ::tzset();  // people travel with the program open
  (termin.ganztaegig ? gmtime_r : localtime_r)(&beginn, &zeit);
  char text[32];
  const size_t laenge =
      std::strftime(text, sizeof text, termin.ganztaegig ? "%d.%m.%Y" : "%d.%m.%Y, %H:%M", &zeit);
  const bool ganze_serie = termin.wiederholung && !termin.serienMaster;
  return termin.titel + (ganze_serie ? " (Serie ab " : " (") + string(text, laenge) + ")";
}

using Fund = Result<std::optional<Eintrag>>;

Fund termin(AppState& state, Leser& leser, const string& konto, const string& kennung, bool beim_anbieter) {
  auto gefunden = termin_lesen(leser.store(), konto, kennung);
  if (!gefunden) return std::unexpected(gefunden.error().text());
  if (!*gefunden && beim_anbieter) {
    const auto verbunden = state.postfaecher->konten();
    if (std::ranges::count(verbunden, konto) == 0) return std::nullopt;
    const auto anbieter = TRY(TRY(state.postfaecher->oeffnen(konto)).backend());
    *gefunden = TRY(tamrek_app::vom_anbieter(anbieter->event_by_id(kennung)));
  }
  if (!*gefunden) return std::nullopt;
  // Only the organiser's changes reach the others.
  std::vector<string> gaeste = tamrek_app::je((*gefunden)->teilnehmer, mit_adresse);
  const auto termin = tamrek_app::termin_dto(std::move(**gefunden));
  if (termin.zusage != base::text_of(tamrek_core::Zusage::organisator)) gaeste.clear();
  auto teilnehmer = termin.teilnehmer;
  std::ranges::sort(teilnehmer);
  return Eintrag{konto, termintitel(termin),
                 abdruck(Json::list({termin.titel, termin.beginnMs, termin.endeMs, termin.ganztaegig,
                                     ohne_umbruch(termin.ort), Json(teilnehmer)})),
                 Json::object({{"titel", termin.titel},
                               {"beginnMs", termin.beginnMs},
                               {"endeMs", termin.endeMs},
                               {"ganztaegig", termin.ganztaegig},
                               {"ort", termin.ort},
                               {"text", termin.nachricht}}),
                 std::move(gaeste)};
}

// None when there is no such entry in that mailbox.
Fund in_postfach(AppState& state, Leser& leser, Ziel art, const string& konto, string kennung,
                 bool beim_anbieter) {
  // The caller may have seen it before somebody filed it.
  auto heute = heutige_kennung(leser.store(), konto, kennung);
  if (!heute) return std::unexpected(heute.error().text());
  kennung = std::move(*heute);
  if (art == Ziel::mail && beim_anbieter) kennung = nachricht_suchen(state, konto, kennung);
  if (art == Ziel::termin) return termin(state, leser, konto, kennung, beim_anbieter);
  auto einblick = tamrek_store::Einblick::oeffnen(state.datenverzeichnis);
  if (!einblick) return std::unexpected(einblick.error().meldung());
  auto titel = einblick->titel(art, konto, kennung);
  if (!titel) return std::unexpected(titel.error().meldung());
  if (!*titel) return std::nullopt;
  Json inhalt;
  Eintrag eintrag{.konto = konto, .titel = std::move(**titel)};
  const auto lesen = [&](auto gelesen, auto zeigen) -> Result<void> {
    if (!gelesen) return std::unexpected(gelesen.error().text());
    if (*gelesen) inhalt = zeigen(**gelesen);
    return {};
  };
  // Not with whether it was read: the user may look at it before he decides. Nor with its files, of which a
  // listing tells less than the message alone.
  if (art == Ziel::mail)
    TRY(lesen(message(leser, konto, kennung), [&](const tamrek_app::MessageDetailDto& mail) {
      eintrag.werte = Json::object(
          {{"kategorien", mail.kategorien}, {"gelesen", mail.isRead}, {"markiert", mail.isFlagged}});
      eintrag.beteiligte = {mit_adresse({mail.fromEmail, mail.fromLabel})};
      Json wer = Json::list();
      for (const auto* liste : {&mail.anListe, &mail.ccListe, &mail.bccListe})
        for (const auto& jeder : *liste) wer.push_back(jeder.email);
      return Json::list({mail.subject, mail.fromEmail, std::move(wer), Json(mail.body), Json(mail.kategorien),
                         mail.isFlagged, mail.folder});
    }));
  // Nor with the folder: a new entry learns only from the next sync which one it is in.
  if (art == Ziel::kontakt)
    TRY(lesen(kontakt_lesen(leser.store(), konto, kennung), [&](const tamrek_core::Contact& kontakt) {
      eintrag.werte = Json::object({{"name", kontakt.display_name},
                                    {"adressen", kontakt.emails},
                                    {"telefone", kontakt.phones},
                                    {"firma", kontakt.organization},
                                    {"anschrift", base::as_json(kontakt.address)}});
      return Json::list({kontakt.display_name, Json(kontakt.emails), Json(kontakt.phones),
                         kontakt.organization, base::as_json(kontakt.address)});
    }));
  if (art == Ziel::aufgabe)
    TRY(lesen(aufgabe_lesen(leser.store(), konto, kennung), [&](const tamrek_core::Task& aufgabe) {
      eintrag.werte = Json::object(
          {{"titel", aufgabe.title}, {"faelligMs", aufgabe.due_at}, {"erledigt", aufgabe.completed}});
      return Json::list({aufgabe.title, aufgabe.due_at, aufgabe.completed});
    }));
  if (art == Ziel::notiz)
    TRY(lesen(notiz_lesen(leser.store(), konto, kennung), [&](const tamrek_core::Note& notiz) {
      eintrag.werte = Json::object({{"titel", notiz.title}, {"text", notiz.body}});
      return Json::list({notiz.title, base::collapse_space(notiz.body)});
    }));
  eintrag.abdruck = abdruck(inhalt);
  return eintrag;
}

}  // namespace

Result<Eintrag> eintrag_finden(AppState& state, Leser& leser, Ziel art, const string& konto,
                               const string& kennung) {
  auto gefunden = TRY(konto.empty() ? eintrag_suchen(state, leser, art, kennung)
                                    : in_postfach(state, leser, art, konto, kennung, true));
  if (gefunden) return std::move(*gefunden);
  if (art == Ziel::mail) return std::unexpected(string(keine_nachricht) + kennung);
  return std::unexpected("Diesen Eintrag gibt es " +
                         (konto.empty() ? "in keinem Postfach: " : "im Postfach " + konto + " nicht: ") +
                         kennung);
}

Fund eintrag_suchen(AppState& state, Leser& leser, Ziel art, const string& kennung) {
  // The main mailbox first. What was made while there was none belongs to "".
  std::vector<string> alle = {TRY(gemeintes_konto(leser))};
  for (const string& jedes : TRY(postfaecher(leser)))
    if (jedes != alle.front()) alle.push_back(jedes);
  if (!alle.front().empty()) alle.emplace_back();
  for (const bool beim_anbieter : {false, true}) {
    std::optional<Eintrag> fund;
    for (const string& jedes : alle) {
      auto gefunden = in_postfach(state, leser, art, jedes, kennung, beim_anbieter);
      // A provider may refuse another's id in its own way.
      if (!gefunden && !beim_anbieter) return std::unexpected(std::move(gefunden).error());
      if (!gefunden || !*gefunden) continue;
      if (fund)
        return std::unexpected(
            art == Ziel::ordner
                ? "Diese Ordnerkennung kommt in mehreren Postfächern vor. Bitte das Konto angeben."
                : "Diese Kennung kommt in mehreren Postfächern vor. Bitte das Konto angeben.");
      fund = std::move(**gefunden);
      if (jedes == alle.front()) break;
    }
    if (fund || art != Ziel::termin) return fund;
  }
  return std::nullopt;
}

}  // namespace tamrek::werkzeuge
