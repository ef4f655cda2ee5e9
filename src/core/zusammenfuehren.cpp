#include "core/zusammenfuehren.h"

#include <algorithm>
#include <utility>

#include "base/unicode.h"
#include "core/einzeltermin.h"
#include "core/textabgleich.h"
#include "core/texte.h"
#include "core/wiederholung.h"

namespace tamrek_core {

namespace {

template <class T>
void uebernehmen(const T& vorher, const T& neu, T& jetzt) {
  if (neu != vorher) jetzt = neu;
}
template <class T>
void text_uebernehmen(const T& vorher, const T& neu, T& jetzt) {
  if (!gleicher_text(jetzt, neu)) uebernehmen(vorher, neu, jetzt);
}

void uebernehmen(const std::vector<std::string>& vorher, const std::vector<std::string>& neu,
                 std::vector<std::string>& jetzt) {
  jetzt = zusammengefuehrt(vorher, neu, std::move(jetzt));
}

// Forms and providers name the weekdays in an order of their own.
std::optional<Wiederholung> regel(const CalendarEvent& termin) {
  auto diese = Wiederholung::aus_rrule(termin.wiederholung.value_or(""));
  if (diese) std::ranges::sort(diese->tage);
  return diese;
}

// How a series repeats, and how long it goes on, are two statements. The first one is made for its first day.
void regel_uebernehmen(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent& jetzt) {
  const auto takt = [](Wiederholung jede) {
    jede.ende = {};
    return jede.rrule();
  };
  const auto davor = regel(vorher), hier = regel(neu), dort = regel(jetzt);
  const bool im_selben_takt = davor && hier && takt(*davor) == takt(*hier);
  jetzt.wiederholung = neu.wiederholung;
  if (davor && hier && dort && (im_selben_takt || hier->ende == davor->ende)) {
    Wiederholung beide = im_selben_takt ? *dort : *hier;
    beide.ende = im_selben_takt ? hier->ende : dort->ende;
    jetzt.wiederholung = beide.rrule();
  }
  const Zeitzone uhr(jetzt.ganztaegig ? "Etc/UTC" : "");
  if (!im_selben_takt && uhr.datum(jetzt.beginn_ms).iso() != uhr.datum(vorher.beginn_ms).iso())
    wann(jetzt) = wann(neu);
}

std::string nummernart(const Contact& kontakt, const std::string& nummer) {
  const auto stelle = std::ranges::find(kontakt.phones, nummer) - kontakt.phones.begin();
  const std::vector<std::string> arten = kontakt.nummernarten();
  return std::cmp_less(stelle, arten.size()) ? arten[static_cast<size_t>(stelle)] : "";
}

// Who names no kinds, or only puts the numbers into another order, means their places: the provider goes by
// the order then.
bool nennt_arten(const Contact& vorher, const Contact& neu) {
  std::vector<std::string> davor, danach;
  bool andere = false;
  for (const std::string& nummer : neu.phones) {
    const std::string art = nummernart(neu, nummer);
    andere = andere || (!art.empty() && art != nummernart(vorher, nummer));
    if (std::ranges::find(vorher.phones, nummer) != vorher.phones.end()) danach.push_back(nummer);
  }
  for (const std::string& nummer : vorher.phones)
    if (std::ranges::find(danach, nummer) != danach.end()) davor.push_back(nummer);
  const std::vector<std::string> arten = neu.nummernarten();
  return !std::ranges::all_of(arten, &std::string::empty) && (andere || davor == danach);
}

void arten_uebernehmen(const Contact& vorher, const Contact& neu, const Contact& dort, Contact& jetzt) {
  std::vector<std::string> arten;
  const bool genannt = nennt_arten(vorher, neu);
  for (const std::string& nummer : jetzt.phones) {
    const std::string art = nummernart(neu, nummer), hier = nummernart(dort, nummer);
    arten.push_back(!genannt                                                              ? ""
                    : hier.empty() || (!art.empty() && art != nummernart(vorher, nummer)) ? art
                                                                                          : hier);
  }
  jetzt.set_nummernarten(arten);
}

std::string text_von(const Note& notiz) {
  return notiz.html.empty() ? notiz.body : text_aus_html(notiz.html);
}

// The words alone: every server sets its own spaces and elements around them.
std::string worte(const Note& notiz) {
  return base::replace_all(base::collapse_space(text_von(notiz)), " ", "");
}

constexpr std::string Anschrift::*anschriftsteile[] = {&Anschrift::strasse, &Anschrift::plz, &Anschrift::ort,
                                                       &Anschrift::region, &Anschrift::land};
constexpr std::string_view anschriftsnamen[] = {"geschäftliche Anschrift", "private Anschrift",
                                                "weitere Anschrift"};

std::string in_einer_zeile(const Anschrift& anschrift) {
  std::vector<std::string> teile;
  for (const std::string& teil :
       {anschrift.strasse, std::string(base::trim(anschrift.plz + " " + anschrift.ort)), anschrift.region,
        anschrift.land})
    if (!base::blank(teil)) teile.push_back(teil);
  return base::join(teile, ", ");
}

// Where the user has left the weekday to the first date, the provider names it.
bool gleiche_regel(const CalendarEvent& eine, const CalendarEvent& andere) {
  auto a = regel(eine), b = regel(andere);
  if (!a || !b) return eine.wiederholung == andere.wiederholung;
  if (eine.beginn_ms == andere.beginn_ms && (a->tage.empty() || b->tage.empty())) a->tage = b->tage = {};
  return a == b;
}

}  // namespace

std::vector<std::string> zusammengefuehrt(const std::vector<std::string>& vorher,
                                          const std::vector<std::string>& neu,
                                          std::vector<std::string> jetzt) {
  if (std::ranges::is_permutation(jetzt, vorher)) return neu;
  const auto in = [](const std::vector<std::string>& liste, const std::string& wert) {
    return std::ranges::find(liste, wert) != liste.end();
  };
  // What stands in the place of another one takes that place there, too: the first address is the main one.
  for (size_t i = 0; i < std::min(vorher.size(), neu.size()); ++i)
    if (!in(neu, vorher[i]) && !in(vorher, neu[i]) && !in(jetzt, neu[i]))
      std::ranges::replace(jetzt, vorher[i], neu[i]);
  std::erase_if(jetzt, [&](const std::string& wert) { return in(vorher, wert) && !in(neu, wert); });
  for (const std::string& wert : neu)
    if (!in(vorher, wert) && !in(jetzt, wert)) jetzt.push_back(wert);
  return jetzt;
}

bool eingeladen(const CalendarEvent& termin, const Address& gast) {
  return std::ranges::any_of(
      termin.teilnehmer, [&](const Address& a) { return base::lower(a.email) == base::lower(gast.email); });
}

void gaeste_uebernehmen(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent& jetzt) {
  std::erase_if(jetzt.teilnehmer,
                [&](const Address& gast) { return eingeladen(vorher, gast) && !eingeladen(neu, gast); });
  for (const Address& gast : neu.teilnehmer)
    if (!eingeladen(vorher, gast) && !eingeladen(jetzt, gast)) jetzt.teilnehmer.push_back(gast);
}

CalendarEvent zusammengefuehrt(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent jetzt) {
  jetzt.fassung.clear();  // nobody has this one yet
  gaeste_uebernehmen(vorher, neu, jetzt);
  text_uebernehmen(vorher.titel, neu.titel, jetzt.titel);
  if (!gleicher_text(vorher.ort, neu.ort)) text_uebernehmen(vorher.ort, neu.ort, jetzt.ort);
  const bool regel_steht = gleiche_regel(jetzt, neu);
  zeit_uebernehmen(vorher, neu, jetzt);
  if (neu.wiederholung != vorher.wiederholung && !regel_steht) regel_uebernehmen(vorher, neu, jetzt);
  if (neu.html != vorher.html) {  // a text with a form of its own, as another date has it
    jetzt.nachricht = neu.nachricht;
    jetzt.html = neu.html;
  } else if (neu.nachricht && !gleicher_text(vorher.nachricht, neu.nachricht) &&
             !gleicher_text(jetzt.nachricht, neu.nachricht)) {
    jetzt.nachricht =
        nachgetragen(vorher.nachricht.value_or(""), *neu.nachricht, jetzt.nachricht.value_or(""));
    if (!jetzt.html.empty())
      jetzt.html = base::blank(*jetzt.nachricht) ? "" : html_mit_text(jetzt.html, *jetzt.nachricht);
  }
  return jetzt;
}

Contact zusammengefuehrt(const Contact& vorher, const Contact& neu, Contact jetzt) {
  text_uebernehmen(vorher.display_name, neu.display_name, jetzt.display_name);
  uebernehmen(vorher.emails, neu.emails, jetzt.emails);
  const Contact dort = jetzt;
  uebernehmen(vorher.phones, neu.phones, jetzt.phones);
  arten_uebernehmen(vorher, neu, dort, jetzt);
  text_uebernehmen(vorher.organization, neu.organization, jetzt.organization);
  uebernehmen(vorher.address, neu.address, jetzt.address);
  return jetzt;
}

std::optional<Anschrift> gezeigte(const Anschriften& alle) {
  const auto* erste = std::ranges::find_if_not(alle, &Anschrift::ist_leer);
  return erste == alle.end() ? std::nullopt : std::optional(*erste);
}

Result<Anschriften> zusammengefuehrt(const std::optional<Anschrift>& vorher,
                                     const std::optional<Anschrift>& neu, Anschriften jetzt) {
  if (neu == vorher) return jetzt;
  const Anschrift gesehen = vorher ? *vorher : Anschrift{.art = neu->art};
  Anschrift danach = neu.value_or(Anschrift());
  // Who saw none has seen the contact before somebody added the one that it shows.
  const auto gezeigt = gezeigte(jetzt);
  const bool eben_dazu = !vorher && gezeigt && gezeigt->art == neu->art;
  Anschrift& bisher = jetzt[static_cast<size_t>(gesehen.art)];
  // One that is gone by now is written as a whole, and so is one in another town than an address that nobody
  // has seen here.
  const bool ganz = eben_dazu || bisher.ist_leer() ||
                    (!vorher && !base::blank(neu->ort) && base::trim(neu->ort) != bisher.ort);
  for (std::string Anschrift::*teil : anschriftsteile) {
    danach.*teil = base::trim(danach.*teil);
    if (!ganz && danach.*teil == base::trim(gesehen.*teil)) danach.*teil = bisher.*teil;
  }
  if (!eben_dazu) bisher = {.art = gesehen.art};
  if (!neu || neu->ist_leer()) return jetzt;
  Anschrift& platz = jetzt[static_cast<size_t>(neu->art)];
  if (!platz.ist_leer() && platz != danach)
    return std::unexpected(Error::other("Im Kontakt steht schon eine andere " +
                                        std::string(anschriftsnamen[static_cast<size_t>(neu->art)]) + ": " +
                                        in_einer_zeile(platz) + ". Sie ginge dabei verloren."));
  platz = danach;
  return jetzt;
}

Task zusammengefuehrt(const Task& vorher, const Task& neu, Task jetzt) {
  text_uebernehmen(vorher.title, neu.title, jetzt.title);
  uebernehmen(vorher.due_at, neu.due_at, jetzt.due_at);
  uebernehmen(vorher.completed, neu.completed, jetzt.completed);
  return jetzt;
}

Note zusammengefuehrt(const Note& vorher, const Note& neu, Note jetzt) {
  jetzt.updated_at = std::max(jetzt.updated_at, neu.updated_at);
  text_uebernehmen(vorher.title, neu.title, jetzt.title);
  if (neu.body == vorher.body && neu.html == vorher.html) return jetzt;
  // New words from elsewhere count more than another form of the old ones.
  const std::string alt = worte(vorher), hier = worte(neu), dort = worte(jetzt);
  if (hier != alt ? hier != dort : dort == alt) {
    jetzt.body = neu.body;
    jetzt.html = neu.html;
  }
  return jetzt;
}

Note als_andere_fassung(Note notiz) {
  notiz.id.clear();
  notiz.wiederkennung.clear();
  notiz.title += " (andere Fassung)";
  return notiz;
}

std::optional<Note> andere_fassung(const Note& vorher, const Note& neu, const Note& jetzt) {
  const std::string alt = worte(vorher), hier = worte(neu), dort = worte(jetzt);
  if (dort == alt || dort == hier || hier == alt) return std::nullopt;
  return als_andere_fassung(jetzt);
}

}  // namespace tamrek_core
