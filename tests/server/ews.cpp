#include "server/ews.h"

#include <algorithm>

#include "server/ews_intern.h"
#include "server/ntlm.h"
#include "server/steuerung.h"
#include "server/text.h"

namespace server {
using namespace ews;
namespace {

struct Operation {
  const char* name;
  void (*run)(Call&);
  enum class Form {
    messages,
    single,
    plain
  } form = Form::messages;  // single: the response element has the class
};
constexpr Operation operations[] = {
    {"FindFolder", find_folder},
    {"GetFolder", get_folder},
    {"CreateFolder", create_folder},
    {"UpdateFolder", update_folder},
    {"DeleteFolder", delete_folder},
    {"EmptyFolder", empty_folder},
    {"FindItem", find_item},
    {"GetItem", get_item},
    {"SyncFolderItems", sync_folder_items},
    {"GetAttachment", get_attachment},
    {"CreateAttachment", create_attachment},
    {"CreateItem", create_item},
    {"UpdateItem", update_item},
    {"MoveItem", move_item},
    {"DeleteItem", delete_item},
    {"SendItem", send_item},
    {"GetInboxRules", get_inbox_rules, Operation::Form::single},
    {"UpdateInboxRules", update_inbox_rules, Operation::Form::single},
    {"GetUserOofSettingsRequest", get_out_of_office, Operation::Form::plain},
    {"SetUserOofSettingsRequest", set_out_of_office, Operation::Form::plain},
};

constexpr const char* xml_type = "text/xml; charset=utf-8";

std::string envelope(std::string_view body) {
  return "<?xml version=\"1.0\" encoding=\"utf-8\"?><s:Envelope "
         "xmlns:s=\"http://schemas.xmlsoap.org/soap/envelope/\"><s:Header>"
         "<h:ServerVersionInfo MajorVersion=\"15\" MinorVersion=\"1\" MajorBuildNumber=\"2507\" "
         "MinorBuildNumber=\"6\" "
         "Version=\"V2017_07_11\" "
         "xmlns:h=\"http://schemas.microsoft.com/exchange/services/2006/types\"/></s:Header><s:Body>" +
         std::string(body) + "</s:Body></s:Envelope>";
}

std::string response_element(std::string name, std::string_view content, const std::string& attribute = "") {
  if (name.ends_with("Request")) name.resize(name.size() - 7);
  return "<m:" + name + "Response" + attribute +
         " xmlns:m=\"http://schemas.microsoft.com/exchange/services/2006/messages\" "
         "xmlns:t=\"http://schemas.microsoft.com/exchange/services/2006/types\">" +
         std::string(content) + "</m:" + name + "Response>";
}

Response fault(std::string_view code, std::string_view text) {
  const std::string types = "http://schemas.microsoft.com/exchange/services/2006/types";
  return {500,
          {{"Content-Type", xml_type}},
          envelope("<s:Fault><faultcode xmlns:a=\"" + types + "\">a:" + std::string(code) +
                   "</faultcode><faultstring xml:lang=\"en-US\">" + escaped(text) +
                   "</faultstring><detail><e:ResponseCode "
                   "xmlns:e=\"http://schemas.microsoft.com/exchange/services/2006/errors\">" +
                   std::string(code) +
                   "</e:ResponseCode><e:Message "
                   "xmlns:e=\"http://schemas.microsoft.com/exchange/services/2006/errors\">" +
                   escaped(text) + "</e:Message></detail></s:Fault>"),
          {}};
}

constexpr std::pair<Notice::Kind, const char*> event_names[] = {{Notice::Kind::new_mail, "NewMailEvent"},
                                                                {Notice::Kind::created, "CreatedEvent"},
                                                                {Notice::Kind::deleted, "DeletedEvent"},
                                                                {Notice::Kind::modified, "ModifiedEvent"},
                                                                {Notice::Kind::moved, "MovedEvent"}};

}  // namespace

struct EwsService::Inner {
  struct Subscription {
    Mailbox* box;
    std::string user;
    std::set<Id> folders;  // empty: all
    std::set<std::string> types;
    uint64_t position;
    bool streaming;
  };

