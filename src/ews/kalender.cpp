#include <algorithm>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/serienzone.h"
#include "core/texte.h"
#include "core/ungesagt.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "core/zusammenfuehren.h"
#include "ews/beilagen.h"
#include "ews/dienst.h"
#include "ews/ews.h"
#include "ews/lesen.h"
#include "ews/serie.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view lesen_kontext = "Kalender lesen", holen_kontext = "Termin holen",
                           speichern_kontext = "Termin speichern", loeschen_kontext = "Termin löschen",
                           antworten_kontext = "Einladung beantworten";
constexpr std::string_view alle_hoeren_es = "SendToAllAndSaveCopy", niemand_hoert_es = "SendToNone",
                           betroffene_hoeren_es = "SendToChangedAndSaveCopy";
constexpr size_t stapel = 100;

bool aus_serie(const xml::Element& e) {
  const std::string_view art = e.kind("CalendarItemType").text();
  return art == "Occurrence" || art == "Exception";
}

// Start and end are read apart: an appointment without them is unusable.
constexpr Lesefeld<CalendarEvent> felder[] = {
    {"item:ParentFolderId", [](auto& e, auto& t) { t.collection = e.kind("ParentFolderId").attribut("Id"); }},
    {"item:Subject", [](auto& e, auto& t) { t.titel = e.kind("Subject").text(); }},
    {"calendar:IsAllDayEvent",
     [](auto& e, auto& t) { t.ganztaegig = e.kind("IsAllDayEvent").text() == "true"; }},
    {"calendar:Location",
     [](auto& e, auto& t) {
       if (const std::string_view ort = e.kind("Location").text(); !ort.empty()) t.ort = std::string(ort);
     }},
    {"calendar:Organizer",
     [](auto& e, auto& t) {
       if (const xml::Element& mailbox = e.kind("Organizer/Mailbox")) t.organisator = adresse(mailbox);
     }},
    {"calendar:RequiredAttendees",
     [](auto& e, auto& t) { teilnehmer(e.kind("RequiredAttendees"), t.teilnehmer); }},
    {"calendar:OptionalAttendees",
     [](auto& e, auto& t) { teilnehmer(e.kind("OptionalAttendees"), t.teilnehmer); }},
    {"calendar:IsCancelled",
     [](auto& e, auto& t) {
       if (e.kind("IsCancelled").text() == "true") t.extensions[termin_entfaellt] = "ja";
     }},
    {"calendar:MyResponseType",
     [](auto& e, auto& t) {
       // Appointments without guests are of the unknown kind.
       const std::string_view antwort = e.kind("MyResponseType").text();
       if (!antwort.empty() && antwort != "Unknown")
         t.extensions[termin_zusage] = base::text_of(zusage(antwort));
     }},
    {"calendar:CalendarItemType",
     [](auto& e, auto& t) {
       if (const xml::Element& art = e.kind("CalendarItemType")) t.extensions["ews.terminart"] = art.text();
     }},
    {puenktlich,
     [](auto& e, auto& t) {
       if (puenktlich.lesen(e)) t.extensions[termin_puenktlich] = "ja";
     }},
    {suchschluessel,
     [](auto& e, auto& t) {
       if (!aus_serie(e)) t.wiederkennung = suchschluessel.lesen(e).value_or("");
     }},
    {sendemarke,
     [](auto& e, auto& t) {
       if (!aus_serie(e)) eigene_marke<CalendarEvent>.lesen(e, t);
     }},
};

// The day that begins at this moment here. Elsewhere it may begin up to half a day earlier or later.
int64_t tag_hier(int64_t ms, const Zeitzone& zone) {
  const int64_t nah = tag_lesen(ms);
  return zone.tagesbeginn(nah + tamrek_core::zeit::tag_ms) == ms ? nah + tamrek_core::zeit::tag_ms : nah;
}

Zeitzone serienzone_von(const xml::Element& e, const Zeitzone& hier) {
  return e.kind("Recurrence") ? serienzone(e.kind("StartTimeZone").attribut("Id"), hier) : hier;
}

base::Result<CalendarEvent> termin_lesen(const Dienst& dienst, const Zeitzone& zone, const ItemId& id,
                                         const xml::Element& e) {
  CalendarEvent termin;
  termin.id = id;
  termin.account = dienst.postfach();
  lesen(felder, e, termin);
  for (const auto& [name, ziel] : {std::pair{"Start", &termin.beginn_ms}, {"End", &termin.ende_ms}}) {
    const xml::Element& zeit = e.kind(name);
    if (!zeit) return std::unexpected("Termin „" + termin.titel + "“ ohne " + name);
    const auto ms = zeit_lesen(zeit.text());
    if (!ms)
      return std::unexpected("Termin „" + termin.titel + "“, " + name + ": unlesbare Zeitangabe „" +
                             std::string(zeit.text()) + "“");
    *ziel = termin.ganztaegig ? tag_hier(*ms, zone) : *ms;
  }
  if (const auto regel = serie_lesen(e.kind("Recurrence"))) termin.wiederholung = regel->rrule();
  if (const xml::Element& text = e.kind("Body"); !text.text().empty()) {
    if (text.attribut("BodyType") == "HTML") termin.html = text.text();
    termin.nachricht = termin.html.empty() ? std::string(text.text()) : text_mit_verweisen(termin.html);
  }
  return umgerechnet(std::move(termin), serienzone_von(e, zone), zone);
}

