#include "server/erzeugen_kalender.h"

#include "server/kalender.h"
#include "server/text.h"

namespace server {
namespace {

constexpr int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;
constexpr const char* here = "Europe/Berlin";

enum Weekday : unsigned { sunday = 1, monday = 2, tuesday = 4, wednesday = 8, thursday = 16, friday = 32 };
constexpr unsigned workdays = monday | tuesday | wednesday | thursday | friday;

struct Series {
  const char* title;
  unsigned weekdays;
  int every;  // weeks
  int begin, length;
  const char* place;
  std::vector<size_t> with = {};
  const char* text = "";
};

constexpr const char* dial_in =
    "Teilnahme am Rechner: https://treffen.nordlicht.example/r/48213\nTelefon: +49 40 5550 200, Kennung "
    "48213#";

// Every week has them. Times are minutes since midnight.
const Series series[] = {
    {"Wochenplanung Montage", monday, 1, 9 * 60 + 15, 45, "Halle 3", {4, 6}},
    {"Jour fixe Projektleitung",
     monday,
     1,
     10 * 60,
     60,
     "Besprechungsraum Alster",
     {0, 1, 4},
     "1. Stand der Projekte\n2. Engpässe in der Montage\n3. Verschiedenes"},
    {"Abstimmung Einkauf", monday, 1, 13 * 60, 30, "Videokonferenz", {3}, dial_in},
    {"Angebotsrunde", monday, 1, 14 * 60 + 30, 60, "Besprechungsraum Elbe", {1, 7}},
    {"Konstruktionsrunde Hafenkran 7", tuesday, 1, 9 * 60 + 30, 90, "Besprechungsraum Alster", {2, 5, 6}},
    {"Rücksprache Statik", tuesday, 1, 10 * 60, 30, "", {5}},
    {"Budgetrunde Seilwinde Nord", tuesday, 1, 10 * 60 + 30, 60, "Videokonferenz", {0, 3}, dial_in},
    {"Einzelgespräch Bernd", tuesday, 2, 13 * 60, 30, "", {0}},
    {"Terminplan Verladebrücke Rostock", tuesday, 1, 15 * 60, 60, "Videokonferenz", {1, 2, 4}, dial_in},
    {"Risikorunde", wednesday, 1, 9 * 60, 60, "Besprechungsraum Elbe", {0, 1}},
    {"Hafenbetriebe Elbe: offene Punkte", wednesday, 2, 10 * 60 + 30, 60, "Kundentelefonat", {1}},
    {"Fokuszeit: Angebote", wednesday, 1, 13 * 60, 150, ""},
    {"Einzelgespräch Eva", wednesday, 2, 16 * 60, 30, "", {3}},
    {"Lieferantengespräch Kugellager Kraus", thursday, 1, 10 * 60, 60, "Videokonferenz", {3}, dial_in},
    {"Qualitätszirkel", thursday, 1, 10 * 60 + 30, 90, "Besprechungsraum Alster", {4, 5, 6, 7}},
    {"Baustellenrunde Würzburg", thursday, 1, 14 * 60, 45, "Videokonferenz", {2, 6}, dial_in},
    {"Spanisch", thursday, 1, 18 * 60 + 30, 90, "Volkshochschule"},
    {"Reisekosten und Ablage", friday, 1, 10 * 60, 45, ""},
    {"Mittagessen mit Jonas", friday, 2, 12 * 60, 60, "Kantine"},
    {"Wochenabschluss", friday, 1, 13 * 60, 45, "Besprechungsraum Alster", {0, 1, 2, 3, 4}},
};

// Once, in the week that `now` lies in (week 0) or beside it. Monday is day 0.
struct Single {
  const char* title;
  int week, day, begin, length;
  const char* place;
  std::vector<size_t> with = {};
};
const Single singles[] = {
    {"Bewerbungsgespräch Montageleitung", 0, 0, 11 * 60, 60, "Besprechungsraum Elbe", {7}},
    {"Vorbereitung Lenkungskreis", 0, 0, 16 * 60, 45, "", {1}},
    {"Zahnarzt", 0, 1, 7 * 60 + 30, 45, "Dr. Özdemir"},
    {"Schulung Drahtseile prüfen", 0, 1, 13 * 60 + 30, 90, "Halle 2", {4, 6}},
    {"Rückruf Stadtwerke Lindau", 0, 2, 10 * 60, 15, ""},
    {"Probelauf Seilwinde", 0, 2, 10 * 60, 60, "Prüfstand", {2, 5}},
    {"Elternabend", 0, 2, 19 * 60, 90, "Schule am Wall"},
    {"Kranprobe mit Sachverständigem", 0, 3, 8 * 60, 120, "Kai 4", {4, 5}},
    {"Nachtumbau Förderband Süd", 0, 3, 22 * 60, 240, "Würzburg, Tor 2", {6}},
    {"Übergabe Halle 3", 0, 4, 11 * 60, 60, "Halle 3", {2}},
    {"Vertragsprüfung Wartung", 1, 1, 11 * 60 + 30, 60, "", {7}},
    {"Lenkungskreis Verladebrücke Rostock", 1, 2, 11 * 60, 120, "Rostock, Hafenhaus", {0, 1, 2}},
    {"Angebotsabgabe Portalkran", 1, 3, 16 * 60, 30, "", {1}},
    {"Abschlussgespräch Praktikum", -1, 2, 15 * 60 + 30, 45, "", {3}},
    {"Abnahme Förderband Nord", -1, 3, 13 * 60, 120, "Würzburg, Tor 2", {4, 6}},
};

class Calendar {
public:
  Calendar(Mailbox& into, int64_t now, const std::vector<Address>& colleagues)
      : box_(into),
        now_(now),
        colleagues_(colleagues),
        today_(to_local(now, here) / day * day),
        weekday_(static_cast<int>((today_ / day + 3) % 7)) {}

