#include <algorithm>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/bilder.h"
#include "core/texte.h"
#include "ews/dienst.h"
#include "ews/ews.h"
#include "ews/lesen.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view holen_kontext = "Nachrichten holen";
constexpr size_t stapel = 20;
constexpr size_t mit_bildern = 5;  // as many ids at most: an opened message, or mail that has just come
constexpr uint64_t max_bild = 10 << 20;

bool ist_mail(std::string_view element) {
  return element == "Message" || element == "MeetingMessage" || element == "MeetingRequest" ||
         element == "MeetingResponse" || element == "MeetingCancellation";
}

void empfangen(const xml::Element& zeit, Message& m) {
  if (m.received_at == 0) m.received_at = zeit_lesen(zeit.text()).value_or(0);
}
void absender(const xml::Element& von, Message& m) {
  if (const xml::Element& mailbox = von.kind("Mailbox"); mailbox && m.from == Address{})
    m.from = adresse(mailbox);
}

// In this order: the first readable time and the first sender count.
constexpr Lesefeld<Message> felder[] = {
    {"item:ParentFolderId", [](auto& e, auto& m) { m.folder = e.kind("ParentFolderId").attribut("Id"); }},
    {"item:ConversationId",
     [](auto& e, auto& m) {
       const std::string_view id = e.kind("ConversationId").attribut("Id");
       m.thread = id.empty() ? m.id : std::string(id);
     }},
    {"item:Subject", [](auto& e, auto& m) { m.subject = e.kind("Subject").text(); }},
    {"item:DateTimeReceived", [](auto& e, auto& m) { empfangen(e.kind("DateTimeReceived"), m); }},
    {"item:DateTimeSent", [](auto& e, auto& m) { empfangen(e.kind("DateTimeSent"), m); }},
    {"item:DateTimeCreated", [](auto& e, auto& m) { empfangen(e.kind("DateTimeCreated"), m); }},
    {"item:Categories",
     [](auto& e, auto& m) {
       for (auto* kategorie : e.kind("Categories").kinder("String"))
         m.kategorien.emplace_back(kategorie->text());
     }},
    {"item:Body",
     [](auto& e, auto& m) {
       const xml::Element& text = e.kind("Body");
       if (!text) return;
       if (text.attribut("BodyType") == "HTML") {
         m.body_html = text.text();
         m.body_text = text_aus_html(text.text());
       } else {
         m.body_text = text.text();
       }
     }},
    {"message:InternetMessageId",
     [](auto& e, auto& m) { m.internet_id = e.kind("InternetMessageId").text(); }},
    {"message:From", [](auto& e, auto& m) { absender(e.kind("From"), m); }},
    {"message:Sender", [](auto& e, auto& m) { absender(e.kind("Sender"), m); }},
    {"message:ToRecipients", [](auto& e, auto& m) { m.to = adressen(e.kind("ToRecipients").kinder()); }},
    {"message:CcRecipients", [](auto& e, auto& m) { m.cc = adressen(e.kind("CcRecipients").kinder()); }},
    {"message:BccRecipients", [](auto& e, auto& m) { m.bcc = adressen(e.kind("BccRecipients").kinder()); }},
    {"item:IsDraft",
     [](auto& e, auto& m) {
       if (e.kind("IsDraft").text() == "true") m.fassung = fassung_von(e);
     }},
    {"message:IsRead", [](auto& e, auto& m) { m.is_read = e.kind("IsRead").text() == "true"; }},
    {letztes_verb,
     [](auto& e, auto& m) {
       const auto verb = letztes_verb.lesen(e);
       m.antwort = verb == "102"   ? tamrek_core::Antwort::geantwortet
                   : verb == "103" ? tamrek_core::Antwort::allen_geantwortet
                   : verb == "104" ? tamrek_core::Antwort::weitergeleitet
                                   : tamrek_core::Antwort::keine;
     }},
    {flagge, [](auto& e, auto& m) { m.is_flagged = flagge.lesen(e) == "2"; }},
    // A draft may have to be found on another kind of server.
    {suchschluessel,
     [](auto& e, auto& m) {
       const bool mit_internet_id = !m.fassung.empty() && !m.internet_id.empty();
       m.wiederkennung = mit_internet_id ? m.internet_id : suchschluessel.lesen(e).value_or("");
     }},
};

