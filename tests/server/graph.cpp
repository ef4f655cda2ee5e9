#include "server/graph.h"

#include <algorithm>

#include "server/graph_intern.h"
#include "server/kalender.h"
#include "server/steuerung.h"
#include "server/text.h"

namespace server {
namespace graph {

void not_found() {
  throw Refusal{404, "ErrorItemNotFound", "The specified object was not found in the store."};
}
void bad_request(const std::string& text) {
  throw Refusal{400, "BadRequest", text};
}

json Call::body() const {
  json value = json::parse(raw, nullptr, false);
  if (!value.is_object()) bad_request("Unable to read JSON request payload.");
  return value;
}

std::string Call::parameter(std::string_view name) const {
  for (const auto& [key, value] : query)
    if (key == name) return value;
  return "";
}

void Call::allow(std::initializer_list<std::string_view> parameters) const {
  for (const auto& [key, value] : query)
    if (!std::ranges::count(parameters, key))
      bad_request("The query parameter '" + key + "' is not supported here.");
}

bool Call::is(std::string_view wanted, std::initializer_list<std::string_view> pattern) const {
  return method == wanted &&
         std::ranges::equal(path, pattern, [](const std::string& part, std::string_view expected) {
           return expected == "*" || part == expected;
         });
}

namespace {
bool keeps_its_id(const Call& call, const Item& item) {
  return call.immutable() && (item.as<Mail>() || item.as<Event>() || item.as<Contact>());
}
}  // namespace

std::string Call::id(const Item& item, char type, uint32_t part) const {
  return box->text(type, keeps_its_id(*this, item) ? item.first_id : item.id, part);
}

Item* Call::find(Id id) const {
  if (Item* found = box->item_first_called(id); found && keeps_its_id(*this, *found)) return found;
  Item* found = box->item(id);
  return found && !keeps_its_id(*this, *found) ? found : nullptr;
}

json page(const Call& call, size_t total, const std::function<json(size_t)>& element) {
  const auto number = [&](const char* name, size_t otherwise) -> size_t {
    const std::string given = call.parameter(name);
    if (given.empty()) return otherwise;
    if (given.size() > 9 || !std::ranges::all_of(given, [](unsigned char c) { return std::isdigit(c); }))
      bad_request("Invalid value '" + given + "' for " + name + ".");
    return std::stoul(given);
  };
  const size_t top = number("$top", 10), begin = std::min(number("$skip", 0), total);
  if (top == 0 || top > 1000)
    bad_request("Invalid page size specified: '" + std::to_string(top) +
                "'. Must be between 1 and 1000 inclusive.");
  const size_t end = std::min(total, begin + top);
  json list = json::array();
  for (size_t i = begin; i < end; ++i) list.push_back(element(i));
  json answer = {{"@odata.context", call.root}, {"value", std::move(list)}};
  if (end < total) {
    std::string next = call.root;
    for (const std::string& part : call.path) next += "/" + percent_encoded(part);
    next += "?";
    for (const auto& [key, value] : call.query)
      if (key != "$skip") next += percent_encoded(key) + "=" + percent_encoded(value) + "&";
    answer["@odata.nextLink"] = next + "%24skip=" + std::to_string(end);
  }
  return answer;
}

json selected(const Call& call, json value, std::string_view type,
              std::initializer_list<std::string_view> more) {
  const auto wanted = split(call.parameter("$select"), ',');
  if (wanted.empty()) return value;
  json result;
  for (const auto& [key, member] : value.items())
    if (key[0] == '@' || key == "id") result[key] = member;
  for (const std::string& name : wanted) {
    if (value.contains(name))
      result[name] = value[name];
    else if (!std::ranges::count(more, name))
      bad_request("Parsing OData Select and Expand failed: Could not find a property named '" + name +
                  "' on type 'microsoft.graph." + std::string(type) + "'.");
  }
  return result;
}

Folder& folder(const Call& call, std::string_view id) {
  Folder* found = call.box->folder(lower(id) == "msgfolderroot" ? "msgfolderroot" : id);
  if (!found) found = call.box->folder(lower(id));
  const bool known = lower(id) == "archive" || lower(id) == "conversationhistory";  // not in every mailbox
  if (!found && !known && !read_key(id)) throw Refusal{400, "ErrorInvalidIdMalformed", "Id is malformed."};
  if (!found)
    throw Refusal{404, "ErrorItemNotFound", "The specified folder could not be found in the store."};
  return *found;
}

Item& item(const Call& call, std::string_view id) {
  const auto key = read_key(id);
  if (!key) throw Refusal{400, "ErrorInvalidIdMalformed", "Id is malformed."};
  Item* found = key->mailbox == call.box->number && key->type == 'I' ? call.find(key->id) : nullptr;
  if (!found) not_found();
  if (found->damaged) throw Refusal{500, "ErrorCorruptData", "Corrupt data."};
  return *found;
}

json address(const Address& from) {
  return {{"emailAddress", {{"name", from.name.empty() ? from.email : from.name}, {"address", from.email}}}};
}

std::string text(const json& value, std::string_view member) {
  const auto found = value.find(std::string(member));
  if (found == value.end() || found->is_null()) return "";
  if (!found->is_string())
    bad_request("Cannot convert a value to target type 'Edm.String' for '" + std::string(member) + "'.");
  return found->get<std::string>();
}

Address read_address(const json& value) {
  if (!value.is_object() || !value.contains("emailAddress")) bad_request("An address needs emailAddress.");
  const json& inner = value["emailAddress"];
  return {text(inner, "address"), text(inner, "name")};
}

std::vector<Address> read_addresses(const json& value) {
  std::vector<Address> found;
  if (!value.is_array()) bad_request("A collection was expected.");
  for (const json& one : value) found.push_back(read_address(one));
  return found;
}

json date_time(int64_t ms, const std::string& zone) {
  std::string text = iso_time(to_local(ms, zone));
  text.pop_back();
  return {{"dateTime", text + ".0000000"}, {"timeZone", zone}};
}

int64_t read_date_time(const json& value, std::string* zone_out) {
  if (!value.is_object()) bad_request("A dateTimeTimeZone was expected.");
  const std::string zone = iana_zone(text(value, "timeZone"));
  bool local = false;
  const auto ms = read_time(text(value, "dateTime"), &local);
  if (!ms) bad_request("The dateTime '" + text(value, "dateTime") + "' is invalid.");
  if (zone.empty())
    throw Refusal{400, "TimeZoneNotSupportedException", "A valid TimeZone value must be specified."};
  if (zone_out) *zone_out = zone;
  return local ? from_local(*ms, zone) : *ms;
}

std::string property_key(const std::string& id) {
  const auto words = split(id, ' ');
  if (words.size() == 2 && words[1].starts_with("0x")) return lower(words[1]);
  if (words.size() == 4 && lower(words[1]) == "{00020329-0000-0000-c000-000000000046}" && words[2] == "Name")
    return "PublicStrings/" + words[3];
  throw Refusal{400, "ErrorInvalidProperty", "The property id '" + id + "' is invalid."};
}

std::function<bool(const Item&)> with_property(const std::string& filter) {
  const auto parts = split(filter, '\'');
  if (parts.size() != 5 || parts[0] != "singleValueExtendedProperties/Any(ep: ep/id eq " ||
      parts[2] != " and ep/value eq " || parts[4] != ")")
    bad_request("The simulated server cannot filter by '" + filter + "'.");
  return [key = property_key(parts[1]), value = parts[3]](const Item& item) {
    const auto property = item.properties.find(key);
    return property != item.properties.end() && property->second == value;
  };
}

void set_importance(Item& item, std::string_view word) {
  item.importance = word == "high" ? "High" : word == "low" ? "Low" : "Normal";
}

void set_properties(Item& item, const json& list) {
  if (!list.is_array()) bad_request("A collection was expected.");
  for (const json& one : list) item.properties[property_key(text(one, "id"))] = text(one, "value");
}

bool expand_property(json& into, const Item& item, std::string_view expand) {
  constexpr std::string_view start = "singleValueExtendedProperties($filter=id eq '", end = "')";
  if (!expand.starts_with(start) || !expand.ends_with(end)) return false;
  const std::string id(expand.substr(start.size(), expand.size() - start.size() - end.size()));
  if (const auto found = item.properties.find(property_key(id)); found != item.properties.end())
    into["singleValueExtendedProperties"] = {{{"id", id}, {"value", found->second}}};
  return true;
}

void set_body(Mailbox& box, Item& item, const json& body) {
  const std::string type = lower(text(body, "contentType")), content = text(body, "content");
  if (type != "html" && type != "text") bad_request("Requested value '" + type + "' was not found.");
  box.set_content(item, [&](Content& into) {
    into.html = type == "html" ? content : "";
    into.text = type == "html" ? "" : content;
  });
}

json body_of(const Mailbox& box, const Item& item) {
  const auto content = box.content(item);
  return {{"contentType", content->html.empty() ? "text" : "html"},
          {"content", content->html.empty() ? content->text : content->html}};
}

}  // namespace graph

using namespace graph;

struct GraphService::Inner {
  Site& site;
  std::shared_ptr<IdentityService> identity;

