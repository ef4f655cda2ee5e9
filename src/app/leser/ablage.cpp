#include "app/konto.h"
#include "app/leser.h"
#include "app/sicht_dto.h"

// Appointments, contacts, tasks and notes; and what the assistant's tools read one by one.
namespace tamrek_app {

using tamrek_store::Store;

Result<Kontaktwissen> kontaktwissen(Store& store, std::string_view account) {
  Kontaktwissen wissen;
  for (auto& eintrag : TRY(store.anreden(account))) wissen.anreden.emplace(eintrag.adresse, eintrag);
  for (const std::string& adresse : TRY(eigene_adressen(store))) wissen.eigene_adressen.insert(adresse);
  return wissen;
}

// ---- calendar and contacts

Result<std::vector<TerminDto>> Leser::termine(const Kontowahl& konto, int64_t von, int64_t bis) {
  return je(TRY(store_.termine_zwischen(TRY(sicht(konto)).account, von, bis)), termin_dto);
}

Result<std::vector<KontaktDto>> Leser::kontakte(const Kontowahl& konto,
                                                const std::optional<std::string>& ordner) {
  const std::string account = TRY(sicht(konto)).account;
  const Kontaktwissen wissen = TRY(kontaktwissen(store_, account));
  return je(TRY(store_.kontakte_in(account, ordner)),
            [&](tamrek_core::Contact kontakt) { return kontakt_dto(std::move(kontakt), wissen); });
}

Result<std::vector<KontaktDto>> Leser::kontakte_suchen(const Kontowahl& konto, std::string_view text,
                                                       const std::optional<std::string>& ordner,
                                                       uint32_t grenze) {
  const std::string account = TRY(sicht(konto)).account;
  const Kontaktwissen wissen = TRY(kontaktwissen(store_, account));
  return je(TRY(store_.kontakte_suchen(account, text, ordner, grenze)),
            [&](tamrek_core::Contact kontakt) { return kontakt_dto(std::move(kontakt), wissen); });
}

Result<std::optional<KontaktDto>> Leser::kontakt_zu_adresse(const Kontowahl& konto,
                                                            std::string_view adresse) {
  const std::string account = TRY(sicht(konto)).account;
  auto kontakt = TRY(store_.kontakt_zu_adresse(account, adresse));
  if (!kontakt) return std::nullopt;
  return kontakt_dto(std::move(*kontakt), TRY(kontaktwissen(store_, account)));
}

// ---- tasks and notes

Result<std::vector<AufgabeDto>> Leser::aufgaben(const Kontowahl& konto, uint32_t grenze) {
  return je(TRY(store_.aufgaben(TRY(sicht(konto)).account, grenze)), aufgabe_dto);
}

Result<std::vector<AufgabeDto>> Leser::aufgaben_offen(const Kontowahl& konto, uint32_t grenze) {
  return je(TRY(store_.aufgaben_offen(TRY(sicht(konto)).account, grenze)), aufgabe_dto);
}

Result<std::vector<AufgabeDto>> Leser::aufgaben_zu_nachricht(const Kontowahl& konto, std::string_view id) {
  return je(TRY(store_.aufgaben_zu_nachricht(TRY(sicht(konto)).account, id)), aufgabe_dto);
}

Result<std::vector<NotizDto>> Leser::notizen(const Kontowahl& konto, uint32_t grenze,
                                             const std::optional<std::string>& ordner) {
  const std::string account = TRY(sicht(konto)).account;
  return je(
      TRY(ordner ? store_.notizen_im_ordner(account, *ordner, grenze) : store_.notizen(account, grenze)),
      notiz_dto);
}

Result<std::vector<NotizDto>> Leser::notizen_suchen(const Kontowahl& konto, std::string_view text,
                                                    uint32_t grenze) {
  return je(TRY(store_.notizen_suchen(TRY(sicht(konto)).account, text, grenze)), notiz_dto);
}

// ---- their folders

Result<std::vector<KontaktordnerDto>> Leser::kontaktordner(const Kontowahl& konto) {
  return je(TRY(store_.kontaktordner(TRY(sicht(konto)).account)), kontaktordner_dto);
}

Result<std::vector<SammelordnerDto>> Leser::aufgabenordner(const Kontowahl& konto) {
  const std::string account = TRY(sicht(konto)).account;
  return sammelordner_dtos(TRY(store_.aufgabenordner(account)), TRY(store_.aufgaben_je_ordner(account)));
}

Result<std::vector<SammelordnerDto>> Leser::notizordner(const Kontowahl& konto) {
  const std::string account = TRY(sicht(konto)).account;
  return sammelordner_dtos(TRY(store_.notizordner(account)), TRY(store_.notizen_je_ordner(account)));
}

Result<void> Leser::kontaktordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids) {
  return store_.kontaktordner_rang(TRY(sicht(konto)).account, ids);
}
Result<void> Leser::aufgabenordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids) {
  return store_.aufgabenordner_rang(TRY(sicht(konto)).account, ids);
}
Result<void> Leser::notizordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids) {
  return store_.notizordner_rang(TRY(sicht(konto)).account, ids);
}

// ---- for the assistant's tools

Result<std::string> Leser::buero_objekt(const Kontowahl& konto, std::string_view art, std::string_view id) {
  const std::string account = TRY(sicht(konto)).account;
  if (art == "notizen.lesen") return base::to_json(TRY(store_.notiz(account, id)));
  if (art == "kontakte.lesen") return base::to_json(TRY(store_.kontakt(account, id)));
  if (art == "aufgaben.lesen") return base::to_json(TRY(store_.aufgabe(account, id)));
  return std::unexpected(ApiError::ungueltig("Unbekannte Büroobjektart."));
}

Result<std::vector<MessageDetailDto>> Leser::buero_gespraech(const Kontowahl& konto, std::string_view id,
                                                             uint32_t n) {
  const Sicht sicht = TRY(this->sicht(konto));
  const auto nachricht = TRY(store_.message_row(sicht.account, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  std::vector<MessageDetailDto> gespraech;
  const uint32_t hoechstens = std::clamp(n, 1u, 100u);
  for (const auto& zeile : TRY(store_.faden_leicht(sicht.account, nachricht->thread, hoechstens)))
    if (auto dto = TRY(sicht.message(zeile.id))) gespraech.push_back(std::move(*dto));
  return gespraech;
}

}  // namespace tamrek_app