std::optional<Anlass> anlass(const xml::Element& e) {
  const auto beginn = zeit_lesen(termin_beginn.lesen(e).value_or(""));
  if (!beginn || e.name() == "Message") return std::nullopt;
  AnlassTermin termin;
  termin.start = *beginn;
  termin.ende = zeit_lesen(termin_ende.lesen(e).value_or(""));
  if (termin_ganztaegig.lesen(e) == "true") {
    termin.start = tag_lesen(termin.start);
    if (termin.ende) termin.ende = tag_lesen(*termin.ende);
  }
  if (const auto ort = termin_ort.lesen(e); ort && !ort->empty()) termin.ort = std::string(*ort);
  if (e.name() == "MeetingRequest") termin.einladung = Einladungsart::anfrage;
  if (e.name() == "MeetingCancellation") termin.einladung = Einladungsart::absage;
  if (e.name() == "MeetingMessage") termin.einladung = Einladungsart::antwort;
  if (e.name() == "MeetingResponse") {
    termin.einladung = Einladungsart::antwort;
    termin.zusage = Zusage::organisator;
  }
  return termin;
}

// Details that a mail can do without: what the server refuses for good is left out.
Result<Stapel> zusatz(const Dienst& dienst, const std::vector<ItemId>& ids, const xml::Stueck& form) {
  auto gelesen = dienst.posten(holen_kontext, ids, form);
  if (!gelesen && gelesen.error().kind() == ErrorKind::Server && gelesen.error().status() == 400)
    return Stapel{*xml::lesen("<leer/>"), {}};
  return gelesen;
}

// The kind of a request, and the user's answer to it, which lies on the calendar entry.
Result<void> einladungen_ergaenzen(const Dienst& dienst, const std::vector<Message*>& anfragen) {
  if (anfragen.empty()) return {};
  const auto termin = [](Message& m) -> AnlassTermin& { return std::get<AnlassTermin>(*m.anlass); };
  std::unordered_map<ItemId, Message*> nachrichten;
  std::unordered_map<ItemId, std::vector<Message*>> eintraege;  // several requests may be for one appointment
  std::vector<ItemId> ids, termine;
  for (Message* m : anfragen)
    if (nachrichten.emplace(m->id, m).second) ids.push_back(m->id);
  const Stapel details =
      TRY(zusatz(dienst, ids,
                 item_form({"meetingRequest:MeetingRequestType", "meeting:AssociatedCalendarItemId",
                            "calendar:MyResponseType"})));
  for (const Posten& posten : details.posten) {
    if (!posten.element) continue;
    Message& m = *nachrichten.at(posten.id);
    const std::string_view art = posten.element->kind("MeetingRequestType").text();
    if (art == "FullUpdate" || art == "InformationalUpdate" || art == "SilentUpdate")
      termin(m).einladung = Einladungsart::aktualisierung;
    termin(m).zusage = zusage(posten.element->kind("MyResponseType").text());
    if (ItemId id(posten.element->kind("AssociatedCalendarItemId").attribut("Id")); !id.empty()) {
      eintraege[id].push_back(&m);
      if (eintraege[id].size() == 1) termine.push_back(std::move(id));
    }
  }
  if (termine.empty()) return {};
  const Stapel kalender = TRY(zusatz(dienst, termine, item_form({"calendar:MyResponseType"})));
  for (const Posten& posten : kalender.posten) {
    if (!posten.element) continue;
    if (const xml::Element& antwort = posten.element->kind("MyResponseType"))
      for (Message* m : eintraege.at(posten.id)) termin(*m).zusage = zusage(antwort.text());
  }
  return {};
}

xml::Stueck anhang_anfrage(const xml::Stueck& kennungen) {
  return xml::stueck(
      "<m:GetAttachment><m:AttachmentShape><t:IncludeMimeContent>true</t:IncludeMimeContent>"
      "</m:AttachmentShape><m:AttachmentIds>{}</m:AttachmentIds></m:GetAttachment>",
      kennungen);
}

xml::Stueck anhang_kennung(std::string_view id) {
  return xml::stueck(R"(<t:AttachmentId Id="{}"/>)", id);
}

struct Bild {
  Attachment anhang;
  std::string schluessel;
};