  // A time on the wall clock, by days from today or from this week's Monday.
  int64_t at(int days, int minutes) const { return from_local(today_ + days * day + minutes * minute, here); }
  int64_t in_week(int week, int days, int minutes) const { return at(7 * week + days - weekday_, minutes); }
  int from_monday(int days) const { return days - weekday_; }

  Item make(const std::string& title, int64_t start, int64_t end, const std::string& place = "",
            const std::vector<size_t>& with = {}) {
    Item item;
    item.subject = title;
    item.created_at = now_ - 70 * day;
    Event event;
    event.start = start;
    event.end = end;
    event.location = place;
    event.zone = here;
    event.uid = base64url(sha256(title + std::to_string(start)).substr(0, 18));
    event.organizer = me();
    static constexpr const char* answers[] = {"Accept", "Tentative", "Accept", "NoResponseReceived",
                                              "Decline"};
    for (const size_t who : with)
      event.attendees.push_back(
          {colleagues_[who], who % 3 != 2 ? "required" : "optional", answers[(who + title.size()) % 5]});
    item.data = std::move(event);
    return item;
  }

  Item whole_days(const std::string& title, int first, int count, const char* zone = here) {
    const int64_t from = today_ + first * day;
    Item item = make(title, from_local(from, zone), from_local(from + count * day, zone));
    item.as<Event>()->all_day = true;
    item.as<Event>()->zone = zone;
    return item;
  }

  Item repeated(Item item, Recurrence rule) const {
    Event& event = *item.as<Event>();
    rule.first_day = to_local(event.start, event.zone) / day;
    event.recurrence = rule;
    return item;
  }

  Item weekly(const Series& from) {
    int first = 0;
    while (!(from.weekdays >> (first + 1) & 1)) ++first;
    const int64_t start = in_week(-8, first, from.begin);
    Item item = make(from.title, start, start + from.length * minute, from.place, from.with);
    with_text(item, from.text);
    return repeated(
        std::move(item),
        {.pattern = Recurrence::Pattern::weekly, .interval = from.every, .weekdays = from.weekdays});
  }

  void with_text(Item& item, const std::string& text) {
    if (!text.empty()) box_.set_content(item, [&](Content& content) { content.text = text; });
  }

  Item& add(Item item) { return box_.add(std::move(item), box_.folder("calendar")->id); }

  // One date of a series at another time, and with another name.
  void move(Item& all, uint32_t number, std::string title, int64_t start, int64_t end) {
    Item moved = all;
    moved.subject = std::move(title);
    moved.as<Event>()->recurrence.reset();
    moved.as<Event>()->start = start;
    moved.as<Event>()->end = end;
    all.as<Event>()->exceptions[number] = std::make_shared<Item>(std::move(moved));
  }

  // Somebody else's meeting, as the owner has answered it.
  Item invited(Item item, size_t from, const char* response) {
    Event& event = *item.as<Event>();
    event.organizer = colleagues_[from];
    event.attendees = {{me(), "required", response},
                       {colleagues_[(from + 1) % colleagues_.size()], "optional", "Accept"}};
    event.response = response;
    return item;
  }

  // … with the mail that brought the news.
  void invitation(Item item, size_t from, Meeting kind, int64_t received) {
    item = invited(std::move(item), from, "NoResponseReceived");
    Event& event = *item.as<Event>();
    event.cancelled = kind == Meeting::cancellation;
    const char* prefix = kind == Meeting::cancellation ? "Abgesagt: "
                         : kind == Meeting::update     ? "Aktualisiert: "
                                                       : "";
    Item message = letter(colleagues_[from], {me()}, prefix + item.subject,
                          "Bitte gebt mir bis morgen Bescheid.", received);
    message.as<Mail>()->meeting = kind;
    message.as<Mail>()->event = std::make_shared<Event>(event);
    box_.add(std::move(message), box_.folder("inbox")->id);
    add(std::move(item));
  }

