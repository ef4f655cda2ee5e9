#pragma once

#include <pugixml.hpp>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "server/ews_schema.h"
#include "server/postfach.h"

namespace server::ews {

// Names of the schema, in the order of their numbers.
inline constexpr std::string_view days[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                            "Thursday", "Friday", "Saturday"};
inline constexpr std::string_view months[] = {"January",   "February", "March",    "April",
                                              "May",       "June",     "July",     "August",
                                              "September", "October",  "November", "December"};
inline constexpr std::string_view weeks[] = {"First", "Second", "Third", "Fourth", "Last"};

// What an operation refuses with: the code and the text of its response message.
struct Refusal {
  std::string code, text;
};

class Xml {
public:
  using Attributes = std::initializer_list<std::pair<std::string_view, std::string_view>>;
  Xml& begin(std::string_view name, Attributes attributes = {});
  Xml& end();
  Xml& text(std::string_view name, std::string_view value, Attributes attributes = {});
  Xml& empty(std::string_view name, Attributes attributes = {});
  std::string out;

private:
  void open(std::string_view name, Attributes attributes);
  std::vector<std::string> names_;
};

struct Call {
  Site& site;
  std::string user;
  pugi::xml_node request;
  Xml out;
};

struct Place {
  Mailbox& box;
  Folder& folder;
};
struct Found {
  Mailbox& box;
  Item& item;               // for an occurrence: a copy of the series with the occurrence's times
  uint32_t occurrence = 0;  // 1 and up
  std::shared_ptr<Item> copy = nullptr;
};

// What a request wants to see of an item or a folder.
struct Shape {
  std::string base;
  std::set<std::string> fields;
  std::vector<pugi::xml_node> extended;
  bool mime = false;
  std::string body = "Best";
  bool wants(std::string_view field, bool by_default = false) const {
    return fields.contains(std::string(field)) || base == "AllProperties" ||
           (by_default && base == "Default");
  }
};

pugi::xml_node child(const pugi::xml_node& parent, std::string_view name);  // by qualified name
std::vector<pugi::xml_node> elements(const pugi::xml_node& parent);
std::string value(const pugi::xml_node& parent, std::string_view name);

Place place(Call& call, const pugi::xml_node& folder_id);
Found find(Call& call, const pugi::xml_node& item_id);
Shape shape(const pugi::xml_node& node);
std::string extended_key(const pugi::xml_node& uri);
std::string change_key(const Item& item);
std::string id_text(const Mailbox& box, char type, Id id, uint32_t part = 0);
std::string item_id(const Found& found);

// `strict`: as GetItem does it, with bodies, and refusing fields that this kind of item cannot have.
void write_item(Xml& out, const Found& found, const Shape& shape, bool strict);
void write_item_id(Xml& out, const Found& found);
std::string element_name(const Item& item);
std::string property(const Item& item, const std::string& key, bool* present = nullptr);

// Whether the server would answer this field for this kind of item at all.
bool belongs(std::string_view field, const Item& item);

// What an appointment is kept with besides, by the names of Exchange. It is stored in Graph's words.
std::optional<std::string> extra(const Item& item, std::string_view name);
bool set_extra(Item& item, std::string_view name, std::string_view value);  // false: it is none of these

// Sets one property element (t:Subject …) of an item, or clears the property of this field.
void set_property(Mailbox& box, Item& item, const pugi::xml_node& element);
void clear_property(Mailbox& box, Item& item, const pugi::xml_node& field);

// Writes one response message: `body` fills it, or a Refusal thrown there makes it an error.
template <class Body>
void message(Call& call, const std::string& name, Body body) {
  Xml inner;
  try {
    body(inner);
    call.out.begin("m:" + name, {{"ResponseClass", "Success"}}).text("m:ResponseCode", "NoError");
    call.out.out += inner.out;
    call.out.end();
  } catch (const Refusal& refusal) {
    call.out.begin("m:" + name, {{"ResponseClass", "Error"}})
        .text("m:MessageText", refusal.text)
        .text("m:ResponseCode", refusal.code)
        .text("m:DescriptiveLinkKey", "0")
        .end();
  }
}

// The operations, by topic. Each writes its whole response element's content.
void find_folder(Call& call);
void get_folder(Call& call);
void create_folder(Call& call);
void update_folder(Call& call);
void delete_folder(Call& call);
void empty_folder(Call& call);
void find_item(Call& call);
void get_item(Call& call);
void sync_folder_items(Call& call);
void get_attachment(Call& call);
void create_attachment(Call& call);
void create_item(Call& call);
void update_item(Call& call);
void move_item(Call& call);
void delete_item(Call& call);
void send_item(Call& call);
void get_inbox_rules(Call& call);
void update_inbox_rules(Call& call);
void get_out_of_office(Call& call);
void set_out_of_office(Call& call);

}  // namespace server::ews