  Site& site;
  Ntlm ntlm;
  std::string sign_in_offered = "Basic";
  bool streaming_allowed = true;
  std::chrono::milliseconds minute = std::chrono::minutes(1);
  std::map<std::string, Subscription> subscriptions;  // these three under the site's lock

  static std::string watermark(uint64_t position) { return base64("watermark" + std::to_string(position)); }

  void subscribe(Call& call) {
    message(call, "SubscribeResponseMessage", [&](Xml& out) {
      const pugi::xml_node request = elements(call.request)[0];
      Subscription made{.box = nullptr,
                        .user = call.user,
                        .folders = {},
                        .types = {},
                        .position = 0,
                        .streaming = qualified(request) == "m:StreamingSubscriptionRequest"};
      if (made.streaming && !streaming_allowed)
        throw Refusal{"ErrorInvalidSubscriptionRequest", "Streaming subscriptions are not available."};
      for (const pugi::xml_node& id : elements(child(request, "t:FolderIds"))) {
        const Place at = place(call, id);
        made.box = &at.box;
        made.folders.insert(at.folder.id);
      }
      if (!made.box) {
        if (!request.attribute("SubscribeToAllFolders").as_bool())
          throw Refusal{"ErrorInvalidSubscriptionRequest", "The subscription names no folder."};
        made.box = site.mailbox(call.user);
      }
      for (const pugi::xml_node& type : elements(child(request, "t:EventTypes")))
        made.types.emplace(type.text().get());
      made.position = made.box->noticed;
      if (const std::string from = value(request, "t:Watermark"); !from.empty())
        made.position = read_watermark(from);
      const std::string id = base64(random_token(30));
      out.text("m:SubscriptionId", id);
      if (!made.streaming) out.text("m:Watermark", watermark(made.position));
      subscriptions[id] = std::move(made);
    });
  }

  static uint64_t read_watermark(const std::string& text) {
    const std::string plain = base64_decoded(text).value_or("");
    if (!plain.starts_with("watermark")) throw Refusal{"ErrorInvalidWatermark", "The watermark is invalid."};
    return std::stoull(plain.substr(9));
  }

  Subscription& subscription(const std::string& id, const std::string& user, bool streaming) {
    const auto found = subscriptions.find(id);
    if (found == subscriptions.end())
      throw Refusal{"ErrorSubscriptionNotFound", "The subscription could not be found."};
    if (found->second.user != user)
      throw Refusal{"ErrorSubscriptionAccessDenied", "The subscription belongs to somebody else."};
    if (found->second.streaming != streaming)
      throw Refusal{"ErrorInvalidSubscription", "The subscription is of the other kind."};
    return found->second;
  }

  // Writes what happened since the subscription's position, and moves it on. Answers the number of events.
  size_t write_events(Xml& out, Subscription& from, bool watermarks) {
    size_t count = 0;
    for (const Notice& notice : from.box->notices) {
      if (notice.at <= from.position) continue;
      from.position = notice.at;
      const char* name =
          std::ranges::find(event_names, notice.kind, &std::pair<Notice::Kind, const char*>::first)->second;
      if (!from.types.contains(name)) continue;
      if (!from.folders.empty() && !from.folders.contains(notice.folder) &&
          !from.folders.contains(notice.old_folder))
        continue;
      ++count;
      const auto id = [&](const char* element, char type, Id which) {
        if (which) out.empty(element, {{"Id", id_text(*from.box, type, which)}, {"ChangeKey", "CQAAAA=="}});
      };
      out.begin(std::string("t:") + name);
      if (watermarks) out.text("t:Watermark", watermark(notice.at));
      out.text("t:TimeStamp", iso_time(now_ms()));
      id("t:ItemId", 'I', notice.item);
      id("t:ParentFolderId", 'F', notice.folder);
      id("t:OldItemId", 'I', notice.old_item);
      id("t:OldParentFolderId", 'F', notice.old_folder);
      out.end();
    }
    return count;
  }

