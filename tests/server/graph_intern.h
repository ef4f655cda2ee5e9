#pragma once

#include <functional>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "server/http.h"
#include "server/postfach.h"

namespace server::graph {

using nlohmann::json;

struct Refusal {
  int status;
  std::string code, text;
};
[[noreturn]] void not_found();                           // 404 ErrorItemNotFound
[[noreturn]] void bad_request(const std::string& text);  // 400

// One request, alone or out of a batch.
struct Call {
  Site& site;
  std::string user;
  Mailbox* box = nullptr;  // the mailbox that the path names
  std::string method;
  std::vector<std::string> path;  // decoded, without "me" or "users/…"
  Headers query;
  std::string root;  // "https://localhost:1234/v1.0/me"
  std::string prefer, if_match, content_type;
  bool beta = false;  // instead of v1.0
  std::string raw;    // the body

  // An id that was asked for as immutable stays through every move and when a draft is sent. That holds for
  // mail, appointments and contacts with what belongs to them; tasks and notes get another one each time.
  bool immutable() const { return prefer.find("IdType=\"ImmutableId\"") != std::string::npos; }
  std::string id(const Item& item, char type = 'I', uint32_t part = 0) const;
  Item* find(Id id) const;  // the one that this request calls so

  json body() const;  // an object, or 400
  std::string parameter(std::string_view name) const;
  void allow(std::initializer_list<std::string_view> parameters) const;  // 400 for any other one
  bool is(std::string_view method,
          std::initializer_list<std::string_view> pattern) const;  // "*": any one segment
};

struct Answer {
  int status = 200;
  json body;                            // null: none
  std::optional<std::string> raw = {};  // instead of `body`: contents of a file
};

// The part of a collection that $top and $skip ask for, with the link to the next one.
json page(const Call& call, size_t total, const std::function<json(size_t)>& element);
// Only the members that $select names. A name the type does not have is refused.
json selected(const Call& call, json value, std::string_view type,
              std::initializer_list<std::string_view> more = {});

Folder& folder(const Call& call, std::string_view id);  // well-known names too
Item& item(const Call& call, std::string_view id);

json address(const Address& address);
Address read_address(const json& value);
std::vector<Address> read_addresses(const json& value);
json date_time(int64_t ms, const std::string& zone = "UTC");
int64_t read_date_time(const json& value, std::string* zone = nullptr);
std::string text(const json& value, std::string_view member);  // 400 when it is there but no text
// Extended properties, by the names that Exchange knows them under as well.
std::string property_key(const std::string& id);  // of "Integer 0x1081" or "String {set} Name X"; or 400
// Whether an item has the extended property that this $filter asks for.
std::function<bool(const Item&)> with_property(const std::string& filter);
void set_properties(Item& item, const json& list);
bool expand_property(json& into, const Item& item,
                     std::string_view expand);  // false: it asks for no property
void set_importance(Item& item, std::string_view word);
void set_body(Mailbox& box, Item& item, const json& body);
json body_of(const Mailbox& box, const Item& item);

// A piece of a file, at the address that createUploadSession gave. It needs no access token and takes none.
Response upload_range(Site& site, const Request& request);

json event_json(const Call& call, const Item& entry, uint32_t occurrence = 0);

// Of a message or an appointment: its files, as they are listed and with their contents.
json attachment_json(const Call& call, const Item& item, size_t index, bool with_content);
std::optional<Answer> attachments(const Call& call, Item& message);  // below /messages/{id} or /events/{id}

// The areas. Each answers none when the path is not its own.
std::optional<Answer> mail(const Call& call);
std::optional<Answer> calendar(const Call& call);
std::optional<Answer> contacts(const Call& call);
std::optional<Answer> tasks_and_notes(const Call& call);
std::optional<Answer> settings(const Call& call);

}  // namespace server::graph