// The ids of a window in the order of the view, which cannot be paged: a full one is asked for in halves.
Result<void> ansicht(const Dienst& dienst, int64_t von, int64_t bis, std::vector<ItemId>& ids,
                     std::unordered_set<ItemId>& bekannt) {
  auto ergebnis = dienst.verlangen(
      lesen_kontext,
      xml::stueck(
          R"(<m:FindItem Traversal="Shallow">{}<m:CalendarView MaxEntriesReturned="1000" StartDate="{}")"
          R"( EndDate="{}"/><m:ParentFolderIds>{}</m:ParentFolderIds></m:FindItem>)",
          item_form({}), zeit::iso_aus_zeit(von), zeit::iso_aus_zeit(bis), dienst.bekannt("calendar")));
  if (!ergebnis && ergebnis.error().code != "ErrorCalendarViewRangeTooBig")
    return std::unexpected(std::move(ergebnis).error());
  const bool vollstaendig =
      ergebnis && ergebnis->erste().kind("RootFolder").attribut("IncludesLastItemInRange") == "true";
  if (!vollstaendig && bis - von > tamrek_core::zeit::tag_ms) {
    const int64_t mitte = von + (bis - von) / 2000 * 1000;  // whole seconds, as the request has them
    TRY(ansicht(dienst, von, mitte, ids, bekannt));
    return ansicht(dienst, mitte, bis, ids, bekannt);
  }
  if (!ergebnis) return std::unexpected(std::move(ergebnis).error());
  for (const xml::Element* item : ergebnis->erste().kind("RootFolder/Items").kinder())
    if (ItemId id(item->kind("ItemId").attribut("Id")); !id.empty() && bekannt.insert(id).second)
      ids.push_back(std::move(id));
  return {};
}

// What Exchange keeps of a series besides: a series that is made with it gets the same.
constexpr const char* beiwerk_von_serie = "ews.beiwerk";
struct Beiwerk {
  std::string vertraulichkeit, erinnert, vorlauf, belegung;
  std::vector<std::string> kategorien;
  std::vector<Address> freiwillige;  // guests who needn't come, and are among the others, too
  std::vector<Address> raeume;       // … and rooms, which aren't
  std::string wichtigkeit, antwort_erbeten, gegenvorschlag;
  FIELDS(vertraulichkeit, erinnert, vorlauf, belegung, kategorien, freiwillige, raeume, wichtigkeit,
         antwort_erbeten, gegenvorschlag)
  DEFAULTED(freiwillige, raeume, wichtigkeit, antwort_erbeten, gegenvorschlag)
};

Beiwerk beiwerk_lesen(const xml::Element& e) {
  const auto text = [&](const char* name) { return std::string(e.kind(name).text()); };
  Beiwerk dazu{.vertraulichkeit = text("Sensitivity"),
               .erinnert = text("ReminderIsSet"),
               .vorlauf = text("ReminderMinutesBeforeStart"),
               .belegung = text("LegacyFreeBusyStatus"),
               .kategorien = {},
               .freiwillige = {},
               .raeume = {},
               .wichtigkeit = text("Importance"),
               .antwort_erbeten = text("IsResponseRequested"),
               .gegenvorschlag = text("AllowNewTimeProposal")};
  teilnehmer(e.kind("OptionalAttendees"), dazu.freiwillige);
  teilnehmer(e.kind("Resources"), dazu.raeume);
  for (const xml::Element* kategorie : e.kind("Categories").kinder())
    dazu.kategorien.emplace_back(kategorie->text());
  return dazu;
}

// What of it a single date may have of its own.
constexpr const char* merkmale_von_termin = "ews.merkmale";

void zubehoer_lesen(const xml::Element& e, CalendarEvent& termin) {
  Beiwerk eigenes = beiwerk_lesen(e);
  termin.extensions[beiwerk_von_serie] = base::to_json(eigenes);
  eigenes.freiwillige = eigenes.raeume = {};
  eigenes.antwort_erbeten = eigenes.gegenvorschlag = "";
  termin.extensions[merkmale_von_termin] = base::to_json(eigenes);
  if (e.kind("HasAttachments").text() == "true") termin.extensions["ews.dateien"] = "ja";
}

Beiwerk beiwerk_von(const CalendarEvent& termin, const char* welches = beiwerk_von_serie) {
  const auto da = termin.extensions.find(welches);
  return da == termin.extensions.end() ? Beiwerk() : base::from_json<Beiwerk>(da->second).value_or(Beiwerk());
}

