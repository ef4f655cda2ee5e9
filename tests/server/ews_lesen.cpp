// The reading operations of Exchange Web Services.
#include <algorithm>

#include "server/ews_intern.h"
#include "server/kalender.h"
#include "server/mime.h"
#include "server/text.h"

namespace server::ews {
namespace {

std::string folder_element(const Folder& folder) {
  if (folder.search) return "t:SearchFolder";
  if (folder.folder_class.starts_with("IPF.Appointment")) return "t:CalendarFolder";
  if (folder.folder_class.starts_with("IPF.Contact")) return "t:ContactsFolder";
  return folder.folder_class.starts_with("IPF.Task") ? "t:TasksFolder" : "t:Folder";
}

void write_folder(Xml& out, Mailbox& box, const Folder& folder, const Shape& shape) {
  const std::string element = folder_element(folder);
  out.begin(element).empty("t:FolderId",
                           {{"Id", id_text(box, 'F', folder.id)}, {"ChangeKey", "AQAAABYAAAA="}});
  if (shape.wants("folder:ParentFolderId"))
    out.empty("t:ParentFolderId", {{"Id", id_text(box, 'F', folder.parent)}, {"ChangeKey", "AQAAAA=="}});
  if (shape.wants("folder:FolderClass") && !folder.folder_class.empty())
    out.text("t:FolderClass", folder.folder_class);
  if (shape.wants("folder:DisplayName", true)) out.text("t:DisplayName", folder.name);
  if (shape.wants("folder:TotalCount", true)) out.text("t:TotalCount", std::to_string(folder.items.size()));
  if (shape.wants("folder:ChildFolderCount", true))
    out.text("t:ChildFolderCount", std::to_string(box.folders_below(folder.id, false).size()));
  for (const pugi::xml_node& uri : shape.extended)
    if (extended_key(uri) == "0x10f4" && folder.hidden)
      out.begin("t:ExtendedProperty")
          .empty("t:ExtendedFieldURI", {{"PropertyTag", "0x10f4"}, {"PropertyType", "Boolean"}})
          .text("t:Value", "true")
          .end();
  if (shape.wants("folder:PermissionSet")) {
    out.begin("t:PermissionSet").begin("t:Permissions");
    const auto permission = [&](const char* kind, const char* user, const char* level) {
      out.begin("t:Permission").begin("t:UserId").text(kind, user).end();
      out.text("t:PermissionLevel", level).end();
    };
    permission("t:DistinguishedUser", "Default", "None");
    if (folder.shared) permission("t:PrimarySmtpAddress", "kollege@firma.example", "Editor");
    out.end().end();
  }
  if (shape.wants("folder:UnreadCount", true) && (element == "t:Folder" || element == "t:SearchFolder"))
    out.text("t:UnreadCount", std::to_string(box.unread(folder)));
  out.end();
}

// The part of a row that a page view asks for.
struct Page {
  size_t begin, end;
};
Page page(const pugi::xml_node& view, size_t total) {
  const size_t offset = std::min<size_t>(view.attribute("Offset").as_uint(), total);
  const size_t most = std::min<size_t>(view.attribute("MaxEntriesReturned").as_uint(1000), 1000);
  return {offset, std::min(total, offset + most)};
}

// Bodies, attachment lists and rights come with GetItem and GetFolder only.
void refuse_heavy(const Shape& shape) {
  for (const char* field : {"item:Body", "item:Attachments", "item:MimeContent", "folder:PermissionSet"})
    if (shape.fields.contains(field))
      throw Refusal{"ErrorInvalidPropertyRequest", std::string(field) + " cannot be asked for here."};
}

std::string sync_state(const Mailbox& box, const Folder& folder, uint64_t position) {
  return base64("TS1:" + std::to_string(folder.id) + ":" + std::to_string(box.epoch) + ":" +
                std::to_string(position));
}

uint64_t read_sync_state(const std::string& text, const Mailbox& box, const Folder& folder) {
  if (text.empty()) return 0;
  const auto parts = split(base64_decoded(text).value_or(""), ':');
  if (parts.size() != 4 || parts[0] != "TS1" || parts[1] != std::to_string(folder.id) ||
      parts[2] != std::to_string(box.epoch))
    throw Refusal{"ErrorInvalidSyncStateData", "Synchronization state data is corrupt or otherwise invalid."};
  return std::stoull(parts[3]);
}

bool has(const Item& item, const pugi::xml_node& equal) {
  const pugi::xml_node field = elements(equal)[0];
  const std::string wanted =
      child(child(equal, "t:FieldURIOrConstant"), "t:Constant").attribute("Value").value();
  if (qualified(field) == "t:ExtendedFieldURI") {
    bool present = false;
    return property(item, extended_key(field), &present) == wanted && present;
  }
  const std::string uri = field.attribute("FieldURI").value();
  if (uri == "item:Subject") return item.subject == wanted;
  if (uri == "message:InternetMessageId") return item.as<Mail>() && item.as<Mail>()->message_id == wanted;
  if (uri == "message:IsRead") return item.as<Mail>() && item.as<Mail>()->read == (wanted == "true");
  throw Refusal{"ErrorUnsupportedPathForQuery", "The simulated server cannot search by " + uri + "."};
}

bool matches(const Item& item, const pugi::xml_node& restriction) {
  if (!restriction) return true;
  const pugi::xml_node one = elements(restriction)[0];
  if (qualified(one) != "t:Or") return has(item, one);
  return std::ranges::any_of(elements(one), [&](const pugi::xml_node& equal) { return has(item, equal); });
}

void calendar_view(Xml& out, const Place& at, const pugi::xml_node& view, const Shape& shape) {
  const int64_t from = *read_time(view.attribute("StartDate").value()),
                to = *read_time(view.attribute("EndDate").value());
  if (to < from)
    throw Refusal{"ErrorCalendarEndDateIsEarlierThanStartDate", "The view ends before it starts."};
  if (to - from > 2 * 366 * int64_t{86'400'000})
    throw Refusal{"ErrorCalendarViewRangeTooBig",
                  "The specified view range exceeds the maximum range of two years."};
  std::vector<Found> found;
  for (const auto& [changed, id] : at.folder.items) {
    Item& item = *at.box.item(id);
    const Event* event = item.as<Event>();
    if (!event) continue;
    if (!event->recurrence) {
      if (event->start < to && event->end > from) found.push_back({at.box, item});
      continue;
    }
    for (const Occurrence& one : occurrences(*event, from, to)) {
      const auto exception = event->exceptions.find(one.number);
      auto copy = std::make_shared<Item>(exception == event->exceptions.end() ? item : *exception->second);
      copy->as<Event>()->start = one.start;
      copy->as<Event>()->end = one.end;
      copy->as<Event>()->exceptions = event->exceptions;
      copy->id = item.id;
      found.push_back({at.box, *copy, one.number + 1, copy});
    }
  }
  std::vector<size_t> order(found.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::stable_sort(order, {}, [&](size_t i) { return found[i].item.as<Event>()->start; });
  const size_t most = std::min<size_t>(view.attribute("MaxEntriesReturned").as_uint(1000), 1000);
  out.begin("m:RootFolder", {{"TotalItemsInView", std::to_string(std::min(most, found.size()))},
                             {"IncludesLastItemInRange", found.size() <= most ? "true" : "false"}});
  out.begin("t:Items");
  for (size_t i = 0; i < std::min(most, order.size()); ++i) write_item(out, found[order[i]], shape, false);
  out.end().end();
}

}  // namespace

void find_folder(Call& call) {
  const Shape wanted = shape(child(call.request, "m:FolderShape"));
  const bool deep = call.request.attribute("Traversal").value() == std::string_view("Deep");
  for (const pugi::xml_node& parent : elements(child(call.request, "m:ParentFolderIds"))) {
    message(call, "FindFolderResponseMessage", [&](Xml& out) {
      refuse_heavy(wanted);
      const Place at = place(call, parent);
      const auto folders = at.box.folders_below(at.folder.id, deep);
      const pugi::xml_node view = child(call.request, "m:IndexedPageFolderView");
      const Page part = page(view, folders.size());
      out.begin("m:RootFolder", {{"IndexedPagingOffset", std::to_string(part.end)},
                                 {"TotalItemsInView", std::to_string(folders.size())},
                                 {"IncludesLastItemInRange", part.end == folders.size() ? "true" : "false"}});
      out.begin("t:Folders");
      for (size_t i = part.begin; i < part.end; ++i) write_folder(out, at.box, *folders[i], wanted);
      out.end().end();
    });
  }
}

void get_folder(Call& call) {
  const Shape wanted = shape(child(call.request, "m:FolderShape"));
  for (const pugi::xml_node& id : elements(child(call.request, "m:FolderIds"))) {
    message(call, "GetFolderResponseMessage", [&](Xml& out) {
      const Place at = place(call, id);
      out.begin("m:Folders");
      write_folder(out, at.box, at.folder, wanted);
      out.end();
    });
  }
}

void find_item(Call& call) {
  const Shape wanted = shape(child(call.request, "m:ItemShape"));
  for (const pugi::xml_node& id : elements(child(call.request, "m:ParentFolderIds"))) {
    message(call, "FindItemResponseMessage", [&](Xml& out) {
      refuse_heavy(wanted);
      const Place at = place(call, id);
      if (const pugi::xml_node view = child(call.request, "m:CalendarView"))
        return calendar_view(out, at, view, wanted);
      std::vector<Item*> found;
      for (const auto& [changed, number] : at.folder.items) {
        Item* item = at.box.item(number);
        if (matches(*item, child(call.request, "m:Restriction"))) found.push_back(item);
      }
      std::ranges::stable_sort(found, std::greater(), [](const Item* item) {
        return item->as<Mail>() ? item->as<Mail>()->received : item->created_at;
      });
      const Page part = page(child(call.request, "m:IndexedPageItemView"), found.size());
      out.begin("m:RootFolder", {{"IndexedPagingOffset", std::to_string(part.end)},
                                 {"TotalItemsInView", std::to_string(found.size())},
                                 {"IncludesLastItemInRange", part.end == found.size() ? "true" : "false"}});
      out.begin("t:Items");
      for (size_t i = part.begin; i < part.end; ++i) write_item(out, {at.box, *found[i]}, wanted, false);
      out.end().end();
    });
  }
}

void get_item(Call& call) {
  const Shape wanted = shape(child(call.request, "m:ItemShape"));
  for (const pugi::xml_node& id : elements(child(call.request, "m:ItemIds"))) {
    message(call, "GetItemResponseMessage", [&](Xml& out) {
      out.begin("m:Items");
      write_item(out, find(call, id), wanted, true);
      out.end();
    });
  }
}

void sync_folder_items(Call& call) {
  const Shape wanted = shape(child(call.request, "m:ItemShape"));
  message(call, "SyncFolderItemsResponseMessage", [&](Xml& out) {
    refuse_heavy(wanted);
    const Place at = place(call, elements(child(call.request, "m:SyncFolderId"))[0]);
    const uint64_t since = read_sync_state(value(call.request, "m:SyncState"), at.box, at.folder);
    const auto found =
        at.box.changes(at.folder, since, std::stoul(value(call.request, "m:MaxChangesReturned")));
    out.text("m:SyncState", sync_state(at.box, at.folder, found.reached));
    out.text("m:IncludesLastItemInRange", found.complete ? "true" : "false").begin("m:Changes");
    using Kind = Mailbox::Change::Kind;
    for (const Mailbox::Change& change : found.changes) {
      if (change.kind == Kind::deleted) {
        out.begin("t:Delete")
            .empty("t:ItemId", {{"Id", id_text(at.box, 'I', change.item)}, {"ChangeKey", "AQAAAA=="}})
            .end();
        continue;
      }
      const Found item{at.box, *at.box.item(change.item)};
      if (change.kind == Kind::read_flag) {
        out.begin("t:ReadFlagChange");
        write_item_id(out, item);
        out.text("t:IsRead", item.item.as<Mail>() && item.item.as<Mail>()->read ? "true" : "false");
      } else {
        out.begin(change.kind == Kind::created ? "t:Create" : "t:Update");
        write_item(out, item, wanted, false);
      }
      out.end();
    }
    out.end();
  });
}

void get_attachment(Call& call) {
  for (const pugi::xml_node& id : elements(child(call.request, "m:AttachmentIds"))) {
    message(call, "GetAttachmentResponseMessage", [&](Xml& out) {
      const std::string text = id.attribute("Id").value();
      const auto key = read_key(text);
      if (!key || key->type != 'A') throw Refusal{"ErrorInvalidIdMalformed", "Id is malformed."};
      Mailbox* box = call.site.mailbox(key->mailbox);
      if (!box || !call.site.may_open(call.user, *box))
        throw Refusal{"ErrorAccessDenied", "Access is denied. Check credentials and try again."};
      const Item* item = box->item(key->id);
      const auto content = item ? box->content(*item) : nullptr;
      if (!content || key->part > content->files.size())
        throw Refusal{"ErrorItemNotFound", "The specified object was not found in the store."};
      const File& file = content->files[key->part - 1];
      out.begin("m:Attachments").begin(file.is_message ? "t:ItemAttachment" : "t:FileAttachment");
      out.empty("t:AttachmentId", {{"Id", text}}).text("t:Name", file.name);
      if (!file.is_message) out.text("t:ContentType", file.type);
      if (!file.content_id.empty()) out.text("t:ContentId", file.content_id);
      if (file.is_message) {
        out.begin("t:Message");
        if (value(child(call.request, "m:AttachmentShape"), "t:IncludeMimeContent") == "true")
          out.text("t:MimeContent", base64(*file.data), {{"CharacterSet", "UTF-8"}});
        out.text("t:ItemClass", "IPM.Note").text("t:Subject", file.name).end();
      } else {
        out.text("t:Content", base64(*file.data));
      }
      out.end().end();
    });
  }
}

}  // namespace server::ews
