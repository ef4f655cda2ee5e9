#include <algorithm>

#include "base/unicode.h"
#include "core/zeit.h"
#include "graph/modell.h"

namespace tamrek_graph {

namespace {

std::vector<Address> adressen(const Json& liste) {
  std::vector<Address> alle;
  if (liste.is_list())
    for (size_t i = 0; i < liste.size(); ++i)
      if (auto adresse = adresse_aus_json(liste.at(i))) alle.push_back(std::move(*adresse));
  return alle;
}

uint32_t anzahl(const Json& json) {
  const auto zahl = json.uint64();
  return zahl && *zahl <= UINT32_MAX ? static_cast<uint32_t>(*zahl) : 0;
}

// What was last done with the message, from the property that mail programs keep it in.
tamrek_core::Antwort antwort_aus(const Json& eigenschaften) {
  using enum tamrek_core::Antwort;
  if (!eigenschaften.is_list()) return keine;
  for (size_t i = 0; i < eigenschaften.size(); ++i) {
    const Json& eigenschaft = eigenschaften.at(i);
    if (!base::equal_ignoring_ascii_case(eigenschaft["id"].text_or(), "Integer 0x1081")) continue;
    const std::string wert = eigenschaft["value"].text_or();
    return wert == "102"   ? geantwortet
           : wert == "103" ? allen_geantwortet
           : wert == "104" ? weitergeleitet
                           : keine;
  }
  return keine;
}

std::optional<Anlass> anlass_aus(const Json& json) {
  const Json& event = json["event"];
  if (!ist_ereignis_nachricht(json) || !event.is_object()) return std::nullopt;
  // The calendar entry may have been moved by a later message. A whole day has no instant of its own.
  const auto zeit = [&](const char* genannt, const char* jetzt) {
    const auto ms = zeit_aus_graph(json[genannt]);
    return ms && event["isAllDay"].boolean() == false ? ms : zeit_aus_graph(event[jetzt]);
  };
  const auto start = zeit("startDateTime", "start");
  if (!start) return std::nullopt;

  AnlassTermin termin{.start = *start, .ende = {}, .ort = {}, .einladung = Einladungsart::antwort};
  if (const auto ende = zeit("endDateTime", "end")) termin.ende = *ende;
  if (const std::string* ort = event["location"]["displayName"].text()) termin.ort = *ort;
  const std::string art = json["meetingMessageType"].text_or();
  const std::string anfrage = json["meetingRequestType"].text_or();
  if (art == "meetingRequest")
    termin.einladung =
        anfrage == "fullUpdate" || anfrage == "informationalUpdate" || anfrage == "silentUpdate"
            ? Einladungsart::aktualisierung
            : Einladungsart::anfrage;
  if (art == "meetingCancelled") termin.einladung = Einladungsart::absage;

  termin.zusage = zusage_aus_json(event);
  return termin;
}

}  // namespace

Zusage zusage_aus_json(const Json& event) {
  const std::string zusage = event["responseStatus"]["response"].text_or();
  if (zusage == "accepted") return Zusage::zugesagt;
  if (zusage == "tentativelyAccepted") return Zusage::vorbehalt;
  if (zusage == "declined") return Zusage::abgesagt;
  return event["isOrganizer"].boolean().value_or(false) ? Zusage::organisator : Zusage::offen;
}

std::optional<Address> adresse_aus_json(const Json& json) {
  const Json& angaben = json["emailAddress"];
  const std::string* email = angaben["address"].text();
  if (!email) return std::nullopt;
  Address adresse{.email = *email, .name = {}};
  if (const std::string* name = angaben["name"].text(); name && !name->empty()) adresse.name = *name;
  return adresse;
}

bool ist_ereignis_nachricht(const Json& json) {
  const std::string* art = json["@odata.type"].text();
  return art && art->starts_with("#microsoft.graph.eventMessage");
}

bool vollstaendige_mail(const Json& json) {
  const std::string* eingang = json["receivedDateTime"].text();
  return eingang && zeit::zeit_aus_iso(*eingang) && json.find("subject") && json.find("body") &&
         json["isRead"].boolean();
}

const char* const mailfelder =
    "id,conversationId,subject,receivedDateTime,isRead,hasAttachments,parentFolderId,flag,from,toRecipients,"
    "ccRecipients,bccRecipients,body,bodyPreview,categories,internetMessageId,isDraft,changeKey";

std::optional<Message> message_aus_json(const Json& json, const AccountId& account) {
  const std::string* id = json["id"].text();
  if (!id) return std::nullopt;

  Message mail;
  mail.id = *id;
  mail.account = account;
  mail.folder = json["parentFolderId"].text_or();
  mail.thread = json["conversationId"].text_or(*id);
  mail.from = adresse_aus_json(json["from"]).value_or(Address{});
  mail.to = adressen(json["toRecipients"]);
  mail.cc = adressen(json["ccRecipients"]);
  mail.bcc = adressen(json["bccRecipients"]);
  mail.subject = json["subject"].text_or();
  mail.internet_id = json["internetMessageId"].text_or();
  // Its id is for good only while the mailbox stays where it is.
  mail.wiederkennung = mail.internet_id;
  if (json["isDraft"].boolean().value_or(false)) mail.fassung = json["changeKey"].text_or();
  mail.received_at = zeit::zeit_aus_iso(json["receivedDateTime"].text_or()).value_or(0);
  mail.is_read = json["isRead"].boolean().value_or(false);
  mail.is_flagged = json["flag"]["flagStatus"].text_or() == "flagged";
  mail.has_attachments = json["hasAttachments"].boolean().value_or(false);
  if (const Json& kategorien = json["categories"]; kategorien.is_list())
    for (size_t i = 0; i < kategorien.size(); ++i)
      if (const std::string* kategorie = kategorien.at(i).text()) mail.kategorien.push_back(*kategorie);

  if (auto inhalt = inhalt_aus_json(json["body"])) {
    if (!inhalt->html.empty()) mail.body_html = std::move(inhalt->html);
    mail.body_text = std::move(inhalt->text);
  } else if (const std::string* vorschau = json["bodyPreview"].text()) {
    mail.body_text = *vorschau;
  }

  mail.antwort = antwort_aus(json["singleValueExtendedProperties"]);
  mail.anlass = anlass_aus(json);
  return mail;
}

std::optional<Folder> folder_aus_json(const Json& json, const AccountId& account) {
  const std::string* id = json["id"].text();
  if (!id) return std::nullopt;
  Folder ordner;
  ordner.id = *id;
  ordner.account = account;
  ordner.name = json["displayName"].text_or();
  if (const std::string* parent = json["parentFolderId"].text()) ordner.parent = *parent;
  ordner.total = anzahl(json["totalItemCount"]);
  ordner.unread = anzahl(json["unreadItemCount"]);
  return ordner;
}

}  // namespace tamrek_graph