  static json error(const std::string& code, const std::string& text) {
    return {
        {"error", {{"code", code}, {"message", text}, {"innerError", {{"request-id", random_token(12)}}}}}};
  }

  struct Throttle {
    size_t batches = 0, served = 0;
    int retry_after = 1;
  } throttle;

  // `target` is the path and query below the version.
  Answer handle(const std::string& user, const std::string& origin, std::string_view version,
                const std::string& method, std::string_view target, const std::string& body,
                const std::string& content_type, const std::string& prefer,
                const std::string& if_match = "") try {
    Call call{.site = site,
              .user = user,
              .method = method,
              .path = {},
              .query = {},
              .root = origin + std::string(version),
              .prefer = prefer,
              .if_match = if_match,
              .content_type = lower(content_type),
              .beta = version == "/beta",
              .raw = body};
    const size_t question = target.find('?');
    if (question != target.npos) call.query = form_decoded(target.substr(question + 1));
    for (const std::string& part : split(target.substr(0, question), '/'))
      call.path.push_back(percent_decoded(part, false));
    if (call.path.empty()) not_found();
    if (call.path[0] == "me") {
      call.box = site.mailbox(user);
      call.root += "/me";
    } else if (call.path[0] == "users" && call.path.size() > 1) {
      call.box = site.mailbox(call.path[1]);
      call.root += "/users/" + percent_encoded(call.path[1]);
      if (!call.box)
        throw Refusal{404, "ErrorInvalidUser", "The requested user '" + call.path[1] + "' is invalid."};
      if (!site.may_open(user, *call.box))
        throw Refusal{403, "ErrorAccessDenied", "Access is denied. Check credentials and try again."};
      call.path.erase(call.path.begin());
    } else {
      throw Refusal{400, "BadRequest", "Resource not found for the segment '" + call.path[0] + "'."};
    }
    call.path.erase(call.path.begin());
    const auto guard = site.lock();
    site.settle();
    for (const auto area : {mail, calendar, contacts, tasks_and_notes, settings})
      if (auto answer = area(call)) return std::move(*answer);
    throw Refusal{400, "BadRequest", "Resource not found for " + method + " " + std::string(target) + "."};
  } catch (const Refusal& refusal) {
    return {refusal.status, error(refusal.code, refusal.text)};
  } catch (const json::exception& wrong) {
    return {400, error("BadRequest", wrong.what())};
  }

