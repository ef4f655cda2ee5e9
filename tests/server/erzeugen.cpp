#include "server/erzeugen.h"

#include <algorithm>
#include <random>

#include "server/dateien.h"
#include "server/erzeugen_ablage.h"
#include "server/erzeugen_kalender.h"
#include "server/erzeugen_texte.h"
#include "server/text.h"

namespace server {
namespace {

constexpr int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;

// The standard's distributions differ between libraries; this one gives the same mailbox everywhere.
class Dice {
public:
  explicit Dice(uint64_t seed) : engine_(seed * 0x9E3779B97F4A7C15 + 1) {}
  size_t upto(size_t count) { return engine_() % count; }
  bool one_in(size_t count) { return upto(count) == 0; }
  template <class T, size_t N>
  const T& of(const T (&list)[N]) {
    return list[upto(N)];
  }

private:
  std::mt19937_64 engine_;
};

// A thread and everything in it follows from its number.
struct Thread {
  const Topic& topic;
  Address partner;
  std::string company, subject, signature;
  std::map<std::string, std::string> words;
  size_t length;
  bool html, attached;

  std::string filled(std::string_view text) const {
    std::string out;
    while (!text.empty()) {
      const size_t open = text.find('{');
      out += text.substr(0, open);
      if (open == text.npos) break;
      const size_t close = text.find('}', open);
      out += words.at(std::string(text.substr(open + 1, close - open - 1)));
      text.remove_prefix(close + 1);
    }
    return out;
  }
};

std::string domain_of(const Filling& filling) {
  return filling.address.substr(filling.address.find('@') + 1);
}

Thread thread(const Filling& filling, uint64_t number) {
  Dice dice(filling.seed * 1'000'003 + number);
  const Topic& topic = dice.of(topics);
  const auto& company = dice.of(companies);
  const auto& colleague = dice.of(colleagues);
  Thread made{.topic = topic,
              .partner = {},
              .company = std::string(company[0]),
              .subject = {},
              .signature = {},
              .words = {},
              .length = 1,
              .html = true,
              .attached = false};
  if (topic.outside) {
    const std::string_view first = dice.of(first_names), last = dice.of(last_names);
    made.partner = {"kontakt" + std::to_string(dice.upto(30) + 1) + "@" + std::string(company[1]),
                    std::string(first) + " " + std::string(last)};
  } else {
    made.partner = {std::string(colleague[1]) + "@" + domain_of(filling), std::string(colleague[0])};
  }
  const std::string date = iso_time(filling.now + static_cast<int64_t>(dice.upto(60)) * day);
  made.words = {
      {"firma", std::string(dice.of(companies)[0])},
      {"projekt", std::string(dice.of(projects))},
      {"nr", std::to_string(20'000 + dice.upto(70'000))},
      {"betrag", std::to_string(1 + dice.upto(98)) + "." + std::to_string(100 + dice.upto(900)) + ",50 €"},
      {"datum", date.substr(8, 2) + "." + date.substr(5, 2) + "." + date.substr(0, 4)},
      {"tag", std::string(dice.of(week_days))},
      {"ort", std::string(dice.of(places))},
      {"kollege", std::string(dice.of(colleagues)[0])},
      {"zahl", std::to_string(2 + dice.upto(11))}};
  made.subject = made.filled(dice.of(topic.subjects));
  made.length = topic.replies[0].empty() || dice.one_in(2) ? 1 : 1 + dice.upto(5);
  made.html = !dice.one_in(4);
  made.attached = topic.attached != Attached::nothing && !dice.one_in(3);
  return made;
}

const std::shared_ptr<const std::string>& logo() {
  static const auto made = std::make_shared<const std::string>(png(160, 36, 0x1F6F78));
  return made;
}

File attachment(const Thread& from) {
  const std::vector<std::string> lines = {from.company,
                                          "",
                                          from.subject,
                                          "",
                                          from.filled(from.topic.sentences[0]),
                                          from.filled(from.topic.sentences[4])};
  const auto file = [&](const char* type, std::string data) {
    return File{.name = from.filled(from.topic.file),
                .type = type,
                .content_id = {},
                .data = std::make_shared<const std::string>(std::move(data))};
  };
  switch (from.topic.attached) {
    case Attached::pdf:
      return file("application/pdf", pdf(lines));
    case Attached::docx:
      return file("application/vnd.openxmlformats-officedocument.wordprocessingml.document", docx(lines));
    case Attached::xlsx:
      return file("application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
                  xlsx("Bohrungen", {{"Teil", "Soll in mm", "Ist in mm"},
                                     {"Lagerschale links", "42.00", "42.08"},
                                     {"Lagerschale rechts", "42.00", "42.01"}}));
    case Attached::png:
      return file("image/png", png(320, 200, 0xB5651D));
    default: {
      std::string text;
      for (const std::string& line : lines) text += line + "\r\n";
      return file("text/plain", text);
    }
  }
}

// The own words of one mail in a thread, paragraph by paragraph.
std::vector<std::string> paragraphs(const Filling& filling, const Thread& from, uint64_t number,
                                    size_t index) {
  Dice dice(number * 64 + index + 17);
  const bool own = index % 2 == 1;
  const std::string greeted = own ? from.partner.name : filling.name;
  std::vector<std::string> text = {from.topic.outside
                                       ? "Guten Tag " + greeted + ","
                                       : "Hallo " + greeted.substr(0, greeted.find(' ')) + ","};
  if (index > 0) {
    text.push_back(from.filled(dice.of(from.topic.replies)));
  } else {
    for (size_t i = 0; i < 6; i += 2) {
      std::string paragraph = from.filled(from.topic.sentences[i]);
      if (!dice.one_in(3)) paragraph += " " + from.filled(from.topic.sentences[i + 1]);
      text.push_back(std::move(paragraph));
    }
  }
  text.push_back(from.topic.outside ? "Mit freundlichen Grüßen" : "Viele Grüße");
  text.push_back(own ? filling.name : from.partner.name);
  return text;
}

std::shared_ptr<const Content> content(const Filling& filling, uint64_t seed) {
  const uint64_t number = seed >> 4;
  const size_t index = seed & 15;
  const Thread from = thread(filling, number);
  auto made = std::make_shared<Content>();
  std::string text, html;
  for (size_t at = index + 1; at-- > 0;) {  // the newest first, the older ones quoted below
    const bool own = at % 2 == 1;
    if (at != index) {
      const std::string line = (own ? filling.name : from.partner.name) + " schrieb:";
      text += "\n" + line + "\n";
      html += "<blockquote style=\"border-left:2px solid #999;margin-left:0;padding-left:1em\"><p>" +
              escaped(line) + "</p>";
    }
    for (const std::string& paragraph : paragraphs(filling, from, number, at)) {
      text += std::string(2 * (index - at), '>') + paragraph + "\n\n";
      html += "<p>" + escaped(paragraph) + "</p>";
    }
    if (at == index && from.html && from.topic.outside != own)
      html += "<p><img src=\"cid:logo@nordlicht\" alt=\"Logo\" width=\"160\" height=\"36\"></p>";
  }
  for (size_t i = 0; i < index; ++i) html += "</blockquote>";
  if (from.html) {
    made->html =
        "<html><head><meta charset=\"utf-8\"></head><body "
        "style=\"font-family:Calibri,sans-serif;font-size:11pt\">" +
        html + "</body></html>";
    if (html.find("cid:logo") != std::string::npos)
      made->files.push_back({.name = "logo.png",
                             .type = "image/png",
                             .content_id = "logo@nordlicht",
                             .data = logo(),
                             .is_inline = true});
  } else {
    made->text = text;
  }
  if (index == 0 && from.attached) made->files.push_back(attachment(from));
  return made;
}

class Filler {
public:
  Filler(Site& at, const Filling& with, Mailbox& into)
      : site(at), filling(with), box(into), domain(domain_of(with)) {}

