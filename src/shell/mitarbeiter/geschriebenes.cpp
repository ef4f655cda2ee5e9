#include "shell/mitarbeiter/geschriebenes.h"

#include <algorithm>
#include <map>
#include <set>

#include "app/ausgenommen.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/unicode.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/ortszeit.h"
#include "shell/mail/entwuerfe.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/briefe.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "shell/werkzeuge/zeiten.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/postausgang.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Argumente;
using werkzeuge::Werkzeug;
using werkzeuge::Ziel;

namespace {

constexpr std::string_view vermerk = "_vemra", wortlaut = "_vemraWortlaut";

bool ist_brief(std::string_view werkzeug) {
  return werkzeug == "mail.entwurf" || werkzeug == "mail.senden";
}

constexpr std::string_view steht_nicht_fest =
    "vielleicht schon geschehen. Das Programm sieht nach, sobald der Server antwortet";

std::string stand_von(const Aktion& aktion) {
  using enum Aktionsstand;
  if (aktion.unklar() && !ist_brief(aktion.werkzeug)) return std::string(steht_nicht_fest);
  switch (aktion.status) {
    case freigabe:
      return "wartet auf das Ja des Nutzers";
    case abgelaufen:
      return "wartet; der Nutzer muss es neu vorbereiten lassen";
    case abgelehnt:
      return "vom Nutzer abgelehnt, nicht gesendet";
    case erledigt:
      return "gesendet";
    case ausgang_pruefen:
    case ausgang_unbekannt:
      return "vielleicht gesendet";
    default:
      return "wird gerade gesendet";
  }
}

// What the outbox has made of a letter that was approved.
enum class Verbleib { gesendet, wartet, verworfen };
Result<Verbleib> verbleib(tamrek_store::Store& store, const Aktion& aktion) {
  const std::string marke = aktion.ergebnis["marke"].text_or();
  if (aktion.werkzeug != "mail.senden" || marke.empty()) return Verbleib::gesendet;
  const auto stand = TRY(tamrek_store::outbox_stand_von(store, marke));
  if (!stand || stand->verworfen) return Verbleib::verworfen;
  return stand->erledigt ? Verbleib::gesendet : Verbleib::wartet;
}

std::string name_von(const Json& argumente) {
  return genannt(argumente, "ohne Betreff");
}

// The draft that an action has saved, or that it sends.
struct Entwurfsort {
  std::string konto, kennung;
};
Entwurfsort entwurf_von(const Aktion& aktion) {
  const Json &seiner = aktion.argumente["_vemraEntwurf"], &gespeichert = aktion.ergebnis["entwurf"];
  if (gespeichert.text()) return {aktion.argumente["konto"].text_or(), gespeichert.text_or()};
  return {seiner["konto"].text_or(), seiner["kennung"].text_or()};
}

Json namen_der(const Json& dateien) {
  Json namen = Json::list();
  for (size_t i = 0; dateien.is_list() && i < dateien.size(); ++i) namen.push_back(dateien.at(i)["name"]);
  return namen;
}

// As its call has it, which another one would take over.
Geschriebenes aus_aufruf(const AppState& state, const Aktion& aktion) {
  const Json& alle = aktion.argumente;
  Geschriebenes eintrag{.nummer = aktion.id, .werkzeug = aktion.werkzeug, .stand = stand_von(aktion)};
  eintrag.offen = aktion.status == Aktionsstand::freigabe;
  eintrag.karte = eintrag.offen || aktion.status == Aktionsstand::abgelaufen;
  for (const auto& [name, wert] : alle.members())
    if (!name.starts_with(vermerk) && name != "ausEntwurf") eintrag.argumente.set(name, wert);
  if (ist_brief(aktion.werkzeug)) {
    const std::string text =
        base::replace_all(alle[wortlaut].text_or(alle["text"].text_or()), "[Bild]", "");  // a card's sign
    eintrag.argumente.set("text", werkzeuge::eigener_text(state, alle, text));
    eintrag.namen = Json::object(
        {{"anhaenge", namen_der(alle["_vemraAnhaenge"])}, {"bezug", alle["_vemraBezug"]["betreff"]}});
  }
  eintrag.weiter = eintrag.argumente;
  return eintrag;
}

// Whether the assistant's own words stand in the draft. Where a call has named none, they may be anybody's,
// and with those that needed a yes some of the user's have stayed.
bool schrieb_er_selbst(const Aktion& aktion, const Json& geschrieben, const Geschriebenes& entwurf) {
  return !aktion.argumente.find(wortlaut) && !aktion.argumente.find(werkzeuge::text_geht) &&
         werkzeuge::gleiche_worte(geschrieben["text"].text_or(), entwurf.argumente["text"].text_or());
}

// … and as the mailbox has it today.
void wie_im_postfach(const AppState& state, const tamrek_app::MessageDetailDto& brief,
                     const std::string& konto, Geschriebenes& eintrag) {
  const Json heute = werkzeuge::als_aufruf(brief, konto);
  for (const auto& [name, wert] : heute.members()) eintrag.argumente.set(name, wert);
  eintrag.argumente.set("text",
                        werkzeuge::eigener_text(state, eintrag.argumente, werkzeuge::entwurfstext(brief)));
  eintrag.namen.set("anhaenge", namen_der(base::as_json(brief.anhaenge)));
}

// Another version takes from the draft what it doesn't name.
void mit_entwurf(const AppState& state, const Aktion& aktion, const tamrek_app::MessageDetailDto& entwurf,
                 Geschriebenes& eintrag) {
  Json bleibt = Json::object();
  if (eintrag.karte) {
    const auto ergaenzte = Argumente(aktion.argumente).liste(werkzeuge::ergaenzt);
    const std::string worte = werkzeuge::wortabdruck(entwurf);
    const bool ueberholt = aktion.argumente[werkzeuge::gemeint].text_or(worte) != worte;
    if (ueberholt)
      eintrag.argumente.set(
          "text", werkzeuge::eigener_text(state, eintrag.argumente, werkzeuge::entwurfstext(entwurf)));
    for (const auto& [name, wert] : eintrag.argumente.members())
      if (std::ranges::count(ergaenzte, name) == 0 &&
          !(name == "text" && (ueberholt || aktion.argumente.find(wortlaut))))
        bleibt.set(name, wert);
  } else {
    bleibt.set("kennung", entwurf.id);
    for (const char* feld : {"konto", "antwortAuf", "weiterleitungVon"})
      if (const Json* wert = eintrag.argumente.find(feld)) bleibt.set(feld, *wert);
    const Json geschrieben = eintrag.argumente;
    wie_im_postfach(state, entwurf, eintrag.entwurf["konto"].text_or(), eintrag);
    eintrag.entwurf.set("vonHand", !schrieb_er_selbst(aktion, geschrieben, eintrag));
    eintrag.namen.set("kennung", entwurf.id);
    eintrag.stand = "Entwurf";
  }
  eintrag.weiter = std::move(bleibt);
}

// Of a draft that is none any more the letter counts that was sent, or what else has become of it: the user
// may have written on in it.
Result<void> mit_gesendetem(const AppState& state, tamrek_app::Leser& leser,
                            const tamrek_app::Ausgenommene& ausgenommene, const Aktion& aktion,
                            const tamrek_store::Nachrichtenstelle& entwurf, Geschriebenes& eintrag) {
  const std::string seine = aktion.ergebnis["marke"].text_or();
  const auto marke = seine.empty() ? TRY(ersetzt_durch(leser.store(), entwurf.konto, entwurf.id)) : seine;
  const auto ort = marke ? TRY(gesendete_kopie(leser.store(), *marke)) : entwurf;
  const bool lesbar = ort && !ausgenommene.postfach(ort->konto);  // he may send it from another one
  if (const auto brief = lesbar ? TRY(message(leser, ort->konto, ort->id)) : std::nullopt) {
    wie_im_postfach(state, *brief, ort->konto, eintrag);
  } else if (marke && seine.empty()) {
    eintrag.stand += " Was hinausging, ist hier nicht zu lesen.";
    eintrag.argumente = Json::object();
  }
  eintrag.weiter = Json::object();
  for (const auto& [name, wert] : eintrag.argumente.members())
    if (wert != Json::list()) eintrag.weiter.set(name, wert);
  return {};
}

// What an earlier version says otherwise.
Json anders_als(const Json& heute, const Json& damals) {
  Json anderes = Json::object();
  for (const auto& [name, wert] : damals.members())
    if (wert != heute[name] && name != "ersetzt") anderes.set(name, wert);
  return anderes;
}

// … and the card in whose place this one came.
Result<Json> auf_der_vorigen_karte(const Gang& gang, const Geschriebenes& karte) {
  const auto vorige = TRY(gang.speicher.vorige_karte(karte.nummer));
  return vorige ? anders_als(karte.argumente, aus_aufruf(gang.state, *vorige).argumente) : Json();
}

// What models write where they mean nothing.
bool sagt_nichts(const Json& wert) {
  for (size_t i = 0; wert.is_list() && i < wert.size(); ++i)
    if (!sagt_nichts(wert.at(i))) return false;
  return wert.is_null() || wert.is_list() || wert == Json(false) || wert == Json(0) ||
         (wert.text() && base::blank(*wert.text())) || (wert.is_object() && wert.size() == 0);
}

// Who names a new beginning alone means the appointment as it is.
tamrek::Result<void> zeit_uebernehmen(Json& argumente, Json& weiter) {
  const auto beginn = weiter["beginnMs"].int64(), ende = weiter["endeMs"].int64();
  if (!beginn || !ende || (sagt_nichts(argumente["beginnMs"]) && sagt_nichts(argumente["endeMs"]))) return {};
  Json zeiten = Json::object(), uebrige = Json::object();
  for (const auto& [name, wert] : argumente.members()) {
    const bool zeit = name == "beginnMs" || name == "endeMs" || name == "ganztaegig";
    if (!zeit || !sagt_nichts(wert)) (zeit ? zeiten : uebrige).set(name, wert);
  }
  const bool ganztaegig = weiter["ganztaegig"] == Json(true);
  const auto neu = TRY(werkzeuge::terminzeit(zeiten, werkzeuge::Terminzeit{*beginn, *ende, ganztaegig}));
  if (neu.ganztaegig != ganztaegig) weiter.set("ganztaegig", neu.ganztaegig);
  argumente = std::move(uebrige.set("beginnMs", neu.beginn).set("endeMs", neu.ende));
  return {};
}

// Whether an order may change it or take it back. What stands in the way both the model and the user read.
tamrek::Result<void> noch_zu_aendern(const Gang& gang, const Geschriebenes& was) {
  if (was.fest)
    return std::unexpected(
        name_von(was.argumente) +
        " ist freigegeben und geht so hinaus. Verwerfen lässt es sich nur im Postausgang.");
  if (!was.karte) return {};
  // He may have answered it while the model was thinking.
  TRY(gang.speicher.freigabe(gang.gespraech, was.nummer, /*verfallene=*/true));
  if (TRY(schon_gezeigt(gang.speicher, gang.gespraech, was.nummer, gang.inhalt.nachricht))) return {};
  return std::unexpected("Freigabe " + std::to_string(was.nummer) +
                         " gibt es erst seit diesem Auftrag. Sie bleibt, bis der Nutzer es anders will.");
}

}  // namespace

