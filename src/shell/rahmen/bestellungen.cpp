#include "shell/rahmen/bestellungen.h"

#include <algorithm>
#include <utility>

#include "base/grund.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "shell/rahmen/angefangenes.h"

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

base::Json aus_json(const std::string& text) {
  return base::Json::parse(text).value_or(base::Json());
}

std::string eintrag(const base::Json& argumente, std::string_view id) {
  return argumente["konto"].text_or() + "\n" + std::string(id);
}

// A new entry is called after its form until the server has given it an id.
std::string id_aus(const base::Json& argumente) {
  if (const std::string id = argumente["id"].text_or(); !base::blank(id)) return id;
  const std::string formular = argumente["formular"].text_or();
  return formular.empty() ? "" : "neu:" + formular;
}

}  // namespace

Bestellungen::Bestellungen(Angefangenes& ablage, base::Pool& pool, Umfeld umfeld)
    : ablage_(ablage),
      pool_(pool),
      umfeld_(std::move(umfeld)),
      nachholer_(
          pool, "Bestellungen", [this] { return nachholen(); }, umfeld_.nochmal_nach) {}

std::set<std::string> Bestellungen::formulare(Angefangenes& ablage) {
  std::set<std::string> nummern;
  for (const auto& blatt : ablage.alle(blaetter))
    nummern.insert(aus_json(blatt.wert)["argumente"]["formular"].text_or());
  return nummern;
}

void Bestellungen::annehmen(std::string_view befehl, base::Json argumente, Besteller besteller) {
  const auto stand = stand_.lock_trotzdem();
  const auto da = stand->reihen.find(name_der_reihe(*stand, argumente));
  if (da != stand->reihen.end() && !da->second->bestellungen.empty())
    if (auto& letzte = da->second->bestellungen.back();
        letzte.befehl == befehl && letzte.argumente == argumente) {
      letzte.besteller.push_back(std::move(besteller));
      return;
    }
  Bestellung neue{
      std::string(blaetter) + std::to_string(++stand->nummer), std::string(befehl), std::move(argumente), {}};
  neue.besteller.push_back(std::move(besteller));
  merken(neue);
  const auto reihe = einreihen(*stand, std::move(neue));
  if (!std::exchange(reihe->laeuft, true))
    pool_.post("Bestellung", [this, reihe] {
      if (!abarbeiten(*reihe)) nachholer_.wake();
    });
}

void Bestellungen::wiederaufnehmen(
    const std::function<bool(std::string_view befehl, const base::Json& argumente)>& gilt) {
  const auto stand = stand_.lock_trotzdem();
  for (const auto& blatt : ablage_.alle(blaetter)) {
    const auto json = aus_json(blatt.wert);
    Bestellung alte{blatt.name, json["befehl"].text_or(), json["argumente"], {}};
    stand->nummer =
        std::max<uint64_t>(stand->nummer, std::strtoull(blatt.name.c_str() + blaetter.size(), nullptr, 10));
    if (gilt(alte.befehl, alte.argumente))
      einreihen(*stand, std::move(alte));
    else
      ablage_.merken(blatt.name, "", "", 0);
  }
  nachholer_.wake();
}

std::string Bestellungen::name_der_reihe(const Stand& stand, base::Json& argumente) {
  std::string id = id_aus(argumente);
  for (auto neue = stand.ids.find(eintrag(argumente, id)); neue != stand.ids.end();
       neue = stand.ids.find(eintrag(argumente, id))) {
    id = neue->second;
    if (!argumente["id"].is_null()) argumente.set("id", id);
  }
  return id.empty() ? "" : eintrag(argumente, id);
}

std::shared_ptr<Bestellungen::Reihe> Bestellungen::einreihen(Stand& stand, Bestellung bestellung) {
  std::string name = name_der_reihe(stand, bestellung.argumente);
  if (name.empty()) name = bestellung.blatt;  // about nothing else
  auto& reihe = stand.reihen[name];
  if (!reihe) reihe = std::make_shared<Reihe>();
  reihe->bestellungen.push_back(std::move(bestellung));
  return reihe;
}