  int day_of_month(int days) const { return std::stoi(iso_time(today_ + days * day).substr(8, 2)); }
  int month(int days) const { return std::stoi(iso_time(today_ + days * day).substr(5, 2)); }

private:
  Address me() const { return {box_.address, box_.name}; }

  Mailbox& box_;
  const int64_t now_;
  const std::vector<Address>& colleagues_;
  const int64_t today_;  // local midnight, as if it were UTC
  const int weekday_;    // 0: Monday
};

}  // namespace

void fill_calendar(Mailbox& box, int64_t now, const std::vector<Address>& colleagues) {
  using Pattern = Recurrence::Pattern;
  Calendar into(box, now, colleagues);

  for (const Series& each : series) into.add(into.weekly(each));
  Item& daily = into.add(into.weekly(
      {"Kurzabstimmung Hafenkran 7", workdays, 1, 8 * 60 + 45, 15, "Videokonferenz", {2, 5}, dial_in}));
  daily.as<Event>()->deleted.insert(42);  // this week's Wednesday
  into.move(daily, 45, "Kurzabstimmung Hafenkran 7 (verschoben)", into.in_week(1, 0, 11 * 60),
            into.in_week(1, 0, 11 * 60 + 30));
  const int64_t month_end = into.in_week(-9, 0, 15 * 60);
  into.add(into.repeated(into.make("Monatsbericht abgeben", month_end, month_end + 30 * minute),
                         {.pattern = Pattern::relative_monthly, .weekdays = friday, .week = 5}));
  into.add(into.repeated(into.whole_days("Geburtstag Carla", 3, 1),
                         {.pattern = Pattern::yearly, .day = into.day_of_month(3), .month = into.month(3)}));

  for (const Single& each : singles) {
    const int64_t start = into.in_week(each.week, each.day, each.begin);
    into.add(into.make(each.title, start, start + each.length * minute, each.place, each.with));
  }
  into.add(
      into.make("Abnahme Förderband Süd", into.at(0, 14 * 60), into.at(0, 16 * 60), "Würzburg, Tor 2", {3}));
  into.add(into.make("Dienstreise Rotterdam", into.in_week(2, 1, 7 * 60), into.in_week(2, 3, 19 * 60),
                     "Rotterdam", {1}));

  into.add(into.whole_days("Homeoffice", into.from_monday(4), 1));
  into.add(into.whole_days("Vertretung für Bernd", into.from_monday(0), 3));
  into.add(into.whole_days("Fachmesse Fördertechnik", into.from_monday(8), 3));
  into.add(into.whole_days("Urlaub", into.from_monday(33), 12));
  // Written by a colleague abroad: the same day everywhere.
  into.add(into.invited(
      into.whole_days("Feiertag im Büro New York", into.from_monday(3), 1, "America/New_York"), 6, "Accept"));

  // Invitations in every state.
  const auto meeting = [&](const char* title, int days, int begin, int length, const char* place) {
    return into.make(title, into.at(days, begin), into.at(days, begin + length), place);
  };
  into.add(into.invited(meeting("Vorstellung neues Lager", 1, 15 * 60, 60, "Halle 2"), 1, "Accept"));
  into.add(into.invited(meeting("Arbeitskreis Normen", 2, 16 * 60, 90, "Videokonferenz"), 5, "Tentative"));
  into.add(into.invited(meeting("Fotoaktion Betriebszeitung", 1, 16 * 60 + 30, 30, "Foyer"), 7, "Decline"));
  into.invitation(meeting("Kostenrunde Verladebrücke Rostock", 2, 13 * 60, 60, "Besprechungsraum Elbe"), 0,
                  Meeting::request, now - 45 * minute);
  into.invitation(into.make("Sicherheitsunterweisung", into.in_week(1, 0, 9 * 60),
                            into.in_week(1, 0, 11 * 60), "Halle 3"),
                  4, Meeting::update, now - 3 * hour);
  into.invitation(meeting("Besuch der Stadtwerke Lindau", 4, 10 * 60, 180, "Lindau"), 6,
                  Meeting::cancellation, now - 9 * hour);
}

void fill_shared_calendar(Mailbox& box, int64_t now, const std::vector<Address>& colleagues) {
  Calendar into(box, now, colleagues);
  into.add(into.weekly({"Vertriebsrunde", tuesday, 1, 9 * 60, 60, "Besprechungsraum Elbe"}));
  into.add(into.weekly({"Durchsicht neuer Anfragen", monday | wednesday | friday, 1, 11 * 60, 30, ""}));
  const int64_t visit = into.in_week(0, 3, 13 * 60);
  into.add(into.make("Besuch Werft Emden", visit, visit + 3 * hour, "Empfang"));
  into.add(into.whole_days("Angebotsfrist Portalkran", into.from_monday(2), 1));
  into.add(into.whole_days("Messestand besetzt", into.from_monday(8), 3));
}

}  // namespace server
