#include "update/minisign.h"

#include <sodium.h>

#include <algorithm>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "base/try.h"

namespace tamrek_update {
namespace {

constexpr size_t art_laenge = 2, nummer_laenge = 8;
constexpr std::string_view signierter_kommentar = "trusted comment: ";

std::vector<std::string_view> zeilen(std::string_view text) {
  std::vector<std::string_view> alle;
  while (!text.empty()) {
    const size_t ende = std::min(text.find('\n'), text.size());
    std::string_view zeile = text.substr(0, ende);
    if (zeile.ends_with('\r')) zeile.remove_suffix(1);
    alle.push_back(zeile);
    text.remove_prefix(std::min(ende + 1, text.size()));
  }
  return alle;
}

const unsigned char* bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

}  // namespace

base::Result<Pruefschluessel> Pruefschluessel::lesen(std::string_view datei) {
  const auto alle = zeilen(datei);
  const auto roh = alle.size() >= 2 ? base::base64_decode(alle[1]) : std::nullopt;
  if (!roh || roh->size() != art_laenge + nummer_laenge + crypto_sign_PUBLICKEYBYTES ||
      !roh->starts_with("Ed"))
    return std::unexpected("der öffentliche Schlüssel ist unlesbar");
  Pruefschluessel schluessel;
  schluessel.nummer_ = roh->substr(art_laenge, nummer_laenge);
  std::ranges::copy(std::string_view(*roh).substr(art_laenge + nummer_laenge),
                    schluessel.schluessel_.begin());
  return schluessel;
}

base::Result<std::string> Pruefschluessel::pruefen(std::string_view inhalt, std::string_view signatur) const {
  const auto alle = zeilen(signatur);
  const auto roh = alle.size() >= 4 ? base::base64_decode(alle[1]) : std::nullopt;
  const auto rahmen = alle.size() >= 4 ? base::base64_decode(alle[3]) : std::nullopt;
  if (!roh || roh->size() != art_laenge + nummer_laenge + crypto_sign_BYTES || !rahmen ||
      rahmen->size() != crypto_sign_BYTES || !alle[2].starts_with(signierter_kommentar))
    return std::unexpected("die Signatur ist unlesbar");
  if (std::string_view(*roh).substr(art_laenge, nummer_laenge) != nummer_)
    return std::unexpected("die Signatur gehört zu einem anderen Schlüssel");

  const auto stimmt = [&](std::string_view unterschrift, std::string_view text) {
    return crypto_sign_verify_detached(bytes(unterschrift), bytes(text), text.size(), schluessel_.data()) ==
           0;
  };
  // "ED" signs the digest of the content, "Ed" the content itself.
  std::string abdruck;
  if (roh->starts_with("ED")) {
    abdruck.resize(crypto_generichash_BYTES_MAX);
    crypto_generichash(reinterpret_cast<unsigned char*>(abdruck.data()), abdruck.size(), bytes(inhalt),
                       inhalt.size(), nullptr, 0);
  } else if (!roh->starts_with("Ed")) {
    return std::unexpected("die Signatur ist unlesbar");
  }
  const std::string_view unterschrift = std::string_view(*roh).substr(art_laenge + nummer_laenge);
  const std::string_view kommentar = alle[2].substr(signierter_kommentar.size());
  if (!stimmt(unterschrift, abdruck.empty() ? inhalt : abdruck) ||
      !stimmt(*rahmen, std::string(unterschrift) + std::string(kommentar)))
    return std::unexpected("die Signatur passt nicht zur Datei");
  return std::string(kommentar);
}

}  // namespace tamrek_update
