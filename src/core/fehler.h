#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace base {
enum class Grund : uint8_t;  // base/grund.h
}
namespace base::http {
struct Error;
}

namespace tamrek_core {

enum class ErrorKind { Network, Timeout, Server, RateLimited, Auth, NotFound, Protocol, Unsupported, Other };

inline constexpr std::string_view vielleicht_getan =
    "Vielleicht ist das schon geschehen, und inzwischen hat jemand anders hier etwas geändert. Sieh bitte "
    "nach, ob es so stimmt.";

// What every operation of a mailbox provider fails with.
class Error {
public:
  static Error network(std::string text, base::Grund grund = {}) {
    return {ErrorKind::Network, std::move(text), static_cast<uint64_t>(grund)};
  }
  static Error timeout(uint64_t milliseconds) { return {ErrorKind::Timeout, "", milliseconds}; }
  // `code`: the service's own word for what is wrong, such as "ErrorQuotaExceeded".
  static Error server(uint16_t status, std::string message, std::string_view code = {}) {
    Error error(ErrorKind::Server, std::move(message), status);
    error.code_ = code;
    return error;
  }
  static Error rate_limited(uint64_t seconds) { return {ErrorKind::RateLimited, "", seconds}; }
  static Error auth(std::string text, base::Grund grund = {}) {
    return {ErrorKind::Auth, std::move(text), static_cast<uint64_t>(grund)};
  }
  static Error not_found(std::string text) { return {ErrorKind::NotFound, std::move(text)}; }
  static Error protocol(std::string text) { return {ErrorKind::Protocol, std::move(text)}; }
  // Something else answered in the service's place: a proxy, or the sign-in page of a wireless network.
  static Error fremd(std::string text) { return {ErrorKind::Protocol, std::move(text), 1}; }
  static Error unsupported(std::string text) { return {ErrorKind::Unsupported, std::move(text)}; }
  // Refused here, before anything happened.
  static Error other(std::string text) { return {ErrorKind::Other, std::move(text)}; }
  // Nobody waited for the end.
  static Error abgebrochen() { return {ErrorKind::Other, "Der Vorgang wurde abgebrochen.", 1}; }
  // See core/anlauf.h.
  static Error vielleicht_getan() {
    return {ErrorKind::Other, std::string(tamrek_core::vielleicht_getan), 2};
  }

  ErrorKind kind() const { return kind_; }
  const std::string& message() const { return message_; }  // payload text, "" if none
  uint16_t status() const { return kind_ == ErrorKind::Server ? static_cast<uint16_t>(number_) : 0; }
  std::string text() const;  // a German sentence, with what the server said
  // The same for people: what is wrong and what helps, without a word of the server's.
  std::string klartext() const;
  base::Grund grund() const;  // what kind of failure it tells of
  bool retry() const;         // another try may succeed
  // Nobody looked at what was asked for: there was no answer, no valid sign-in, or no time for it now.
  bool unbeantwortet() const;
  bool nie_angekommen() const;                        // … because it never left this computer
  bool vom_dienst() const { return !code_.empty(); }  // which says itself what is wrong
  // Others have changed the entry since the version for which the change was meant. Nothing has happened.
  bool ueberholt() const;
  bool ist_abgebrochen() const { return kind_ == ErrorKind::Other && number_ == 1; }
  bool ist_vielleicht_getan() const { return kind_ == ErrorKind::Other && number_ == 2; }
  std::chrono::seconds wartezeit() const;  // that the server asked for
  // A limit of the mailbox is reached. Once there is room again, the same will do.
  bool ausgeschoepft() const;

  bool operator==(const Error& other) const {
    return kind_ == other.kind_ && message_ == other.message_ && number_ == other.number_;
  }

private:
  Error(ErrorKind kind, std::string message, uint64_t number = 0)
      : kind_(kind), message_(std::move(message)), number_(number) {}

  ErrorKind kind_;
  std::string message_;
  // Milliseconds, status or seconds; of Network and Auth the kind, where it isn't the usual one; of Protocol
  // whether somebody else has answered, of Other what kind of failure it is.
  uint64_t number_;
  std::string code_;
};

// Whether a body is a web page, which no mailbox service answers with.
bool ist_webseite(std::string_view text);

// Why a server could not be reached, in German. What the library says of it, in English, goes to the log.
std::string netzursache(const base::http::Error& fehler);
base::Grund netzgrund(const base::http::Error& fehler);

template <class T, class E = Error>
using Result = base::Result<T, E>;

}  // namespace tamrek_core