void Bestellungen::merken(const Bestellung& b) {
  ablage_.merken(b.blatt, base::Json::object({{"befehl", b.befehl}, {"argumente", b.argumente}}).write(), "",
                 0);
}

// False when the first one waits for its server.
bool Bestellungen::abarbeiten(Reihe& reihe) {
  for (;;) {
    {
      const auto stand = stand_.lock_trotzdem();
      if (reihe.bestellungen.empty()) {
        std::erase_if(stand->reihen, [&](const auto& jede) { return jede.second.get() == &reihe; });
        reihe.laeuft = false;
        return true;
      }
    }
    if (!erste_ausfuehren(reihe)) return false;
  }
}

bool Bestellungen::erste_ausfuehren(Reihe& reihe) {
  Bestellung& erste = reihe.bestellungen.front();  // only this thread takes or changes it
  ablage_.sichern(erste.blatt);
  const Befehlsantwort antwort = umfeld_.ausfuehren(erste.befehl, erste.argumente.write());
  const base::Json inhalt = aus_json(antwort.json);
  const base::Klage klage{inhalt["text"].text_or(inhalt.text_or()), antwort.grund};
  const std::string formular = erste.argumente["formular"].text_or();

  const auto gehoert = gehoerte(reihe);
  const bool ungehoert = !gehoert.contains(erste.blatt);
  // Who has typed something sees it again and can change it. Anything else is done as soon as that is
  // possible.
  const bool getippt = ungehoert && !antwort.gelungen && ablage_.beklagen(formular, klage);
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
      reihe.laeuft = false;
    } else {
      erledigt.splice(erledigt.end(), reihe.bestellungen, ab);
      if (antwort.gelungen) umbenennen(*stand, erste, inhalt.text_or());
    }
  }
  if (antwort.gelungen) umfeld_.getan();
  for (const Bestellung& b : erledigt) {
    ablage_.merken(b.blatt, "", "", 0);
    for (const Besteller& jeder : b.besteller) jeder.antworten(antwort);
  }
  if (wartet) return false;
  if (ungehoert && antwort.gelungen) ablage_.vergessen(formular);
  if (ungehoert && !antwort.gelungen)
    umfeld_.klagen(erste.argumente["titel"].text_or(erste.argumente["name"].text_or()), klage, getippt);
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

// Its server calls an entry otherwise since. What is still to be done with it has to name it so, also after a
// new start of the program.
void Bestellungen::umbenennen(Stand& stand, const Bestellung& getan, const std::string& id) {
  const std::string frueher = id_aus(getan.argumente);
  if (id.empty() || frueher.empty() || frueher == id) return;
  const std::string alt = eintrag(getan.argumente, frueher), neu = eintrag(getan.argumente, id);
  stand.ids.erase(neu);  // it may come back to a name that it had before
  stand.ids[alt] = id;
  const auto reihe = stand.reihen.find(alt);
  if (reihe == stand.reihen.end()) return;
  for (Bestellung& b : reihe->second->bestellungen)
    if (b.argumente["id"].text_or() == frueher) {
      b.argumente.set("id", id);
      merken(b);
    }
  stand.reihen[neu] = reihe->second;
}

// Tries all that waits for a server. False: something still does.
bool Bestellungen::nachholen() {
  std::vector<std::shared_ptr<Reihe>> ruhende;
  {
    const auto stand = stand_.lock_trotzdem();
    for (const auto& [_, reihe] : stand->reihen)
      if (!std::exchange(reihe->laeuft, true)) ruhende.push_back(reihe);
  }
  return std::ranges::count_if(ruhende, [this](const auto& reihe) { return !abarbeiten(*reihe); }) == 0;
}

}  // namespace tamrek