  Id folder(const std::string& path, const char* folder_class = "IPF.Note",
            const char* below = "msgfolderroot") {
    Id parent = box.folder(below)->id;
    for (const std::string& name : split(path, '/')) {
      const auto siblings = box.folders_below(parent, false);
      const auto found = std::ranges::find(siblings, name, &Folder::name);
      parent = found == siblings.end() ? box.add_folder(name, parent, folder_class).id : (*found)->id;
    }
    return parent;
  }

  void mails() {
    const Id inbox = box.folder("inbox")->id, sent = box.folder("sentitems")->id;
    Dice dice(filling.seed + 99);
    int64_t time = filling.now - 20 * minute;
    // Newest first, as the servers list a mailbox when somebody asks for the first time.
    for (size_t made = 0, number = 1; made < filling.messages; ++number) {
      const Thread from = thread(filling, number);
      for (size_t index = from.length; index-- > 0 && made < filling.messages; ++made) {
        const bool own = index % 2 == 1;
        const bool old = made > 150;
        Item item = letter(own ? me() : from.partner, {own ? from.partner : me()},
                           (index ? "AW: " : "") + from.subject, "", time);
        item.content = nullptr;
        item.seed = number << 4 | index;
        Mail& mail = *item.as<Mail>();
        mail.read = own || made > 25 || dice.one_in(3);
        if (!from.topic.outside && dice.one_in(4))
          mail.cc.push_back(colleague(dice.upto(std::size(colleagues))));
        if (!own && dice.one_in(25)) item.properties = {{"0x1090", "2"}, {"0x1095", "6"}};
        if (!own && index + 1 < from.length) item.properties["0x1081"] = "102";
        if (dice.one_in(15)) item.categories = {dice.one_in(2) ? "Wichtig" : "Nachfassen"};
        Id target = own ? sent : inbox;
        if (!own && old && *from.topic.folder)
          target = made > 350 ? folder("Archiv/" + iso_time(time).substr(0, 4)) : folder(from.topic.folder);
        box.add(std::move(item), target);
        // Dense in the last weeks, then ever wider apart, but never before the last ten years.
        const int64_t gap =
            made < 150 ? 3 * hour
                       : std::min<int64_t>(12 * hour, 3000 * day / static_cast<int64_t>(filling.messages));
        time -= gap / 4 + static_cast<int64_t>(dice.upto(gap));
      }
    }
  }