struct Serienteil {
  size_t termin;    // place in the list
  std::string uid;  // the same for all parts of a series
};

// Names the series' own appointment in its parts. One question for each series; a master that is gone leaves
// the key out.
Result<void> serien_ergaenzen(const Dienst& dienst, std::string_view kontext,
                              std::vector<CalendarEvent>& termine, const std::vector<Serienteil>& teile) {
  std::unordered_map<std::string, std::string> hauptermine;
  std::vector<const Serienteil*> fragen;
  for (const Serienteil& teil : teile)
    if (hauptermine.try_emplace(teil.uid).second) fragen.push_back(&teil);
  for (size_t i = 0; i < fragen.size(); i += stapel) {
    const size_t anzahl = std::min(stapel, fragen.size() - i);
    xml::Stueck kennungen;
    for (size_t j = i; j < i + anzahl; ++j)
      kennungen +=
          xml::stueck(R"(<t:RecurringMasterItemId OccurrenceId="{}"/>)", termine[fragen[j]->termin].id);
    const Ergebnis ergebnis = TRY(dienst.fragen(
        kontext, xml::stueck("<m:GetItem>{}<m:ItemIds>{}</m:ItemIds></m:GetItem>", item_form({}), kennungen),
        anzahl));
    for (size_t j = 0; j < anzahl; ++j) {
      const Meldung& meldung = ergebnis.meldungen[j];
      if (!meldung.fehler)
        hauptermine[fragen[i + j]->uid] = meldung.element->nachkomme("ItemId").attribut("Id");
      else if (meldung.fehler->error.unbeantwortet())
        return std::unexpected(meldung.fehler->error);
    }
  }
  for (const Serienteil& teil : teile)
    if (const std::string& id = hauptermine[teil.uid]; !id.empty())
      termine[teil.termin].extensions["ews.serientermin"] = id;
  return {};
}

std::string uid(const ItemId& id, const xml::Element& e) {
  const std::string_view uid = e.kind("UID").text();
  return uid.empty() ? id : std::string(uid);
}

xml::Stueck gast(const Address& person) {
  const std::string_view email = base::trim(person.email);
  if (email.empty()) return {};
  const xml::Stueck name = person.name ? xml::stueck("<t:Name>{}</t:Name>", *person.name) : xml::Stueck();
  return xml::stueck("<t:Attendee><t:Mailbox>{}<t:EmailAddress>{}</t:EmailAddress></t:Mailbox></t:Attendee>",
                     name, email);
}

// Who is invited to an appointment, each as what he is. `statt`: in place of others.
std::vector<Feldwert> eingeladene(const CalendarEvent& termin, bool statt = false) {
  const Beiwerk beiwerk = beiwerk_von(termin);
  xml::Stueck noetige, freiwillige, raeume;
  for (const Address& person : termin.teilnehmer)
    (std::ranges::count(beiwerk.freiwillige, person.email, &Address::email) ? freiwillige : noetige) +=
        gast(person);
  for (const Address& raum : beiwerk.raeume) raeume += gast(raum);
  std::vector<Feldwert> alle;
  const auto dazu = [&](const char* feld, std::string_view name, const xml::Stueck& liste, bool auch_leer) {
    if (!liste.leer())
      alle.push_back({feld, xml::stueck("<t:{}>{}</t:{}>", name, liste, name)});
    else if (auch_leer)
      alle.push_back({feld, {}});
  };
  dazu("calendar:RequiredAttendees", "RequiredAttendees", noetige, statt);
  dazu("calendar:OptionalAttendees", "OptionalAttendees", freiwillige, statt);
  dazu("calendar:Resources", "Resources", raeume, false);
  return alle;
}