Result<std::vector<Geschriebenes>> geschriebenes(const Gang& gang) {
  auto leser = TRY(tamrek_app::Leser::oeffnen(gang.state.datenverzeichnis));
  const auto ausgenommene = TRY(tamrek_app::Ausgenommene::lesen(leser.store()));
  std::vector<Geschriebenes> alle;
  std::map<std::string, size_t> entwuerfe;  // where the newest version of each stands among them
  for (Aktion& jede : TRY(gang.speicher.geschriebenes(gang.gespraech))) {
    if (ausgenommene.postfach(jede.argumente["konto"].text_or())) continue;
    const auto [konto, kennung] = entwurf_von(jede);
    // The draft that it would have sent is still there.
    if (jede.status == Aktionsstand::abgelehnt && !kennung.empty()) continue;
    const std::string heute = TRY(heutige_kennung(leser.store(), konto, kennung));
    if (!kennung.empty())
      if (const auto [neueste, neu] = entwuerfe.emplace(konto + " " + heute, alle.size()); !neu) {
        if (Geschriebenes& sie = alle[neueste->second]; sie.entwurf.is_object()) {
          sie.fruehere.push_back(jede.id);
          // Its text is read for what isn't known yet.
          if (!sie.davor.is_null() && sie.entwurf["vonHand"] != Json(true)) continue;
          const Json damals = aus_aufruf(gang.state, jede).argumente;
          if (sie.davor.is_null()) sie.davor = anders_als(sie.argumente, damals);
          if (schrieb_er_selbst(jede, damals, sie)) sie.entwurf.set("vonHand", false);
        }
        continue;
      }
    Geschriebenes eintrag = aus_aufruf(gang.state, jede);
    if (eintrag.karte) eintrag.davor = TRY(auf_der_vorigen_karte(gang, eintrag));
    const Verbleib wo = TRY(verbleib(leser.store(), jede));
    if (wo == Verbleib::wartet) eintrag.stand = "noch nicht gesendet: liegt im Postausgang";
    if (wo == Verbleib::verworfen) eintrag.stand = "vom Nutzer verworfen, nicht gesendet";
    eintrag.fest =
        wo == Verbleib::wartet || (jede.werkzeug == "mail.senden" && !eintrag.karte && !jede.entschieden());
    if (!kennung.empty() && (eintrag.karte || jede.werkzeug == "mail.entwurf")) {
      if (const auto entwurf = hiesiger_entwurf(leser, konto, heute)) {
        const std::string fassung = TRY(heutige_fassung(leser.store(), konto, entwurf->id));
        eintrag.entwurf = Json::object({{"konto", konto}, {"kennung", entwurf->id}, {"fassung", fassung}});
        mit_entwurf(gang.state, jede, *entwurf, eintrag);
      } else if (!eintrag.karte) {
        eintrag.stand = entwurf.error().text();
      }
    }
    if (!kennung.empty() && !eintrag.karte && eintrag.entwurf.is_null())
      TRY(mit_gesendetem(gang.state, leser, ausgenommene, jede, {konto, heute}, eintrag));
    alle.push_back(std::move(eintrag));
  }
  return alle;
}

