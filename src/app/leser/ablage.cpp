#include "app/leser/ablage.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/leser/mail.h"
#include "store/ablage.h"
#include "store/adressen.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/nachrichten_lesen.h"
#include "store/notizen.h"
#include "store/termine.h"

// Appointments, contacts, tasks and notes; and what the assistant's tools read one by one.
namespace tamrek_app {

using tamrek_core::Sammlung;
using tamrek_store::Store;

Result<Kontaktwissen> kontaktwissen(Store& store, std::string_view account) {
  Kontaktwissen wissen;
  for (auto& eintrag : TRY(gemerkte_anreden(store, account)))
    wissen.anreden.emplace(eintrag.adresse, eintrag);
  for (const std::string& adresse : TRY(eigene_adressen(store))) wissen.eigene_adressen.insert(adresse);
  return wissen;
}

// ---- calendar and contacts

Result<std::vector<TerminDto>> termine(Store& store, const Kontowahl& konto, int64_t von, int64_t bis) {
  return je(TRY(termine_zwischen(store, TRY(gemeintes_konto(store, konto)), von, bis)), termin_dto);
}

Result<std::vector<KontaktDto>> kontakte(Store& store, const Kontowahl& konto,
                                         const std::optional<std::string>& ordner) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  const Kontaktwissen wissen = TRY(kontaktwissen(store, account));
  return je(TRY(kontakte_in(store, account, ordner)),
            [&](tamrek_core::Contact kontakt) { return kontakt_dto(std::move(kontakt), wissen); });
}

Result<std::vector<KontaktDto>> kontakte_suchen(Store& store, const Kontowahl& konto, std::string_view text,
                                                const std::optional<std::string>& ordner, uint32_t grenze) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  const Kontaktwissen wissen = TRY(kontaktwissen(store, account));
  return je(TRY(kontakte_finden(store, account, text, ordner, grenze)),
            [&](tamrek_core::Contact kontakt) { return kontakt_dto(std::move(kontakt), wissen); });
}

Result<std::string> titel_des_eintrags(Store& store, const Kontowahl& konto, std::string_view id) {
  const std::string account = TRY(heutiges_konto(store, konto));
  const std::string heute = TRY(heutige_kennung(store, account, id));
  if (const auto termin = TRY(termin_lesen(store, account, heute))) return termin->titel;
  if (const auto kontakt = TRY(kontakt_lesen(store, account, heute))) return kontakt->display_name;
  if (const auto aufgabe = TRY(aufgabe_lesen(store, account, heute))) return aufgabe->title;
  if (const auto notiz = TRY(notiz_lesen(store, account, heute))) return notiz->title;
  const auto serie = TRY(termine_der_serie(store, account, heute));
  const auto erster = serie.empty() ? std::nullopt : TRY(termin_lesen(store, account, serie.front()));
  return erster ? erster->titel : "";
}

Result<std::optional<KontaktDto>> kontakt_zu_adresse(Store& store, const Kontowahl& konto,
                                                     std::string_view adresse) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  auto kontakt = TRY(kontakt_mit_adresse(store, account, adresse));
  if (!kontakt) return std::nullopt;
  return kontakt_dto(std::move(*kontakt), TRY(kontaktwissen(store, account)));
}

// ---- tasks and notes

Result<std::vector<AufgabeDto>> aufgaben(Store& store, const Kontowahl& konto, uint32_t grenze) {
  return je(TRY(aufgaben_lesen(store, TRY(gemeintes_konto(store, konto)), grenze)), aufgabe_dto);
}

Result<std::vector<AufgabeDto>> aufgaben_offen(Store& store, const Kontowahl& konto, uint32_t grenze) {
  return je(TRY(offene_aufgaben(store, TRY(gemeintes_konto(store, konto)), grenze)), aufgabe_dto);
}

