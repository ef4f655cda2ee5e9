#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "base/grund.h"
#include "base/result.h"

namespace tamrek_auth {

enum class AuthErrorKind { Netz, Abgelehnt, Unlesbar, FremderRueckruf, Zeit, Speicher, Mandant, EinAusgabe };

// Why a sign-in, a refresh or the credential store failed. Never holds a token, code or password.
class AuthError {
public:
  static AuthError netz(std::string cause) { return {AuthErrorKind::Netz, std::move(cause)}; }
  static AuthError abgelehnt(std::string code, std::string description) {
    return {AuthErrorKind::Abgelehnt, std::move(description), std::move(code)};
  }
  static AuthError unlesbar(std::string cause) { return {AuthErrorKind::Unlesbar, std::move(cause)}; }
  static AuthError fremder_rueckruf() { return {AuthErrorKind::FremderRueckruf, ""}; }
  static AuthError zeit(uint32_t seconds) { return {AuthErrorKind::Zeit, std::to_string(seconds)}; }
  static AuthError speicher(std::string cause, base::Grund grund = {}) {
    AuthError fehler(AuthErrorKind::Speicher, std::move(cause));
    fehler.grund_ = grund;
    return fehler;
  }
  static AuthError mandant(std::string address) { return {AuthErrorKind::Mandant, std::move(address)}; }
  static AuthError ein_ausgabe(std::string cause) { return {AuthErrorKind::EinAusgabe, std::move(cause)}; }

  AuthErrorKind kind() const { return kind_; }
  const std::string& cause() const { return cause_; }  // of Abgelehnt the description
  const std::string& code() const { return code_; }    // of Abgelehnt only
  std::string text() const;                            // the German sentence shown to the user
  base::Grund grund() const;
  bool ohne_zustimmung() const;  // the organisation hasn't admitted the program

  bool operator==(const AuthError&) const = default;

private:
  AuthError(AuthErrorKind kind, std::string cause, std::string code = "")
      : kind_(kind), cause_(std::move(cause)), code_(std::move(code)) {}

  AuthErrorKind kind_;
  std::string cause_, code_;
  base::Grund grund_ = {};  // of Speicher
};

template <class T, class E = AuthError>
using Result = base::Result<T, E>;

}  // namespace tamrek_auth