// What the request says about a new appointment, or what differs from `alt`, in the order that Exchange
// demands.
std::vector<Feldwert> werte(const CalendarEvent& termin, const CalendarEvent* alt,
                            const std::vector<Feldwert>& gaeste, const xml::Stueck& serie,
                            const Zeitzone& zone, std::string_view marke = {}) {
  const bool zeiten = !alt || termin.beginn_ms != alt->beginn_ms || termin.ende_ms != alt->ende_ms ||
                      termin.ganztaegig != alt->ganztaegig;
  const auto zeit = [&](int64_t ms) {
    return zeit::iso_aus_zeit(termin.ganztaegig ? zone.tagesbeginn(ms) : ms);
  };
  std::vector<Feldwert> werte;
  const auto dazu = [&](Feld feld, xml::Stueck element) { werte.push_back({feld, std::move(element)}); };
  const Beiwerk beiwerk = beiwerk_von(termin, alt ? merkmale_von_termin : beiwerk_von_serie);
  const auto wie_bisher = [&](const char* feld, const std::string& wert) {
    const std::string_view name = std::string_view(feld).substr(std::string_view(feld).find(':') + 1);
    if (!wert.empty()) dazu(feld, xml::stueck("<t:{}>{}</t:{}>", name, wert, name));
  };
  if (!alt || termin.titel != alt->titel)
    dazu("item:Subject", xml::stueck("<t:Subject>{}</t:Subject>", termin.titel));
  wie_bisher("item:Sensitivity", beiwerk.vertraulichkeit);
  const bool html = !termin.html.empty();
  if (termin.nachricht && !(termin.html == (alt ? alt->html : "") &&
                            gleicher_text(termin.nachricht, alt ? alt->nachricht : std::nullopt)))
    dazu("item:Body", xml::stueck(R"(<t:Body BodyType="{}">{}</t:Body>)", html ? "HTML" : "Text",
                                  html ? termin.html : *termin.nachricht));
  if (!beiwerk.kategorien.empty()) {
    xml::Stueck alle;
    for (const std::string& eine : beiwerk.kategorien) alle += xml::stueck("<t:String>{}</t:String>", eine);
    dazu("item:Categories", xml::stueck("<t:Categories>{}</t:Categories>", alle));
  }
  wie_bisher("item:Importance", beiwerk.wichtigkeit);
  wie_bisher("item:ReminderIsSet", beiwerk.erinnert);
  wie_bisher("item:ReminderMinutesBeforeStart", beiwerk.vorlauf);
  if (!marke.empty()) dazu(sendemarke, sendemarke.wert(marke));
  if (!alt && termin.extensions.contains(termin_puenktlich)) dazu(puenktlich, puenktlich.wert("ja"));
  if (zeiten) {
    dazu("calendar:Start", xml::stueck("<t:Start>{}</t:Start>", zeit(termin.beginn_ms)));
    dazu("calendar:End", xml::stueck("<t:End>{}</t:End>", zeit(termin.ende_ms)));
    dazu("calendar:IsAllDayEvent", xml::stueck("<t:IsAllDayEvent>{}</t:IsAllDayEvent>", termin.ganztaegig));
  }
  wie_bisher("calendar:LegacyFreeBusyStatus", beiwerk.belegung);
  if (!gleicher_text(termin.ort, alt ? alt->ort : std::nullopt))
    dazu("calendar:Location", base::blank(termin.ort.value_or(""))
                                  ? xml::Stueck()
                                  : xml::stueck("<t:Location>{}</t:Location>", *termin.ort));
  wie_bisher("calendar:IsResponseRequested", beiwerk.antwort_erbeten);
  werte.insert(werte.end(), gaeste.begin(), gaeste.end());
  if (!serie.leer()) dazu("calendar:Recurrence", serie);
  if (!zeiten && serie.leer()) return werte;
  dazu("calendar:StartTimeZone", xml::stueck(R"(<t:StartTimeZone Id="{}"/>)", zone.windows_name()));
  dazu("calendar:EndTimeZone", xml::stueck(R"(<t:EndTimeZone Id="{}"/>)", zone.windows_name()));
  wie_bisher("calendar:AllowNewTimeProposal", beiwerk.gegenvorschlag);
  return werte;
}

struct Zustand {
  CalendarEvent termin;
  bool teil_einer_serie;
  // Whether the others hear of a change: only of the user's own meetings.
  std::string_view benachrichtigen;
  Zeitzone zone;  // in which it is kept
  std::string fassung;
  bool ungesagt;  // its guests don't know how it is
};

xml::Stueck zustandsform() {
  return item_form(felder, "Best",
                   {"calendar:Start", "calendar:End", "calendar:IsMeeting", "calendar:Recurrence",
                    "calendar:StartTimeZone", "item:Body", "item:ParentFolderId", mitgeteilt});
}

Result<Zustand> zustand(const Dienst& dienst, std::string_view kontext, const Zeitzone& zone,
                        const Posten& posten) {
  const xml::Element& dort = TRY(posten.gebraucht(kontext));
  auto termin = termin_lesen(dienst, zone, posten.id, dort);
  if (!termin) return std::unexpected(Error::protocol(std::move(termin).error()));
  const bool eigene =
      dort.kind("IsMeeting").text() == "true" && dort.kind("MyResponseType").text() == "Organizer";
  return Zustand{std::move(*termin),         aus_serie(dort),   eigene ? alle_hoeren_es : niemand_hoert_es,
                 serienzone_von(dort, zone), fassung_von(dort), mitgeteilt.lesen(dort) == ungesagtes};
}

// By Exchange itself, for good. What else answers with a refusal doesn't know whether the guests were told.
bool abgelehnt(const Error& fehler) {
  return fehler.vom_dienst() && fehler.status() == 400 && !fehler.ueberholt();
}

