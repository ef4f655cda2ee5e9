#include "server/steuerung.h"

#include <nlohmann/json.hpp>

#include "server/text.h"

namespace server {

using nlohmann::json;

// Tests ask again and again for what was sent; one huge mail must not make each answer take seconds.
constexpr size_t shown = 1 << 20;

std::optional<Response> control_mailboxes(Site& site, const Request& request) {
  const auto reply = [](const json& value) {
    return Response{200, {{"Content-Type", "application/json"}}, value.dump(), {}};
  };
  if (request.path == "/_control/sent") {
    json list = json::array();
    for (const SentMail& mail : site.sent())
      list.push_back({{"from", mail.from},
                      {"recipients", mail.recipients},
                      {"subject", mail.subject},
                      {"size", mail.mime.size()},
                      {"mime", mail.mime.substr(0, shown)}});
    return reply(list);
  }
  if (request.method != "POST") return std::nullopt;
  const json body = json::parse(request.body);
  if (request.path == "/_control/sent-delay") {
    site.show_sent_after(std::chrono::milliseconds(body.value("ms", 0)));
    return reply(json::object());
  }
  const auto text = [&](const char* key) { return body.value(key, ""); };
  if (request.path == "/_control/grant" || request.path == "/_control/revoke") {
    if (request.path.ends_with("grant"))
      site.grant(text("user"), text("mailbox"));
    else
      site.revoke(text("user"), text("mailbox"));
    return reply(json::object());
  }
  if (request.path == "/_control/password") {
    site.set_password(text("user"), text("password"));
    return reply(json::object());
  }
  Mailbox* box = site.mailbox(text(request.path == "/_control/deliver" ? "to" : "mailbox"));
  if (!box) return Response{404, {}, "no such mailbox", {}};
  const auto guard = site.lock();
  if (request.path == "/_control/deliver") {
    Item mail = letter({text("from"), text("name")}, {{box->address, box->name}}, text("subject"),
                       text("text"), now_ms());
    if (body.contains("html")) box->set_content(mail, [&](Content& content) { content.html = text("html"); });
    mail.as<Mail>()->receipt = body.value("receipt", false);
    mail.as<Mail>()->draft = body.value("draft", false);
    return reply({{"id", box->deliver(std::move(mail))}});
  }
  if (request.path == "/_control/expire") {
    ++box->epoch;
    return reply(json::object());
  }
  if (request.path == "/_control/full") {
    box->full = body.value("full", true);
    return reply(json::object());
  }
  if (request.path == "/_control/move") {
    box->move_away();
    return reply(json::object());
  }
  if (request.path == "/_control/device") {
    const std::string by_title = box->called(text("item")), id = by_title.empty() ? text("item") : by_title;
    const Folder* folder = box->folder(text("folder"));
    for (const Folder* each : box->folders_below(box->folder("msgfolderroot")->id, true))
      if (!folder && each->name == text("folder")) folder = each;
    const std::string what = text("do");
    const bool elsewhere = what == "move" || what == "copy";
    if (!box->item(id) || (elsewhere && !folder)) return Response{404, {}, "no such item or folder", {}};
    std::string now = id;
    if (what == "move") now = box->move(id, box->text(*folder));
    if (what == "copy") now = box->copy(id, box->text(*folder));
    if (what == "delete") box->discard(id);
    if (what == "rename") box->rename(id, text("title"));
    if (Item* item = box->item(now)) item->modified_at += 3'000;  // no hand is as quick as a test
    return reply({{"id", now}});
  }
  if (request.path == "/_control/damage") {
    box->change(text("id"), [](Item& item) { item.damaged = true; });
    return reply(json::object());
  }
  return std::nullopt;
}

}  // namespace server
