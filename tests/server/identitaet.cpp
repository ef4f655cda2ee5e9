#include "server/identitaet.h"

#include <algorithm>
#include <mutex>
#include <nlohmann/json.hpp>

#include "server/steuerung.h"
#include "server/text.h"

namespace server {

using nlohmann::json;

namespace {

constexpr std::string_view no_consent =
    "AADSTS65001: The user or administrator has not consented to use the application. Send an interactive "
    "authorization request for this user and resource.";

struct Refused {
  std::string error, description;
};

bool is_client_id(const std::string& id) {
  return id.size() == 36 && std::ranges::count(id, '-') == 4 &&
         id.find_first_not_of("0-") != std::string::npos &&
         std::ranges::all_of(id, [](unsigned char c) { return std::isxdigit(c) || c == '-'; });
}

// Native clients may use any port and no path of "http://localhost".
bool is_registered(const std::string& redirect) {
  return redirect.starts_with("http://localhost:") &&
         std::ranges::all_of(redirect.substr(17), [](unsigned char c) { return std::isdigit(c); });
}

Response page(int status, const std::string& content) {
  return {status,
          {{"Content-Type", "text/html; charset=utf-8"}, {"Cache-Control", "no-store"}},
          "<!doctype html><html lang=\"de\"><meta "
          "charset=\"utf-8\"><title>Anmelden</title><style>body{font:16px sans-serif;"
          "max-width:22em;margin:12vh auto}input,button{display:block;width:100%;margin:.5em "
          "0;padding:.5em;box-sizing:border-box}"
          "</style>" +
              content,
          {}};
}

Response redirect(const std::string& to, const Headers& parameters) {
  std::string address = to + "/?";
  for (const auto& [key, value] : parameters) {
    if (!address.ends_with('?')) address += '&';
    address += key + "=" + percent_encoded(value);
  }
  return {302, {{"Location", address}, {"Cache-Control", "no-store"}}, "", {}};
}

}  // namespace

struct IdentityService::Inner {
  struct Code {
    std::string user, client, redirect, challenge, scope;
  };
  struct Access {
    std::string user;
    int64_t expires;
  };
  struct Refresh {
    std::string user, client, scope;
  };

  Site& site;
  std::mutex mutex;                          // guards all below
  std::map<std::string, std::string> names;  // by address
  std::optional<std::string> automatic;
  bool consent = true;
  int lifetime = 3600;
  std::map<std::string, Code> codes;
  std::map<std::string, Access, std::less<>> access;
  std::map<std::string, Refresh> refresh;

  explicit Inner(Site& at) : site(at) {}

  Mailbox* mailbox(const std::string& user) {
    for (const auto& [address, name] : names)
      if (lower(name) == lower(user)) return site.mailbox(address);
    return site.mailbox(user);
  }

  std::string issue(const std::string& user) {
    const std::string token = "ey" + random_token(60);
    access[token] = {user, now_ms() + lifetime * int64_t{1000}};
    return token;
  }

  Response authorize(const Request& request) {
    const auto given = [&](const char* name) { return request.parameter(name); };
    const std::string to = given("redirect_uri"), state = given("state");
    // Without a trusted address to go back to, the error stays on the page.
    if (!is_client_id(given("client_id")))
      return page(400, "<p>AADSTS700016: Die Anwendung ist nicht bekannt.");
    if (!is_registered(to)) return page(400, "<p>AADSTS50011: Die Umleitungsadresse ist nicht eingetragen.");
    const auto refuse = [&](const char* error, std::string_view text) {
      return redirect(to, {{"error", error}, {"error_description", std::string(text)}, {"state", state}});
    };
    if (given("response_type") != "code")
      return refuse("unsupported_response_type", "AADSTS70005: response_type");
    if (given("code_challenge_method") != "S256" || given("code_challenge").size() != 43)
      return refuse("invalid_request", "AADSTS9002325: Proof Key for Code Exchange is required.");
    if (given("scope").find("offline_access") == std::string::npos)
      return refuse("invalid_scope", "AADSTS70011: The simulated server expects offline_access.");

    std::string user;
    if (request.method == "POST") {
      for (const auto& [key, value] : form_decoded(request.body))
        if (key == "user") user = trimmed(value);
      const auto form = form_decoded(request.body);
      const auto password = std::ranges::find(form, "password", &std::pair<std::string, std::string>::first);
      if (password == form.end() || !site.login(user, password->second)) user.clear();
    } else if (automatic) {
      user = automatic->empty() ? given("login_hint") : *automatic;
    }
    if (user.empty()) {
      return page(
          200,
          "<h1>Anmelden</h1><form method=\"post\"><input name=\"user\" type=\"email\" "
          "placeholder=\"E-Mail-Adresse\" value=\"" +
              escaped(given("login_hint")) +
              "\"><input name=\"password\" type=\"password\" placeholder=\"Kennwort\">"
              "<button>Weiter</button></form>" +
              (request.method == "POST" ? "<p role=\"alert\">Adresse oder Kennwort ist falsch." : ""));
    }
    const Mailbox* box = mailbox(user);
    if (!box) return refuse("access_denied", "AADSTS50020: The user account does not exist in the tenant.");
    if (!consent) return refuse("consent_required", no_consent);
    const std::string code = "0.A" + random_token(40);
    codes[code] = {box->address, given("client_id"), to, given("code_challenge"), given("scope")};
    return redirect(to, {{"code", code}, {"state", state}, {"session_state", random_token(16)}});
  }