Result<std::string> nicht_zu_stoppen(const AppState& state, Speicher& speicher, int64_t gespraech) {
  auto leser = TRY(tamrek_app::Leser::oeffnen(state.datenverzeichnis));
  std::vector<std::string> wartende, laufende;
  for (const Aktion& jede : TRY(speicher.aktionen(gespraech))) {
    const std::string name = name_von(jede.argumente);
    if (jede.status == Aktionsstand::laeuft || jede.status == Aktionsstand::versendet)
      laufende.push_back(name);
    else if (TRY(verbleib(leser.store(), jede)) == Verbleib::wartet)
      wartende.push_back(name);
  }
  std::vector<std::string> saetze;
  if (!wartende.empty())
    saetze.push_back("Noch im Postausgang: " + base::join(wartende, ", ") +
                     ". Was du dort nicht verwirfst, geht hinaus.");
  if (!laufende.empty())
    saetze.push_back("Schon in Arbeit und vielleicht nicht mehr aufzuhalten: " + base::join(laufende, ", ") +
                     ".");
  return base::join(saetze, " ");
}

Json gezeigt(const std::vector<Geschriebenes>& alle, size_t bytes) {
  Json liste;
  for (const Geschriebenes& jedes : alle) {
    Json eintrag = Json::object({{"nummer", jedes.nummer},
                                 {"stand", jedes.stand},
                                 {"werkzeug", jedes.werkzeug},
                                 {"argumente", mit_ortszeiten(jedes.argumente)}});
    if (!jedes.namen.is_null()) eintrag.set("namen", jedes.namen);
    if (jedes.davor.size() > 0 && eintrag.write().size() + jedes.davor.write().size() < bytes / 2)
      eintrag.set("davor", jedes.davor);
    if (eintrag.write().size() > bytes) {
      Json kurze = eintrag["argumente"];
      kurze.set("text", "(hat hier keinen Platz und bleibt, wie er ist, wenn du ihn nicht nennst)");
      eintrag.set("argumente", std::move(kurze));
    }
    const size_t groesse = eintrag.write().size();
    if (groesse > bytes) break;
    bytes -= groesse;
    liste.push_back(std::move(eintrag));
  }
  return liste;
}

