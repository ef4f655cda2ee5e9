#include "auth/rueckruf.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "auth/adressen.h"
#include "base/bytes.h"
#include "base/http_server.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_auth {
namespace {

using base::http::Server;
using Abfrage = Rueckrufserver::Abfrage;

std::string formular_lesen(std::string_view text) {
  return base::valid_utf8(base::url_decode(base::replace_all(text, "+", " ")));
}

Abfrage abfrage_lesen(std::string_view target) {
  Abfrage paare;
  target = target.substr(0, target.find('#'));
  const size_t frage = target.find('?');
  if (frage == std::string_view::npos) return paare;
  for (std::string_view teil : base::split(target.substr(frage + 1), '&')) {
    if (teil.empty()) continue;
    const size_t gleich = teil.find('=');
    paare.emplace_back(formular_lesen(teil.substr(0, gleich)),
                       gleich == std::string_view::npos ? "" : formular_lesen(teil.substr(gleich + 1)));
  }
  return paare;
}

// The rules that hold for every redirect, whatever it grants.
Result<void> rueckruf_pruefen(const Abfrage& abfrage, const std::string& state) {
  if (*wert(abfrage, "state") != state) return std::unexpected(AuthError::fremder_rueckruf());
  if (const std::string* fehler = wert(abfrage, "error")) {
    const std::string* text = wert(abfrage, "error_description");
    return std::unexpected(AuthError::abgelehnt(*fehler, text ? erste_zeile(*text) : ""));
  }
  return {};
}

std::string seite(bool gelungen) {
  return std::string(
             "<!doctype html><html lang=\"de\"><head><meta charset=\"utf-8\"><title>QXV Vemra</title>") +
         "<style>body{font:16px/1.5 system-ui,sans-serif;margin:20vh auto;max-width:32em;padding:0 1em;" +
         "color-scheme:light dark}</style></head><body><p>" +
         (gelungen ? "Fertig. Dieses Fenster kann geschlossen werden."
                   : "Das hat nicht geklappt. Bitte zurück zu QXV Vemra wechseln.") +
         "</p></body></html>";
}

}  // namespace

const std::string* wert(const Paare& paare, std::string_view name) {
  const auto paar = std::ranges::find_if(paare, [&](const auto& p) { return p.first == name; });
  return paar == paare.end() ? nullptr : &paar->second;
}

std::string erste_zeile(std::string_view text) {
  text = text.substr(0, text.find('\n'));
  if (text.ends_with('\r')) text.remove_suffix(1);
  return std::string(text);
}

struct Rueckrufserver::Zustand {
  // A redirect may arrive before anybody waits for it; its browser then waits, too.
  std::optional<Server::Response> beantworten(const Server::Request& anfrage) {
    const Abfrage abfrage = abfrage_lesen(anfrage.target);
    const bool gemeint = std::ranges::any_of(abfrage, [](const auto& paar) {
      return paar.first == "code" || paar.first == "state" || paar.first == "error" ||
             paar.first == "admin_consent";
    });
    if (anfrage.method != "GET") return Server::Response{.status = 405, .headers = {{"Allow", "GET"}}};
    if (!gemeint) return Server::Response{.status = 404};
    // Anybody on this computer can send one without the state, with a text of their own. Whoever waits goes
    // on.
    if (!wert(abfrage, "state")) return antwort(/*gelungen=*/false);
    std::unique_lock sperre(mutex);
    if (!neues.wait_for(sperre, anfrage.stop, std::chrono::seconds(10),
                        [this] { return pruefer != nullptr; }))
      return Server::Response{.status = 404};
    const Result<void> urteil = std::exchange(pruefer, nullptr)(abfrage);
    ergebnis = urteil ? Result<Abfrage>(abfrage) : std::unexpected(urteil.error());
    neues.notify_all();
    return antwort(urteil.has_value());
  }
  static Server::Response antwort(bool gelungen) {
    return {.headers = {{"Cache-Control", "no-store"}, {"Content-Type", "text/html; charset=utf-8"}},
            .body = seite(gelungen)};
  }

  std::mutex mutex;
  std::condition_variable_any neues;
  std::function<Result<void>(const Abfrage&)> pruefer;  // set while somebody waits for the redirect
  std::optional<Result<Abfrage>> ergebnis;
  std::optional<Server> server;  // the last member: it ends first
};

Rueckrufserver::Rueckrufserver(std::unique_ptr<Zustand> zustand) : zustand_(std::move(zustand)) {}
Rueckrufserver::Rueckrufserver(Rueckrufserver&&) noexcept = default;
Rueckrufserver& Rueckrufserver::operator=(Rueckrufserver&&) noexcept = default;
Rueckrufserver::~Rueckrufserver() = default;

Result<Rueckrufserver> Rueckrufserver::neu() {
  auto zustand = std::make_unique<Zustand>();
  // Browsers open connections on stock, which must not keep the redirect out.
  auto server = Server::start({.full = Server::Options::Full::replace_waiting},
                              [z = zustand.get()](const auto& anfrage) { return z->beantworten(anfrage); });
  if (!server) return std::unexpected(AuthError::ein_ausgabe(server.error()));
  zustand->server = std::move(*server);
  return Rueckrufserver(std::move(zustand));
}

uint16_t Rueckrufserver::port() const {
  return zustand_->server->port();
}

Result<Abfrage> Rueckrufserver::empfangen(const std::string& state, uint32_t seconds, std::stop_token stop,
                                          const std::function<Result<void>(const Abfrage&)>& pruefen) {
  Zustand& z = *zustand_;
  std::unique_lock sperre(z.mutex);
  z.ergebnis.reset();
  z.pruefer = [&](const Abfrage& abfrage) -> Result<void> {
    TRY(rueckruf_pruefen(abfrage, state));
    return pruefen(abfrage);
  };
  z.neues.notify_all();
  if (z.neues.wait_for(sperre, stop, std::chrono::seconds(seconds), [&] { return z.ergebnis.has_value(); }))
    return std::move(*z.ergebnis);
  z.pruefer = nullptr;
  return std::unexpected(stop.stop_requested() ? AuthError::ein_ausgabe("Der Vorgang wurde abgebrochen.")
                                               : AuthError::zeit(seconds));
}

Result<Abfrage> Rueckrufserver::antwort(const std::string& state, uint32_t seconds, std::stop_token stop) {
  return empfangen(state, seconds, std::move(stop), [](const Abfrage&) { return Result<void>(); });
}

Result<std::string> Rueckrufserver::warten(const std::string& state, uint32_t seconds, std::stop_token stop) {
  const Abfrage abfrage =
      TRY(empfangen(state, seconds, std::move(stop), [](const Abfrage& abfrage) -> Result<void> {
        const std::string* code = wert(abfrage, "code");
        if (!code || code->empty())
          return std::unexpected(AuthError::unlesbar("Im Rückruf fehlt der Anmeldecode."));
        return {};
      }));
  return *wert(abfrage, "code");
}

}  // namespace tamrek_auth