  void get_events(Call& call) {
    message(call, "GetEventsResponseMessage", [&](Xml& out) {
      const std::string id = value(call.request, "m:SubscriptionId");
      Subscription& from = subscription(id, call.user, false);
      const std::string previous = value(call.request, "m:Watermark");
      from.position = read_watermark(previous);
      out.begin("m:Notification")
          .text("t:SubscriptionId", id)
          .text("t:PreviousWatermark", previous)
          .text("t:MoreEvents", "false");
      if (!write_events(out, from, true))
        out.begin("t:StatusEvent").text("t:Watermark", watermark(from.position)).end();
      out.end();
    });
  }

  Response stream_events(const std::string& user, const pugi::xml_node& request) {
    std::vector<std::string> ids;
    for (const pugi::xml_node& id : elements(child(request, "m:SubscriptionIds")))
      ids.emplace_back(id.text().get());
    const int minutes = std::stoi(value(request, "m:ConnectionTimeout"));
    const auto piece = [](std::string_view content) {
      return envelope(response_element(
          "GetStreamingEvents",
          "<m:ResponseMessages><m:GetStreamingEventsResponseMessage ResponseClass=\"Success\">"
          "<m:ResponseCode>NoError</m:ResponseCode>" +
              std::string(content) + "</m:GetStreamingEventsResponseMessage></m:ResponseMessages>"));
    };
    return {
        200, {{"Content-Type", xml_type}}, "", [=, this](Stream& stream) {
          using Clock = std::chrono::steady_clock;
          const auto status = [&](const char* text) {
            return stream.write(piece("<m:ConnectionStatus>" + std::string(text) + "</m:ConnectionStatus>"));
          };
          const auto end = Clock::now() + minutes * minute;
          auto heartbeat = Clock::now() + minute * 3 / 4;
          bool first = true;
          while (stream.open()) {
            Call call{site, user, {}, {}};
            Xml notices;
            {
              const auto guard = site.lock();
              try {
                for (const std::string& id : ids) {
                  Xml events;
                  if (write_events(events, subscription(id, user, true), false))
                    notices.out += "<m:Notification><t:SubscriptionId>" + id + "</t:SubscriptionId>" +
                                   events.out + "</m:Notification>";
                }
              } catch (const Refusal& refusal) {
                message(call, "GetStreamingEventsResponseMessage", [&](Xml&) { throw refusal; });
              }
            }
            if (!call.out.out.empty()) {
              stream.write(envelope(response_element(
                  "GetStreamingEvents", "<m:ResponseMessages>" + call.out.out + "</m:ResponseMessages>")));
              return;
            }
            if (std::exchange(first, false) && !status("OK")) return;
            if (!notices.out.empty() &&
                !stream.write(piece("<m:Notifications>" + notices.out + "</m:Notifications>")))
              return;
            if (Clock::now() >= end) {
              status("Closed");
              return;
            }
            if (Clock::now() >= heartbeat) {
              heartbeat += minute * 3 / 4;
              if (!status("OK")) return;
            }
            site.wait(std::chrono::milliseconds(50));
          }
        }};
  }