// Changes an appointment and tells its guests, who know it by `marke` then. When Exchange refuses that, it is
// changed without, and whoever saves it next tells them.
Result<std::optional<ItemId>> termin_aendern(const Dienst& dienst, const CalendarEvent& termin,
                                             const std::vector<Feldwert>& werte, std::string_view mitteilung,
                                             std::string_view marke, std::string_view fassung = {}) {
  const auto schreiben = [&](std::string_view wem, std::string_view wissen, std::string_view stand) {
    std::vector<Feldwert> alle = werte;
    if (!wissen.empty()) alle.push_back({mitgeteilt, mitgeteilt.wert(wissen)});
    return dienst.aendern(speichern_kontext, termin.id, "CalendarItem", alle,
                          xml::stueck(R"( SendMeetingInvitationsOrCancellations="{}")", wem), exchange_2010,
                          stand);
  };
  auto geaendert = schreiben(mitteilung, marke, fassung);
  if (geaendert || mitteilung == niemand_hoert_es || !abgelehnt(geaendert.error())) return geaendert;
  TRY(schreiben(niemand_hoert_es, ungesagtes, ""));
  return std::unexpected(nur_geaendert(termin.titel, geaendert.error()));
}

// The element for the event's series; empty when it has none.
Result<xml::Stueck> serie_von(const CalendarEvent& event, const Zeitzone& zone) {
  const std::string text = event.wiederholung.value_or("");
  if (base::blank(text)) return xml::Stueck();
  const int64_t beginn = event.ganztaegig ? zone.tagesbeginn(event.beginn_ms) : event.beginn_ms;
  const auto gelesen = Wiederholung::aus_rrule(text);
  auto geschrieben = gelesen ? serie_schreiben(*gelesen, zone.datum(beginn)) : std::nullopt;
  if (!geschrieben)
    return std::unexpected(Error::unsupported("Diese Wiederholung kann QXV Vemra nicht schreiben: " + text));
  return std::move(*geschrieben);
}

// Answers the id that the request has afterwards.
Result<ItemId> beantworten(const Dienst& dienst, const Posten& posten, Einladungsantwort antwort,
                           const std::optional<std::string>& kommentar, bool senden) {
  const xml::Element& anfrage = TRY(posten.gebraucht(antworten_kontext));
  if (anfrage.name() != "MeetingRequest")
    return std::unexpected(Error::other("Diese Nachricht ist keine beantwortbare Besprechungsanfrage."));

  constexpr std::string_view arten[] = {"AcceptItem", "TentativelyAcceptItem", "DeclineItem"};
  const std::string_view art = arten[static_cast<size_t>(antwort)];
  xml::Stueck text;
  if (!base::blank(kommentar.value_or("")))
    text = xml::stueck(R"(<t:Body BodyType="Text">{}</t:Body>)", *kommentar);
  const xml::Stueck eintrag =
      xml::stueck(R"(<m:Items><t:{}>{}<t:ReferenceItemId Id="{}" ChangeKey="{}"/></t:{}></m:Items>)", art,
                  text, posten.id, fassung_von(anfrage), art);
  // An answer that is not sent must not lie among the drafts.
  const auto ergebnis = dienst.verlangen(
      antworten_kontext,
      senden
          ? xml::stueck(R"(<m:CreateItem MessageDisposition="SendAndSaveCopy">{}</m:CreateItem>)", eintrag)
          : xml::stueck(
                R"(<m:CreateItem MessageDisposition="SaveOnly"><m:SavedItemFolderId>{}</m:SavedItemFolderId>)"
                "{}</m:CreateItem>",
                dienst.bekannt("deleteditems"), eintrag));
  if (!ergebnis && ergebnis.error().code == "ErrorCalendarMeetingRequestIsOutOfDate")
    return std::unexpected(Error::other("Diese Einladung ist überholt: Zu dem Termin gibt es eine neuere."));
  if (!ergebnis) return std::unexpected(ergebnis.error());
  const std::string_view neue = ergebnis->erste().nachkomme("MeetingRequest").kind("ItemId").attribut("Id");
  return neue.empty() ? posten.id : ItemId(neue);
}

}  // namespace

Result<Terminliste> EwsBackend::events(int64_t from_ms, int64_t to_ms) {
  if (to_ms <= from_ms)
    return std::unexpected(Error::other("Kalenderfenster " + zeit::iso_aus_zeit(from_ms) + " bis " +
                                        zeit::iso_aus_zeit(to_ms) + " ist leer oder verdreht."));
  std::vector<ItemId> ids;
  std::unordered_set<ItemId> bekannt;
  TRY(ansicht(*dienst_, from_ms, to_ms, ids, bekannt));

  const Zeitzone zone(einstellungen_.zeitzone);
  Terminliste liste;
  std::vector<Serienteil> serien;
  const xml::Stueck form = item_form(felder, "", {"calendar:Start", "calendar:End", "calendar:UID"});
  TRY(dienst_->jeden(lesen_kontext, ids, stapel, form, [&](const Posten& posten) -> Result<void> {
    auto termin = posten.element ? termin_lesen(*dienst_, zone, posten.id, *posten.element)
                                 : std::unexpected(posten.fehler->text());
    if (!termin) {
      liste.klagen.push_back(std::move(termin).error());
      liste.unlesbare.push_back(posten.id);
      return {};
    }
    if (aus_serie(*posten.element)) serien.push_back({liste.termine.size(), uid(posten.id, *posten.element)});
    liste.termine.push_back(std::move(*termin));
    return {};
  }));
  TRY(serien_ergaenzen(*dienst_, lesen_kontext, liste.termine, serien));
  return liste;
}

