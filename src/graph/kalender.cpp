#include <algorithm>
#include <ranges>

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/serienzone.h"
#include "core/ungesagt.h"
#include "core/zeit.h"
#include "core/zerlegen.h"
#include "core/zusammenfuehren.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Appointments of the mailbox's default calendar, and answers to invitations.
namespace tamrek_graph {

namespace {

constexpr const char* terminfelder =
    "id,subject,start,end,isAllDay,location,organizer,attendees,type,seriesMasterId,"
    "isOrganizer,isCancelled,responseStatus";
// What the service keeps of a series besides: a series that is made with it gets the same.
constexpr const char* beiwerk_von_serie = "graph.beiwerk";
constexpr const char* beiwerk[] = {"categories",        "sensitivity",
                                   "importance",        "showAs",
                                   "isReminderOn",      "reminderMinutesBeforeStart",
                                   "responseRequested", "allowNewTimeProposals",
                                   "hideAttendees"};

// What of it a single date may have of its own.
constexpr const char* merkmale_von_termin = "graph.merkmale";
constexpr const char* merkmale[] = {"sensitivity", "showAs",       "categories",
                                    "importance",  "isReminderOn", "reminderMinutesBeforeStart"};

void merkmale_lesen(const Json& json, CalendarEvent& termin) {
  Json alle = Json::object();
  for (const char* feld : merkmale)
    if (const Json* wert = json.find(feld)) alle.set(feld, *wert);
  termin.extensions[merkmale_von_termin] = alle.write();
  if (json["hasAttachments"].boolean().value_or(false)) termin.extensions["graph.dateien"] = "ja";
}

Json beiwerk_von(const CalendarEvent& termin, const char* welches = beiwerk_von_serie) {
  const auto da = termin.extensions.find(welches);
  return (da == termin.extensions.end() ? base::Result<Json>(Json::object()) : Json::parse(da->second))
      .value_or(Json::object());
}

// Guests as another appointment gets them: who needn't come, and a room, is so there, too.
Json gaeste_aus(const Json& termin) {
  const Json& bisherige = termin["attendees"];
  Json gaeste = Json::list();
  for (size_t i = 0; bisherige.is_list() && i < bisherige.size(); ++i)
    if (const Json& gast = bisherige.at(i); adresse_aus_json(gast))
      gaeste.push_back(Json::object({{"emailAddress", gast["emailAddress"]}, {"type", gast["type"]}}));
  return gaeste;
}

// Those of `termin`, each as what he is in the first of these lists that has him.
Json gaeste_wie_in(const CalendarEvent& termin, std::initializer_list<const Json*> listen) {
  Json gaeste = teilnehmer_nach_json(termin.teilnehmer);
  Json alle = Json::list();
  for (size_t i = 0; i < gaeste.size(); ++i) {
    const auto email = [](const Json& gast) {
      return base::lower(gast["emailAddress"]["address"].text_or());
    };
    const Json* wie = &gaeste.at(i);
    for (const Json* liste : std::views::reverse(listen))
      for (size_t j = 0; liste->is_list() && j < liste->size(); ++j)
        if (email(liste->at(j)) == email(gaeste.at(i))) wie = &liste->at(j);
    alle.push_back(*wie);
  }
  return alle;
}

}  // namespace

// The id of the calendar marked as the default one, else of the first; none when there is no calendar.
Result<std::optional<std::string>> GraphBackend::standardkalender() const {
  std::optional<std::string> erster;
  bool alle_lesbar = true;  // else the default one may be among the others
  for (const Json& json : TRY(zugang_.alle_seiten(zugang_.wurzel() + "/calendars?$top=100"))) {
    const std::string* id = json["id"].text();
    alle_lesbar &= id != nullptr;
    if (!id) continue;
    if (json["isDefaultCalendar"].boolean().value_or(false)) return *id;
    if (!erster) erster = *id;
  }
  if (!alle_lesbar) return std::unexpected(Error::protocol("Kalender ohne Kennung"));
  return erster;
}

Result<Terminliste> GraphBackend::events(int64_t from_ms, int64_t to_ms) {
  Terminliste liste;
  const auto kalender = TRY(standardkalender());
  if (!kalender) return liste;
  const std::string von = zeit::iso_aus_zeit(from_ms), bis = zeit::iso_aus_zeit(to_ms);
  if (to_ms <= from_ms)
    return std::unexpected(
        Error::other("Kalenderfenster " + von + " bis " + bis + " ist leer oder verdreht."));

  const std::string pfad = zugang_.wurzel() + "/calendars/" + segment(*kalender) +
                           "/calendarView?startDateTime=" + von + "&endDateTime=" + bis +
                           "&$select=" + terminfelder + "&" + mit_puenktlichkeit + "&$top=100";
  for (const Json& json : TRY(zugang_.alle_seiten(pfad, zeiten_in_utc))) {
    auto termin = termin_aus_json(json, konto_, *kalender);
    if (termin) {
      liste.termine.push_back(std::move(*termin));
    } else {
      liste.klagen.push_back(std::move(termin).error());
      liste.unlesbare.push_back(json["id"].text_or());
    }
  }
  return liste;
}

Result<std::optional<GraphBackend::Dort>> GraphBackend::termin_dort(const ItemId& event) const {
  const std::string pfad = zugang_.wurzel() + "/events/" + segment(event);
  // One that was deleted keeps its id, but lies in no calendar.
  std::string felder = std::string(terminfelder) + ",body,recurrence,hasAttachments";
  for (const char* feld : beiwerk) felder += std::string(",") + feld;
  auto antworten = TRY(zugang_.stapel(
      {pfad + "?$select=" + felder + "&" + mit_puenktlichkeit, pfad + "/calendar?$select=id"}));
  if (antworten[1].status == 404) return std::nullopt;
  const auto json = pruefen(std::move(antworten[0]), pfad);
  if (!json) {
    if (json.error().kind() == ErrorKind::NotFound) return std::nullopt;
    return std::unexpected(json.error());
  }
  const auto kalender = kennung(antworten[1].koerper);
  auto termin = termin_aus_json(*json, konto_, kalender ? *kalender : TRY(standardkalender()).value_or(""));
  if (!termin) return std::nullopt;
  Json gaeste = gaeste_aus(*json);
  if (ist_serie(*termin)) {
    Json dazu = Json::object();
    for (const char* feld : beiwerk)
      if (const Json* wert = json->find(feld)) dazu.set(feld, *wert);
    if (gaeste.size()) dazu.set("attendees", gaeste);
    termin->extensions[beiwerk_von_serie] = dazu.write();
    merkmale_lesen(*json, *termin);
    termin->fassung = fassung_von(*json);
  }
  return Dort{std::move(*termin),
              serienzone((*json)["recurrence"]["range"]["recurrenceTimeZone"].text_or(),
                         Zeitzone(einstellungen_.zeitzone)),
              (*json)["recurrence"], std::move(gaeste), fassung_von(*json)};
}

Result<std::optional<CalendarEvent>> GraphBackend::event_by_id(const ItemId& event) {
  auto dort = TRY(termin_dort(event));
  if (!dort) return std::nullopt;
  return umgerechnet(std::move(dort->termin), dort->zone, Zeitzone(einstellungen_.zeitzone));
}

Result<CalendarEvent> GraphBackend::event_save(const CalendarEvent& event, const CalendarEvent& vorher, bool,
                                               const Anlauf& anlauf) {
  const auto dort = TRY(termin_dort(event.id));
  if (!dort) return std::unexpected(Error::not_found("Termin speichern: Der Termin ist nicht mehr da."));
  const Zeitzone hier(einstellungen_.zeitzone);
  CalendarEvent neu = zusammengefuehrt(vorher, event, umgerechnet(dort->termin, dort->zone, hier));
  auto json = termin_nach_json(umgerechnet(neu, hier, dort->zone), &dort->termin, dort->zone);
  if (!json) return std::unexpected(Error::unsupported(json.error()));
  // The guests of an existing appointment never change, but for those of a series' single date.
  if (neu.teilnehmer != dort->termin.teilnehmer) {
    const Json dazu = beiwerk_von(event);
    json->set("attendees", gaeste_wie_in(neu, {&dort->gaeste, &dazu["attendees"]}));
  }
  const Json davor = beiwerk_von(vorher, merkmale_von_termin),
             danach = beiwerk_von(event, merkmale_von_termin);
  for (const auto& [feld, wert] : danach.members())
    if (!(wert == davor[feld])) json->set(feld, wert);
  if (json->members().empty()) return neu;
  TRY(anlauf.los(dort->fassung));
  TRY(zugang_.schreiben("PATCH", zugang_.wurzel() + "/events/" + segment(event.id), *json, vorher.fassung));
  return neu;
}

// One that takes the place of another invites nobody yet: the guests get its files with their invitation.
Result<ItemId> GraphBackend::event_create(const CalendarEvent& event, const Neuanlage& anlage) {
  auto json = termin_nach_json(event, nullptr, Zeitzone(einstellungen_.zeitzone));
  if (!json) return std::unexpected(Error::unsupported(std::move(json).error()));
  if (!event.teilnehmer.empty()) json->set("attendees", teilnehmer_nach_json(event.teilnehmer));
  const Json beiwerk = beiwerk_von(event);
  for (const auto& [feld, wert] : beiwerk.members()) json->set(feld, wert);
  const auto vorlage = event.extensions.find(termin_vorlage);
  const Beilagen dazu = vorlage == event.extensions.end() ? Beilagen() : TRY(beilagen(vorlage->second));
  if (vorlage != event.extensions.end()) json->set("attendees", Json::list());
  ItemId id = TRY(termin_anlegen(std::move(*json), anlage));
  if (dazu.dateien.empty()) return id;
  if (const auto ganz = dateien_anhaengen(zugang_.wurzel() + "/events/" + segment(id), dazu.dateien); !ganz) {
    // Plainly refused: half of it would stand beside the series whose place it was to take.
    if (!ganz.error().retry() && !ganz.error().unbeantwortet()) (void)event_delete(id);
    return std::unexpected(ganz.error());
  }
  return id;
}

// The service tells the guests of each change by itself.
Result<void> GraphBackend::event_einladen(const CalendarEvent& event, const std::string&,
                                          const std::vector<Address>&) {
  const std::string pfad = zugang_.wurzel() + "/events/" + segment(event.id);
  const Json dazu = beiwerk_von(event);
  Json gaeste = gaeste_wie_in(event, {&dazu["attendees"]});
  if (gaeste.size() == 0 || TRY(zugang_.hole(pfad + "?$select=attendees"))["attendees"].size() > 0) return {};
  const auto getan = zugang_.schreiben("PATCH", pfad, Json::object({{"attendees", std::move(gaeste)}}));
  if (getan) return {};
  const bool abgelehnt = getan.error().status() == 400 || getan.error().ausgeschoepft();
  return std::unexpected(abgelehnt ? nur_geaendert(event.titel, getan.error()) : getan.error());
}

// The service lists the dates that there are. Those of the rule that are missing were called off.
Result<std::vector<Einzeltermin>> GraphBackend::einzelne(const CalendarEvent& serie,
                                                         const std::set<int64_t>& auch) {
  constexpr int64_t spanne = 1800 * zeit::tag_ms;  // the longest one that it takes
  constexpr int64_t abseits = 400;  // by so many days the first date and the last may have been moved away
  const auto dort = TRY(termin_dort(serie.id));
  if (!dort) return std::unexpected(Error::not_found("Die Serie ist nicht mehr da."));
  const Serientag tage(serie, dort->zone);
  const std::string pfad = zugang_.wurzel() + "/events/";
  const int64_t heute = std::max(serie.beginn_ms, zugang_.serverzeit().value_or(0));
  const int64_t bis = std::max(heute + spanne, auch.empty() ? 0 : (*auch.rbegin() + 2) * zeit::tag_ms);
  std::vector<Einzeltermin> alle;
  std::vector<std::string> fragen;
  std::string dazu = ",hasAttachments";
  for (const char* feld : merkmale) dazu += std::string(",") + feld;
  std::set<int64_t> vorhandene;
  for (int64_t von = serie.beginn_ms - abseits * zeit::tag_ms; von < bis; von += spanne)
    for (const Json& json : TRY(zugang_.alle_seiten(
             pfad + segment(serie.id) + "/instances?startDateTime=" + zeit::iso_aus_zeit(von) +
                 "&endDateTime=" + zeit::iso_aus_zeit(std::min(von + spanne, bis)) +
                 "&$select=id,type,originalStart&$top=500",
             zeiten_in_utc))) {
      const auto beginn = zeit::zeit_aus_iso(json["originalStart"].text_or());
      if (!beginn || !vorhandene.insert(tage.von(*beginn)).second) continue;
      if (json["type"].text_or() != "exception" && !auch.contains(tage.von(*beginn))) continue;
      alle.push_back(tage.einzeln(*beginn));
      fragen.push_back(pfad + segment(json["id"].text_or()) + "?$select=" + terminfelder + ",body" + dazu);
    }
  if (!fragen.empty()) {
    auto antworten = TRY(zugang_.stapel(fragen));
    std::erase_if(alle, [&](Einzeltermin& jeder) {
      const auto json = pruefen(std::move(antworten[static_cast<size_t>(&jeder - alle.data())]), pfad);
      auto termin = json ? termin_aus_json(*json, konto_, serie.collection)
                         : base::Result<CalendarEvent>(std::unexpected(std::string()));
      if (termin) {
        termin->extensions[beiwerk_von_serie] = Json::object({{"attendees", gaeste_aus(*json)}}).write();
        merkmale_lesen(*json, *termin);
        jeder.termin = std::move(*termin);
      }
      return !termin;
    });
  }
  const Zeitzone uhr(serie.ganztaegig ? "Etc/UTC" : dort->zone.name());
  const auto mitternacht = [&](int64_t tag) { return uhr.tagesbeginn(tag * zeit::tag_ms); };
  const int64_t letzter = bis / zeit::tag_ms - abseits;
  for (const int64_t tag : serie.wiederholung ? serientage(serie, letzter)
                                              : tage_aus_json(dort->wiederholung, erster_tag(serie), letzter))
    if (!vorhandene.contains(tag))
      alle.push_back({tag,
                      uhr.mitgewandert(serie.beginn_ms, mitternacht(erster_tag(serie)), mitternacht(tag)),
                      std::nullopt});
  return alle;
}

// The service makes one appointment for each mark, so whoever got no answer may save again: neither that nor
// the invitations go out a second time.
Result<ItemId> GraphBackend::termin_anlegen(Json json, const Neuanlage& anlage) {
  const std::string& marke = anlage.marke;
  // Exchange knows this one, too: the mailbox may change its kind of server between two attempts.
  if (anlage.wiederholt)
    if (auto da = TRY(markiertes(zugang_.wurzel() + "/events", sendemarkenfeld, marke)))
      return std::move(*da);
  if (anlage.nur_beenden) return std::unexpected(Error::not_found("Davon ist nichts da."));
  Json merkmale = json[eigenschaften];
  if (!merkmale.is_list()) merkmale = Json::list();
  merkmale.push_back(eigenschaft(sendemarkenfeld, marke));
  json.set(eigenschaften, std::move(merkmale));
  // Of one that was deleted since, the mark stays used. The next one is the same for whoever tries again.
  for (int geloescht = 0; geloescht < 10; ++geloescht) {
    const std::string jetzige = geloescht ? marke + "-" + std::to_string(geloescht) : marke;
    json.set("transactionId", jetzige);
    const auto antwort =
        zweifel_.merken(jetzige, zugang_.schreiben("POST", zugang_.wurzel() + "/events", json));
    const bool schon_da = !antwort && antwort.error().status() == 409;
    if (!antwort && !schon_da) return std::unexpected(antwort.error());
    std::optional<ItemId> id = antwort ? kennung(*antwort) : std::nullopt;
    if (!id) id = TRY(zweifel_.suchen(jetzige, [&] { return angelegter_termin(jetzige); }));
    if (id) return std::move(*id);
    if (!schon_da) break;
  }
  return std::unexpected(Error::protocol("Graph hat den neuen Termin ohne Kennung bestaetigt."));
}

Result<std::optional<ItemId>> GraphBackend::angelegter_termin(const std::string& marke) const {
  const Json antwort = TRY(zugang_.hole(
      zugang_.wurzel() + "/events?$select=id,transactionId&$orderby=createdDateTime%20desc&$top=100"));
  const Json& werte = antwort["value"];
  for (size_t i = 0; werte.is_list() && i < werte.size(); ++i)
    if (werte.at(i)["transactionId"].text_or() == marke) return kennung(werte.at(i));
  return std::nullopt;
}

// Another device may have deleted it. Then it is still found by its id, but lies in no calendar. There it
// would go for good, and its guests would hear of it again.
Result<void> GraphBackend::event_delete(const ItemId& event, bool, const Anlauf& anlauf) {
  const std::string pfad = zugang_.wurzel() + "/events/" + segment(event);
  auto antworten = TRY(zugang_.stapel({pfad + "?$select=id", pfad + "/calendar?$select=id"}));
  const Json termin = TRY(pruefen(std::move(antworten[0]), pfad));
  if (antworten[1].status == 404)
    return std::unexpected(Error::not_found("Termin löschen: Der Termin ist nicht mehr da."));
  TRY(anlauf.los(fassung_von(termin)));
  return zugang_.loeschen_was_da_ist(pfad);
}

std::string GraphBackend::ereignispfad(const ItemId& message) const {
  return zugang_.wurzel() + "/messages/" + segment(message) + "?$expand=microsoft.graph.eventMessage/event";
}

// How often its organiser has heard from here: each answer leaves a copy among the sent ones.
Result<std::string> GraphBackend::gegebene_antworten(const Json& einladung) const {
  const auto ist_antwort = [](const Json& jede) {
    return jede["@odata.type"].text_or().ends_with("eventMessageResponse");
  };
  const std::string filter = "conversationId eq '" + einladung["conversationId"].text_or() + "'";
  return std::to_string(std::ranges::count_if(
      TRY(zugang_.alle_seiten(zugang_.wurzel() + "/mailFolders/sentitems/messages?$select=id&$filter=" +
                              base::url_encode(filter))),
      ist_antwort));
}

Result<ItemId> GraphBackend::einladung_beantworten(const ItemId& message, Einladungsantwort antwort,
                                                   const std::optional<std::string>& kommentar, bool senden,
                                                   const Anlauf& anlauf) {
  constexpr const char* verben[] = {"accept", "tentativelyAccept", "decline"};
  const Json nachricht = TRY(zugang_.hole(ereignispfad(message), zeiten_in_utc));
  if (nachricht["meetingMessageType"].text_or() != "meetingRequest")
    return std::unexpected(Error::other("Diese Nachricht ist keine beantwortbare Besprechungsanfrage."));
  const auto antworten = [&] { return gegebene_antworten(nachricht); };
  return *TRY(zweifel_.einmal(
      {message, senden && anlauf.nochmals()},
      [&]() -> Result<std::optional<ItemId>> {
        return anlauf.ist_anders(TRY(antworten())) ? std::optional(message) : std::nullopt;
      },
      [&]() -> Result<std::optional<ItemId>> {
        // The answer would be for a time that the user doesn't see.
        if (nachricht["isOutOfDate"].boolean().value_or(false))
          return std::unexpected(
              Error::other("Diese Einladung ist überholt: Zu dem Termin gibt es eine neuere."));
        const std::string* termin = nachricht["event"]["id"].text();
        // Declining takes it out of the calendar.
        if (!termin && !senden && anlauf.nochmals() && antwort == Einladungsantwort::absagen) return message;
        if (!termin)
          return std::unexpected(Error::not_found("Die Besprechungsanfrage enthält keinen Kalendereintrag."));
        if (anlauf.wird_vermerkt()) TRY(anlauf.los(senden ? TRY(antworten()) : ""));
        TRY(zugang_.schreiben(
            "POST",
            zugang_.wurzel() + "/events/" + segment(*termin) + "/" + verben[static_cast<size_t>(antwort)],
            Json::object({{"comment", senden ? kommentar.value_or("") : ""}, {"sendResponse", senden}})));
        return message;
      }));
}

}  // namespace tamrek_graph