  Response autodiscover(const std::string& user, const Request& request) {
    constexpr const char* answers =
        "http://schemas.microsoft.com/exchange/autodiscover/outlook/responseschema/2006a";
    pugi::xml_document document;
    document.load_string(request.body.c_str());
    const pugi::xml_node root = document.child("Autodiscover"), asked = root.child("Request");
    Xml out;
    out.out = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
    out.begin("Autodiscover",
              {{"xmlns", "http://schemas.microsoft.com/exchange/autodiscover/responseschema/2006"}});
    const Mailbox* box = site.mailbox(asked.child_value("EMailAddress"));
    if (root.attribute("xmlns").value() !=
            std::string_view(
                "http://schemas.microsoft.com/exchange/autodiscover/outlook/requestschema/2006") ||
        asked.child_value("AcceptableResponseSchema") != std::string_view(answers) || !box ||
        lower(box->address) != lower(user)) {
      out.begin("Response")
          .begin("Error", {{"Time", "10:00:00"}, {"Id", "1"}})
          .text("ErrorCode", box ? "600" : "500");
      out.text("Message", box ? "Invalid Request" : "The email address can't be found.").end().end().end();
      return {200, {{"Content-Type", xml_type}}, out.out, {}};
    }
    const std::string url = request.origin + "/EWS/Exchange.asmx";
    out.begin("Response", {{"xmlns", answers}});
    out.begin("User").text("DisplayName", box->name).text("AutoDiscoverSMTPAddress", box->address).end();
    out.begin("Account").text("AccountType", "email").text("Action", "settings");
    out.begin("Protocol").text("Type", "EXPR").text("EwsUrl", url).text("ASUrl", url).end();
    for (const Mailbox* other : site.shared_with(user)) {
      out.begin("AlternativeMailbox").text("Type", "Delegate").text("DisplayName", other->name);
      out.text("SmtpAddress", other->address).text("OwnerSmtpAddress", other->address).end();
    }
    out.end().end().end();
    return {200, {{"Content-Type", xml_type}}, out.out, {}};
  }

  // The user, or else what to say about the way to sign in.
  std::pair<std::string, std::string> sign_in(const Request& request) {
    const std::string authorization = request.header("Authorization");
    std::string offered;
    {
      const auto guard = site.lock();
      offered = sign_in_offered;
    }
    if (offered == "NTLM") {
      const Ntlm::Verdict verdict = ntlm.judge(request.connection, authorization);
      return {verdict.user, verdict.challenge.empty() ? "NTLM" : "NTLM " + verdict.challenge};
    }
    if (offered != "Basic" || !authorization.starts_with("Basic "))
      return {"", offered == "Basic" ? "Basic realm=\"localhost\"" : offered};
    const std::string login = base64_decoded(authorization.substr(6)).value_or("");
    const size_t colon = login.find(':');
    const bool right =
        colon != std::string::npos && site.login(login.substr(0, colon), login.substr(colon + 1));
    return {right ? login.substr(0, colon) : "", "Basic realm=\"localhost\""};
  }

