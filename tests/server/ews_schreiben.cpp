// The writing operations of Exchange Web Services.
#include <algorithm>

#include "server/ews_intern.h"
#include "server/kalender.h"
#include "server/mime.h"
#include "server/text.h"

namespace server::ews {
namespace {

// A write that must not overwrite something newer names the change key it has read. An update and a mail that
// is sent are refused in words of their own.
void check_change_key(const pugi::xml_node& id, const Item& item, bool update = false) {
  const std::string given = id.attribute("ChangeKey").value();
  if (given.empty())
    throw Refusal{update ? "ErrorChangeKeyRequiredForWriteOperations" : "ErrorChangeKeyRequired",
                  "The change key is required for this operation."};
  if (given != change_key(item))
    throw Refusal{update ? "ErrorIrresolvableConflict" : "ErrorStaleObject",
                  "The send or update operation could not be performed because the change key passed in the "
                  "request does not match the current change key for the item."};
}

void hard_delete_folder(Mailbox& box, Folder& folder, bool with_subfolders) {
  for (const auto& [at, id] : std::map(folder.items)) box.remove(id);
  if (with_subfolders)
    for (Folder* child : box.folders_below(folder.id, false)) box.remove_folder(child->id);
}

// Whether the guests can be told turns out only when the meeting is saved or deleted, and it stays so.
void tell(Call& call, Mailbox& box, const Item& item, Meeting kind, uint32_t occurrence = 0) {
  if (box.full) throw Refusal{"ErrorQuotaExceeded", "The user has exceeded the mailbox quota."};
  for (const Attendee& guest : item.as<Event>()->attendees)
    if (const std::string& to = guest.address.email; to.find('.', to.find('@')) == to.npos)
      throw Refusal{"ErrorInvalidRecipients", "At least one recipient is not valid."};
  call.site.invite(box, item, kind, occurrence);
}

void submit(Call& call, Mailbox& box, const Item& item) {
  const Mail& mail = *item.as<Mail>();
  if (mail.to.empty() && mail.cc.empty() && mail.bcc.empty())
    throw Refusal{"ErrorInvalidRecipients", "At least one recipient isn't valid."};
  const Mailbox* from = call.site.mailbox(mail.from.email);
  if (lower(mail.from.email) != lower(box.address) && (!from || !call.site.may_open(call.user, *from)))
    throw Refusal{"ErrorSendAsDenied",
                  "The user account which was used to submit this request does not have the right "
                  "to send mail on behalf of the specified sending account."};
  call.site.send(box, item);
}

Found create_message(Call& call, const pugi::xml_node& element, const pugi::xml_node& target) {
  const std::string disposition = call.request.attribute("MessageDisposition").value();
  if (disposition.empty())
    throw Refusal{"ErrorMessageDispositionRequired", "Message disposition is required for this operation."};
  Item item = letter({}, {}, "", "", call.site.now());
  item.as<Mail>()->draft = true;
  if (const std::string mime = value(element, "t:MimeContent"); !mime.empty()) {
    auto read = read_mime(*base64_decoded(mime));
    if (!read) throw Refusal{"ErrorMimeContentInvalid", "The MIME content is invalid: " + read.error()};
    item = std::move(*read);
    item.as<Mail>()->draft = true;
  }
  if (value(element, "t:ItemClass").starts_with("IPM.StickyNote")) item.data = Note{};
  const std::string fallback = disposition == "SaveOnly" ? "drafts" : "sentitems";
  const Place at =
      target ? place(call, target)
             : Place{*call.site.mailbox(call.user), *call.site.mailbox(call.user)->folder(fallback)};
  if (at.box.full) throw Refusal{"ErrorQuotaExceeded", "The user has exceeded the mailbox quota."};
  for (const pugi::xml_node& property : elements(element)) set_property(at.box, item, property);
  Mail* mail = item.as<Mail>();
  if (mail && mail->from.email.empty()) mail->from = {at.box.address, at.box.name};
  if (mail && disposition != "SaveOnly") {
    mail->draft = false;
    submit(call, at.box, item);
  }
  return {at.box, at.box.add(std::move(item), at.folder.id)};
}

Found create_event(Call& call, const pugi::xml_node& element, const pugi::xml_node& target) {
  const std::string invitations = call.request.attribute("SendMeetingInvitations").value();
  if (invitations.empty())
    throw Refusal{"ErrorSendMeetingInvitationsRequired",
                  "SendMeetingInvitations is required for calendar items."};
  const Place at =
      target ? place(call, target)
             : Place{*call.site.mailbox(call.user), *call.site.mailbox(call.user)->folder("calendar")};
  Item item;
  Event event;
  event.uid = base64(random_token(18));
  event.organizer = {at.box.address, at.box.name};
  event.start = now_ms() / 1'800'000 * 1'800'000;
  event.end = event.start + 1'800'000;
  item.data = event;
  // Times without an offset need the zone, which stands last.
  for (const char* zone : {"t:StartTimeZone", "t:EndTimeZone"})
    if (const auto found = child(element, zone)) set_property(at.box, item, found);
  for (const pugi::xml_node& property : elements(element)) set_property(at.box, item, property);
  if (item.as<Event>()->end < item.as<Event>()->start)
    throw Refusal{"ErrorCalendarEndDateIsEarlierThanStartDate", "EndDate is earlier than StartDate"};
  Item& made = at.box.add(std::move(item), at.folder.id);
  if (invitations != "SendToNone") tell(call, at.box, made, Meeting::request);
  return {at.box, made};
}

// The answer names what became of the entry, of the request and of an answer that wasn't sent.
void answer_invitation(Call& call, const pugi::xml_node& element, const pugi::xml_node& target, Xml& out) {
  const std::string disposition = call.request.attribute("MessageDisposition").value();
  if (disposition.empty())
    throw Refusal{"ErrorMessageDispositionRequired", "Message disposition is required for this operation."};
  const pugi::xml_node reference = child(element, "t:ReferenceItemId");
  const auto key = read_key(reference.attribute("Id").value());
  Mailbox* box = key && key->type == 'I' ? call.site.mailbox(key->mailbox) : nullptr;
  if (!box) throw Refusal{"ErrorInvalidIdMalformed", "Id is malformed."};
  if (!call.site.may_open(call.user, *box))
    throw Refusal{"ErrorAccessDenied", "Access is denied. Check credentials and try again."};
  Item* request = box->item(key->id);
  if (!request) throw Refusal{"ErrorItemNotFound", "The specified object was not found in the store."};
  check_change_key(reference, *request);
  const Mail* mail = request->as<Mail>();
  if (!mail || (mail->meeting != Meeting::request && mail->meeting != Meeting::update))
    throw Refusal{"ErrorInvalidItemForOperationAcceptItem", "The referenced item is no meeting request."};
  if (outdated(*box, *mail))
    throw Refusal{"ErrorCalendarMeetingRequestIsOutOfDate", "The meeting request is out of date."};
  const std::string kind = qualified(element);
  const std::string response = kind == "t:AcceptItem"    ? "Accept"
                               : kind == "t:DeclineItem" ? "Decline"
                                                         : "Tentative";
  const std::string comment = value(element, "t:Body");
  const auto name = [&](Item& item) {
    out.begin(element_name(item));
    write_item_id(out, {*box, item});
    out.end();
  };
  if (Item* entry = call.site.respond(*box, *mail->event, request->subject, response, comment,
                                      disposition != "SaveOnly"))
    name(*entry);
  if (disposition == "SaveOnly") {
    const Place at = target ? place(call, target) : Place{*box, *box->folder("drafts")};
    Item unsent =
        letter({box->address, box->name}, {mail->event->organizer}, request->subject, comment, now_ms());
    unsent.as<Mail>()->meeting = Meeting::response;
    unsent.as<Mail>()->event = mail->event;
    unsent.as<Mail>()->draft = unsent.as<Mail>()->read = true;
    name(at.box.add(std::move(unsent), at.folder.id));
  }
  const Id trash = box->folder("deleteditems")->id;
  name(request->folder == trash ? *request : box->move(request->id, trash));
}

// The one property that a SetItemField holds, which must be the one its path names.
void set_field(const Found& found, const pugi::xml_node& change) {
  const auto parts = elements(change);
  const pugi::xml_node field = parts[0];
  const auto properties = elements(parts[1]);
  const std::string kind = qualified(field), uri = field.attribute("FieldURI").value();
  const auto mismatch =
      Refusal{"ErrorUpdatePropertyMismatch", "Property in request XML does not match the field " + uri + "."};
  if (properties.size() != 1)
    throw Refusal{"ErrorIncorrectUpdatePropertyCount", "An update changes exactly one property."};
  const std::string name = qualified(properties[0]).substr(2);
  if (kind == "t:ExtendedFieldURI") {
    if (name != "ExtendedProperty" ||
        extended_key(child(properties[0], "t:ExtendedFieldURI")) != extended_key(field))
      throw mismatch;
  } else if (kind == "t:IndexedFieldURI") {
    const auto entries = elements(properties[0]);
    const std::string list = uri.starts_with("contacts:EmailAddress")  ? "EmailAddresses"
                             : uri.starts_with("contacts:PhoneNumber") ? "PhoneNumbers"
                                                                       : "PhysicalAddresses";
    if (name != list || entries.size() != 1 ||
        entries[0].attribute("Key").value() != std::string_view(field.attribute("FieldIndex").value()))
      throw mismatch;
    if (list == "PhysicalAddresses") {
      const auto values = elements(entries[0]);
      if (values.size() != 1 || qualified(values[0]).substr(2) != uri.substr(uri.rfind(':') + 1))
        throw mismatch;
    }
  } else {
    if (uri.substr(uri.find(':') + 1) != name) throw mismatch;
    if (name == "EmailAddresses" || name == "PhoneNumbers" || name == "PhysicalAddresses")
      throw Refusal{"ErrorInvalidPropertySet", "Set action is invalid for property " + uri + "."};
  }
  set_property(found.box, found.item, properties[0]);
}

// Only those who are invited, or aren't any more.
void tell_changed(Call& call, const Found& found, const Item& before) {
  const auto tell_missing = [&](Item about, const Item& other, Meeting kind) {
    std::vector<Attendee>& guests = about.as<Event>()->attendees;
    std::erase_if(guests, [&](const Attendee& one) { return invited(*other.as<Event>(), one); });
    if (!guests.empty()) tell(call, found.box, about, kind, found.occurrence);
  };
  tell_missing(found.item, before, Meeting::request);
  tell_missing(before, found.item, Meeting::cancellation);
}

}  // namespace

void create_folder(Call& call) {
  for (const pugi::xml_node& element : elements(child(call.request, "m:Folders"))) {
    message(call, "CreateFolderResponseMessage", [&](Xml& out) {
      const Place at = place(call, elements(child(call.request, "m:ParentFolderId"))[0]);
      const std::string name = value(element, "t:DisplayName"), kind = qualified(element);
      if (name.empty()) throw Refusal{"ErrorInvalidFolderName", "The folder has no name."};
      for (const Folder* sibling : at.box.folders_below(at.folder.id, false))
        if (lower(sibling->name) == lower(name))
          throw Refusal{"ErrorFolderExists", "A folder with the specified name already exists."};
      std::string folder_class = value(element, "t:FolderClass");
      const char* normal = kind == "t:TasksFolder"      ? "IPF.Task"
                           : kind == "t:ContactsFolder" ? "IPF.Contact"
                           : kind == "t:CalendarFolder" ? "IPF.Appointment"
                                                        : "IPF.Note";
      if (folder_class.empty()) folder_class = normal;
      const Folder& made = at.box.add_folder(name, at.folder.id, folder_class);
      out.begin("m:Folders")
          .begin(kind)
          .empty("t:FolderId", {{"Id", id_text(at.box, 'F', made.id)}, {"ChangeKey", "AQAAABYAAAA="}})
          .end()
          .end();
    });
  }
}

void update_folder(Call& call) {
  for (const pugi::xml_node& change : elements(child(call.request, "m:FolderChanges"))) {
    message(call, "UpdateFolderResponseMessage", [&](Xml&) {
      const Place at = place(call, elements(change)[0]);
      for (const pugi::xml_node& set : elements(child(change, "t:Updates")))
        at.folder.name = value(elements(set)[1], "t:DisplayName");
    });
  }
}

void delete_folder(Call& call) {
  const bool to_trash =
      call.request.attribute("DeleteType").value() == std::string_view("MoveToDeletedItems");
  for (const pugi::xml_node& id : elements(child(call.request, "m:FolderIds"))) {
    message(call, "DeleteFolderResponseMessage", [&](Xml&) {
      const Place at = place(call, id);
      if (!at.folder.known_as.empty())
        throw Refusal{"ErrorDeleteDistinguishedFolder", "Distinguished folders cannot be deleted."};
      if (to_trash)
        at.folder.parent = at.box.folder("deleteditems")->id;
      else
        at.box.remove_folder(at.folder.id);
    });
  }
}

void empty_folder(Call& call) {
  for (const pugi::xml_node& id : elements(child(call.request, "m:FolderIds"))) {
    message(call, "EmptyFolderResponseMessage", [&](Xml&) {
      const Place at = place(call, id);
      if (at.folder.folder_class == "IPF.Appointment" || at.folder.known_as == "msgfolderroot")
        throw Refusal{"ErrorCannotEmptyFolder", "The folder cannot be emptied."};
      hard_delete_folder(at.box, at.folder, call.request.attribute("DeleteSubFolders").as_bool());
    });
  }
}

void create_item(Call& call) {
  const pugi::xml_node saved = child(call.request, "m:SavedItemFolderId");
  const pugi::xml_node target = saved ? elements(saved)[0] : pugi::xml_node();
  for (const pugi::xml_node& element : elements(child(call.request, "m:Items"))) {
    message(call, "CreateItemResponseMessage", [&](Xml& out) {
      const std::string kind = qualified(element);
      out.begin("m:Items");
      if (kind.ends_with("Item") && kind != "t:CalendarItem" && kind != "t:PostItem") {
        answer_invitation(call, element, target, out);
      } else if (kind == "t:Message" || kind == "t:PostItem" || kind == "t:CalendarItem") {
        const Found made = kind == "t:CalendarItem" ? create_event(call, element, target)
                                                    : create_message(call, element, target);
        out.begin(element_name(made.item));
        write_item_id(out, made);
        out.end();
      } else {
        Mailbox& own = *call.site.mailbox(call.user);
        const Place at = target ? place(call, target)
                                : Place{own, *own.folder(kind == "t:Contact" ? "contacts" : "tasks")};
        Item item;
        if (kind == "t:Contact")
          item.data = Contact{};
        else
          item.data = Task{};
        for (const pugi::xml_node& property : elements(element)) set_property(at.box, item, property);
        const Found made{at.box, at.box.add(std::move(item), at.folder.id)};
        out.begin(kind);
        write_item_id(out, made);
        out.end();
      }
      out.end();
    });
  }
}

void create_attachment(Call& call) {
  for (const pugi::xml_node& element : elements(child(call.request, "m:Attachments"))) {
    message(call, "CreateAttachmentResponseMessage", [&](Xml& out) {
      const Found found = find(call, child(call.request, "m:ParentItemId"));
      const auto data = base64_decoded(value(element, "t:Content"));
      if (!data || value(element, "t:Name").empty())
        throw Refusal{"ErrorInvalidRequest", "An attachment needs a name and its content."};
      found.box.set_content(found.item, [&](Content& content) {
        content.files.push_back({.name = value(element, "t:Name"),
                                 .type = value(element, "t:ContentType"),
                                 .content_id = value(element, "t:ContentId"),
                                 .data = std::make_shared<const std::string>(*data),
                                 .is_inline = value(element, "t:IsInline") == "true"});
      });
      found.box.touched(found.item);
      const size_t number = found.box.content(found.item)->files.size();
      out.begin("m:Attachments").begin("t:FileAttachment");
      out.empty("t:AttachmentId", {{"Id", id_text(found.box, 'A', found.item.id, number)},
                                   {"RootItemId", item_id(found)},
                                   {"RootItemChangeKey", change_key(found.item)}});
      out.end().end();
    });
  }
}

void update_item(Call& call) {
  for (const pugi::xml_node& change : elements(child(call.request, "m:ItemChanges"))) {
    message(call, "UpdateItemResponseMessage", [&](Xml& out) {
      const pugi::xml_node id = elements(change)[0];
      const Found found = find(call, id);
      const std::string invitations = call.request.attribute("SendMeetingInvitationsOrCancellations").value();
      if (found.item.as<Event>() && invitations.empty())
        throw Refusal{"ErrorSendMeetingInvitationsOrCancellationsRequired",
                      "SendMeetingInvitationsOrCancellations is required."};
      if ((found.item.as<Mail>() || found.item.as<Note>()) &&
          call.request.attribute("MessageDisposition").empty())
        throw Refusal{"ErrorMessageDispositionRequired",
                      "Message disposition is required for this operation."};
      if (call.request.attribute("ConflictResolution").value() != std::string_view("AlwaysOverwrite"))
        check_change_key(id, found.item, true);

      const Item before = found.item;
      const auto updates = elements(child(change, "t:Updates"));
      bool only_read = true;
      try {
        for (const pugi::xml_node& update : updates) {
          const pugi::xml_node field = elements(update)[0];
          if (field.attribute("FieldURI").value() != std::string_view("message:IsRead")) only_read = false;
          if (qualified(update) == "t:SetItemField")
            set_field(found, update);
          else
            clear_property(found.box, found.item, field);
        }
        const Event* event = found.item.as<Event>();
        if (event && event->end < event->start)
          throw Refusal{"ErrorCalendarEndDateIsEarlierThanStartDate", "EndDate is earlier than StartDate"};
        if (found.occurrence && event->start != before.as<Event>()->start &&
            crosses_neighbour(*found.box.item(found.item.id)->as<Event>(), found.occurrence - 1,
                              event->start))
          throw Refusal{"ErrorOccurrenceCrossingBoundary",
                        "Modified occurrence is crossing or overlapping adjacent occurrence."};
      } catch (const Refusal&) {
        found.item = before;  // all or nothing
        throw;
      }
      Item& stored = *found.box.item(found.item.id);
      if (found.occurrence) {
        found.copy->as<Event>()->exceptions.clear();
        stored.as<Event>()->exceptions[found.occurrence - 1] = found.copy;
      } else if (stored.as<Event>()) {
        adapt_single_dates(before, stored, call.site.keeps_single_dates);
      }
      found.box.touched(stored, only_read);
      if (const Mail* mail = stored.as<Mail>();
          mail && mail->read && mail->receipt && !call.request.attribute("SuppressReadReceipts").as_bool())
        call.site.send_receipt(found.box, stored);
      const bool organizes = found.item.as<Event>() && found.item.as<Event>()->response == "Organizer";
      if (organizes && invitations.contains("Changed"))
        tell_changed(call, found, before);
      else if (organizes && invitations != "SendToNone" && found.item.as<Event>()->is_meeting())
        tell(call, found.box, found.item,
             before.as<Event>()->is_meeting() ? Meeting::update : Meeting::request, found.occurrence);
      out.begin("m:Items")
          .begin(element_name(found.item))
          .empty("t:ItemId", {{"Id", item_id(found)}, {"ChangeKey", change_key(stored)}});
      out.end().end().begin("m:ConflictResults").text("t:Count", "0").end();
    });
  }
}

void move_item(Call& call) {
  for (const pugi::xml_node& id : elements(child(call.request, "m:ItemIds"))) {
    message(call, "MoveItemResponseMessage", [&](Xml& out) {
      const Place to = place(call, elements(child(call.request, "m:ToFolderId"))[0]);
      const Found found = find(call, id);
      if (found.occurrence)
        throw Refusal{"ErrorCalendarCannotMoveOrCopyOccurrence", "An occurrence cannot be moved."};
      Item* moved;
      if (&to.box == &found.box) {
        moved = &found.box.move(found.item.id, to.folder.id);
      } else {
        Item copy = found.item;
        copy.first_id = 0;
        copy.content = found.box.content(found.item);
        moved = &to.box.add(std::move(copy), to.folder.id);
        found.box.remove(found.item.id);
      }
      out.begin("m:Items");
      if (value(call.request, "m:ReturnNewItemIds") != "false") {
        out.begin(element_name(*moved));
        write_item_id(out, {to.box, *moved});
        out.end();
      }
      out.end();
    });
  }
}

void delete_item(Call& call) {
  const bool to_trash =
      call.request.attribute("DeleteType").value() == std::string_view("MoveToDeletedItems");
  const std::string cancellations = call.request.attribute("SendMeetingCancellations").value();
  for (const pugi::xml_node& id : elements(child(call.request, "m:ItemIds"))) {
    message(call, "DeleteItemResponseMessage", [&](Xml&) {
      const Found found = find(call, id);
      const Event* event = found.item.as<Event>();
      if (event && cancellations.empty())
        throw Refusal{"ErrorSendMeetingCancellationsRequired",
                      "SendMeetingCancellations is required for calendar items."};
      if (found.item.as<Task>() && call.request.attribute("AffectedTaskOccurrences").empty())
        throw Refusal{"ErrorAffectedTaskOccurrencesRequired",
                      "AffectedTaskOccurrences is required for tasks."};
      const bool called_off =
          event && cancellations != "SendToNone" && event->response == "Organizer" && event->is_meeting();
      const Item before = found.item;
      if (found.occurrence) {
        Item& series = *found.box.item(before.id);
        series.as<Event>()->deleted.insert(found.occurrence - 1);
        found.box.touched(series);
      } else if (to_trash) {
        found.box.move(before.id, found.box.folder("deleteditems")->id);
      } else {
        found.box.remove(before.id);
      }
      if (called_off) tell(call, found.box, before, Meeting::cancellation, found.occurrence);
    });
  }
}

void send_item(Call& call) {
  const bool save = call.request.attribute("SaveItemToFolder").as_bool();
  const pugi::xml_node saved = child(call.request, "m:SavedItemFolderId");
  if (saved && !save)
    throw Refusal{"ErrorInvalidSendItemSaveSettings", "A folder is named, but nothing is to be saved."};
  for (const pugi::xml_node& id : elements(child(call.request, "m:ItemIds"))) {
    message(call, "SendItemResponseMessage", [&](Xml&) {
      const Found found = find(call, id);
      check_change_key(id, found.item);
      Mail* mail = found.item.as<Mail>();
      if (!mail || !mail->draft)
        throw Refusal{"ErrorInvalidItemForOperationSendItem", "The item cannot be sent."};
      const Place to =
          saved ? place(call, elements(saved)[0]) : Place{found.box, *found.box.folder("sentitems")};
      submit(call, found.box, found.item);
      mail->draft = false;
      mail->sent = mail->received = now_ms();
      Item letter = found.item;
      found.box.remove(letter.id);
      if (save) call.site.keep_sent(to.box, std::move(letter), to.folder.id);
    });
  }
}

}  // namespace server::ews