Result<std::optional<CalendarEvent>> EwsBackend::event_by_id(const ItemId& event) {
  const Stapel gelesen = TRY(eintrag(
      holen_kontext, event, "CalendarItem",
      item_form(felder, "Best",
                {"calendar:Start", "calendar:End", "calendar:UID", "calendar:Recurrence",
                 "calendar:StartTimeZone", "calendar:LegacyFreeBusyStatus", "item:Body",
                 "item:ParentFolderId", "item:Categories", "item:Sensitivity", "item:ReminderIsSet",
                 "item:ReminderMinutesBeforeStart", "calendar:Resources", "item:Importance",
                 "item:HasAttachments", "calendar:IsResponseRequested", "calendar:AllowNewTimeProposal"})));
  const Posten& posten = gelesen.posten.front();
  if (posten.fehler) return std::unexpected(*posten.fehler);
  if (posten.weg()) return std::nullopt;
  auto termin = termin_lesen(*dienst_, Zeitzone(einstellungen_.zeitzone), event, *posten.element);
  if (!termin) return std::unexpected(Error::protocol(std::move(termin).error()));
  if (ist_serie(*termin)) {
    zubehoer_lesen(*posten.element, *termin);
    termin->fassung = fassung_von(*posten.element);
  }
  std::vector<CalendarEvent> einer{std::move(*termin)};
  if (aus_serie(*posten.element))
    TRY(serien_ergaenzen(*dienst_, holen_kontext, einer, {{0, uid(event, *posten.element)}}));
  return std::move(einer.front());
}

// One that takes the place of another invites nobody yet: the guests get its files with their invitation.
Result<ItemId> EwsBackend::event_create(const CalendarEvent& event, const Neuanlage& anlage) {
  const Zeitzone zone(einstellungen_.zeitzone);
  const auto vorlage = event.extensions.find(termin_vorlage);
  const std::vector<Beilage> dateien =
      vorlage == event.extensions.end() ? std::vector<Beilage>() : TRY(beilagen(vorlage->second));
  const std::vector<Feldwert> gaeste =
      vorlage == event.extensions.end() ? eingeladene(event) : std::vector<Feldwert>();
  xml::Stueck termin;
  for (const Feldwert& wert : werte(event, nullptr, gaeste, TRY(serie_von(event, zone)), zone, anlage.marke))
    termin += wert.element;
  const Neues neues{
      speichern_kontext, "den neuen Termin", dienst_->ordner(event.collection, "calendar"),
      xml::stueck(R"( SendMeetingInvitations="{}")", gaeste.empty() ? niemand_hoert_es : alle_hoeren_es),
      xml::stueck("<t:CalendarItem>{}</t:CalendarItem>", termin)};
  auto gemacht = anlegen(anlage, neues);
  if (!gemacht && !gaeste.empty() && abgelehnt(gemacht.error())) {
    // Exchange keeps it also when it refuses to invite them, and nobody can be invited later.
    const auto halb = anlegen({.marke = anlage.marke, .wiederholt = true, .nur_beenden = true}, neues);
    if (!halb) return halb.error().kind() == ErrorKind::NotFound ? gemacht : halb;
    TRY(event_delete(*halb, /*still=*/true));
    return std::unexpected(niemand_eingeladen(gemacht.error()));
  }
  ItemId id = TRY(std::move(gemacht));
  if (dateien.empty()) return id;
  if (const auto ganz = beilegen(id, dateien); !ganz) {
    // Plainly refused: half of it would stand beside the series whose place it was to take.
    if (!ganz.error().retry() && !ganz.error().unbeantwortet()) (void)event_delete(id);
    return std::unexpected(ganz.error());
  }
  return id;
}

Result<void> EwsBackend::event_einladen(const CalendarEvent& event, const std::string& marke,
                                        const std::vector<Address>& nur) {
  const Stapel gelesen =
      TRY(dienst_->posten(speichern_kontext, {&event.id, 1},
                          item_form({"calendar:IsMeeting", "calendar:MyResponseType", mitgeteilt})));
  const xml::Element& dort = TRY(gelesen.posten.front().gebraucht(speichern_kontext));
  const bool besprechung = dort.kind("IsMeeting").text() == "true";
  std::vector<Feldwert> neues = besprechung ? std::vector<Feldwert>() : eingeladene(event);
  if (mitgeteilt.lesen(dort) == marke || (!besprechung && neues.empty()) ||
      (besprechung && dort.kind("MyResponseType").text() != "Organizer"))
    return {};
  // Exchange tells all of them, or those who are new.
  CalendarEvent andere = event;
  std::erase_if(andere.teilnehmer,
                [&](const Address& gast) { return eingeladen({.teilnehmer = nur}, gast); });
  const bool nicht_alle = !nur.empty() && !andere.teilnehmer.empty();
  if (nicht_alle) {
    TRY(termin_aendern(*dienst_, event, eingeladene(andere, /*statt=*/true), niemand_hoert_es, ""));
    neues = eingeladene(event, /*statt=*/true);
  }
  TRY(termin_aendern(*dienst_, event, neues, nicht_alle ? betroffene_hoeren_es : alle_hoeren_es, marke));
  return {};
}