  json token(const Request& request) {
    if (!lower(request.header("Content-Type")).starts_with("application/x-www-form-urlencoded"))
      throw Refused{"invalid_request", "AADSTS900144: The request body must be form-encoded."};
    const Headers form = form_decoded(request.body);
    const auto given = [&](const char* name) {
      for (const auto& [key, value] : form)
        if (key == name) return value;
      throw Refused{"invalid_request",
                    "AADSTS900144: The request body must contain the following parameter: '" +
                        std::string(name) + "'."};
    };
    const std::string client = given("client_id"), kind = given("grant_type");
    if (!is_client_id(client))
      throw Refused{"unauthorized_client", "AADSTS700016: Application was not found in the directory."};
    Refresh grant;
    if (kind == "authorization_code") {
      const auto found = codes.find(given("code"));
      if (found == codes.end())
        throw Refused{"invalid_grant",
                      "AADSTS54005: OAuth2 Authorization code was already redeemed or has expired."};
      const Code code = found->second;
      codes.erase(found);  // even a wrong try uses it up
      if (code.client != client || code.redirect != given("redirect_uri"))
        throw Refused{"invalid_grant", "AADSTS50011: The redirect URI does not match."};
      if (base64url(sha256(given("code_verifier"))) != code.challenge)
        throw Refused{"invalid_grant",
                      "AADSTS501481: The Code_Verifier does not match the code_challenge supplied in the "
                      "authorization request."};
      grant = {code.user, client, code.scope};
    } else if (kind == "refresh_token") {
      const auto found = refresh.find(given("refresh_token"));
      if (found == refresh.end() || found->second.client != client)
        throw Refused{"invalid_grant", "AADSTS700082: The refresh token has expired or was revoked."};
      grant = found->second;
      if (!consent) throw Refused{"invalid_grant", std::string(no_consent)};
    } else {
      throw Refused{"unsupported_grant_type", "AADSTS70003: The app requested an unsupported grant type."};
    }
    const std::string next = "1.A" + random_token(300);
    refresh[next] = grant;
    const std::string name = names.try_emplace(grant.user, grant.user).first->second;
    json claims = {{"aud", client},
                   {"preferred_username", name},
                   {"name", site.mailbox(grant.user)->name},
                   {"iat", now_ms() / 1000},
                   {"exp", now_ms() / 1000 + lifetime}};
    const auto scopes = split(grant.scope, ' ');
    if (std::ranges::count(scopes, "email")) claims["email"] = grant.user;
    return {{"token_type", "Bearer"},
            {"scope", grant.scope},
            {"expires_in", lifetime},
            {"ext_expires_in", lifetime},
            {"access_token", issue(grant.user)},
            {"refresh_token", next},
            {"id_token", base64url(R"({"typ":"JWT","alg":"RS256"})") + "." + base64url(claims.dump()) + "." +
                             random_token(32)}};
  }

