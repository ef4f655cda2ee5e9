// What all operations of Exchange Web Services share: writing XML, and finding what a request names.
#include <algorithm>

#include "server/ews_intern.h"
#include "server/kalender.h"
#include "server/text.h"

namespace server::ews {

void Xml::open(std::string_view name, Attributes attributes) {
  out += '<';
  out += name;
  for (const auto& [key, value] : attributes) {
    out += ' ';
    out += key;
    out += "=\"" + escaped(value) + '"';
  }
  out += '>';
}
Xml& Xml::begin(std::string_view name, Attributes attributes) {
  open(name, attributes);
  names_.emplace_back(name);
  return *this;
}
Xml& Xml::end() {
  out += "</" + names_.back() + ">";
  names_.pop_back();
  return *this;
}
Xml& Xml::text(std::string_view name, std::string_view value, Attributes attributes) {
  open(name, attributes);
  // The real server writes characters that XML forbids as references all the same.
  for (const char c : escaped(value)) {
    if (static_cast<unsigned char>(c) < ' ' && c != '\t' && c != '\n' && c != '\r')
      out += "&#x" + std::string(1, "0123456789ABCDEF"[c & 15]) + ";";
    else
      out += c;
  }
  out += "</" + std::string(name) + ">";
  return *this;
}
Xml& Xml::empty(std::string_view name, Attributes attributes) {
  open(name, attributes);
  out.insert(out.size() - 1, "/");
  return *this;
}

std::vector<pugi::xml_node> elements(const pugi::xml_node& parent) {
  std::vector<pugi::xml_node> found;
  for (const pugi::xml_node& node : parent.children())
    if (node.type() == pugi::node_element) found.push_back(node);
  return found;
}
pugi::xml_node child(const pugi::xml_node& parent, std::string_view name) {
  for (const pugi::xml_node& node : elements(parent))
    if (qualified(node) == name) return node;
  return {};
}
std::string value(const pugi::xml_node& parent, std::string_view name) {
  return child(parent, name).text().get();
}

std::string id_text(const Mailbox& box, char type, Id id, uint32_t part) {
  std::string text = box.text(type, id, part);
  std::ranges::replace(text, '_', '+');
  std::ranges::replace(text, '-', '/');
  return text;
}
std::string item_id(const Found& found) {
  return id_text(found.box, found.occurrence ? 'O' : 'I', found.item.id, found.occurrence);
}
std::string change_key(const Item& item) {
  std::string bytes("\x09\0\0\0\x16\0\0\0", 8);
  for (int shift = 56; shift >= 0; shift -= 8) bytes += static_cast<char>(item.changed >> shift);
  return base64(bytes);
}

std::string extended_key(const pugi::xml_node& uri) {
  const std::string tag = uri.attribute("PropertyTag").value();
  if (!tag.empty()) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%04lx", std::stoul(tag, nullptr, 0));
    return text;
  }
  std::string set = uri.attribute("DistinguishedPropertySetId").value();
  if (set.empty()) set = lower(uri.attribute("PropertySetId").value());
  const std::string name = uri.attribute("PropertyName").value();
  return set + "/" + (name.empty() ? uri.attribute("PropertyId").value() : name);
}

Place place(Call& call, const pugi::xml_node& id) {
  Mailbox* box = nullptr;
  Folder* folder = nullptr;
  if (qualified(id) == "t:DistinguishedFolderId") {
    const pugi::xml_node other = child(id, "t:Mailbox");
    box = call.site.mailbox(other ? value(other, "t:EmailAddress") : call.user);
    if (!box) throw Refusal{"ErrorNonExistentMailbox", "The SMTP address has no mailbox associated with it."};
    if (!call.site.may_open(call.user, *box))
      throw Refusal{"ErrorAccessDenied", "Access is denied. Check credentials and try again."};
    folder = box->folder(id.attribute("Id").value());
  } else {
    const auto key = read_key(id.attribute("Id").value());
    if (!key || key->type != 'F') throw Refusal{"ErrorInvalidIdMalformed", "Id is malformed."};
    box = call.site.mailbox(key->mailbox);
    if (!box) throw Refusal{"ErrorFolderNotFound", "The specified folder could not be found in the store."};
    if (!call.site.may_open(call.user, *box))
      throw Refusal{"ErrorAccessDenied", "Access is denied. Check credentials and try again."};
    folder = box->folder(key->id);
  }
  if (!folder) throw Refusal{"ErrorFolderNotFound", "The specified folder could not be found in the store."};
  return {*box, *folder};
}

Found find(Call& call, const pugi::xml_node& id) {
  const std::string kind = qualified(id);
  const char* attribute = kind == "t:RecurringMasterItemId" ? "OccurrenceId"
                          : kind == "t:OccurrenceItemId"    ? "RecurringMasterId"
                                                            : "Id";
  const auto key = read_key(id.attribute(attribute).value());
  if (!key || (key->type != 'I' && key->type != 'O'))
    throw Refusal{"ErrorInvalidIdMalformed", "Id is malformed."};
  Mailbox* box = call.site.mailbox(key->mailbox);
  if (!box) throw Refusal{"ErrorItemNotFound", "The specified object was not found in the store."};
  if (!call.site.may_open(call.user, *box))
    throw Refusal{"ErrorAccessDenied", "Access is denied. Check credentials and try again."};
  Item* item = box->item(key->id);
  if (!item) throw Refusal{"ErrorItemNotFound", "The specified object was not found in the store."};
  if (item->damaged) throw Refusal{item->refusal, "Corrupt data."};
  if (kind == "t:RecurringMasterItemId") {
    if (key->type != 'O')
      throw Refusal{"ErrorCalendarOccurrenceIsNotPartOfSeries", "The id is not that of an occurrence."};
    return {*box, *item};
  }
  const uint32_t number = kind == "t:OccurrenceItemId" ? id.attribute("InstanceIndex").as_uint() : key->part;
  if (!number) return {*box, *item};

  const Event& series = *item->as<Event>();
  const auto start = occurrence_start(series, number - 1);
  if (!start) throw Refusal{"ErrorItemNotFound", "The specified object was not found in the store."};
  const auto exception = series.exceptions.find(number - 1);
  auto copy = std::make_shared<Item>(exception == series.exceptions.end() ? *item : *exception->second);
  Event& one = *copy->as<Event>();
  if (exception == series.exceptions.end()) {
    one.start = *start;
    one.end = *start + series.end - series.start;
  }
  one.exceptions = series.exceptions;
  copy->id = item->id;
  copy->changed = item->changed;
  return {*box, *copy, number, copy};
}

Shape shape(const pugi::xml_node& node) {
  Shape shape;
  shape.base = value(node, "t:BaseShape");
  shape.mime = value(node, "t:IncludeMimeContent") == "true";
  if (const std::string body = value(node, "t:BodyType"); !body.empty()) shape.body = body;
  for (const pugi::xml_node& field : elements(child(node, "t:AdditionalProperties"))) {
    if (qualified(field) == "t:FieldURI") shape.fields.emplace(field.attribute("FieldURI").value());
    if (qualified(field) == "t:ExtendedFieldURI") shape.extended.push_back(field);
  }
  return shape;
}

}  // namespace server::ews
