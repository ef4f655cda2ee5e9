#include "app/sperrwerk/anmeldung.h"

#include <algorithm>
#include <cstdlib>

#include "auth/schluesselbund.h"
#include "base/bytes.h"
#include "base/record.h"
#include "base/result.h"
#include "base/unicode.h"
#include "core/zeit.h"

namespace tamrek_app::sperrwerk {

using base::Json;

namespace {

constexpr std::string_view client_id = "tamrek";
constexpr uint32_t wartezeit_s = 300;
constexpr int64_t hoechstens_s = 30 * 86'400 + 60;

// ---- what the server's secrets look like

// How they begin differs from house to house; the build sets what is usual.
std::string anfang_aus(const char* umgebung, std::string_view sonst) {
  const char* wert = std::getenv(umgebung);
  return std::string(wert && *wert ? wert : sonst);
}

bool ist_geheimnis(std::string_view text, std::string_view anfang) {
  constexpr std::string_view ziffern = "0123456789abcdefABCDEF";
  return text.starts_with(anfang) && text.size() == anfang.size() + 64 &&
         text.find_first_not_of(ziffern, anfang.size()) == std::string_view::npos;
}
bool ist_erneuerung(std::string_view text) {
  static const std::string anfang = anfang_aus("TAMREK_SPERRWERK_ERNEUERUNG", TAMREK_SPERRWERK_ERNEUERUNG);
  return ist_geheimnis(text, anfang);
}

// ---- the stored sign-in

struct Zugang {
  std::string server, refresh, until;
  FIELDS(server, refresh, until)
};

using tamrek_auth::schluesselbund::Eintrag;
using Gelesen = base::Result<std::optional<std::string>>;

base::Result<Eintrag> eintrag(std::string dienst = "QXV Vemra Sperrwerk") {
  auto offen = tamrek_auth::schluesselbund::eintrag(std::move(dienst), "connection");
  if (!offen) return std::unexpected("Anmeldespeicher nicht verfügbar.");
  return std::move(*offen);
}

Gelesen lesen(const Eintrag& aus) {
  auto text = aus.lesen();
  if (!text) return std::unexpected("Anmeldespeicher konnte nicht gelesen werden.");
  return std::move(*text);
}

base::Result<void> schreiben(const std::string& text) {
  if (!TRY(eintrag()).setzen(text))
    return std::unexpected("Anmeldung konnte nicht sicher gespeichert werden.");
  return {};
}

Gelesen gespeichert() {
  if (auto text = TRY(lesen(TRY(eintrag())))) return text;
  const Eintrag alter = TRY(eintrag("TAMREK Sperrwerk"));  // its name in earlier versions
  auto text = TRY(lesen(alter));
  if (!text) return std::nullopt;
  TRY(schreiben(*text));
  if (!alter.loeschen()) return std::unexpected("Alte Anmeldung konnte nicht übertragen werden.");
  return text;
}

}  // namespace

base::Result<std::string> basis(std::string_view text) {
  const auto url = base::http::parse_url(base::trim(text));
  if (!url) return std::unexpected("Ungültige Serveradresse.");
  if (url->scheme != "https" || url->host.empty() || !url->user.empty() || !url->password.empty() ||
      !url->query.empty() || !url->fragment.empty() || url->path != "/")
    return std::unexpected("Bitte die HTTPS-Serveradresse ohne Pfad, Zugangsdaten oder Parameter eingeben.");
  return url->origin() + "/";
}

bool ist_zugriff(std::string_view text) {
  static const std::string anfang = anfang_aus("TAMREK_SPERRWERK_ZUGRIFF", TAMREK_SPERRWERK_ZUGRIFF);
  return ist_geheimnis(text, anfang);
}

// ---- requests

base::Result<Json, Anmeldung::Absage> Anmeldung::anfragen(const std::string& server, std::string_view weg,
                                                          Json koerper) const {
  koerper.set("client_id", client_id);
  const Antwort antwort = senden(client_, {.url = server + "api/mailbox/oauth/" + std::string(weg),
                                           .koerper = std::move(koerper),
                                           .hoechstens = 32'000});
  const auto absage = [](std::string text) { return std::unexpected(Absage{std::move(text)}); };
  if (antwort.status == 0) return absage("Sperrwerk ist nicht erreichbar. Bitte erneut versuchen.");
  if (antwort.rest == Antwort::Rest::zu_gross) return absage("Ungültige Anmeldeantwort.");
  if (antwort.rest == Antwort::Rest::abgebrochen) return absage("Antwort nicht lesbar.");
  auto json = Json::parse(antwort.koerper);
  if (!json) return absage("OAuth ist auf diesem Sperrwerk noch nicht verfügbar.");
  if (antwort.erfolg()) return std::move(*json);
  if ((*json)["error"] == Json("invalid_grant"))
    return std::unexpected(
        Absage{"Die Bestätigung ist abgelaufen oder wurde widerrufen. Bitte unter "
               "Einstellungen → Spamfilter erneut anmelden.",
               true});
  return absage("Anmeldung abgelehnt (HTTP " + std::to_string(antwort.status) + ").");
}

base::Result<Json, Anmeldung::Absage> Anmeldung::widerrufen(const std::string& server,
                                                            const std::string& token) const {
  return anfragen(server, "revoke", Json::object({{"token", token}}));
}

// ---- signing in

base::Result<Json> Anmeldung::im_browser(const std::string& server) const {
  const auto pkce = tamrek_auth::Pkce::neu();
  const std::string state = tamrek_auth::Pkce::neu().verifier;
  auto rueckruf = tamrek_auth::Rueckrufserver::neu();
  if (!rueckruf) return std::unexpected("Anmelderückruf konnte nicht gestartet werden.");
  const std::string ziel = "http://127.0.0.1:" + std::to_string(rueckruf->port()) + "/";

  const std::pair<std::string_view, std::string_view> angaben[] = {
      {"client_id", client_id},         {"response_type", "code"}, {"scope", "mailbox"},
      {"redirect_uri", ziel},           {"state", state},          {"code_challenge", pkce.challenge},
      {"code_challenge_method", "S256"}};
  std::string adresse = server + "portal/oauth/authorize";
  for (const auto& [name, wert] : angaben)
    adresse += (adresse.contains('?') ? "&" : "?") + std::string(name) + "=" + base::url_encode(wert);
  if (!browser_(adresse)) return std::unexpected("Browser konnte nicht geöffnet werden.");

  const auto code = rueckruf->warten(state, wartezeit_s);
  if (!code) return std::unexpected(code.error().text());
  return TRY(anfragen(server, "token",
                      Json::object({{"grant_type", "authorization_code"},
                                    {"code", *code},
                                    {"code_verifier", pkce.verifier},
                                    {"redirect_uri", ziel}})));
}

base::Result<Verbindung> Anmeldung::uebernehmen(const std::string& server, const Json& antwort,
                                                uint64_t nummer) const {
  auto neu = [&]() -> base::Result<Verbindung> {
    TRY(trennen());
    return speichern(server, antwort, nummer);
  }();
  // Nobody will use what was granted just now.
  if (const std::string token = antwort["refresh_token"].text_or(); !neu && ist_erneuerung(token))
    (void)widerrufen(server, token);
  return neu;
}

base::Result<Verbindung> Anmeldung::speichern(const std::string& server, const Json& antwort,
                                              uint64_t nummer) const {
  const std::string zugriff = antwort["access_token"].text_or(),
                    erneuerung = antwort["refresh_token"].text_or(),
                    bis = antwort["confirmation_expires_at"].text_or();
  const auto bis_ms = tamrek_core::zeit::zeit_aus_iso(bis);
  if (!bis_ms) return std::unexpected("Ungültige Gültigkeitsdauer.");
  const int64_t ende = *bis_ms / 1000, dauer = antwort["expires_in"].int64().value_or(0);
  if (dauer < 1 || dauer > 3600 || !ist_zugriff(zugriff) || !ist_erneuerung(erneuerung) || ende <= jetzt() ||
      ende > jetzt() + hoechstens_s)
    return std::unexpected("Ungültige Anmeldeantwort.");
  TRY(schreiben(base::to_json(Zugang{server, erneuerung, bis})));
  return Verbindung{server, zugriff, std::min(ende, jetzt() + dauer), bis, nummer};
}

base::Result<Verbindung> Anmeldung::erneuern(uint64_t nummer) const {
  const auto text = TRY(gespeichert());
  if (!text) return std::unexpected("Bitte unter Einstellungen → Spamfilter mit Sperrwerk verbinden.");
  const auto zugang = base::from_json<Zugang>(*text);
  if (!zugang) return std::unexpected("Gespeicherte Anmeldung ungültig. Bitte neu verbinden.");
  const auto bis = tamrek_core::zeit::zeit_aus_iso(zugang->until);
  if (!bis) return std::unexpected("Gespeicherte Anmeldung ungültig.");
  if (jetzt() >= *bis / 1000)
    return std::unexpected(
        "Bitte unter Einstellungen → Spamfilter die Verbindung nach 30 Tagen erneut bestätigen.");
  const std::string server = TRY(basis(zugang->server));
  const Json antwort = TRY(anfragen(
      server, "token", Json::object({{"grant_type", "refresh_token"}, {"refresh_token", zugang->refresh}})));
  return speichern(server, antwort, nummer);
}

base::Result<void> Anmeldung::trennen() const {
  const auto text = TRY(gespeichert());
  if (!text) return {};
  // What can't be read can't be revoked either, and must not stand in the way of a new sign-in.
  const auto zugang = base::from_json<Zugang>(*text);
  const auto server = zugang ? basis(zugang->server) : std::unexpected("");
  if (server) {
    const auto bis = tamrek_core::zeit::zeit_aus_iso(zugang->until);
    const auto widerruf = widerrufen(*server, zugang->refresh);
    const bool hinfaellig = !bis || jetzt() >= *bis / 1000;
    if (!widerruf && !widerruf.error().hinfaellig && !hinfaellig)
      return std::unexpected(widerruf.error().text);
  }
  if (!TRY(eintrag()).loeschen()) return std::unexpected("Anmeldung konnte nicht entfernt werden.");
  return {};
}

}  // namespace tamrek_app::sperrwerk
