#include "shell/rahmen/verteiler.h"

#include <algorithm>
#include <new>
#include <stdexcept>

#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/ablage.h"
#include "base/grund.h"
#include "base/haltung.h"
#include "base/leistung.h"
#include "core/zeit.h"
#include "store/kennungen.h"

namespace tamrek {

namespace {

// The page says in plain words what a server refused. The log has what it was, for those who help the user.
void vermerken(std::string_view befehl, const Befehlsantwort& antwort) {
  if (antwort.grund >= base::Grund::server)
    leistung::fehler(std::string(befehl) + ": " + (*base::Json::parse(antwort.json))["text"].text_or());
}

Befehlsantwort abgerissen(const Befehl& befehl, const std::string& ursache) {
  leistung::fehler(std::string(befehl.name) + ": " + ursache);
  std::string text(befehl.abriss_text);
  if (text.ends_with(' ')) text += ursache;
  return {false, befehl.fehlerform(std::move(text))};
}

// Whatever is called …Ms in a call is a time.
bool im_kalender(const base::Json& argumente) {
  return std::ranges::all_of(argumente.members(), [](const auto& argument) {
    const auto& [name, wert] = argument;
    return name.ends_with("Ms") ? tamrek_core::zeit::im_kalender(wert.int64().value_or(0))
                                : im_kalender(wert);
  });
}

}  // namespace

Verteiler::Verteiler(AppState* state, fenster::Plattform& plattform, base::Pool& pool,
                     std::vector<Befehl> befehle)
    : state_(state), plattform_(plattform), befehle_(std::move(befehle)), pool_(pool), der_reihe_nach_(pool) {
  for (const Befehl& befehl : befehle_) {
    if (!nach_name_.emplace(befehl.name, &befehl).second)
      throw std::logic_error("two commands are named " + std::string(befehl.name));
    if (befehl.ablauf == Ablauf::fuer_sich) fuer_sich_.emplace(befehl.name, pool);
  }
  if (!state || !state->angefangenes) return;
  bestellungen_ = std::make_unique<Bestellungen>(
      *state->angefangenes, pool,
      Bestellungen::Umfeld{
          .ausfuehren =
              [this](const std::string& name, const std::string& argumente) {
                Leitung niemand;
                const Befehl& befehl = *nach_name_.at(name);
                auto antwort = ausfuehren(befehl, argumente,
                                          Rufer::am_fenster(std::string(fenster::hauptfenster)), niemand);
                vermerken(befehl.name, antwort);
                return antwort;
              },
          .aufgeben =
              [this](const std::string& name) {
                return abgerissen(*nach_name_.at(name),
                                  "Das Programm endete dabei zweimal. Bitte sieh nach, ob es geschehen ist.");
              },
          .heute =
              [state](const std::string& konto, const std::string& id) {
                const auto leser = state->ansicht->lock_trotzdem();
                const auto gemeint = tamrek_app::heutiges_konto(*leser, konto);
                return gemeint ? heutige_kennung(leser->store(), *gemeint, id).value_or(id) : id;
              },
          .titel =
              [state](const std::string& konto, const std::string& id) {
                const auto leser = state->ansicht->lock_trotzdem();
                return tamrek_app::titel_des_eintrags(leser->store(), konto, id).value_or("");
              },
          .getan = [state] { ++*state->sync_stand; },
          .klagen =
              [state](const std::string& was, const base::Klage& klage, bool getippt) {
                leistung::fehler("Nicht gespeichert: " + klage.text);
                if (getippt)
                  return state->neuigkeiten->melden(Neuigkeit::hinweise);  // the main window offers it
                state->plattform->melden(was.empty() ? "Eine Änderung ist nicht gespeichert"
                                                     : "„" + was + "“ ist nicht gespeichert",
                                         klage.text);
              },
          .nochmal_nach = std::chrono::seconds(30) / state->zeitraffer});
}

void Verteiler::wiederaufnehmen() {
  bestellungen_->wiederaufnehmen([this](std::string_view name, const base::Json& argumente) {
    const auto befehl = nach_name_.find(name);
    return befehl != nach_name_.end() && (!befehl->second->gilt_noch || befehl->second->gilt_noch(argumente));
  });
}

void Verteiler::bestellen(const Befehl& befehl, const std::string& argumente, const std::string& fenster,
                          Antworten antworten) {
  auto json = base::Json::parse(argumente);
  if (!json)
    return antworten(Befehlsantwort::falsch_gerufen("invalid args for command `" + std::string(befehl.name) +
                                                    "`: " + json.error()));
  bestellungen_->annehmen(befehl.name, std::move(*json),
                          {.antworten = std::move(antworten), .da = [this, fenster] {
                             return std::ranges::count(plattform_.offene(), fenster) > 0;
                           }});
}

void Verteiler::rufen(std::string_view name, std::string argumente, std::string fenster, Antworten antworten,
                      const std::string& marke) {
  const auto gefunden = nach_name_.find(name);
  if (gefunden == nach_name_.end())
    return antworten(Befehlsantwort::falsch_gerufen("Command " + std::string(name) + " not found"));
  const Befehl* befehl = gefunden->second;
  if (befehl->ablauf == Ablauf::bestellt && bestellungen_)
    return der_reihe_nach_.post([this, befehl, argumente = std::move(argumente), fenster = std::move(fenster),
                                 antworten = std::move(antworten),
                                 begonnen = std::make_shared<Unvollendet>(*this, befehl->name)] {
      bestellen(*befehl, argumente, fenster,
                [antworten, begonnen](Befehlsantwort antwort) { antworten(std::move(antwort)); });
    });
  auto leitung = leitungen_.oeffnen(marke, fenster);
  auto lauf = [this, befehl, argumente = std::move(argumente), rufer = Rufer::am_fenster(std::move(fenster)),
               antworten = std::move(antworten), marke, leitung = std::move(leitung)] {
    Befehlsantwort antwort = ausfuehren(*befehl, argumente, rufer, *leitung);
    vermerken(befehl->name, antwort);
    leitungen_.schliessen(marke);
    antworten(std::move(antwort));
  };
  if (befehl->ablauf == Ablauf::zu_ende || befehl->ablauf == Ablauf::bestellt) {
    const auto begonnen = std::make_shared<Unvollendet>(*this, befehl->name);
    return pool_.post(befehl->name, [begonnen, lauf = std::move(lauf)] { lauf(); });
  }
  if (befehl->ablauf == Ablauf::nebenher) return pool_.post(befehl->name, std::move(lauf));
  if (befehl->ablauf == Ablauf::fuer_sich) return fuer_sich_.at(befehl->name).post(std::move(lauf));
  der_reihe_nach_.post([name = befehl->name, lauf = std::move(lauf)] {
    const leistung::Messung messung("kommando", 50);
    lauf();
    messung.ende(name);
  });
}

Befehlsantwort Verteiler::ausfuehren(const Befehl& befehl, const std::string& argumente, const Rufer& rufer,
                                     Leitung& leitung) const {
  const auto json = base::Json::parse(argumente);
  if (!json)
    return Befehlsantwort::falsch_gerufen("invalid args for command `" + std::string(befehl.name) +
                                          "`: " + json.error());
  if (!im_kalender(*json)) return {false, befehl.fehlerform(std::string(tamrek_core::zeit::ungueltig))};
  Befehlslauf lauf{befehl.name, *json, rufer, plattform_, leitung, state_};
  const leistung::Taetigkeit taetigkeit(befehl.name);
  std::string ursache = "unbekannte Ursache";
  try {
    return befehl.rumpf(lauf);
  } catch (const std::bad_alloc&) {
    ursache = "Der Arbeitsspeicher reicht nicht.";
  } catch (const std::exception& ausnahme) {
    ursache = ausnahme.what();
  } catch (...) {
  }
  return abgerissen(befehl, ursache);
}

Verteiler::Unvollendet::Unvollendet(Verteiler& verteiler, std::string_view name) : verteiler_(verteiler) {
  auto alle = verteiler_.unvollendet_.lock_trotzdem();
  platz_ = alle->insert(alle->end(), name);
}
Verteiler::Unvollendet::~Unvollendet() {
  verteiler_.unvollendet_.lock_trotzdem()->erase(platz_);
}

std::vector<std::string_view> Verteiler::unvollendet() {
  const auto alle = unvollendet_.lock_trotzdem();
  return {alle->begin(), alle->end()};
}

}  // namespace tamrek