  Response answer(const Request& request) {
    const auto [user, refusal] = sign_in(request);
    if (user.empty()) return {401, {{"WWW-Authenticate", refusal}}, "", {}};
    const std::string path = lower(request.path);
    if (path != "/ews/exchange.asmx" && path != "/autodiscover/autodiscover.xml")
      return {404, {{"Content-Type", "text/html"}}, "<h1>Not found</h1>", {}};
    if (request.method != "POST") return {405, {}, "", {}};
    if (!lower(request.header("Content-Type")).starts_with("text/xml")) return {415, {}, "", {}};
    const auto guard = site.lock();
    site.settle();
    if (path != "/ews/exchange.asmx") return autodiscover(user, request);

    pugi::xml_document document;
    const pugi::xml_parse_result parsed = document.load_buffer(
        request.body.data(), request.body.size(), pugi::parse_default | pugi::parse_ws_pcdata_single);
    const pugi::xml_node root = document.first_child(), header = child(root, "soap:Header"),
                         body = child(root, "soap:Body");
    if (!parsed || qualified(root) != "soap:Envelope" || elements(body).size() != 1)
      return fault("ErrorSchemaValidation",
                   parsed ? "The request is no SOAP 1.1 envelope." : parsed.description());
    const std::string version = child(header, "t:RequestServerVersion").attribute("Version").value();
    if (!version.starts_with("Exchange2010_SP") && !version.starts_with("Exchange2013") &&
        !version.starts_with("Exchange2016"))
      return fault("ErrorInvalidServerVersion", "The operation is not available for this server version.");
    const pugi::xml_node wanted = elements(body)[0];
    if (const auto error = schema_error(wanted))
      return fault("ErrorSchemaValidation", "The request failed schema validation: " + *error);

    if (version.starts_with("Exchange2010") && wanted.attribute("SuppressReadReceipts"))
      return fault("ErrorSchemaValidation", "SuppressReadReceipts came with Exchange2013.");

    Call call{site, user, wanted, {}};
    const std::string name = qualified(wanted).substr(2);
    const auto respond = [&](Operation::Form form) {
      if (form == Operation::Form::messages)
        call.out.out = "<m:ResponseMessages>" + call.out.out + "</m:ResponseMessages>";
      const char* attribute = form == Operation::Form::single ? " ResponseClass=\"Success\"" : "";
      return Response{
          200, {{"Content-Type", xml_type}}, envelope(response_element(name, call.out.out, attribute)), {}};
    };
    if (name == "GetStreamingEvents") return stream_events(user, wanted);
    if (name == "Subscribe" || name == "GetEvents" || name == "Unsubscribe") {
      if (name == "Subscribe")
        subscribe(call);
      else if (name == "GetEvents")
        get_events(call);
      else
        message(call, "UnsubscribeResponseMessage",
                [&](Xml&) { subscriptions.erase(value(wanted, "m:SubscriptionId")); });
      return respond(Operation::Form::messages);
    }
    const auto* found =
        std::ranges::find_if(operations, [&](const Operation& operation) { return name == operation.name; });
    if (found == std::end(operations))
      return fault("ErrorInvalidRequest", "The simulated server has no operation " + name + ".");
    try {
      found->run(call);
    } catch (const Refusal& refusal) {
      if (found->form != Operation::Form::single) return fault(refusal.code, refusal.text);
      Xml out;
      out.text("m:MessageText", refusal.text).text("m:ResponseCode", refusal.code);
      if (refusal.code == "ErrorInboxRulesValidationError") {
        out.begin("m:RuleOperationErrors")
            .begin("t:RuleOperationError")
            .text("t:OperationIndex", "0")
            .begin("t:ValidationErrors");
        out.begin("t:Error")
            .text("t:FieldURI", "RuleId")
            .text("t:ErrorCode", "InvalidValue")
            .text("t:ErrorMessage", refusal.text);
        out.text("t:FieldValue", "").end().end().end().end();
      }
      return {200,
              {{"Content-Type", xml_type}},
              envelope(response_element(name, out.out, " ResponseClass=\"Error\"")),
              {}};
    }
    return respond(found->form);
  }
};

EwsService::EwsService(Site& site)
    : inner_(new Inner{.site = site, .ntlm = Ntlm(site), .subscriptions = {}}) {}
EwsService::~EwsService() = default;

Response EwsService::answer(const Request& request) {
  return inner_->answer(request);
}
std::optional<Response> EwsService::control(const Request& request) {
  return control_mailboxes(inner_->site, request);
}

std::string EwsService::operation(const Request& request) {
  if (lower(request.path).starts_with("/autodiscover")) return "Autodiscover";
  // Only the name is wanted, before anything is checked.
  size_t at = request.body.find("Body>");
  at = at == std::string::npos ? at : request.body.find('<', at);
  if (at == std::string::npos) return request.method + " " + request.path;
  const std::string name = request.body.substr(at + 1, request.body.find_first_of(" />", at) - at - 1);
  return name.substr(name.find(':') + 1);
}

void EwsService::set_streaming(bool allowed) {
  const auto guard = inner_->site.lock();
  inner_->streaming_allowed = allowed;
}
void EwsService::set_sign_in(std::string offered) {
  const auto guard = inner_->site.lock();
  inner_->sign_in_offered = std::move(offered);
}
void EwsService::set_minute(std::chrono::milliseconds length) {
  const auto guard = inner_->site.lock();
  inner_->minute = length;
}
void EwsService::drop_subscriptions() {
  const auto guard = inner_->site.lock();
  inner_->subscriptions.clear();
}

}  // namespace server
