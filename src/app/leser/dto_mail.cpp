#include <utility>

#include "app/leser/dto.h"
#include "app/leser/mail.h"
#include "app/texte.h"
#include "base/unicode.h"
#include "core/namen.h"
#include "core/zeitzone.h"
#include "store/nachrichten_lesen.h"
#include "store/suche.h"

// Records of mail.
namespace tamrek_app {

using tamrek_core::Antwort;
using tamrek_core::Einladungsart;
using tamrek_core::Zusage;

namespace {

std::string_view antwort_text(Antwort antwort) {
  switch (antwort) {
    case Antwort::keine:
      return "";
    case Antwort::geantwortet:
      return "geantwortet";
    case Antwort::allen_geantwortet:
      return "allen";
    case Antwort::weitergeleitet:
      return "weitergeleitet";
  }
  return "";
}

std::optional<AnlassDto> anlass_dto(const std::optional<tamrek_core::Anlass>& anlass) {
  if (!anlass) return std::nullopt;
  return tamrek_app::anlass_dto(*anlass);
}

}  // namespace

MessageDto to_dto(tamrek_store::MessageRow zeile) {
  MessageDto dto;
  dto.fromLabel = tamrek_core::name_oder_adresse({zeile.from_email, std::move(zeile.from_name)});
  dto.initials = initials(dto.fromLabel);
  if (zeile.body_text) dto.preview = preview(*zeile.body_text, 90);
  dto.antwort = antwort_text(zeile.antwort);
  dto.anlass = anlass_dto(zeile.anlass);
  dto.id = std::move(zeile.id);
  dto.folder = std::move(zeile.folder);
  dto.fromEmail = std::move(zeile.from_email);
  dto.an = std::move(zeile.empfaenger);
  dto.subject = std::move(zeile.subject);
  dto.receivedAt = zeile.received_at;
  dto.isRead = zeile.is_read;
  dto.isFlagged = zeile.is_flagged;
  dto.hasAttachments = zeile.has_attachments;
  static_cast<tamrek_core::Listenfelder&>(dto) = std::move(zeile);
  return dto;
}

std::string empfangstext(const MessageDetailDto& nachricht) {
  static const tamrek_core::Zeitzone hier("");
  const std::string uhr = hier.wanduhr(nachricht.receivedAt);  // 2026-05-08T14:00:00
  return uhr.substr(8, 2) + "." + uhr.substr(5, 2) + "." + uhr.substr(0, 4) + " um " + uhr.substr(11, 5);
}

std::string weiterleitungskopf(const MessageDetailDto& nachricht) {
  const auto zeile = [](std::vector<tamrek_core::Address> leute) {
    return base::collapse_space(tamrek_core::empfaengerzeile(leute));
  };
  const auto an = je(nachricht.anListe, [](const AdresseDto& wer) {
    return tamrek_core::Address{wer.email, wer.name};
  });
  return "--- Weitergeleitete Nachricht ---\nVon: " + zeile({{nachricht.fromEmail, nachricht.fromLabel}}) +
         (an.empty() ? "" : "\nAn: " + zeile(an)) + "\nDatum: " + empfangstext(nachricht) +
         "\nBetreff: " + base::collapse_space(nachricht.subject);
}

SuchtrefferDto treffer_dto(tamrek_store::Suchtreffer treffer) {
  return {
      .id = std::move(treffer.id),
      .konto = std::move(treffer.account),
      .ordner = std::move(treffer.folder),
      .ordnerName = std::move(treffer.folder_name),
      .subject = std::move(treffer.subject),
      .fromLabel = tamrek_core::name_oder_adresse({treffer.from_email, std::move(treffer.from_name)}),
      .fromEmail = std::move(treffer.from_email),
      .an = std::move(treffer.empfaenger),
      .receivedAt = treffer.received_at,
      .gelesen = treffer.is_read,
      .ausschnitt = std::move(treffer.auszug),
      .quelle = "volltext",
      .hatAnhang = treffer.has_attachments,
      .anlass = anlass_dto(treffer.anlass),
  };
}

AnlassDto anlass_dto(const tamrek_core::Anlass& anlass) {
  AnlassDto dto;
  if (auto* aufgabe = std::get_if<tamrek_core::AnlassAufgabe>(&anlass)) {
    dto.art = "aufgabe";
    dto.start = aufgabe->faellig;
    return dto;
  }
  const auto& termin = std::get<tamrek_core::AnlassTermin>(anlass);
  dto.art = "termin";
  dto.start = termin.start;
  dto.ende = termin.ende;
  dto.ort = termin.ort;
  if (termin.einladung) {
    dto.einladung = base::text_of(*termin.einladung);
    dto.zusage = base::text_of(termin.zusage);
    dto.beantwortbar =
        (termin.einladung == Einladungsart::anfrage || termin.einladung == Einladungsart::aktualisierung) &&
        termin.zusage != Zusage::organisator;
  }
  return dto;
}

AdresseDto adresse_dto(tamrek_core::Address adresse) {
  return {tamrek_core::zeigbarer_name(adresse), std::move(adresse.email)};
}

std::string initials(std::string_view label) {
  std::string buchstaben;
  int worte = 0;
  bool im_wort = false, gefunden = false;
  for (size_t i = 0; i < label.size();) {
    const size_t anfang = i;
    const char32_t zeichen = base::next_char(label, i);
    if (base::is_space(zeichen)) {
      im_wort = false;
      continue;
    }
    if (!std::exchange(im_wort, true)) {
      if (++worte > 2) break;
      gefunden = false;
    }
    if (!gefunden && base::is_alnum(zeichen)) {
      buchstaben += base::upper(label.substr(anfang, i - anfang));
      gefunden = true;
    }
  }
  return buchstaben.empty() ? "?" : buchstaben;
}

}  // namespace tamrek_app
