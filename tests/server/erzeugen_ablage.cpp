#include "server/erzeugen_ablage.h"

#include "server/dateien.h"
#include "server/erzeugen_texte.h"
#include "server/kalender.h"

namespace server {
namespace {

constexpr int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;

template <size_t N>
std::string pick(const std::string_view (&list)[N], size_t number) {
  return std::string(list[number % N]);
}

std::map<std::string, std::string> address(std::string street, size_t number, std::string city) {
  return {{"Street", std::move(street)},
          {"PostalCode", std::to_string(20'000 + number * 37 % 70'000)},
          {"City", std::move(city)},
          {"CountryOrRegion", "Deutschland"}};
}

Contact partner(size_t number) {
  const auto& company = companies[number % std::size(companies)];
  const std::string first = pick(first_names, number * 7), last = pick(last_names, number * 5 + number / 24);
  const std::string digits = std::to_string(1000 + number);
  Contact contact;
  contact.fields = {{"DisplayName", first + " " + last},
                    {"FileAs", last + ", " + first},
                    {"GivenName", first},
                    {"Surname", last},
                    {"CompanyName", std::string(company[0])}};
  contact.emails["EmailAddress1"] = "kontakt" + std::to_string(number) + "@" + std::string(company[1]);
  contact.phones["BusinessPhone"] = "+49 40 555 " + digits;
  if (number % 2) contact.phones["MobilePhone"] = "+49 171 555 " + digits;
  if (number % 5 == 0) contact.emails["EmailAddress2"] = "privat" + std::to_string(number) + "@post.example";
  if (number % 3 == 0)
    contact.addresses["Business"] =
        address("Hafenstraße " + std::to_string(number + 1), number, pick(places, number));
  if (number % 11 == 0) contact.photo = png(48, 48, 0x884422);
  return contact;
}

Contact complete() {
  Contact contact;
  contact.fields = {{"DisplayName", "Dr. Katharina von der Heide-Brückenmeier"},
                    {"FileAs", "von der Heide-Brückenmeier, Katharina"},
                    {"GivenName", "Katharina"},
                    {"Surname", "von der Heide-Brückenmeier"},
                    {"CompanyName", "Sachverständigenbüro für Krananlagen und Fördertechnik Heide & Partner"},
                    {"Department", "Prüfstelle Nord"},
                    {"JobTitle", "Sachverständige"},
                    {"OfficeLocation", "Hamburg, Raum 12"},
                    {"Birthday", "1979-05-14T00:00:00Z"}};
  contact.emails = {{"EmailAddress1", "k.heide@heide-partner.example"},
                    {"EmailAddress2", "pruefstelle@heide-partner.example"},
                    {"EmailAddress3", "katharina@post.example"}};
  contact.phones = {{"BusinessPhone", "+49 40 5554 100"},
                    {"MobilePhone", "+49 171 5554 101"},
                    {"HomePhone", "+49 4102 5554 102"}};
  contact.addresses = {{"Business", address("Am Sandtorkai 50, Aufgang C", 11, "Hamburg")},
                       {"Home", address("Lindenweg 3", 70, "Ahrensburg")}};
  contact.photo = png(48, 48, 0x226688);
  return contact;
}

struct Todo {
  const char* title;
  std::optional<int> due;  // days from today
  const char* status = "NotStarted";
  bool on_site = false;
};

const Todo todos[] = {
    {"Prüfprotokolle Rostock freigeben", 0},
    {"Angebot Portalkran überarbeiten", -2},
    {"Reisekosten März abrechnen", -9},
    {"Ersatzteilliste Förderband prüfen", 1, "InProgress"},
    {"Statik Halle 3 unterschreiben", 0},
    {"Rückruf Hafenbetriebe Elbe", -1},
    {"Vertretungsplan Sommer abstimmen", 3},
    {"Wartungsvertrag Stadtwerke Lindau verlängern und die neuen Preise mit dem Einkauf abstimmen", 6},
    {"Schulung Drahtseile buchen", 12},
    {"Monatsbericht schreiben", 20},
    {"Lager bei Kugellager Kraus nachbestellen", 45},
    {"Zeichnungen an den Sachverständigen schicken", 400},
    {"Bücher zurückgeben", std::nullopt},
    {"Idee: Fernwartung für alte Krane", std::nullopt, "InProgress"},
    {"Bauwagen umsetzen lassen", 2, "NotStarted", true},
    {"Strom für den Kran anmelden", -4, "InProgress", true},
    {"Zufahrt mit der Gemeinde klären", std::nullopt, "NotStarted", true},
    {"Fundament abnehmen", -12, "Completed", true},
    {"Container bestellen", -20, "Completed", true},
    {"Einladung zum Sommerfest beantworten", -3, "Completed"},
    {"Urlaub eintragen", std::nullopt, "Completed"},
};

struct Text {
  const char *title, *text, *html;
  int64_t age;
  bool meeting = false;
};

const Text texts[] = {
    {"Drehmomente", "M12: 86 Nm\nM16: 210 Nm\nM20: 410 Nm", "", 3 * hour},
    {"Gespräch mit Herrn Weiß", "",
     "<html><body><p><b>Hafenbetriebe Elbe</b>, Telefonat</p><ul><li>will bis Monatsende entscheiden</li>"
     "<li>Preis ist <i>zweitrangig</i>, <span style=\"color:#b3261e\">Lieferzeit zählt</span></li></ul>"
     "<p>Nächster Schritt: <a href=\"https://hafenbetriebe.example/vergabe\">Unterlagen zur Vergabe</a></p>"
     "</body></html>",
     26 * hour, true},
    {"Ideen für die Messe", "",
     "<html><body><ol><li>Modell des Hafenkrans</li><li>Kurzfilm</li><li>Kaffee!</li></ol></body></html>",
     4 * day},
    {"Maße Halle 3", "",
     "<html><body><p>Gemessen am Tor:</p><table border=\"1\"><tr><th>Feld</th><th>Breite</th></tr>"
     "<tr><td>A</td><td>6,20 m</td></tr><tr><td>B</td><td>5,85 m</td></tr></table></body></html>",
     9 * day},
    {"Zugang Baustelle", "Tor 2, Anmeldung beim Pförtner. Helm mitbringen.", "", 15 * day},
    {"", "Schlüssel liegt bei Frau Lorenz", "", 22 * day},
    {"Fragen an die Statikerin",
     "Trägt die Bodenplatte 12 t je Feld? Was ist mit dem Kranbahnträger?\n\nUnd wer prüft die Anker?", "",
     40 * day, true},
};

}  // namespace

void fill_contacts(Mailbox& box, int64_t now, const std::vector<Address>& colleagues, size_t count) {
  const Id standard = box.folder("contacts")->id;
  const Id suppliers = box.add_folder("Lieferanten", standard, "IPF.Contact").id;
  const auto add = [&](Contact contact, Id into) {
    Item item;
    item.created_at = now - 300 * day;
    item.data = std::move(contact);
    box.add(std::move(item), into);
  };
  add(complete(), standard);
  add({.fields = {{"CompanyName", "Leitwarte Stadtwerke Lindau"}},
       .emails = {},
       .phones = {{"BusinessPhone", "+49 8382 555 0"}},
       .addresses = {},
       .photo = {}},
      standard);
  for (const Address& who : colleagues)
    add({.fields = {{"DisplayName", who.name},
                    {"FileAs", who.name},
                    {"CompanyName", "Nordlicht Maschinenbau GmbH"}},
         .emails = {{"EmailAddress1", who.email}},
         .phones = {{"BusinessPhone", "+49 40 5550 " + std::to_string(200 + who.name.size())}},
         .addresses = {},
         .photo = {}},
        standard);
  for (size_t i = colleagues.size() + 2; i < count; ++i) add(partner(i), i % 5 == 4 ? suppliers : standard);
}

void fill_tasks(Mailbox& box, int64_t now) {
  const int64_t today = to_local(now, "Europe/Berlin") / day;
  const Id standard = box.folder("tasks")->id;
  const Id site = box.add_folder("Baustelle Würzburg", standard, "IPF.Task").id;
  for (const Todo& todo : todos) {
    Item item;
    item.subject = todo.title;
    item.created_at = now - 30 * day;
    Task task;
    task.status = todo.status;
    if (todo.due) task.due = (today + *todo.due) * day;
    if (task.status == "Completed") task.completed = now - day;
    item.data = task;
    box.add(std::move(item), todo.on_site ? site : standard);
  }
}

void fill_notes(Mailbox& box, int64_t now) {
  const Id standard = box.folder("notes")->id;
  const Id meetings = box.add_folder("Besprechungen", standard, "IPF.StickyNote").id;
  for (const Text& text : texts) {
    Item item;
    item.subject = text.title;
    item.created_at = now - text.age;
    item.data = Note{};
    box.set_content(item, [&](Content& content) { content.text = text.text, content.html = text.html; });
    box.add(std::move(item), text.meeting ? meetings : standard);
  }
}

}  // namespace server
