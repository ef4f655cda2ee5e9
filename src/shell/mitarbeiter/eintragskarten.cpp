#include "shell/mitarbeiter/eintragskarten.h"

#include <algorithm>
#include <optional>

#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/unicode.h"
#include "core/modell.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/termine.h"

namespace tamrek::mitarbeiter {

using tamrek_app::Leser;

namespace {

// The one that the card names, when the entry has it, too; else its first.
std::string genannter(const Json& genannt, const std::vector<std::string>& alle) {
  if (std::ranges::count(alle, genannt.text_or()) != 0) return genannt.text_or();
  return alle.empty() ? "" : alle.front();
}

// The card's fields as the entry in that mailbox has them. None: it isn't here.
std::optional<Json> wahre_felder(Leser& leser, const std::string& konto, const Json& karte) {
  const std::string art = karte["art"].text_or(), kennung = karte["kennung"].text_or();
  if (art == "mail") {
    const auto mail = message(leser, konto, kennung);
    if (!mail || !*mail) return std::nullopt;
    return Json::object({{"betreff", (*mail)->subject},
                         {"von", (*mail)->fromLabel},
                         {"datum", (*mail)->receivedAt},
                         {"anhang", (*mail)->hasAttachments}});
  }
  if (art == "termin") {
    const auto termin = termin_lesen(leser.store(), konto, kennung);
    if (!termin || !*termin) return std::nullopt;
    return Json::object({{"titel", (*termin)->titel},
                         {"beginn", (*termin)->beginn_ms},
                         {"ende", (*termin)->ende_ms},
                         {"ort", (*termin)->ort}});
  }
  if (art == "kontakt") {
    const auto kontakt = kontakt_lesen(leser.store(), konto, kennung);
    if (!kontakt || !*kontakt) return std::nullopt;
    return Json::object({{"name", (*kontakt)->display_name},
                         {"firma", (*kontakt)->organization},
                         {"email", genannter(karte["email"], (*kontakt)->emails)},
                         {"telefon", genannter(karte["telefon"], (*kontakt)->phones)}});
  }
  if (art == "notiz") {
    const auto notiz = notiz_lesen(leser.store(), konto, kennung);
    if (!notiz || !*notiz) return std::nullopt;
    return Json::object({{"titel", (*notiz)->title}, {"datum", (*notiz)->updated_at}});
  }
  return std::nullopt;
}

// An id says enough: models mix up the mailboxes, too. None: the mail or appointment is neither here nor in
// anything that a tool has found, so the model has made it up.
std::optional<Json> richtiggestellt(const Gang& gang, Leser& leser, std::vector<std::string> konten,
                                    Json karte) {
  const std::string art = karte["art"].text_or(), kennung = karte["kennung"].text_or();
  const bool muss_es_geben = art == "mail" || art == "termin";
  if (kennung.empty()) return muss_es_geben ? std::nullopt : std::optional(std::move(karte));
  std::ranges::stable_partition(konten, [&](const auto& jedes) { return Json(jedes) == karte["konto"]; });
  for (const std::string& konto : konten)
    if (const auto felder = wahre_felder(leser, konto, karte)) {
      for (const auto& [name, wert] : felder->members()) karte.set(name, wert);
      return karte.set("konto", konto);
    }
  // As it stands in JSON inside of a text, too.
  if (muss_es_geben && !gang.inhalt.dialog.write().contains(kennung)) return std::nullopt;
  return karte;
}

}  // namespace

std::string mit_wahren_karten(const Gang& gang, std::string antwort) {
  constexpr std::string_view anfang = "```karten", ende = "\n```";
  if (!antwort.contains(anfang)) return antwort;
  auto leser = Leser::oeffnen(gang.state.datenverzeichnis);
  if (!leser) return antwort;
  auto konten = accounts(leser->store());
  if (!konten) return antwort;
  konten->emplace_back();  // what was made while there was no mailbox
  for (size_t stelle = 0; (stelle = antwort.find(anfang, stelle)) != antwort.npos;) {
    stelle += anfang.size();
    const size_t schluss = std::min(antwort.find(ende, stelle), antwort.size());
    const auto karten = Json::parse(antwort.substr(stelle, schluss - stelle));
    if (!karten || !karten->is_list()) continue;
    Json wahre = Json::list();
    for (size_t i = 0; i < karten->size(); ++i)
      if (auto karte = richtiggestellt(gang, *leser, *konten, karten->at(i)))
        wahre.push_back(std::move(*karte));
    if (wahre.size() == 0 && karten->size() > 0) {
      const size_t block = stelle - anfang.size();
      antwort.erase(block, std::min(schluss + ende.size(), antwort.size()) - block);
      stelle = block;
      continue;
    }
    const std::string neue = "\n" + wahre.write();
    antwort.replace(stelle, schluss - stelle, neue);
    stelle += neue.size();
  }
  return antwort;
}

}  // namespace tamrek::mitarbeiter
