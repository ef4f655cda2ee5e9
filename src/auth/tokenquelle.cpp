#include "auth/tokenquelle.h"

#include "auth/adressen.h"
#include "base/leistung.h"
#include "base/unicode.h"

namespace tamrek_auth {

Token Tokenquelle::token() {
  constexpr int64_t reserve_ms = 60'000;
  std::lock_guard sperre(mutex_);
  if (dienst_->uhr() + reserve_ms < ablauf_ms_) return zugriff_;

  const auto unangemeldet = [&] {
    return std::unexpected(
        base::Klage{"Für " + konto_ + " liegt keine Anmeldung vor. Bitte das Postfach neu verbinden."});
  };
  std::lock_guard erneuerung(dienst_->erneuerung);
  const auto alt = dienst_->speicher.lesen(konto_);
  if (!alt) return std::unexpected(base::Klage::von(alt.error()));
  if (!*alt || !(*alt)->oauth || (*alt)->erneuerung.value_or("").empty()) return unangemeldet();

  auto neu = dienst_->anmelder.erneuern(**alt, dienst_->uhr());
  if (!neu) {
    const AuthError& fehler = neu.error();
    // The platform's own words are English and name its error codes. A mere status tells of trouble there.
    if (fehler.kind() == AuthErrorKind::Abgelehnt && !base::parse_u32(fehler.code()))
      return std::unexpected(
          base::Klage{"Die Anmeldung von " + konto_ + " gilt nicht mehr. Bitte neu anmelden."});
    const bool zeit = fehler.kind() == AuthErrorKind::Netz && fehler.cause() == zeitlimit_text;
    return std::unexpected(base::Klage{zeit ? fehler.cause() : fehler.text(), base::Grund::anmeldedienst});
  }
  neu->konto = konto_;  // the claims may name a user who was renamed meanwhile
  const auto getauscht = dienst_->speicher.austauschen(*neu, *(*alt)->erneuerung);
  if (!getauscht)  // the old refresh token stays valid
    tamrek::leistung::fehler("Erneuerte Anmeldung nicht abgelegt. " + getauscht.error().text());
  else if (!*getauscht)
    return unangemeldet();
  zugriff_ = std::move(neu->zugriff);
  ablauf_ms_ = neu->ablauf_ms;
  return zugriff_;
}

void Tokenquelle::abgelehnt(const std::string& token) {
  constexpr std::chrono::minutes ruhe{
      1};  // a service that refuses them all must not cost a new one each time
  const auto jetzt = std::chrono::steady_clock::now();
  const std::lock_guard sperre(mutex_);
  if (token != zugriff_ || (abgelehnt_.time_since_epoch().count() && jetzt - abgelehnt_ < ruhe)) return;
  abgelehnt_ = jetzt;
  ablauf_ms_ = 0;
}

}  // namespace tamrek_auth