Result<std::vector<AufgabeDto>> aufgaben_zu_nachricht(Store& store, const Kontowahl& konto,
                                                      std::string_view id) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  return je(TRY(aufgaben_der_nachricht(store, account, TRY(heutige_kennung(store, account, id)))),
            aufgabe_dto);
}

Result<std::vector<NotizDto>> notizen(Store& store, const Kontowahl& konto, uint32_t grenze,
                                      const std::optional<std::string>& ordner) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  return je(TRY(ordner ? notizen_im_ordner(store, account, *ordner, grenze)
                       : notizen_lesen(store, account, grenze)),
            notiz_dto);
}

Result<std::vector<NotizDto>> notizen_suchen(Store& store, const Kontowahl& konto, std::string_view text,
                                             uint32_t grenze) {
  return je(TRY(notizen_finden(store, TRY(gemeintes_konto(store, konto)), text, grenze)), notiz_dto);
}

// ---- their folders

namespace {

Result<std::vector<SammelordnerDto>> sammelordner(Store& store, const Kontowahl& konto, Sammlung sammlung) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  auto anzahlen = TRY(eintraege_je_ordner(store, sammlung, account));
  return je(TRY(sammelordner_lesen(store, sammlung, account)), [&](tamrek_core::Sammelordner jeder) {
    // What lies in no folder counts to the default one.
    const uint64_t hier = anzahlen[jeder.id] + (jeder.standard ? anzahlen[""] : 0);
    return SammelordnerDto{std::move(jeder.id), std::move(jeder.account), std::move(jeder.name),
                           jeder.standard, hier};
  });
}

}  // namespace

Result<std::vector<SammelordnerDto>> kontaktordner(Store& store, const Kontowahl& konto) {
  return sammelordner(store, konto, Sammlung::kontakte);
}
Result<std::vector<SammelordnerDto>> aufgabenordner(Store& store, const Kontowahl& konto) {
  return sammelordner(store, konto, Sammlung::aufgaben);
}
Result<std::vector<SammelordnerDto>> notizordner(Store& store, const Kontowahl& konto) {
  return sammelordner(store, konto, Sammlung::notizen);
}

Result<void> kontaktordner_rang(Store& store, const Kontowahl& konto, const std::vector<std::string>& ids) {
  return sammelordner_rang(store, Sammlung::kontakte, TRY(gemeintes_konto(store, konto)), ids);
}
Result<void> aufgabenordner_rang(Store& store, const Kontowahl& konto, const std::vector<std::string>& ids) {
  return sammelordner_rang(store, Sammlung::aufgaben, TRY(gemeintes_konto(store, konto)), ids);
}
Result<void> notizordner_rang(Store& store, const Kontowahl& konto, const std::vector<std::string>& ids) {
  return sammelordner_rang(store, Sammlung::notizen, TRY(gemeintes_konto(store, konto)), ids);
}

// ---- for the assistant's tools

Result<base::Json> buero_objekt(Store& store, const Kontowahl& konto, std::string_view art,
                                std::string_view id) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  if (art == "notizen.lesen") return base::as_json(TRY(notiz_lesen(store, account, id)));
  if (art == "kontakte.lesen") return base::as_json(TRY(kontakt_lesen(store, account, id)));
  if (art == "aufgaben.lesen") return base::as_json(TRY(aufgabe_lesen(store, account, id)));
  return std::unexpected(ApiError::ungueltig("Unbekannte Büroobjektart."));
}

Result<std::vector<MessageDetailDto>> buero_gespraech(Store& store, const Kontowahl& konto,
                                                      std::string_view id, uint32_t n) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  const auto nachricht = TRY(gezeigte_nachricht(store, account, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  std::vector<MessageDetailDto> gespraech;
  const uint32_t hoechstens = std::clamp(n, 1u, 100u);
  for (const auto& zeile : TRY(faden_leicht(store, account, nachricht->thread, hoechstens)))
    if (auto dto = TRY(message(store, account, zeile.id))) gespraech.push_back(std::move(*dto));
  return gespraech;
}

}  // namespace tamrek_app