Result<CalendarEvent> EwsBackend::event_save(const CalendarEvent& event, const CalendarEvent& vorher,
                                             bool still, const Anlauf& anlauf) {
  const Zeitzone hier(einstellungen_.zeitzone);
  const Stapel gelesen = TRY(eintrag(speichern_kontext, event.id, "CalendarItem", zustandsform()));
  const Zustand vorhanden = TRY(zustand(*dienst_, speichern_kontext, hier, gelesen.posten.front()));
  const Zeitzone& zone = vorhanden.zone;
  CalendarEvent neu = zusammengefuehrt(vorher, event, vorhanden.termin);
  xml::Stueck regel = TRY(serie_von(umgerechnet(neu, hier, zone), zone));
  if (vorhanden.teil_einer_serie && !regel.leer())
    return std::unexpected(
        Error::unsupported("Ein einzelner Termin einer Serie kann keine eigene Wiederholung bekommen."));
  // Writing a series' rule undoes all changes of its single appointments, so an unchanged one stays away.
  const auto bisher = serie_von(umgerechnet(vorhanden.termin, hier, zone), zone);
  if (bisher && bisher->text() == regel.text()) regel = {};
  // The guests of an existing appointment are never changed, but for those of a series' single date.
  std::vector<Feldwert> gaeste;
  std::string_view mitteilung = vorhanden.benachrichtigen;
  if (still) {  // who is left out can't hear of it later, so that he stays until then
    CalendarEvent alle = vorhanden.termin;
    gaeste_uebernehmen({}, neu, alle);
    neu.teilnehmer = std::move(alle.teilnehmer);
  }
  if (neu.teilnehmer != vorhanden.termin.teilnehmer) {
    CalendarEvent einzelner = neu;
    einzelner.extensions = event.extensions;
    gaeste = eingeladene(einzelner, /*statt=*/true);
    mitteilung = betroffene_hoeren_es;
  }
  const auto merkmale = event.extensions.find(merkmale_von_termin);
  if (const auto davor = vorher.extensions.find(merkmale_von_termin);
      merkmale != event.extensions.end() && davor != vorher.extensions.end() && *davor != *merkmale)
    neu.extensions.insert(*merkmale);
  const std::vector<Feldwert> neue = werte(neu, &vorhanden.termin, gaeste, regel, zone);
  const std::string_view marke = vorhanden.ungesagt && !still ? "ja" : "";
  if (!neue.empty() || !marke.empty()) TRY(anlauf.los(vorhanden.fassung));
  neu.id =
      TRY(termin_aendern(*dienst_, neu, neue, still ? niemand_hoert_es : mitteilung, marke, vorher.fassung))
          .value_or(event.id);
  return neu;
}

Result<void> EwsBackend::event_delete(const ItemId& event, bool still, const Anlauf& anlauf) {
  const Stapel gelesen = TRY(eintrag(loeschen_kontext, event, "CalendarItem", zustandsform()));
  const Zustand vorhanden =
      TRY(zustand(*dienst_, loeschen_kontext, Zeitzone(einstellungen_.zeitzone), gelesen.posten.front()));
  TRY(anlauf.los(vorhanden.fassung));
  const auto geloescht = dienst_->loeschen(
      loeschen_kontext, event, "MoveToDeletedItems",
      xml::stueck(R"( SendMeetingCancellations="{}")", still ? niemand_hoert_es : vorhanden.benachrichtigen));
  if (geloescht || !abgelehnt(geloescht.error())) return geloescht;
  const auto danach = dienst_->posten(loeschen_kontext, {&event, 1}, item_form({}));
  if (!danach || danach->posten.front().element) return geloescht;
  return std::unexpected(nur_geloescht(vorhanden.termin.titel, geloescht.error()));
}