  Response admin_consent(const Request& request) {
    const std::string to = request.parameter("redirect_uri");
    if (!is_client_id(request.parameter("client_id")))
      return page(400, "<p>AADSTS700016: Die Anwendung ist nicht bekannt.");
    if (!is_registered(to)) return page(400, "<p>AADSTS50011: Die Umleitungsadresse ist nicht eingetragen.");
    if (request.parameter("refuse") == "1")  // the real page leaves the state out as well
      return redirect(to,
                      {{"error", "access_denied"},
                       {"error_description", "AADSTS65004: User declined to consent to access the app."}});
    if (!automatic && request.parameter("grant") != "1") {
      const std::string here = escaped(request.target);
      return page(200, "<h1>Zugriff für die Organisation freigeben?</h1><p><a href=\"" + here +
                           "&amp;grant=1\">Freigeben</a> <a href=\"" + here + "&amp;refuse=1\">Ablehnen</a>");
    }
    consent = true;
    return redirect(
        to, {{"admin_consent", "True"}, {"tenant", "tamrek.example"}, {"state", request.parameter("state")}});
  }
};

IdentityService::IdentityService(Site& site) : inner_(std::make_unique<Inner>(site)) {}
IdentityService::~IdentityService() = default;

std::string IdentityService::operation(const Request& request) {
  return request.path.substr(request.path.rfind('/') + 1);
}

Response IdentityService::answer(const Request& request) {
  const auto parts = split(request.path, '/');  // tenant, then the rest
  const std::string rest = parts.empty() ? "" : request.path.substr(parts[0].size() + 1);
  const std::lock_guard guard(inner_->mutex);
  if (rest == "/oauth2/v2.0/authorize") return inner_->authorize(request);
  if (rest == "/v2.0/adminconsent" && request.method == "GET") return inner_->admin_consent(request);
  if (rest != "/oauth2/v2.0/token" || request.method != "POST") return page(404, "<p>Nicht gefunden");
  const Headers headers{{"Content-Type", "application/json; charset=utf-8"}, {"Cache-Control", "no-store"}};
  try {
    return {200, headers, inner_->token(request).dump(), {}};
  } catch (const Refused& refused) {
    const json body = {
        {"error", refused.error},
        {"error_description", refused.description + "\r\nTrace ID: 0\r\nTimestamp: " + iso_time(now_ms())}};
    return {400, headers, body.dump(), {}};
  }
}

std::optional<Response> IdentityService::control(const Request& request) {
  if (request.path != "/_control/identity") return control_mailboxes(inner_->site, request);
  const json body = json::parse(request.body);
  if (body.contains("sign_in_as"))
    sign_in_as(body["sign_in_as"].is_null() ? std::nullopt
                                            : std::optional(body["sign_in_as"].get<std::string>()));
  if (body.contains("consent")) set_consent(body["consent"]);
  if (body.contains("revoke")) revoke(body["revoke"]);
  if (body.contains("lifetime")) set_lifetime(body["lifetime"]);
  if (body.contains("name")) set_name(body["name"][0], body["name"][1]);
  return Response{200, {{"Content-Type", "application/json"}}, "{}", {}};
}

void IdentityService::sign_in_as(std::optional<std::string> user) {
  const std::lock_guard guard(inner_->mutex);
  inner_->automatic = std::move(user);
}
void IdentityService::set_name(const std::string& user, std::string name) {
  const std::lock_guard guard(inner_->mutex);
  inner_->names.insert_or_assign(user, std::move(name));
}
void IdentityService::set_consent(bool given) {
  const std::lock_guard guard(inner_->mutex);
  inner_->consent = given;
}
void IdentityService::set_lifetime(int seconds) {
  const std::lock_guard guard(inner_->mutex);
  inner_->lifetime = seconds;
}
void IdentityService::revoke(const std::string& user) {
  const std::lock_guard guard(inner_->mutex);
  const auto theirs = [&](const auto& entry) { return lower(entry.second.user) == lower(user); };
  std::erase_if(inner_->access, theirs);
  std::erase_if(inner_->refresh, theirs);
}
std::string IdentityService::issue(const std::string& user) {
  const std::lock_guard guard(inner_->mutex);
  return inner_->issue(user);
}
std::optional<std::string> IdentityService::user_of(std::string_view token) {
  const std::lock_guard guard(inner_->mutex);
  const auto found = inner_->access.find(token);
  if (found == inner_->access.end() || found->second.expires <= now_ms()) return std::nullopt;
  return found->second.user;
}

}  // namespace server