// Splits the attachments into those shown in the text and the others, which become the message's list.
std::vector<Bild> anhaenge_lesen(const xml::Element& item, Message& m) {
  std::vector<Bild> bilder;
  const auto verweise = m.body_html ? bildverweise(*m.body_html) : std::unordered_set<std::string>();
  for (const xml::Element* e : item.kind("Attachments").kinder()) {
    const bool datei = e->name() == "FileAttachment";
    Attachment anhang{.id = std::string(e->kind("AttachmentId").attribut("Id")),
                      .filename = std::string(e->kind("Name").text()),
                      .mime_type = std::string(e->kind("ContentType").text())};
    if (anhang.id.empty() || (!datei && e->name() != "ItemAttachment")) continue;
    anhang.size = base::parse_u32(e->kind("Size").text()).value_or(0);
    if (base::blank(anhang.filename)) anhang.filename = "Anhang";
    if (base::blank(anhang.mime_type)) anhang.mime_type = "application/octet-stream";
    if (!datei) {
      anhang.mime_type = "message/rfc822";
      if (!base::lower_ascii(anhang.filename).ends_with(".eml")) anhang.filename += ".eml";
    }
    const std::string_view kennung = e->kind("ContentId").text();
    std::string schluessel =
        bild_schluessel(base::blank(kennung) ? std::string_view(anhang.filename) : kennung);
    if (datei && anhang.size <= max_bild && ist_bildart(anhang.mime_type, anhang.filename) &&
        verweise.contains(schluessel))
      bilder.push_back({std::move(anhang), std::move(schluessel)});
    else
      m.attachments.push_back(std::move(anhang));
  }
  return bilder;
}

Result<void> bilder_laden(const Dienst& dienst, std::vector<Bild> bilder, Message& m) {
  if (!m.body_html) return {};
  std::unordered_map<std::string, std::string> adressen;
  for (size_t i = 0; i < bilder.size();) {
    xml::Stueck kennungen;
    const size_t anfang = i;
    for (uint64_t groesse = 0; i < bilder.size() && i - anfang < 10; ++i) {
      groesse += bilder[i].anhang.size;
      if (groesse > 20 << 20 && i > anfang) break;
      kennungen += anhang_kennung(bilder[i].anhang.id);
    }
    const auto dauerhaft = [](const Error& error) {
      return !error.retry() && error.kind() != ErrorKind::Auth;
    };
    auto ergebnis = dienst.fragen(holen_kontext, anhang_anfrage(kennungen), i - anfang);
    if (!ergebnis) {
      if (dauerhaft(ergebnis.error().error)) continue;
      return std::unexpected(std::move(ergebnis).error());
    }
    for (size_t j = anfang; j < i; ++j) {
      Meldung& meldung = ergebnis->meldungen[j - anfang];
      if (meldung.fehler) {
        if (dauerhaft(meldung.fehler->error)) continue;
        return std::unexpected(std::move(*meldung.fehler));
      }
      const auto bytes = base::base64_decode_lenient(meldung.element->nachkomme("Content").text());
      if (auto adresse = bild_adresse(bytes.value_or("")))
        adressen.try_emplace(bilder[j].schluessel, std::move(*adresse));
      else
        m.attachments.push_back(std::move(bilder[j].anhang));
    }
  }
  m.body_html = bilder_einsetzen(*m.body_html, adressen);
  return {};
}

}  // namespace

Result<ChangeBatch> EwsBackend::sync(const CollectionId& collection, const SyncRequest& request) {
  constexpr std::string_view kontext = "Ordner abgleichen";
  const auto fragen = [&](const std::string& sync_state) {
    return dienst_->verlangen(
        kontext,
        xml::stueck(
            "<m:SyncFolderItems>{}<m:SyncFolderId>{}</m:SyncFolderId>{}"
            "<m:MaxChangesReturned>100</m:MaxChangesReturned><m:SyncScope>NormalItems</m:SyncScope>"
            "</m:SyncFolderItems>",
            item_form({"item:ItemClass", "item:DateTimeReceived"}), dienst_->ordner(collection, "inbox"),
            sync_state.empty() ? xml::Stueck() : xml::stueck("<m:SyncState>{}</m:SyncState>", sync_state)));
  };
  std::string sync_state = request.state.value_or("");
  auto ergebnis = fragen(sync_state);
  if (!ergebnis && !sync_state.empty() && ergebnis.error().code == "ErrorInvalidSyncStateData") {
    sync_state.clear();  // expired: from scratch, or the folder would fail for ever
    ergebnis = fragen(sync_state);
  }
  if (!ergebnis) return std::unexpected(std::move(ergebnis).error());

  const xml::Element& antwort = ergebnis->erste();
  ChangeBatch seite;
  seite.state = antwort.kind("SyncState").text();
  if (seite.state.empty()) return std::unexpected(Error::protocol("Ordner abgleichen: Antwort ohne Stand."));
  seite.more = antwort.kind("IncludesLastItemInRange").text() != "true";
  seite.reset = sync_state.empty();
  for (const xml::Element* aenderung : antwort.kind("Changes").kinder()) {
    const std::string_view art = aenderung->name();
    if (art == "Delete" || art == "ReadFlagChange") {
      if (ItemId id(aenderung->kind("ItemId").attribut("Id")); !id.empty())
        seite.changes.push_back(
            {art == "Delete" ? Change::Art::remove : Change::Art::upsert, std::move(id), std::nullopt});
      continue;
    }
    if (art != "Create" && art != "Update") continue;
    for (const xml::Element* item : aenderung->kinder()) {
      ItemId id(item->kind("ItemId").attribut("Id"));
      if (id.empty() || !ist_mail(item->name())) continue;
      const auto empfangen = zeit_lesen(item->kind("DateTimeReceived").text());
      if (request.since && empfangen && *empfangen < *request.since) continue;
      seite.changes.push_back({Change::Art::upsert, std::move(id), std::nullopt});
    }
  }
  return seite;
}