tamrek::Result<Aenderung> uebernehmen(const Gang& gang, const Werkzeug& werkzeug, std::string_view name,
                                      const Json& ersetzt, Json& argumente) {
  if (sagt_nichts(ersetzt) || werkzeug.liest() || !gang.im_chat()) return Aenderung();
  const int64_t nummer = genannte_nummer(ersetzt).value_or(0);
  const auto frueheres = std::ranges::find_if(gang.geschriebenes, [&](const Geschriebenes& jedes) {
    return jedes.nummer == nummer || std::ranges::count(jedes.fruehere, nummer) != 0;
  });
  if (frueheres == gang.geschriebenes.end())
    return std::unexpected(
        "„ersetzt\" nennt keine Nummer aus geschriebenes. Ohne „ersetzt\" entsteht etwas Neues.");
  Aenderung aenderung{.karte = frueheres->karte ? frueheres->nummer : 0,
                      .entwurf = ist_brief(name) ? frueheres->entwurf : Json()};
  if (frueheres->stand == steht_nicht_fest)
    return std::unexpected(name_von(frueheres->argumente) + " ist " + std::string(steht_nicht_fest) +
                           ". Bis dahin lässt es sich nicht ändern: Sag das dem Nutzer.");
  TRY(noch_zu_aendern(gang, *frueheres));
  const Werkzeug* damals = werkzeuge::finden(gang.state, frueheres->werkzeug);
  const bool dasselbe = frueheres->werkzeug == name;
  if (!dasselbe && !(damals && damals->ziel && damals->ziel == werkzeug.ziel)) return aenderung;

  Json weiter = frueheres->weiter;
  if (werkzeug.ziel == Ziel::termin) TRY(zeit_uebernehmen(argumente, weiter));
  const auto gemeint = Argumente(argumente).liste(werkzeuge::leeren);
  std::set<std::string> zu_leeren(gemeint.begin(), gemeint.end());
  bool aendert = !dasselbe || !zu_leeren.empty();
  Json genannte = Json::object();
  std::vector<std::string> leere;  // that have said something so far
  for (const auto& [feld, wert] : argumente.members()) {
    if (feld == werkzeuge::leeren || wert == frueheres->argumente[feld])
      continue;  // who repeats names nothing
    if (!sagt_nichts(wert)) {
      aendert = aendert || feld != "konto";
      genannte.set(feld, wert);
    } else if (feld != "konto" && feld != "antwortAuf" && !sagt_nichts(frueheres->argumente[feld])) {
      leere.push_back(feld);
    }
  }
  const bool ist_entwurf = !frueheres->karte && name == "mail.entwurf";
  if (!aendert && leere.size() > 1) leere.clear();  // a model that fills in every field
  if (!aendert && leere.empty()) {
    // What has gone goes once more, and what the user can't approve any more he sees anew.
    aenderung.liegt_vor = ist_entwurf || (frueheres->karte && frueheres->offen);
    if (aenderung.liegt_vor) return aenderung;
  }
  const auto leerbar = [&](const std::string& feld) {
    const auto argument = std::ranges::find(werkzeug.argumente, feld, &werkzeuge::Argument::name);
    return argument != werkzeug.argumente.end() && argument->leerbar();
  };
  // Beside a change an empty field is only filled in. Alone it is the change.
  for (const std::string& feld : leere) {
    if (aendert && leerbar(feld))
      aenderung.uebergangene.push_back(feld);
    else if (!aendert && leerbar(feld))
      zu_leeren.insert(feld);
    else if (!aendert)
      genannte.set(feld, argumente[feld]);
  }
  Json ganze = Json::object();
  for (const auto& [feld, wert] : weiter.members()) {
    const bool kennt_es = werkzeug.argumente.empty() ||
                          std::ranges::count(werkzeug.argumente, feld, &werkzeuge::Argument::name) != 0;
    if (!kennt_es || zu_leeren.contains(feld)) continue;
    if (wert == Json::list() && leerbar(feld) && !genannte.find(feld))
      zu_leeren.insert(feld);  // as it was
    else
      ganze.set(feld, wert);
  }
  for (const auto& [feld, wert] : genannte.members()) ganze.set(feld, wert);
  for (const auto& jedes : werkzeug.argumente)  // the draft says it
    if (jedes.noetig && jedes.darf_leer_sein && !ganze.find(jedes.name))
      ganze.set(std::string(jedes.name), jedes.leer());
  if (!zu_leeren.empty())
    ganze.set(std::string(werkzeuge::leeren), std::vector<std::string>(zu_leeren.begin(), zu_leeren.end()));
  if (ganze.find("ausEntwurf")) aenderung.entwurf = nullptr;
  argumente = std::move(ganze);
  return aenderung;
}

