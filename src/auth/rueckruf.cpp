#include "auth/rueckruf.h"

#include <algorithm>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <list>
#include <optional>

#include "auth/adressen.h"
#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_auth {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using asio::ip::tcp;
using Abfrage = Rueckrufserver::Abfrage;

constexpr size_t max_verbindungen = 16;
constexpr uint32_t max_kopf = 16 * 1024;
constexpr std::chrono::seconds verbindung_frist{10};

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
AuthResult<void> rueckruf_pruefen(const Abfrage& abfrage, const std::string& state) {
  const std::string* eigener = wert(abfrage, "state");
  const std::string* fehler = wert(abfrage, "error");
  // The platform leaves the state out when an administrator refuses; such an answer grants nothing.
  if (eigener ? *eigener != state : !fehler) return std::unexpected(AuthError::fremder_rueckruf());
  if (fehler) {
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

struct Verbindung {
  explicit Verbindung(tcp::socket socket) : strom(std::move(socket)) { parser.header_limit(max_kopf); }
  beast::tcp_stream strom;
  beast::flat_buffer puffer{max_kopf};
  http::request_parser<http::empty_body> parser;
  http::response<http::string_body> antwort;
};

// One wait for the redirect. Browsers open spare connections and ask for icons meanwhile, so several
// connections are served side by side and an idle one delays nothing.
struct Warten : std::enable_shared_from_this<Warten> {
  using Pruefer = std::function<AuthResult<void>(const Abfrage&)>;

  Warten(asio::io_context& kontext, tcp::acceptor& annahme, Pruefer pruefer)
      : kontext(kontext), annahme(annahme), pruefer(std::move(pruefer)) {}

  void annehmen() {
    annahme.async_accept([self = shared_from_this()](beast::error_code fehler, tcp::socket socket) {
      if (self->vorbei || fehler == asio::error::operation_aborted) return;
      if (!fehler) self->bedienen(std::move(socket));
      self->annehmen();
    });
  }

  void bedienen(tcp::socket socket) {
    // The oldest gives way: whoever keeps us busy must not keep the redirect out.
    if (offen.size() >= max_verbindungen) beast::get_lowest_layer(offen.front()->strom).close();
    auto verbindung = std::make_shared<Verbindung>(std::move(socket));
    offen.push_back(verbindung);
    verbindung->strom.expires_after(verbindung_frist);
    http::async_read_header(verbindung->strom, verbindung->puffer, verbindung->parser,
                            [self = shared_from_this(), verbindung](beast::error_code fehler, size_t) {
                              if (fehler)
                                self->schliessen(verbindung);
                              else
                                self->beantworten(verbindung);
                            });
  }

  void beantworten(const std::shared_ptr<Verbindung>& verbindung) {
    const auto& anfrage = verbindung->parser.get();
    const auto target = anfrage.target();
    const Abfrage abfrage = abfrage_lesen({target.data(), target.size()});
    const bool gemeint = std::ranges::any_of(abfrage, [](const auto& paar) {
      return paar.first == "code" || paar.first == "state" || paar.first == "error" ||
             paar.first == "admin_consent";
    });
    auto& antwort = verbindung->antwort;
    antwort.version(11);
    antwort.keep_alive(false);
    antwort.set(http::field::cache_control, "no-store");
    bool schluss = false;
    if (anfrage.method() != http::verb::get) {
      antwort.result(http::status::method_not_allowed);
      antwort.set(http::field::allow, "GET");
    } else if (!gemeint || ergebnis) {
      antwort.result(http::status::not_found);
    } else {
      auto urteil = pruefer(abfrage);
      antwort.result(http::status::ok);
      antwort.set(http::field::content_type, "text/html; charset=utf-8");
      antwort.body() = seite(urteil.has_value());
      if (urteil)
        ergebnis = abfrage;
      else
        ergebnis = std::unexpected(urteil.error());
      schluss = true;
    }
    antwort.prepare_payload();
    http::async_write(verbindung->strom, antwort,
                      [self = shared_from_this(), verbindung, schluss](beast::error_code, size_t) {
                        beast::error_code egal;
                        verbindung->strom.socket().shutdown(tcp::socket::shutdown_send, egal);
                        self->schliessen(verbindung);
                        // The browser has its page now, or never will.
                        if (schluss) self->kontext.stop();
                      });
  }

  void schliessen(const std::shared_ptr<Verbindung>& verbindung) {
    verbindung->strom.close();
    offen.remove(verbindung);
  }

  void abbrechen(AuthError fehler) {
    if (!ergebnis) ergebnis = std::unexpected(std::move(fehler));
    kontext.stop();
  }

  asio::io_context& kontext;
  tcp::acceptor& annahme;
  Pruefer pruefer;
  std::list<std::shared_ptr<Verbindung>> offen;
  std::optional<AuthResult<Abfrage>> ergebnis;
  bool vorbei = false;
};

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
  asio::io_context kontext{1};
  tcp::acceptor annahme{kontext};
  uint16_t port = 0;
};

Rueckrufserver::Rueckrufserver(std::unique_ptr<Zustand> zustand) : zustand_(std::move(zustand)) {}
Rueckrufserver::Rueckrufserver(Rueckrufserver&&) noexcept = default;
Rueckrufserver& Rueckrufserver::operator=(Rueckrufserver&&) noexcept = default;
Rueckrufserver::~Rueckrufserver() = default;

AuthResult<Rueckrufserver> Rueckrufserver::neu() {
  auto zustand = std::make_unique<Zustand>();
  beast::error_code fehler;
  auto& annahme = zustand->annahme;
  annahme.open(tcp::v4(), fehler);
  if (!fehler) annahme.bind({asio::ip::address_v4::loopback(), 0}, fehler);
  if (!fehler) annahme.listen(asio::socket_base::max_listen_connections, fehler);
  if (!fehler) zustand->port = annahme.local_endpoint(fehler).port();
  if (fehler) return std::unexpected(AuthError::ein_ausgabe(fehler.message()));
  return Rueckrufserver(std::move(zustand));
}

uint16_t Rueckrufserver::port() const {
  return zustand_->port;
}

AuthResult<Abfrage> Rueckrufserver::empfangen(
    const std::string& state, uint32_t seconds, std::stop_token stop,
    const std::function<AuthResult<void>(const Abfrage&)>& pruefen) {
  auto& kontext = zustand_->kontext;
  kontext.restart();
  auto warten =
      std::make_shared<Warten>(kontext, zustand_->annahme, [&](const Abfrage& abfrage) -> AuthResult<void> {
        TRY(rueckruf_pruefen(abfrage, state));
        return pruefen(abfrage);
      });
  warten->annehmen();
  asio::steady_timer frist(kontext, std::chrono::seconds(seconds));
  frist.async_wait([warten, seconds](beast::error_code fehler) {
    if (!fehler) warten->abbrechen(AuthError::zeit(seconds));
  });
  {
    std::stop_callback abbruch(stop, [&] {
      asio::post(kontext, [warten] {
        if (!warten->vorbei) warten->abbrechen(AuthError::ein_ausgabe("Der Vorgang wurde abgebrochen."));
      });
    });
    kontext.run();
  }
  // Lets the handlers go that still hold this wait, so that the server can wait once more.
  warten->vorbei = true;
  frist.cancel();
  zustand_->annahme.cancel();
  for (const auto& verbindung : warten->offen) verbindung->strom.close();
  kontext.restart();
  kontext.poll();
  return std::move(*warten->ergebnis);
}

AuthResult<Abfrage> Rueckrufserver::antwort(const std::string& state, uint32_t seconds,
                                            std::stop_token stop) {
  return empfangen(state, seconds, std::move(stop), [](const Abfrage&) { return AuthResult<void>(); });
}

AuthResult<std::string> Rueckrufserver::warten(const std::string& state, uint32_t seconds,
                                               std::stop_token stop) {
  const Abfrage abfrage =
      TRY(empfangen(state, seconds, std::move(stop), [](const Abfrage& abfrage) -> AuthResult<void> {
        const std::string* code = wert(abfrage, "code");
        if (!code || code->empty())
          return std::unexpected(AuthError::unlesbar("Im Rückruf fehlt der Anmeldecode."));
        return {};
      }));
  return *wert(abfrage, "code");
}

}  // namespace tamrek_auth