  // Mails with something that a client must get right.
  void special_mails() {
    const auto add = [&](Item item, const char* into = "inbox") -> Item& {
      return box.add(std::move(item), folder_id(into));
    };
    const auto with_html = [&](Item item, std::string html) {
      box.set_content(item, [&](Content& content) { content.html = std::move(html), content.text.clear(); });
      return item;
    };
    add(letter(colleague(0), {me()},
               "Bitte bis Freitag: Freigabe der Prüfprotokolle für die Verladebrücke Rostock einschließlich "
               "der nachgereichten "
               "Messwerte vom Hauptträger, der Seilrollenprüfung und der Stellungnahme des Sachverständigen "
               "(überarbeitete Fassung 3b)",
               "Hallo Anna,\n\nkannst du bitte bis Freitag, 12 Uhr, die Prüfprotokolle freigeben? Ohne deine "
               "Freigabe dürfen wir nicht ausliefern.\n\nDanke!\nBernd",
               filling.now - 12 * minute));
    Item everybody = letter(colleague(3), {me()}, "Sommerfest: wer bringt was mit?",
                            "Hallo zusammen,\n\nbitte tragt euch in die Liste ein. 🎉 Salate, Kuchen und "
                            "Getränke fehlen noch.\n\nEva",
                            filling.now - 95 * minute);
    for (int i = 0; i < 60; ++i) {
      const std::string name = std::string(first_names[i % std::size(first_names)]) + " " +
                               std::string(last_names[i * 7 % std::size(last_names)]);
      (i % 3 ? everybody.as<Mail>()->to : everybody.as<Mail>()->cc)
          .push_back({"mitarbeiter" + std::to_string(i) + "@" + domain, name});
    }
    add(std::move(everybody));
    add(letter({"post@unbekannt.example", ""}, {me()}, "", "Kein Betreff, kein Absendername.",
               filling.now - 5 * hour));
    add(with_html(
        letter({"aktuell@technikpraxis.example", "Technik & Praxis"}, {me()},
               "Fördertechnik aktuell: die Themen der Woche", "", filling.now - 7 * hour),
        "<html><head><style>td{padding:12px}.k{color:#fff;background:#1f6f78}</style></head><body><table "
        "width=\"600\" align=\"center\">"
        "<tr><td class=\"k\"><h1>Fördertechnik aktuell</h1></td></tr><tr><td><h2>Neue Normen für "
        "Krananlagen</h2><p>Was Betreiber jetzt wissen müssen.</p>"
        "<a href=\"https://technikpraxis.example/normen\">Weiterlesen</a><img "
        "src=\"https://technikpraxis.example/zaehler.gif\" width=\"1\" height=\"1\">"
        "</td></tr><tr><td><h2>Drahtseile richtig prüfen</h2><ul><li>Sichtprüfung</li><li>Durchmesser "
        "messen</li><li>Drahtbrüche zählen</li></ul></td></tr>"
        "</table><script>document.title='nein'</script></body></html>"));
    Item forwarded = letter(colleague(1), {me()}, "WG: Beschwerde Stadtwerke Lindau",
                            "Hallo Anna,\n\nzur Kenntnis. Kannst du dich darum kümmern?\n\nCarla",
                            filling.now - 26 * hour);
    box.set_content(forwarded, [&](Content& content) {
      content.files.push_back(
          {.name = "Beschwerde",
           .type = "message/rfc822",
           .content_id = {},
           .data = std::make_shared<const std::string>(
               "From: Leitwarte <leitwarte@stadtwerke-lindau.example>\r\nTo: Service <service@" + domain +
               ">\r\nSubject: Beschwerde\r\n"
               "Date: Mon, 02 Mar 2026 08:00:00 +0100\r\nContent-Type: text/plain; "
               "charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n"
               "Der Techniker kam vier Stunden zu spät. Wir bitten um eine Erklärung.\r\n"),
           .is_inline = false,
           .is_message = true});
      content.files.push_back(
          {.name = "Übersicht der Einsätze (März).txt",
           .type = "text/plain",
           .content_id = {},
           .data = std::make_shared<const std::string>("Einsatz;Ankunft\r\nLindau;12:05\r\n")});
    });
    add(std::move(forwarded));
    add(with_html(letter({"sicherheit@konto-pruefung.example", "Kontosicherheit"}, {me()},
                         "Dringend!! Ihr Konto wird gesperrt", "", filling.now - 30 * hour),
                  "<p>Sehr geehrter Kunde, bestätigen Sie <a "
                  "href=\"http://konto-pruefung.example/x\">https://ihre-bank.example</a> Ihre Daten.</p>"),
        "junkemail");
    Item draft = letter(me(), {{"kontakt3@hafenbetriebe.example", "Jürgen Weiß"}},
                        "Angebot Portalkran: überarbeitete Fassung", "Guten Tag Herr Weiß,\n\nanbei ",
                        filling.now - 2 * hour);
    draft.as<Mail>()->draft = draft.as<Mail>()->read = true;
    add(std::move(draft), "drafts");
    for (int i = 0; i < 6; ++i) {
      Item gone = letter(colleague(i), {me()}, "Erledigt: " + std::string(projects[i % std::size(projects)]),
                         "Kann weg.", filling.now - (i + 3) * day);
      gone.as<Mail>()->read = true;
      add(std::move(gone), "deleteditems");
    }
  }