// Exchange tells which dates were changed and which were called off. The others have to be looked for in the
// calendar.
Result<std::vector<Einzeltermin>> EwsBackend::einzelne(const CalendarEvent& serie,
                                                       const std::set<int64_t>& auch) {
  constexpr std::string_view kontext = "Termine einer Serie lesen";
  constexpr int64_t tag_ms = tamrek_core::zeit::tag_ms;
  const Zeitzone hier(einstellungen_.zeitzone);
  const Stapel gelesen =
      TRY(dienst_->posten(kontext, {&serie.id, 1},
                          item_form({"calendar:UID", "calendar:Recurrence", "calendar:StartTimeZone",
                                     "calendar:ModifiedOccurrences", "calendar:DeletedOccurrences"})));
  const xml::Element& dort = TRY(gelesen.posten.front().gebraucht(kontext));
  const Serientag tage(serie, serienzone_von(dort, hier));
  std::vector<Einzeltermin> alle;
  std::vector<ItemId> ids;
  const auto dazu = [&](const xml::Element& beginn) {
    if (const auto ms = zeit_lesen(beginn.text())) alle.push_back(tage.einzeln(*ms));
    return zeit_lesen(beginn.text()).has_value();
  };
  for (const xml::Element* jeder : dort.kind("DeletedOccurrences").kinder()) dazu(jeder->kind("Start"));
  const size_t geaenderte = alle.size();
  for (const xml::Element* jeder : dort.kind("ModifiedOccurrences").kinder()) {
    if (!dazu(jeder->kind("OriginalStart"))) continue;
    ids.emplace_back(jeder->kind("ItemId").attribut("Id"));
  }

  std::set<int64_t> fehlende = auch;
  for (const Einzeltermin& jeder : alle) fehlende.erase(jeder.tag);
  std::unordered_set<ItemId> bekannt(ids.begin(), ids.end());
  const size_t ausnahmen = ids.size();
  for (const int64_t tag : fehlende)
    TRY(ansicht(*dienst_, (tag - 1) * tag_ms, (tag + 2) * tag_ms, ids, bekannt));
  const xml::Stueck form =
      item_form(felder, "Best",
                {"calendar:Start", "calendar:End", "calendar:UID", "item:Body", "item:Sensitivity",
                 "item:Categories", "calendar:LegacyFreeBusyStatus", "item:ReminderIsSet",
                 "item:ReminderMinutesBeforeStart", "item:Importance", "item:HasAttachments"});
  size_t stelle = 0;
  std::vector<size_t> unlesbare;
  TRY(in_stapeln(ids, stapel, [&](std::span<const ItemId> teil) -> Result<void> {
    const Stapel termine = TRY(dienst_->posten(kontext, teil, form));
    for (const Posten& posten : termine.posten) {
      const size_t nummer = stelle++;
      auto termin = posten.element ? termin_lesen(*dienst_, hier, posten.id, *posten.element)
                                   : base::Result<CalendarEvent>(std::unexpected(std::string()));
      if (termin) zubehoer_lesen(*posten.element, *termin);
      if (nummer < ausnahmen) {
        if (termin)
          alle[geaenderte + nummer].termin = std::move(*termin);
        else
          unlesbare.push_back(geaenderte + nummer);
      } else if (termin && posten.element->kind("UID").text() == dort.kind("UID").text()) {
        const int64_t beginn = *zeit_lesen(posten.element->kind("Start").text());
        if (fehlende.erase(tage.von(beginn))) alle.push_back(tage.einzeln(beginn, std::move(*termin)));
      }
    }
    return {};
  }));
  for (const size_t jeder : std::views::reverse(unlesbare))
    alle.erase(alle.begin() + static_cast<ptrdiff_t>(jeder));
  return alle;
}

// The server throws an answered invitation away, which gives it another id. Its organiser has heard from here
// as often as there are copies of answers among the sent ones.
Result<ItemId> EwsBackend::einladung_beantworten(const ItemId& message, Einladungsantwort antwort,
                                                 const std::optional<std::string>& kommentar, bool senden,
                                                 const Anlauf& anlauf) {
  const Stapel gelesen = TRY(dienst_->posten(antworten_kontext, {&message, 1}, item_form({besprechung})));
  const Posten& anfrage = gelesen.posten.front();
  const std::string frueher = anlauf.frueher(),
                    welche(anfrage.element ? besprechung.lesen(*anfrage.element).value_or("")
                                           : std::string_view(frueher).substr(0, frueher.find(' ')));
  const auto antworten = [&]() -> Result<std::string> {
    const FolderId gesendete;
    const auto alle =
        TRY(dienst_->suchen(antworten_kontext, besprechung, welche, {&gesendete, 1}, "sentitems"));
    return welche + " " + std::to_string(alle.size());
  };
  return *TRY(zweifel_.einmal(
      {message, senden && anlauf.nochmals()},
      [&]() -> Result<std::optional<ItemId>> {
        return anlauf.ist_anders(TRY(antworten())) ? std::optional(message) : std::nullopt;
      },
      [&]() -> Result<std::optional<ItemId>> {
        TRY(anfrage.gebraucht(antworten_kontext));
        if (senden && anlauf.wird_vermerkt()) TRY(anlauf.los(TRY(antworten())));
        return TRY(beantworten(*dienst_, anfrage, antwort, senden ? kommentar : std::nullopt, senden));
      }));
}

}  // namespace tamrek_ews