Result<void> zuruecknehmen(const Gang& gang, int64_t nummer) {
  const auto was = std::ranges::find(gang.geschriebenes, nummer, &Geschriebenes::nummer);
  if (was == gang.geschriebenes.end()) return {};
  if (const auto darf = noch_zu_aendern(gang, *was); !darf)
    return gang.speicher.sagen(gang.id, "assistent", darf.error().text(), now_ms());
  return karte_zuruecknehmen(gang.speicher, gang.gespraech, nummer);
}

Json wie_gerufen(const Gang& gang) {
  Json schritte = Json::list();
  for (size_t i = 0; i < gang.inhalt.dialog.size(); ++i) {
    Json schritt = gang.inhalt.dialog.at(i), genannte = Json::object();
    const Json& alle = schritt["argumente"];
    const auto ergaenzte = Argumente(alle).liste(werkzeuge::ergaenzt);
    for (const auto& [name, wert] : alle.members())
      if (!name.starts_with(vermerk) && std::ranges::count(ergaenzte, name) == 0) genannte.set(name, wert);
    if (alle.find(wortlaut))
      genannte = werkzeuge::ohne_feld(genannte, "text");
    else if (const std::string* text = alle["text"].text(); text && ist_brief(schritt["werkzeug"].text_or()))
      genannte.set("text", werkzeuge::eigener_text(gang.state, alle, *text));
    if (alle.is_object()) schritt.set("argumente", std::move(genannte));
    schritte.push_back(std::move(schritt));
  }
  return schritte;
}

}  // namespace tamrek::mitarbeiter