  void shared() {
    Mailbox& sales = site.add_mailbox("vertrieb@" + domain, "Vertrieb", filling.password);
    site.grant(filling.address, sales.address);
    for (size_t i = 0; i < 25; ++i) {
      const Thread from = thread(filling, 1'000'000 + i);
      Item item =
          letter(from.partner, {{sales.address, sales.name}}, "Anfrage: " + from.subject,
                 from.filled(from.topic.sentences[2]), filling.now - static_cast<int64_t>(i) * 9 * hour);
      item.as<Mail>()->read = i > 4;
      sales.add(std::move(item), sales.folder("inbox")->id);
    }
  }

  void rules() {
    box.rules.push_back({.id = "UmVnZWwx",
                         .name = "Newsletter ablegen",
                         .enabled = true,
                         .from = {"aktuell@technikpraxis.example"},
                         .move_to = folder("Newsletter"),
                         .priority = 1});
    box.out_of_office.internal = "Ich bin nicht im Haus. In dringenden Fällen hilft Bernd Jäger weiter.";
  }

  Address me() const { return {filling.address, filling.name}; }
  Address colleague(size_t which) const {
    const auto& [name, mail] = colleagues[which % std::size(colleagues)];
    return {std::string(mail) + "@" + domain, std::string(name)};
  }
  Id folder_id(const char* known) { return box.folder(known)->id; }

private:
  Site& site;
  const Filling& filling;
  Mailbox& box;
  const std::string domain;
};

}  // namespace

Mailbox& fill(Site& site, const Filling& wanted) {
  const auto guard = site.lock();
  Filling filling = wanted;
  if (!filling.now) filling.now = now_ms();
  Mailbox& box = site.add_mailbox(filling.address, filling.name, filling.password);
  box.quiet = true;
  box.generator = [filling](uint64_t seed) { return content(filling, seed); };
  Filler filler(site, filling, box);
  for (const Topic& topic : topics)
    if (*topic.folder) filler.folder(topic.folder);
  for (const char* more : {"Archiv", "Kunden/Hafenbetriebe/Abgeschlossen", "Projekte/Verladebrücke Rostock",
                           "Projekte/Verladebrücke Rostock/Prüfberichte"})
    filler.folder(more);
  box.folder(filler.folder("Archiv"))->known_as = "archive";
  filler.special_mails();
  filler.mails();
  std::vector<Address> everybody;
  for (size_t i = 0; i < std::size(colleagues); ++i) everybody.push_back(filler.colleague(i));
  fill_contacts(box, filling.now, everybody, filling.contacts);
  fill_tasks(box, filling.now);
  fill_notes(box, filling.now);
  filler.rules();
  filler.shared();
  fill_calendar(box, filling.now, everybody);
  fill_shared_calendar(*site.mailbox("vertrieb@" + domain_of(filling)), filling.now, everybody);
  for (size_t i = 0; i < 3; ++i)
    site.add_mailbox(filler.colleague(i).email, filler.colleague(i).name, filling.password);
  // The same mailbox each time, so no random message ids either.
  for (const Folder* folder : box.folders_below(box.folder("msgfolderroot")->id, true))
    for (const auto& [at, id] : folder->items)
      if (Mail* mail = box.item(id)->as<Mail>())
        mail->message_id = "<" + std::to_string(id) + "@nordlicht.example>";
  box.quiet = false;
  return box;
}

}  // namespace server
