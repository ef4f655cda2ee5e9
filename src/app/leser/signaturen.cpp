#include "app/leser/signaturen.h"
#include "app/dto/signatur.h"
#include "app/htmlsicherheit.h"
#include "app/texte.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/grenzen.h"
#include "store/konten.h"

// The user's signatures. Every mail carries one, so their size is limited; their HTML is cleaned when it is
// stored and again when it is read, because the file may have been changed by others.
namespace tamrek_app {

using tamrek_store::Store;

namespace {

constexpr size_t max_html = 1'000'000, max_logo = tamrek_core::grenzen::signaturlogo;  // bytes

std::string kb(size_t bytes) {
  return std::to_string(bytes / 1024) + " KB";
}

// "data:image/ART;base64,INHALT"
bool ist_bildadresse(std::string_view text) {
  constexpr std::string_view anfang = "data:image/", trenner = ";base64,";
  constexpr std::string_view alnum = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
  if (!text.starts_with(anfang)) return false;
  text.remove_prefix(anfang.size());
  const size_t stelle = text.find(trenner);
  if (stelle == text.npos) return false;
  const auto besteht_aus = [&](std::string_view teil, std::string_view zusatz) {
    return !teil.empty() && teil.find_first_not_of(std::string(alnum) + std::string(zusatz)) == teil.npos;
  };
  return besteht_aus(text.substr(0, stelle), "+-.") &&
         besteht_aus(text.substr(stelle + trenner.size()), "+/=");
}

std::vector<SignaturDto> bereinigt(std::vector<SignaturDto> liste) {
  for (SignaturDto& signatur : liste) signatur.html = htmlsicherheit::bereinigen(signatur.html);
  return liste;
}

}  // namespace

Result<std::vector<SignaturDto>> signaturen(Store& store) {
  const std::string text = TRY(meta(store, "signaturen")).value_or("");
  return bereinigt(base::from_json<std::vector<SignaturDto>>(text).value_or(std::vector<SignaturDto>()));
}

Result<void> signaturen_setzen(Store& store, const std::vector<SignaturDto>& liste) {
  for (const SignaturDto& signatur : liste)
    if (base::blank(signatur.name))
      return std::unexpected(ApiError::ablage("Jede Signatur braucht einen Namen."));
  for (const SignaturDto& signatur : liste)
    if (signatur.html.size() > max_html)
      return std::unexpected(ApiError::ablage(
          "Die Signatur „" + std::string(base::trim(signatur.name)) + "\" ist " + kb(signatur.html.size()) +
          " gross — mehr als " + kb(max_html) +
          " geht nicht, denn sie haengt an jeder Mail. Meist steckt ein Bild darin, das zu gross ist."));
  return set_meta(store, "signaturen", base::to_json(bereinigt(liste)));
}

Result<SignaturAngabenDto> signatur_angaben(Store& store) {
  const std::string text = TRY(meta(store, "signatur_angaben")).value_or("");
  return base::from_json<SignaturAngabenDto>(text).value_or(SignaturAngabenDto());
}

Result<void> signatur_angaben_setzen(Store& store, const SignaturAngabenDto& angaben) {
  if (!angaben.farbe.empty() && !ist_farbwert(angaben.farbe))
    return std::unexpected(ApiError::ablage("„" + angaben.farbe + "\" ist keine Farbe der Form #rrggbb."));
  if (!angaben.logo.empty() && !ist_bildadresse(angaben.logo))
    return std::unexpected(
        ApiError::ablage("Das Logo muss ein eingebettetes Bild sein (data:image/…;base64,…). Ein Verweis ins "
                         "Netz wird beim Empfaenger nicht geladen."));
  if (angaben.logo.size() > max_logo)
    return std::unexpected(ApiError::ablage("Das Logo ist " + kb(angaben.logo.size()) + " gross — mehr als " +
                                            kb(max_logo) + " geht nicht, denn es haengt an jeder Mail."));
  return set_meta(store, "signatur_angaben", base::to_json(angaben));
}

}  // namespace tamrek_app
