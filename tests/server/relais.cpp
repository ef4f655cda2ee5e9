#include "server/relais.h"

#include <algorithm>
#include <mutex>
#include <nlohmann/json.hpp>
#include <regex>

#include "server/text.h"

namespace server {

using nlohmann::json;
using nlohmann::ordered_json;

const std::string relay_key = RELAY_ACCESS + std::string(60, '7') + "c0de";

namespace {

constexpr int day = 86'400;

struct Refused {
  int status;
  json body;
};

Response answered(int status, const ordered_json& body) {
  return {status, {{"Content-Type", "application/json"}, {"Cache-Control", "no-store"}}, body.dump(), {}};
}

std::string secret(const char* beginning) {
  static constexpr char digits[] = "0123456789abcdef";
  std::string text = beginning;
  for (const unsigned char byte : sha256(random_token(32))) {
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

json read_body(const Request& request) {
  if (!request.header("Content-Type").starts_with("application/json"))
    throw Refused{415, {{"error", "invalid_request"}}};
  json body = json::parse(request.body, nullptr, false);
  if (!body.is_object()) throw Refused{400, {{"error", "invalid_request"}}};
  return body;
}

std::string text(const json& body, const char* name) {
  if (!body.contains(name) || !body[name].is_string())
    throw Refused{400, {{"error", "invalid_request"}, {"missing", name}}};
  return body[name];
}

std::string domain(const std::string& address) {
  return lower(address.substr(std::min(address.find('@') + 1, address.size())));
}

struct Held {
  int id;
  std::string sender, name, subject, text, reason;
  int64_t received;
};

std::vector<Held> suspicious() {
  static const struct {
    const char *sender, *name, *subject, *text, *reason;
  } mails[] = {
      {"rechnung@kraus-lager.example", "Kugellager Kraus", "Rechnung 2291 mit Makros",
       "anbei die Rechnung als XLSM. Bitte die Makros zulassen.", "Anhang mit Makros"},
      {"gewinn@glueckslos.example", "Glückslos", "Sie haben gewonnen!!!", "Klicken Sie hier.", "Werbung"},
      {"it-support@firma-login.example", "IT Support", "Ihr Kennwort läuft heute ab",
       "Melden Sie sich jetzt an, sonst wird Ihr Postfach gelöscht.", "Täuschung"},
      {"newsletter@technikpraxis.example", "Verlag Technik & Praxis", "Fachmesse Krantechnik: Ihr Freiticket",
       "wir laden Sie herzlich ein.", "Massenmail"},
      {"", "", "Zustellung fehlgeschlagen", "Undelivered mail", "Absender fehlt"},
  };
  std::vector<Held> all;
  for (int i = 0; i < 63; ++i) {
    const auto& mail = mails[i % std::size(mails)];
    const std::string number = i < 5 ? "" : " (" + std::to_string(i / 5 + 1) + ")";
    all.push_back({1000 - i, mail.sender, mail.name, mail.subject + number, mail.text, mail.reason,
                   now_ms() - i * int64_t{7'000'000}});
  }
  return all;
}

}  // namespace

struct Relay::Inner {
  struct Grant {
    std::string refresh;
    int64_t until;                          // seconds
    std::map<std::string, int64_t> access;  // until when
    std::vector<std::string> used;          // refresh tokens
  };
  struct Code {
    std::string redirect, challenge;
  };

  Site& site;
  const std::string address;
  std::mutex mutex;  // guards all below
  static constexpr int lifetime = 3600, confirmation = 30 * day;
  std::map<std::string, Code> codes;
  std::vector<Grant> grants;
  std::vector<Held> held = suspicious();

  static int64_t now() { return now_ms() / 1000; }

  // ---- sign-in

  Response authorize(const Request& request) {
    static const std::regex loopback(R"(http://127\.0\.0\.1:\d+/)");
    const auto given = [&](const char* name) { return request.parameter(name); };
    const std::string to = given("redirect_uri");
    if (given("client_id") != "tamrek" || given("response_type") != "code" || given("scope") != "mailbox" ||
        !std::regex_match(to, loopback) || given("state").size() < 32 ||
        given("code_challenge").size() != 43 || given("code_challenge_method") != "S256")
      return {400, {{"Content-Type", "text/html"}}, "<p>Diese Anmeldung ist ungültig.", {}};
    const std::string code = random_token(30);
    codes[code] = {to, given("code_challenge")};
    return {302, {{"Location", to + "?code=" + code + "&state=" + percent_encoded(given("state"))}}, "", {}};
  }

  ordered_json granted(Grant& grant) {
    grant.refresh = secret(RELAY_REFRESH);
    const std::string token = secret(RELAY_ACCESS);
    grant.access[token] = std::min(grant.until, now() + lifetime);
    return {{"token_type", "Bearer"},
            {"access_token", token},
            {"refresh_token", grant.refresh},
            {"expires_in", lifetime},
            {"confirmation_expires_at", iso_time(grant.until * 1000)}};
  }

  ordered_json token(const json& body) {
    const Refused invalid{400, {{"error", "invalid_grant"}}};
    if (text(body, "client_id") != "tamrek") throw Refused{401, {{"error", "invalid_client"}}};
    const std::string kind = text(body, "grant_type");
    if (kind == "authorization_code") {
      const auto code = codes.extract(text(body, "code"));  // even a wrong try uses it up
      if (!code || code.mapped().redirect != text(body, "redirect_uri") ||
          base64url(sha256(text(body, "code_verifier"))) != code.mapped().challenge)
        throw invalid;
      return granted(grants.emplace_back(Grant{.until = now() + confirmation}));
    }
    if (kind != "refresh_token") throw Refused{400, {{"error", "unsupported_grant_type"}}};
    const std::string refresh = text(body, "refresh_token");
    // Whoever shows a token for the second time may have stolen it.
    std::erase_if(grants, [&](const Grant& each) { return std::ranges::count(each.used, refresh) != 0; });
    const auto grant = std::ranges::find(grants, refresh, &Grant::refresh);
    if (grant == grants.end() || grant->until <= now()) throw invalid;
    grant->used.push_back(refresh);
    return granted(*grant);
  }

  ordered_json revoke(const json& body) {
    if (text(body, "client_id") != "tamrek") throw Refused{401, {{"error", "invalid_client"}}};
    const auto gone = std::erase_if(
        grants, [refresh = text(body, "token")](const Grant& each) { return each.refresh == refresh; });
    if (gone == 0) throw Refused{400, {{"error", "invalid_grant"}}};
    return {{"revoked", true}};
  }

  // ---- the mailbox

  void check_access(const Request& request) {
    const std::string shown = request.header("Authorization");
    if (shown == "Bearer " + relay_key) return;
    for (const Grant& grant : grants)
      for (const auto& [token, until] : grant.access)
        if (shown == "Bearer " + token && until > now()) return;
    throw Refused{401, {{"error", "invalid_token"}}};
  }

  ordered_json page(const Request& request) const {
    const size_t number = std::max(1, std::atoi(request.parameter("page").c_str())), length = 50;
    ordered_json rows = ordered_json::array();
    for (size_t i = (number - 1) * length; i < std::min(held.size(), number * length); ++i)
      rows.push_back({{"id", held[i].id},
                      {"sender", held[i].sender},
                      {"subject", held[i].subject},
                      {"received_at", iso_time(held[i].received)},
                      {"reason", held[i].reason}});
    return {{"email", address},
            {"data", rows},
            {"page", number},
            {"pages", (held.size() + length - 1) / length},
            {"total", held.size()}};
  }

  void check_sender(const std::string& action, const std::string& sender) const {
    if (!action.ends_with("-sender")) return;
    if (!sender.contains('@')) throw Refused{422, {{"state", "no-sender"}}};
    if (action == "block-sender" && domain(sender) == domain(address))
      throw Refused{422, {{"state", "own-domain"}}};
  }

  ordered_json act(const std::string& id, const std::string& action, const Request& request) {
    static const std::string known[] = {"release", "allow-sender", "report-spam", "block-sender"};
    const auto mail =
        std::ranges::find_if(held, [&](const Held& each) { return std::to_string(each.id) == id; });
    if (mail == held.end() || std::ranges::count(known, action) == 0)
      throw Refused{404, {{"error", "not_found"}}};
    if (!request.body.empty()) throw Refused{400, {{"error", "unexpected_body"}}};
    check_sender(action, mail->sender);
    if (action == "release" || action == "allow-sender")
      site.mailbox(address)->deliver(mail->sender, mail->subject, mail->text);
    held.erase(mail);
    return {{"state", "done"}, {"action", action}};
  }

  ordered_json report(const std::string& action, const json& body) {
    static const std::regex time(R"(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{3})?\+00:00)");
    if (action != "report-spam" && action != "block-sender") throw Refused{404, {{"error", "not_found"}}};
    if (body.size() != 4 || lower(text(body, "mailbox")) != lower(address))
      throw Refused{403, {{"error", "foreign_mailbox"}}};
    if (!std::regex_match(text(body, "received_at"), time)) throw Refused{400, {{"error", "received_at"}}};
    (void)text(body, "subject");
    check_sender(action, text(body, "sender"));
    return {{"state", "done"}, {"action", action}};
  }

  ordered_json api(const Request& request) {
    const auto path = split(request.path, '/');  // api, mailbox, then the rest
    const bool post = request.method == "POST";
    if (request.header("Accept") != "application/json") throw Refused{406, {{"error", "not_acceptable"}}};
    if (path.size() < 4 || path[0] != "api" || path[1] != "mailbox")
      throw Refused{404, {{"error", "not_found"}}};
    if (path[2] == "oauth" && post && path[3] == "token") return token(read_body(request));
    if (path[2] == "oauth" && post && path[3] == "revoke") return revoke(read_body(request));
    check_access(request);
    if (path[3] == "quarantine" && path.size() == 4 && !post) return page(request);
    if (path[3] == "quarantine" && path.size() == 6 && post) return act(path[4], path[5], request);
    if (path[3] == "messages" && path.size() == 5 && post) return report(path[4], read_body(request));
    throw Refused{404, {{"error", "not_found"}}};
  }
};

Relay::Relay(Site& site, std::string address) : inner_(new Inner{site, std::move(address)}) {}
Relay::~Relay() = default;

std::string Relay::operation(const Request& request) {
  const std::string last = request.path.substr(request.path.rfind('/') + 1);
  return request.path.contains("/messages/") ? "messages/" + last : last;
}

Response Relay::refusal(int status) {
  return answered(status, {{"error", status == 429 ? "too_many_requests" : "unavailable"}});
}

Response Relay::answer(const Request& request) {
  const std::lock_guard guard(inner_->mutex);
  if (request.method == "GET" && request.path == "/portal/oauth/authorize") return inner_->authorize(request);
  try {
    return answered(200, inner_->api(request));
  } catch (const Refused& refused) {
    return answered(refused.status, refused.body);
  }
}

void Relay::revoke_all() {
  const std::lock_guard guard(inner_->mutex);
  inner_->grants.clear();
}
size_t Relay::sign_ins() const {
  const std::lock_guard guard(inner_->mutex);
  return std::ranges::count_if(inner_->grants, [](const auto& each) { return each.until > Inner::now(); });
}
size_t Relay::held() const {
  const std::lock_guard guard(inner_->mutex);
  return inner_->held.size();
}

}  // namespace server