  Answer batch(const std::string& user, const Request& request) {
    const json body = json::parse(request.body, nullptr, false);
    const json& parts = body.is_object() && body.contains("requests") ? body["requests"] : json();
    if (!parts.is_array() || parts.empty())
      return {400, error("BadRequest", "Invalid batch payload format.")};
    if (parts.size() > 20)
      return {400, error("BadRequest", "Number of batch requests exceeds the limit of 20.")};
    std::set<std::string> ids;
    json responses = json::array();
    Throttle now;
    {
      const auto guard = site.lock();
      now = throttle;
      if (throttle.batches) --throttle.batches;
    }
    for (const json& part : parts) {
      const std::string id = part.value("id", ""), url = part.value("url", "");
      if (id.empty() || !ids.insert(id).second || !url.starts_with("/"))
        return {400, error("BadRequest", "Invalid batch payload format.")};
      const json inner = part.value("body", json());
      if (!inner.is_null() && !part.contains("headers"))
        return {400, error("BadRequest", "A body in a batch needs its Content-Type.")};
      const bool refused = now.batches && ids.size() > now.served;
      Answer answer = refused ? Answer{429, error("ApplicationThrottled", "Too many requests.")}
                              : handle(user, request.origin, "/v1.0", part.value("method", ""), url,
                                       inner.is_null() ? "" : inner.dump(), "application/json",
                                       part.value("headers", json::object()).value("Prefer", ""));
      json response = {
          {"id", id}, {"status", answer.status}, {"headers", {{"Content-Type", "application/json"}}}};
      if (refused) response["headers"]["Retry-After"] = std::to_string(now.retry_after);
      if (!answer.body.is_null()) response["body"] = std::move(answer.body);
      // The real service answers in any order; so nobody may count on the one of the requests.
      responses.insert(responses.begin() + responses.size() / 2, std::move(response));
    }
    return {200, {{"responses", std::move(responses)}}};
  }
};

GraphService::GraphService(Site& site, std::shared_ptr<IdentityService> identity)
    : inner_(new Inner{.site = site, .identity = std::move(identity)}) {}
GraphService::~GraphService() = default;

std::string GraphService::operation(const Request& request) {
  std::string name = request.method + " ";
  const auto parts = split(std::string_view(request.target).substr(0, request.target.find('?')), '/');
  for (size_t i = parts.size() && (parts[0] == "v1.0" || parts[0] == "beta") ? 1 : 0; i < parts.size(); ++i) {
    const std::string part = percent_decoded(parts[i], false);
    name += "/" + (read_key(part) ? "{id}" : part);
  }
  return name;
}

Response GraphService::refusal(int status) {
  const char* code = status == 410   ? "SyncStateNotFound"
                     : status == 429 ? "ApplicationThrottled"
                     : status == 401 ? "InvalidAuthenticationToken"
                                     : "ServiceUnavailable";
  return {status,
          {{"Content-Type", "application/json"}},
          Inner::error(code, "The simulated server refuses on request.").dump(),
          {}};
}

void GraphService::throttle_batches(size_t batches, size_t served_parts, int retry_after) {
  const auto guard = inner_->site.lock();
  inner_->throttle = {batches, served_parts, retry_after};
}

Response GraphService::answer(const Request& request) {
  constexpr size_t largest_request = 4 << 20;
  if (request.path.starts_with("/upload/")) return upload_range(inner_->site, request);
  const std::string authorization = request.header("Authorization");
  const auto user = inner_->identity->user_of(
      authorization.starts_with("Bearer ") ? std::string_view(authorization).substr(7) : "");
  Answer answer;
  if (!user) {
    answer = {401, Inner::error("InvalidAuthenticationToken",
                                authorization.empty() ? "Access token is empty."
                                                      : "Access token has expired or is not yet valid.")};
  } else if (request.body.size() > largest_request) {
    answer = {413, Inner::error("RequestEntityTooLarge", "The request is larger than 4 MB.")};
  } else if (!request.target.starts_with("/v1.0/") && !request.target.starts_with("/beta/")) {
    answer = {400, Inner::error("BadRequest", "Invalid version")};
  } else if (request.path == "/v1.0/$batch" && request.method == "POST") {
    answer = inner_->batch(*user, request);
  } else {
    answer =
        inner_->handle(*user, request.origin, std::string_view(request.target).substr(0, 5), request.method,
                       std::string_view(request.target).substr(5), request.body,
                       request.header("Content-Type"), request.header("Prefer"), request.header("If-Match"));
  }
  if (answer.raw)
    return {answer.status, {{"Content-Type", "application/octet-stream"}}, std::move(*answer.raw), {}};
  if (answer.body.is_null()) return {answer.status, {}, "", {}};
  return {answer.status,
          {{"Content-Type", "application/json; odata.metadata=minimal; charset=utf-8"}},
          answer.body.dump(-1, ' ', false, json::error_handler_t::replace),
          {}};
}

std::optional<Response> GraphService::control(const Request& request) {
  if (request.path == "/_control/throttle") {
    const json body = json::parse(request.body);
    throttle_batches(body.value("batches", 1), body.value("served", 4), body.value("retry_after", 1));
    return Response{200, {}, "{}", {}};
  }
  return control_mailboxes(inner_->site, request);
}

}  // namespace server
