// Inbox rules and automatic replies of Exchange Web Services. Their answers have a form of their own.
#include <algorithm>

#include "server/ews_intern.h"
#include "server/text.h"

namespace server::ews {
namespace {

Mailbox& box_at(Call& call, const std::string& address) {
  Mailbox* box = call.site.mailbox(address.empty() ? call.user : address);
  if (!box) throw Refusal{"ErrorNonExistentMailbox", "The SMTP address has no mailbox associated with it."};
  if (!call.site.may_open(call.user, *box))
    throw Refusal{"ErrorAccessDenied", "Access is denied. Check credentials and try again."};
  return *box;
}

void success(Xml& out) {
  out.text("m:ResponseCode", "NoError");
}

void error_message(Xml& out, const Refusal& refusal) {
  out.begin("m:ResponseMessage", {{"ResponseClass", "Error"}})
      .text("m:MessageText", refusal.text)
      .text("m:ResponseCode", refusal.code)
      .end();
}

}  // namespace

void get_inbox_rules(Call& call) {
  Mailbox& box = box_at(call, value(call.request, "m:MailboxSmtpAddress"));
  success(call.out);
  call.out.text("m:OutlookRuleBlobExists", "false").begin("m:InboxRules");
  for (const Rule& rule : box.rules) {
    call.out.begin("t:Rule").text("t:RuleId", rule.id).text("t:DisplayName", rule.name);
    call.out.text("t:Priority", std::to_string(rule.priority))
        .text("t:IsEnabled", rule.enabled ? "true" : "false");
    call.out.begin("t:Conditions");
    if (!rule.from.empty()) {
      call.out.begin("t:FromAddresses");
      for (const std::string& address : rule.from)
        call.out.begin("t:Address")
            .text("t:Name", address)
            .text("t:EmailAddress", address)
            .text("t:RoutingType", "SMTP")
            .end();
      call.out.end();
    }
    const auto subject = [&](const std::string& text) {
      if (!text.empty()) call.out.begin("t:ContainsSubjectStrings").text("t:String", text).end();
    };
    subject(rule.about);
    call.out.end().begin("t:Exceptions");
    subject(rule.but_not_about);
    call.out.end().begin("t:Actions");
    if (rule.move_to)
      call.out.begin("t:MoveToFolder")
          .empty("t:FolderId", {{"Id", id_text(box, 'F', rule.move_to)}, {"ChangeKey", "AQAAAA=="}})
          .end();
    call.out.end().end();
  }
  call.out.end();
}

void update_inbox_rules(Call& call) {
  Mailbox& box = box_at(call, value(call.request, "m:MailboxSmtpAddress"));
  for (const pugi::xml_node& operation : elements(child(call.request, "m:Operations"))) {
    if (qualified(operation) == "t:DeleteRuleOperation") {
      const std::string id = value(operation, "t:RuleId");
      if (!std::erase_if(box.rules, [&](const Rule& rule) { return rule.id == id; }))
        throw Refusal{"ErrorInboxRulesValidationError", "The rule was not found."};
      continue;
    }
    const pugi::xml_node from = child(operation, "t:Rule"), actions = child(from, "t:Actions");
    Rule rule{.id = value(from, "t:RuleId"),
              .name = value(from, "t:DisplayName"),
              .enabled = value(from, "t:IsEnabled") == "true",
              .from = {},
              .move_to = 0,
              .priority = std::stoi(value(from, "t:Priority"))};
    if (rule.name.empty() || elements(actions).empty())
      throw Refusal{"ErrorInboxRulesValidationError", "A rule needs a name and an action."};
    for (const pugi::xml_node& address : elements(child(child(from, "t:Conditions"), "t:FromAddresses")))
      rule.from.push_back(value(address, "t:EmailAddress"));
    if (const auto target = child(actions, "t:MoveToFolder"))
      rule.move_to = place(call, elements(target)[0]).folder.id;
    if (qualified(operation) == "t:SetRuleOperation")
      std::erase_if(box.rules, [&](const Rule& old) { return old.id == rule.id; });
    else
      rule.id = base64(random_token(8));
    box.rules.push_back(std::move(rule));
  }
  std::ranges::stable_sort(box.rules, {}, &Rule::priority);
  success(call.out);
}

void get_out_of_office(Call& call) try {
  const OutOfOffice& settings =
      box_at(call, value(child(call.request, "t:Mailbox"), "t:Address")).out_of_office;
  call.out.begin("m:ResponseMessage", {{"ResponseClass", "Success"}});
  success(call.out);
  call.out.end()
      .begin("t:OofSettings")
      .text("t:OofState", settings.state)
      .text("t:ExternalAudience", settings.audience);
  const int64_t start = settings.start ? settings.start : now_ms(),
                end = settings.end ? settings.end : start + 86'400'000;
  call.out.begin("t:Duration").text("t:StartTime", iso_time(start)).text("t:EndTime", iso_time(end)).end();
  call.out.begin("t:InternalReply").text("t:Message", settings.internal).end();
  call.out.begin("t:ExternalReply")
      .text("t:Message", settings.external)
      .end()
      .end()
      .text("m:AllowExternalOof", "All");
} catch (const Refusal& refusal) {
  error_message(call.out, refusal);
}

void set_out_of_office(Call& call) try {
  OutOfOffice& settings = box_at(call, value(child(call.request, "t:Mailbox"), "t:Address")).out_of_office;
  const pugi::xml_node from = child(call.request, "t:UserOofSettings"), duration = child(from, "t:Duration");
  OutOfOffice made{.state = value(from, "t:OofState"),
                   .audience = value(from, "t:ExternalAudience"),
                   .start = 0,
                   .end = 0,
                   .internal = value(child(from, "t:InternalReply"), "t:Message"),
                   .external = value(child(from, "t:ExternalReply"), "t:Message")};
  if (duration) {
    made.start = *read_time(value(duration, "t:StartTime"));
    made.end = *read_time(value(duration, "t:EndTime"));
  }
  if (made.state == "Scheduled" && made.end <= made.start)
    throw Refusal{"ErrorInvalidScheduledOofDuration", "The specified OOF duration is invalid."};
  settings = std::move(made);
  call.out.begin("m:ResponseMessage", {{"ResponseClass", "Success"}});
  success(call.out);
  call.out.end();
} catch (const Refusal& refusal) {
  error_message(call.out, refusal);
}

}  // namespace server::ews
