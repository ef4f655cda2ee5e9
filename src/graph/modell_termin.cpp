#include <algorithm>
#include <array>
#include <chrono>

#include "base/result.h"
#include "base/unicode.h"
#include "core/texte.h"
#include "core/zeit.h"
#include "graph/modell.h"

namespace tamrek_graph {

namespace {

constexpr auto tagnamen = std::to_array<std::string_view>(
    {"sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"});
constexpr auto taktnamen =
    std::to_array<std::string_view>({"daily", "weekly", "absoluteMonthly", "absoluteYearly"});

std::optional<size_t> stelle(const auto& namen, const Json& name) {
  const auto gefunden = std::ranges::find(namen, name.text_or());
  if (gefunden == namen.end()) return std::nullopt;
  return gefunden - namen.begin();
}

}  // namespace

std::optional<Inhalt> inhalt_aus_json(const Json& body) {
  const std::string* inhalt = body["content"].text();
  if (!inhalt) return std::nullopt;
  if (base::equal_ignoring_ascii_case(body["contentType"].text_or(), "html"))
    return Inhalt{text_aus_html(*inhalt), *inhalt};
  return Inhalt{*inhalt, ""};
}

base::Result<CalendarEvent> termin_aus_json(const Json& json, const AccountId& account,
                                            const CollectionId& kalender) {
  const std::string* id = json["id"].text();
  if (!id) return std::unexpected("Termin ohne id");

  CalendarEvent termin;
  termin.id = *id;
  termin.account = account;
  termin.collection = kalender;
  termin.titel = json["subject"].text_or();
  termin.ganztaegig = json["isAllDay"].boolean().value_or(false);
  if (const std::string* art = json["type"].text()) termin.extensions["graph.terminart"] = *art;
  if (json["isCancelled"].boolean() == true) termin.extensions[termin_entfaellt] = "ja";
  if (const std::string* serie = json["seriesMasterId"].text())
    termin.extensions["graph.serientermin"] = *serie;

  for (const auto& [key, ziel] : {std::pair{"start", &termin.beginn_ms}, {"end", &termin.ende_ms}}) {
    const Json* angabe = json.find(key);
    if (!angabe) return std::unexpected("Termin „" + termin.titel + "“ ohne " + key);
    const auto ms = termin.ganztaegig ? tag_aus_graph(*angabe) : zeit_aus_graph(*angabe);
    if (!ms) return std::unexpected("Termin „" + termin.titel + "“, " + key + ": " + ms.error());
    *ziel = *ms;
  }

  if (const std::string* ort = json["location"]["displayName"].text(); ort && !ort->empty())
    termin.ort = *ort;
  if (auto inhalt = inhalt_aus_json(json["body"])) {
    termin.nachricht = inhalt->html.empty() ? std::move(inhalt->text) : text_mit_verweisen(inhalt->html);
    termin.html = std::move(inhalt->html);
  }
  if (const Json& dazu = json[eigenschaften]; dazu.is_list() && dazu.size() > 0)
    termin.extensions[termin_puenktlich] = "ja";
  termin.organisator = adresse_aus_json(json["organizer"]);
  if (const Json& teilnehmer = json["attendees"]; teilnehmer.is_list())
    for (size_t i = 0; i < teilnehmer.size(); ++i)
      if (auto adresse = adresse_aus_json(teilnehmer.at(i))) termin.teilnehmer.push_back(std::move(*adresse));
  if (const auto eigener = json["isOrganizer"].boolean(); eigener == false)
    termin.extensions[termin_zusage] = base::text_of(zusage_aus_json(json));
  else if (eigener && !termin.teilnehmer.empty())  // also what nobody is invited to counts as organised
    termin.extensions[termin_zusage] = base::text_of(Zusage::organisator);
  if (const auto wiederholung = wiederholung_aus_json(json)) termin.wiederholung = wiederholung->rrule();
  return termin;
}

base::Result<Json> termin_nach_json(const CalendarEvent& event, const CalendarEvent* alt,
                                    const Zeitzone& zone) {
  Json json = Json::object();
  if (!alt || event.titel != alt->titel) json.set("subject", event.titel);
  if (!alt || !gleicher_text(event.ort, alt->ort))
    json.set("location", Json::object({{"displayName", event.ort.value_or("")}}));
  if (event.nachricht && !(alt && event.html == alt->html && gleicher_text(event.nachricht, alt->nachricht)))
    json.set("body", Json::object({{"contentType", event.html.empty() ? "text" : "html"},
                                   {"content", event.html.empty() ? *event.nachricht : event.html}}));
  if (!alt && event.extensions.contains(termin_puenktlich))
    json.set(eigenschaften, Json::list({eigenschaft(puenktlichkeitsfeld, "ja")}));

  const auto punkt = [&](int64_t ms) { return event.ganztaegig ? zone.tagesbeginn(ms) : ms; };
  if (!alt || event.beginn_ms != alt->beginn_ms || event.ende_ms != alt->ende_ms ||
      event.ganztaegig != alt->ganztaegig) {
    // The service takes wall clocks alone, and in the hour that comes twice they say too little. A series has
    // to keep its wall clock all the same.
    const bool doppelt = !event.ganztaegig && base::blank(event.wiederholung.value_or("")) &&
                         !(zone.eindeutig(event.beginn_ms) && zone.eindeutig(event.ende_ms));
    const Zeitzone& uhr = doppelt ? Zeitzone("Etc/UTC") : zone;
    json.set("isAllDay", event.ganztaegig);
    json.set("start", zeit_nach_graph(punkt(event.beginn_ms), uhr));
    json.set("end", zeit_nach_graph(punkt(event.ende_ms), uhr));
  }

  if (base::blank(event.wiederholung.value_or(""))) return json;
  const auto regel = [&](const CalendarEvent& von) -> std::optional<std::string> {
    const auto gelesen = Wiederholung::aus_rrule(von.wiederholung.value_or(""));
    if (!gelesen) return std::nullopt;
    const int64_t beginn = von.ganztaegig ? zone.tagesbeginn(von.beginn_ms) : von.beginn_ms;
    return wiederholung_nach_json(*gelesen, zone.datum(beginn), zone).write();
  };
  const auto neu = regel(event);
  if (!neu)
    return std::unexpected("Diese Wiederholung kann QXV Vemra nicht schreiben: " + *event.wiederholung);
  // Writing a series' rule undoes all changes of its single appointments.
  if (!alt || neu != regel(*alt)) json.set("recurrence", Json::parse(*neu).value());
  return json;
}

Json teilnehmer_nach_json(const std::vector<Address>& teilnehmer) {
  Json liste = Json::list();
  for (const Address& adresse : teilnehmer) {
    if (base::blank(adresse.email)) continue;
    Json angaben = Json::object({{"address", base::trim(adresse.email)}});
    if (adresse.name && !base::blank(*adresse.name)) angaben.set("name", base::trim(*adresse.name));
    liste.push_back(Json::object({{"emailAddress", std::move(angaben)}, {"type", "required"}}));
  }
  return liste;
}

std::optional<Wiederholung> wiederholung_aus_json(const Json& json) {
  const Json& muster = json["recurrence"]["pattern"];
  const Json& spanne = json["recurrence"]["range"];
  const auto takt = stelle(taktnamen, muster["type"]);
  if (!takt) return std::nullopt;

  Wiederholung wiederholung{.takt = static_cast<Takt>(*takt)};
  if (const auto intervall = muster["interval"].uint64(); intervall && *intervall > 1)
    wiederholung.intervall = static_cast<uint32_t>(std::min<uint64_t>(*intervall, UINT32_MAX));
  if (const Json& tage = muster["daysOfWeek"]; tage.is_list())
    for (size_t i = 0; i < tage.size(); ++i)
      if (const auto tag = stelle(tagnamen, tage.at(i)))
        wiederholung.tage.push_back(static_cast<Wochentag>(*tag));
  wiederholung.wochenbeginn = static_cast<Wochentag>(stelle(tagnamen, muster["firstDayOfWeek"]).value_or(0));

  const std::string ende = spanne["type"].text_or();
  if (ende == "numbered") {
    const auto anzahl = spanne["numberOfOccurrences"].uint64();
    if (!anzahl || *anzahl > UINT32_MAX) return std::nullopt;
    wiederholung.ende = static_cast<uint32_t>(*anzahl);
  } else if (ende == "endDate") {
    const auto ms = zeit::zeit_aus_iso(spanne["endDate"].text_or() + "T23:59:59Z");
    if (!ms) return std::nullopt;
    wiederholung.ende = BisMs{*ms};
  } else if (ende != "noEnd") {
    return std::nullopt;
  }
  return wiederholung;
}

std::vector<int64_t> tage_aus_json(const Json& recurrence, int64_t erster, int64_t bis) {
  using namespace std::chrono;
  static constexpr auto wochen = std::to_array<std::string_view>({"first", "second", "third", "fourth"});
  const Json &muster = recurrence["pattern"], &spanne = recurrence["range"], &tage = muster["daysOfWeek"];
  const bool jaehrlich = muster["type"].text_or() == "relativeYearly";
  if (!jaehrlich && muster["type"].text_or() != "relativeMonthly") return {};
  const auto schritt =
      static_cast<int>(std::clamp<uint64_t>(muster["interval"].uint64().value_or(1), 1, 999));
  const size_t anzahl = spanne["type"].text_or() == "numbered"
                            ? static_cast<size_t>(spanne["numberOfOccurrences"].uint64().value_or(0))
                            : SIZE_MAX;
  if (spanne["type"].text_or() == "endDate")
    if (const auto ende = zeit::zeit_aus_iso(spanne["endDate"].text_or() + "T00:00:00Z"))
      bis = std::min(bis, *ende / zeit::tag_ms);
  const year_month_day beginn{sys_days(days(erster))};
  std::vector<int64_t> alle;
  for (year_month monat = beginn.year() / beginn.month(); alle.size() < anzahl;
       monat += months(jaehrlich ? 12 * schritt : schritt)) {
    std::vector<int64_t> passende;
    for (sys_days tag = monat / 1; tag <= sys_days(monat / last); tag += days(1))
      for (size_t i = 0; tage.is_list() && i < tage.size(); ++i)
        if (stelle(tagnamen, tage.at(i)) == weekday(tag).c_encoding())
          passende.push_back(tag.time_since_epoch().count());
    if (passende.empty()) return {};
    const int64_t tag =
        passende[std::min(stelle(wochen, muster["index"]).value_or(SIZE_MAX), passende.size() - 1)];
    if (tag > bis) break;
    if (tag >= erster) alle.push_back(tag);
  }
  return alle;
}

Json wiederholung_nach_json(const Wiederholung& wiederholung, const Datum& beginn, const Zeitzone& zone) {
  Json muster = Json::object(
      {{"type", taktnamen[static_cast<size_t>(wiederholung.takt)]}, {"interval", wiederholung.intervall}});
  if (wiederholung.takt == Takt::woechentlich) {
    std::array<bool, 7> gewaehlt{};
    for (const Wochentag tag : wiederholung.tage) gewaehlt[static_cast<size_t>(tag)] = true;
    if (wiederholung.tage.empty()) gewaehlt[beginn.wochentag] = true;
    Json tage = Json::list();
    for (size_t i = 0; i < tagnamen.size(); ++i)
      if (gewaehlt[i]) tage.push_back(tagnamen[i]);
    muster.set("daysOfWeek", std::move(tage));
    muster.set("firstDayOfWeek", tagnamen[static_cast<size_t>(wiederholung.wochenbeginn)]);
  }
  if (wiederholung.takt == Takt::monatlich || wiederholung.takt == Takt::jaehrlich)
    muster.set("dayOfMonth", beginn.tag);
  if (wiederholung.takt == Takt::jaehrlich) muster.set("month", beginn.monat);

  Json spanne = Json::object(
      {{"type", "noEnd"}, {"startDate", beginn.iso()}, {"recurrenceTimeZone", zone.windows_name()}});
  if (const auto* anzahl = std::get_if<uint32_t>(&wiederholung.ende)) {
    spanne.set("type", "numbered").set("numberOfOccurrences", *anzahl);
  } else if (const auto* bis = std::get_if<BisMs>(&wiederholung.ende)) {
    spanne.set("type", "endDate").set("endDate", zeit::iso_aus_zeit(bis->ms).substr(0, 10));
  }
  return Json::object({{"pattern", std::move(muster)}, {"range", std::move(spanne)}});
}

}  // namespace tamrek_graph