Result<std::vector<Item>> EwsBackend::fetch(const std::vector<ItemId>& ids) {
  const xml::Stueck form = item_form(
      felder, "Best", {"item:Attachments", termin_beginn, termin_ende, termin_ganztaegig, termin_ort});
  std::vector<Item> ergebnis;
  TRY(in_stapeln(ids, stapel, [&](std::span<const ItemId> teil) -> Result<void> {
    const Stapel gelesen = TRY(dienst_->posten(holen_kontext, teil, form));
    std::vector<Message> nachrichten;
    std::vector<std::vector<Bild>> bilder;
    for (const Posten& posten : gelesen.posten) {
      // It must not look like one that is gone. The caller asks for the others without it.
      if (posten.fehler) return std::unexpected(*posten.fehler);
      if (!posten.element || !ist_mail(posten.element->name())) continue;
      Message& m = nachrichten.emplace_back();
      m.id = posten.id;
      m.account = dienst_->postfach();
      lesen(felder, *posten.element, m);
      m.anlass = anlass(*posten.element);
      bilder.push_back(anhaenge_lesen(*posten.element, m));
    }
    std::vector<Message*> anfragen;
    for (Message& m : nachrichten)
      if (m.anlass && std::get<AnlassTermin>(*m.anlass).einladung == Einladungsart::anfrage)
        anfragen.push_back(&m);
    TRY(einladungen_ergaenzen(*dienst_, anfragen));
    for (size_t i = 0; i < nachrichten.size(); ++i) {
      Message& m = nachrichten[i];
      if (ids.size() <= mit_bildern) TRY(bilder_laden(*dienst_, std::move(bilder[i]), m));
      m.has_attachments = !m.attachments.empty();
      ergebnis.emplace_back(std::move(m));
    }
    return {};
  }));
  return ergebnis;
}

Result<AnhangInhalt> EwsBackend::attachment(const ItemId&, const std::string& attachment) {
  const Ergebnis ergebnis =
      TRY(dienst_->verlangen("Anhang holen", anhang_anfrage(anhang_kennung(attachment))));
  const xml::Element& anhaenge = ergebnis.erste().kind("Attachments");
  const xml::Element& datei = anhaenge.kind("FileAttachment");
  const xml::Element& inhalt =
      datei ? datei.kind("Content") : anhaenge.kind("ItemAttachment").nachkomme("MimeContent");
  if (!inhalt)
    return std::unexpected(Error::protocol("Exchange hat den Dateiinhalt des Anhangs nicht geliefert."));
  auto bytes = base::base64_decode_lenient(inhalt.text());
  if (!bytes)
    return std::unexpected(Error::protocol("Exchange hat einen beschädigten Dateiinhalt geliefert."));
  std::string art = datei ? std::string(datei.kind("ContentType").text()) : "message/rfc822";
  if (base::blank(art)) art = "application/octet-stream";
  return AnhangInhalt{std::move(art), std::move(*bytes)};
}

Result<std::string> EwsBackend::quelltext(const ItemId& message) {
  constexpr std::string_view kontext = "Nachricht im Original holen";
  const xml::Stueck form = xml::stueck(
      "<m:ItemShape><t:BaseShape>IdOnly</t:BaseShape><t:IncludeMimeContent>true</t:IncludeMimeContent>"
      "</m:ItemShape>");
  const Stapel stapel = TRY(dienst_->posten(kontext, {&message, 1}, form));
  const Posten& posten = stapel.posten.front();
  if (posten.fehler) return std::unexpected(*posten.fehler);
  if (posten.weg()) return std::unexpected(Error::not_found(message));
  auto bytes = base::base64_decode_lenient(posten.element->kind("MimeContent").text());
  if (!bytes) return std::unexpected(Error::protocol("Exchange hat eine beschädigte Nachricht geliefert."));
  return std::move(*bytes);
}

}  // namespace tamrek_ews
