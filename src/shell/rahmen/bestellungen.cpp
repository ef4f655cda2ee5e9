#include "shell/rahmen/bestellungen.h"

#include <algorithm>
#include <future>
#include <utility>

#include "base/grund.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "shell/rahmen/angefangenes.h"
#include "store/kennungen.h"

namespace tamrek {

namespace {

constexpr std::string_view blaetter = "bestellung/";

// The server may do it another time. Any other refusal stays the same however often it is asked.
bool voruebergehend(const Befehlsantwort& antwort) {
  using enum base::Grund;
  static constexpr base::Grund gruende[] = {unbekannt, unverbunden, unsicher, unerreichbar,       fremd,
                                            anmeldung, ueberlastet, gestoert, schluessel_gesperrt};
  return !antwort.gelungen && std::ranges::find(gruende, antwort.grund) != std::end(gruende);
}

using uhr = std::chrono::steady_clock;
constexpr std::chrono::seconds geduld{10};

base::Json aus_json(const std::string& text) {
  return base::Json::parse(text).value_or(base::Json());
}

// The entry that an order is about, "" when it is about none.
std::string eintrag(const base::Json& argumente) {
  if (const std::string id = argumente["id"].text_or(); !base::blank(id)) return id;
  const std::string formular = argumente["formular"].text_or();
  return formular.empty() ? "" : tamrek_store::name_des_formulars(formular);
}

}  // namespace

Bestellungen::Bestellungen(Angefangenes& ablage, base::Pool& pool, Umfeld umfeld)
    : ablage_(ablage),
      pool_(pool),
      umfeld_(std::move(umfeld)),
      nachholer_(
          pool, "Bestellungen", [this] { return nachholen(); }, umfeld_.nochmal_nach) {}

std::set<std::string> Bestellungen::getipptes(Angefangenes& ablage) {
  std::set<std::string> abdruecke;
  for (const auto& blatt : ablage.alle(blaetter))
    if (const auto bestellung = base::from_json<Bestellung>(blatt.wert))
      abdruecke.insert(bestellung->getippt.begin(), bestellung->getippt.end());
  return abdruecke;
}

void Bestellungen::annehmen(std::string_view befehl, base::Json argumente, Besteller besteller) {
  const auto stand = stand_.lock_trotzdem();
  const auto reihe = reihe_fuer(*stand, argumente);
  auto& wartende = reihe->bestellungen;
  if (wartende.empty() || wartende.back().befehl != befehl || wartende.back().argumente != argumente) {
    auto getippt = ablage_.abdruecke(argumente["formular"].text_or());
    wartende.push_back({.befehl = std::string(befehl),
                        .argumente = std::move(argumente),
                        .getippt = std::move(getippt),
                        .blatt = std::string(blaetter) + std::to_string(++stand->nummer)});
    const Bestellung& neue = wartende.back();
    ablage_.merken(neue.blatt, base::to_json(neue), "", 0);
  }
  wartende.back().besteller.push_back(std::move(besteller));
  if (!std::exchange(reihe->laeuft, true))
    pool_.post("Bestellung", [this, reihe] {
      if (!abarbeiten(*reihe)) nachholer_.wake();
    });
}

void Bestellungen::wiederaufnehmen(
    const std::function<bool(std::string_view befehl, const base::Json& argumente)>& gilt) {
  const auto stand = stand_.lock_trotzdem();
  for (const auto& blatt : ablage_.alle(blaetter)) {
    auto alte = base::from_json<Bestellung>(blatt.wert);
    stand->nummer =
        std::max<uint64_t>(stand->nummer, std::strtoull(blatt.name.c_str() + blaetter.size(), nullptr, 10));
    if (!alte || !gilt(alte->befehl, alte->argumente)) {
      ablage_.merken(blatt.name, "", "", 0);
      continue;
    }
    auto& wartende = reihe_fuer(*stand, alte->argumente)->bestellungen;
    alte->blatt = blatt.name;
    wartende.push_back(std::move(*alte));
  }
  nachholer_.wake();
}

// Orders may name the same entry by different ids: its form's number, and those that it had before it was
// moved.
std::shared_ptr<Bestellungen::Reihe> Bestellungen::reihe_fuer(Stand& stand, const base::Json& argumente) {
  Reihe neue{argumente["konto"].text_or(), eintrag(argumente), {}};
  if (!neue.id.empty()) {
    const std::string heute = umfeld_.heute(neue.konto, neue.id);
    for (const auto& jede : stand.reihen)
      if (jede->konto == neue.konto && (jede->id == neue.id || umfeld_.heute(jede->konto, jede->id) == heute))
        return jede;
  }
  return stand.reihen.emplace_back(std::make_shared<Reihe>(std::move(neue)));
}

// False when the first one waits for its server.
bool Bestellungen::abarbeiten(Reihe& reihe) {
  for (;;) {
    {
      const auto stand = stand_.lock_trotzdem();
      if (reihe.bestellungen.empty()) {
        std::erase_if(stand->reihen, [&](const auto& jede) { return jede.get() == &reihe; });
        reihe.laeuft = false;
        return true;
      }
    }
    if (!erste_ausfuehren(reihe)) return false;
  }
}

bool Bestellungen::erste_ausfuehren(Reihe& reihe) {
  Bestellung& erste = reihe.bestellungen.front();  // only this thread takes or changes it
  const bool aufgegeben = erste.begonnen >= 2;
  if (!aufgegeben) ++erste.begonnen;
  ablage_.merken(erste.blatt, base::to_json(erste), "", 0);
  ablage_.sichern(erste.blatt);
  // Most orders name the entry by its id alone, and afterwards it may be gone.
  std::string was = erste.argumente["titel"].text_or(erste.argumente["name"].text_or());
  if (was.empty()) was = umfeld_.titel(reihe.konto, eintrag(erste.argumente));
  const auto beginn = uhr::now();
  Befehlsantwort antwort =
      aufgegeben ? umfeld_.aufgeben(erste.befehl) : umfeld_.ausfuehren(erste.befehl, erste.argumente.write());
  // The server may have done it, and its answer got lost. Asked again, it tells, and nothing is done twice.
  // Whoever has waited for a silent one hears of that now.
  if (!antwort.gelungen && base::ungewiss(antwort.grund) && uhr::now() - beginn < geduld)
    if (auto zweite = umfeld_.ausfuehren(erste.befehl, erste.argumente.write()); !voruebergehend(zweite))
      antwort = std::move(zweite);
  // Before the order: after a kill in between, what is saved would be offered as if it weren't.
  if (antwort.gelungen) ablage_.vergessen(erste.getippt);
  const base::Json inhalt = aus_json(antwort.json);
  const base::Klage klage{inhalt["text"].text_or(inhalt.text_or()), antwort.grund};
  const std::string formular = erste.argumente["formular"].text_or();

  const auto gehoert = gehoerte(reihe);
  const bool ungehoert = !gehoert.contains(erste.blatt);
  // Who has typed something sees it again and can change it. Anything else is done as soon as that is
  // possible.
  const bool getippt =
      ungehoert && !antwort.gelungen && ablage_.beklagen(formular, klage, erste.argumente["vorher"]);
  const bool wartet = ungehoert && voruebergehend(antwort) && !getippt;
  std::list<Bestellung> erledigt;
  {
    const auto stand = stand_.lock_trotzdem();
    const auto ab = reihe.bestellungen.begin();
    if (wartet) {
      // Whoever waits for something behind it hears of the reason at once.
      for (auto b = std::next(ab); b != reihe.bestellungen.end();)
        if (const auto hier = b++; gehoert.contains(hier->blatt))
          erledigt.splice(erledigt.end(), reihe.bestellungen, hier);
      erste.besteller.clear();
      --erste.begonnen;  // what ended the program before may do so yet, once the server is there
      ablage_.merken(erste.blatt, base::to_json(erste), "", 0);
      reihe.laeuft = false;
    } else {
      // What was written on since was ordered as if this one had been done.
      for (auto b = std::next(ab); getippt && b != reihe.bestellungen.end(); ++b)
        if (b->argumente["formular"] == erste.argumente["formular"]) {
          b->argumente.set("vorher", erste.argumente["vorher"]);
          ablage_.merken(b->blatt, base::to_json(*b), "", 0);
        }
      erledigt.splice(erledigt.end(), reihe.bestellungen, ab);
    }
  }
  for (const Bestellung& b : erledigt) {
    ablage_.merken(b.blatt, "", "", 0);
    ablage_.sichern(b.blatt);  // what a page has heard of isn't done again after a kill
    for (const Besteller& jeder : b.besteller) jeder.antworten(antwort);
  }
  // Who has ordered a new entry knows its id by now, and doesn't show it twice. What turns out to be gone was
  // taken off the lists.
  if (antwort.gelungen || antwort.grund == base::Grund::weg) umfeld_.getan();
  if (wartet) return false;
  if (ungehoert && !antwort.gelungen) umfeld_.klagen(was, klage, getippt);
  return true;
}

// The sheets of those orders whose pages can still hear of them. A window is asked for without the lock.
std::set<std::string> Bestellungen::gehoerte(const Reihe& reihe) {
  std::vector<std::pair<std::string, std::function<bool()>>> alle;
  {
    const auto stand = stand_.lock_trotzdem();
    for (const Bestellung& b : reihe.bestellungen)
      for (const Besteller& jeder : b.besteller) alle.emplace_back(b.blatt, jeder.da);
  }
  std::set<std::string> gehoert;
  for (const auto& [blatt, da] : alle)
    if (!gehoert.contains(blatt) && da()) gehoert.insert(blatt);
  return gehoert;
}

// Tries all that waits for a server. False: something still does.
bool Bestellungen::nachholen() {
  std::vector<std::shared_ptr<Reihe>> ruhende, verdaechtige;
  {
    const auto stand = stand_.lock_trotzdem();
    for (const auto& reihe : stand->reihen)
      if (!std::exchange(reihe->laeuft, true))
        (reihe->bestellungen.front().begonnen ? verdaechtige : ruhende).push_back(reihe);
  }
  // One may take half a minute, until it is certain that a killed program hasn't made it already.
  std::vector<std::future<bool>> laufende;
  for (const auto& reihe : ruhende)
    laufende.push_back(pool_.run([this, reihe] { return abarbeiten(*reihe); }));
  bool alles = std::ranges::count_if(laufende, [](auto& jede) { return !jede.get(); }) == 0;
  // One of these may have ended the program. Should it do so again, no other one is under way.
  for (const auto& reihe : verdaechtige) alles &= abarbeiten(*reihe);
  return alles;
}

}  // namespace tamrek
