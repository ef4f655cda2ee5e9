#include "shell/werkzeuge/vorbereiten.h"
#include "app/konto.h"
#include "app/leser/ablage.h"
#include "app/leser/mail.h"

#include <algorithm>
#include <chrono>

#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/postfaecher.h"
#include "base/pool.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/namen.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/briefe.h"
#include "shell/werkzeuge/eintrag.h"
#include "shell/werkzeuge/gang.h"
#include "store/konten.h"

namespace tamrek::werkzeuge {

using base::Json;
using tamrek_app::Leser;

namespace {

constexpr std::string_view vermerk = "_vemra", eintrag = "_vemraEintrag", ordner = "_vemraOrdner",
                           stand = "_vemraStand", bisher = "_vemraBisher", empfaenger = "_vemraEmpfaenger",
                           quellkonto = "_vemraQuellkonto";

// Without what begins so.
Json ohne(const Json& argumente, std::string_view anfang) {
  Json rest = Json::object();
  for (const auto& [name, wert] : argumente.members())
    if (!name.starts_with(anfang)) rest.set(name, wert);
  return rest;
}

std::string wert(const Json& argumente, std::string_view name) {
  return std::string(base::trim(argumente[name].text_or()));
}

bool nimmt(const Werkzeug& werkzeug, std::string_view argument) {
  return std::ranges::count(werkzeug.argumente, argument, &Argument::name) != 0;
}

// What is read is what the user sees, also in a shared mailbox. What he orders for himself belongs into his
// own.
Result<std::string> ungenanntes(const Ruf& ruf, Leser& leser, const Werkzeug& werkzeug) {
  if (werkzeug.liest() && TRY(account_da(leser.store(), ruf.hier))) return ruf.hier;
  return TRY(tamrek_app::eigenes_konto(leser, ruf.hier));
}

struct Ordner {
  std::string kennung, name;
};
// As the user calls it.
auto heisst(std::string_view name) {
  return [name = base::lower(name)](const Ordner& jeder) { return base::lower(jeder.name) == name; };
}
Result<std::vector<Ordner>> alle_ordner(Leser& leser, Ziel art, const std::string& konto) {
  std::vector<Ordner> alle;
  const auto dazu = [&](const auto& gefundene) {
    for (const auto& jeder : gefundene) alle.push_back({jeder.id, jeder.name});
  };
  if (art == Ziel::mail || art == Ziel::ordner) dazu(TRY(folders(leser, konto)));
  if (art == Ziel::kontakt) dazu(TRY(kontaktordner(leser, konto)));
  if (art == Ziel::aufgabe) dazu(TRY(aufgabenordner(leser, konto)));
  if (art == Ziel::notiz) dazu(TRY(notizordner(leser, konto)));
  return alle;
}

// "" when no folder is named, or when several mailboxes have one of that name.
Result<std::string> postfach_des_ordners(const Ruf& ruf, Leser& leser, const Werkzeug& werkzeug,
                                         const Json& argumente) {
  const bool darunter = nimmt(werkzeug, "eltern");
  const std::string genannt = wert(argumente, darunter ? "eltern" : "ordner");
  if (genannt.empty() || werkzeug.ordner_ist_pfad || (!darunter && !werkzeug.ziel)) return "";
  std::vector<std::string> gleichnamige;
  for (const std::string& konto : TRY(accounts(leser.store()))) {
    const auto alle = TRY(alle_ordner(leser, darunter ? Ziel::mail : *werkzeug.ziel, konto));
    if (std::ranges::count(alle, genannt, &Ordner::kennung) != 0) return konto;
    if (ruf.von_modell() && std::ranges::any_of(alle, heisst(genannt))) gleichnamige.push_back(konto);
  }
  return gleichnamige.size() == 1 ? gleichnamige.front() : "";
}

// Where that lies from which something new comes. It may be a mailbox that others read, too, and what is made
// of it goes to another one.
void quelle_binden(const Ruf& ruf, Leser& leser, Json& argumente) {
  const std::string quelle = wert(argumente, "quelle"), konto = wert(argumente, "konto");
  if (quelle.empty()) return;
  for (const Ziel art : {Ziel::mail, Ziel::termin}) {
    auto gefunden = eintrag_finden(ruf.state, leser, art, konto, quelle);
    if (!gefunden && !konto.empty()) gefunden = eintrag_finden(ruf.state, leser, art, "", quelle);
    if (gefunden) return void(argumente.set(quellkonto, gefunden->konto));
  }
}

// Where none is named, what the call is about says it, or else what the user sees: as if he had done it
// himself. What changes something names it in any case, so that the user sees it and nothing depends on the
// window. So does what the assistant reads: it keeps the texts, and has to know whose they are. Where it gets
// the entries of all mailboxes, each says so itself.
Result<void> postfach_binden(const Ruf& ruf, const Werkzeug& werkzeug, Json& argumente) {
  if (!nimmt(werkzeug, "konto")) return {};
  AppState& state = ruf.state;
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));
  const std::string kennung = wert(argumente, werkzeug.ziel == Ziel::ordner ? "ordner" : "kennung");
  if (const std::string genannt = wert(argumente, "konto"); !genannt.empty()) {
    std::string konto = TRY(postfach_namens(leser, genannt));
    argumente.set("konto", konto);
    if (nimmt(werkzeug, "quelle")) quelle_binden(ruf, leser, argumente);
    // Beside the talk the assistant names the mailbox of the news, wherever its new entry is to go.
    if (ruf.gang && !ruf.gang->im_chat() && argumente.find(quellkonto) && werkzeug.macht_neues(argumente))
      argumente.set("konto", TRY(tamrek_app::eigenes_konto(leser, konto)));
    // Not every call is asked about, and none may change what is of another kind or lies in another mailbox.
    // Whoever only reads hears from the tool what is gone.
    if (werkzeug.ziel && werkzeug.ziel != Ziel::ordner && !kennung.empty())
      if (const auto da = eintrag_finden(state, leser, *werkzeug.ziel, konto, kennung);
          !da && !werkzeug.liest())
        return std::unexpected(da.error());
    return {};
  }
  std::string konto;
  if (werkzeug.ziel && (werkzeug.ziel == Ziel::ordner || werkzeug.liest()) && !kennung.empty()) {
    const auto gemeint = TRY(eintrag_suchen(state, leser, *werkzeug.ziel, kennung));
    // A folder may be named by its name. What is gone the tool finds nowhere.
    konto = gemeint ? gemeint->konto : TRY(ungenanntes(ruf, leser, werkzeug));
  } else if (werkzeug.ziel && !kennung.empty()) {
    konto = TRY(eintrag_finden(state, leser, *werkzeug.ziel, "", kennung)).konto;
  }
  for (const auto& [bezug, art] :
       {std::pair{"ausEntwurf", Ziel::mail}, {"antwortAuf", Ziel::mail}, {"weiterleitungVon", Ziel::mail}})
    if (const std::string worum = wert(argumente, bezug); konto.empty() && !worum.empty())
      if (const auto gefunden = eintrag_finden(state, leser, art, "", worum)) konto = gefunden->konto;
  if (konto.empty()) konto = TRY(postfach_des_ordners(ruf, leser, werkzeug, argumente));
  if (nimmt(werkzeug, "quelle")) quelle_binden(ruf, leser, argumente);
  if (konto.empty() && argumente.find(quellkonto))
    konto = TRY(tamrek_app::eigenes_konto(leser, konto_der_quelle(argumente)));
  if (ruf.gang && werkzeug.aus_allen && TRY(accounts(leser.store())).size() > 1) return {};
  if (konto.empty() && (!werkzeug.liest() || (ruf.gang && !werkzeug.ueberall)))
    konto = TRY(ungenanntes(ruf, leser, werkzeug));
  if (!konto.empty()) argumente.set("konto", konto);
  return {};
}

Result<std::string> ordnername(Leser& leser, Ziel art, const std::string& konto, const std::string& kennung) {
  const auto alle = TRY(alle_ordner(leser, art, konto));
  const auto gefunden = std::ranges::find(alle, kennung, &Ordner::kennung);
  if (gefunden == alle.end())
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + kennung);
  return gefunden->name;
}

// Models name a folder as the user does. Where just one is called so, it is meant. What is put into a folder
// of another kind nobody would find again.
Result<void> ordner_binden(const Ruf& ruf, const Werkzeug& werkzeug, Json& argumente) {
  const std::string genannt = wert(argumente, "ordner"), konto = wert(argumente, "konto");
  if (!werkzeug.ziel || werkzeug.ordner_ist_pfad || genannt.empty() || konto.empty() ||
      !nimmt(werkzeug, "ordner"))
    return {};
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  const auto alle = TRY(alle_ordner(leser, *werkzeug.ziel, konto));
  const auto heisst_so = heisst(genannt);
  if (std::ranges::count(alle, genannt, &Ordner::kennung) != 0) return {};
  if (ruf.von_modell() && std::ranges::count_if(alle, heisst_so) == 1)
    argumente.set("ordner", std::ranges::find_if(alle, heisst_so)->kennung);
  else if (ruf.von_modell() || (werkzeug.ziel != Ziel::ordner && !werkzeug.liest()))
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + genannt);
  return {};
}

// An entry of the assistant's memory.
Result<void> gemerktes_benennen(mitarbeiter::Gang& gang, int64_t id, Json& argumente) {
  const auto text =
      gang.speicher.db().first<std::string>("SELECT text FROM wissen WHERE id=? AND art!='bereinigt'", id);
  if (!text || !*text) return std::unexpected("Diesen Eintrag gibt es im Gedächtnis nicht.");
  argumente.set(eintrag, **text);
  return {};
}

// What the call puts something else in the place of. What it only adds to stays, and needs no second look.
Json ersetztes(const Json& werte, const Json& argumente) {
  constexpr size_t lesbar = 20'000;  // characters: pages ask for open questions again and again
  Json ersetzt = Json::object();
  for (const auto& [name, wert] : werte.members())
    if (const Json* neu = argumente.find(name);
        neu && *neu != wert && !Argumente(argumente).kommt_dazu(name) && !steht_daneben(*neu, wert))
      ersetzt.set(name, wert.text() && wert.text()->size() > lesbar
                            ? Json(std::string(base::first_chars(*wert.text(), lesbar)) + "\n…")
                            : wert);
  return ersetzt;
}

// What other devices did is known to the provider alone, and so is what it has made of a new entry. Where it
// can't be reached or keeps the user waiting, what is stored here has to do.
constexpr std::chrono::seconds fuer_den_anbieter(10);
void auffrischen(AppState& state, const Werkzeug& werkzeug, const Json& argumente) {
  const std::string kennung = wert(argumente, "kennung"), konto = wert(argumente, "konto");
  if (!werkzeug.ziel || kennung.empty() || konto.empty()) return;
  const auto gefragt = state.pool->run([&state, art = *werkzeug.ziel, kennung, konto] {
    if (auto postfach = state.postfaecher->oeffnen(konto)) (void)postfach->eintrag_auffrischen(art, kennung);
  });
  gefragt.wait_for(fuer_den_anbieter);
}

// ---- what a model has meant

// What no card can show, and would leave all the same.
Json ohne_unsichtbares(const Json& wert) {
  if (const std::string* text = wert.text()) return tamrek_core::ohne_unsichtbares(*text);
  if (wert.is_list()) {
    Json liste = Json::list();
    for (size_t i = 0; i < wert.size(); ++i) liste.push_back(ohne_unsichtbares(wert.at(i)));
    return liste;
  }
  if (!wert.is_object()) return wert;
  Json objekt = Json::object();
  for (const auto& [name, teil] : wert.members())
    objekt.set(tamrek_core::ohne_unsichtbares(name), ohne_unsichtbares(teil));
  return objekt;
}

bool nennt_nur_wen(std::string_view argument) {
  static constexpr std::string_view wen[] = {"konto", "kennung", "ergaenzen"};
  return std::ranges::count(wen, argument) != 0 || argument.starts_with(vermerk);
}

bool leer(const Json& wert) {
  if (wert.is_list()) {
    for (size_t i = 0; i < wert.size(); ++i)
      if (!leer(wert.at(i))) return false;
    return true;
  }
  return wert.is_null() || (wert.text() && base::blank(*wert.text())) ||
         (wert.is_object() &&
          std::ranges::all_of(wert.members(), [](auto& teil) { return leer(teil.second); }));
}

Json ohne_leeres(const Json& wert) {
  if (wert.is_list()) {
    Json liste = Json::list();
    for (size_t i = 0; i < wert.size(); ++i) liste.push_back(ohne_leeres(wert.at(i)));
    return liste;
  }
  if (!wert.is_object()) return wert;
  Json gefuellte = Json::object();
  for (const auto& [name, teil] : wert.members())
    if (!leer(teil)) gefuellte.set(name, teil);
  return gefuellte;
}

std::string aufzaehlung(const std::vector<Argument>& argumente) {
  std::string namen;
  for (const Argument& jedes : argumente)
    namen += (namen.empty() ? "„" : ", „") + std::string(jedes.name) + "\"";
  return namen;
}

// Of a tool's own fields. A switch may also say how the call is meant, and then false isn't nothing.
bool ist_leer(const Argument& argument, const Json& wert) {
  const bool aus = wert == Json(false) && (argument.schaltet || !argument.schema.contains("boolean"));
  return leer(wert) || aus || (wert == Json(0) && argument.schema.contains("integer"));
}

std::string nicht_geaendert(const std::vector<std::string>& felder) {
  return "Nicht geändert: „" + base::join(felder, "\", „") +
         "\". Will der Nutzer auch das, rufe für jedes Feld noch einmal nur damit auf.";
}

// Takes out the fields that are empty, and answers the one that is to be emptied because it stands alone.
// What a tool doesn't know it would leave undone, and the user would have said yes to it.
Result<std::optional<std::string>> leere_weglassen(const Werkzeug& werkzeug, Json& argumente) {
  const bool nur_null = std::ranges::all_of(argumente.members(), [](const auto& jedes) {
    return nennt_nur_wen(jedes.first) || jedes.second.is_null();
  });
  Json genannte = Json::object();
  std::vector<std::string> leere;  // that would take something away
  size_t felder = 0;
  for (const auto& [name, wert] : argumente.members()) {
    if (wert.is_null() && !nur_null) continue;  // some write it for all that they leave out
    felder += !nennt_nur_wen(name) && !(name == leeren && leer(wert));
    if (name == leeren) continue;
    const auto argument = std::ranges::find(werkzeug.argumente, name, &Argument::name);
    const bool bekannt = argument != werkzeug.argumente.end();
    if (bekannt ? argument->noetig || !ist_leer(*argument, wert) : !leer(wert)) {
      if (!bekannt && name != "konto" && werkzeug.recht && !werkzeug.liest())
        return std::unexpected("„" + name + "“ gibt es bei " + std::string(werkzeug.name) +
                               " nicht, nur: " + aufzaehlung(werkzeug.argumente) + ".");
      genannte.set(name, ohne_leeres(wert));
    } else if (bekannt && (argument->leerbar() || (argument->schaltet && wert == Json(false)))) {
      leere.push_back(name);
    }
  }
  argumente = std::move(genannte);
  if (werkzeug.liest() || werkzeug.macht_neues(argumente) || leere.empty()) return std::nullopt;
  if (felder == 1) return leere.front();
  argumente.set(uebergangen, leere);
  return std::nullopt;
}

// It names an entry, and nothing of what it could change there. The user would read that it was done.
Result<void> aendert_etwas(const Werkzeug& werkzeug, const Json& argumente) {
  const std::vector<std::string> leere = Argumente(argumente).liste(uebergangen);
  if (werkzeug.liest() || (leere.empty() && !argumente.find("kennung")) ||
      !std::ranges::all_of(argumente.members(), [](auto& jedes) { return nennt_nur_wen(jedes.first); }) ||
      std::ranges::all_of(werkzeug.argumente, nennt_nur_wen, &Argument::name))
    return {};
  return std::unexpected(leere.empty() ? "Es ist nichts genannt, was sich an diesem Eintrag ändern soll."
                                       : nicht_geaendert(leere));
}

// Now that the entry is known: what is named as it is stored isn't named. The time of an appointment is one
// thing, whichever of its fields stay.
Result<void> gleiche_weglassen(const Ruf& ruf, const Werkzeug& werkzeug, Json& argumente) {
  static constexpr std::string_view wann[] = {"beginnMs", "endeMs", "ganztaegig"};
  const std::string kennung = wert(argumente, "kennung");
  if (!ruf.von_modell() || !werkzeug.ziel || werkzeug.liest() || kennung.empty()) return {};
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  const Json bisher =
      TRY(eintrag_finden(ruf.state, leser, *werkzeug.ziel, wert(argumente, "konto"), kennung)).werte;
  std::vector<std::string> leere = Argumente(argumente).liste(uebergangen);
  std::erase_if(leere, [&](auto& feld) { return leer(bisher[feld]) || bisher[feld] == Json(false); });
  const Json genannte = ohne(argumente, uebergangen);
  Json andere = Json::object();
  for (const auto& [name, neu] : genannte.members())
    if (const Json* da = bisher.find(name);
        !da || *da != neu || std::ranges::count(wann, name) != 0 || Argumente(genannte).kommt_dazu(name))
      andere.set(name, neu);
  const bool aendert =
      !std::ranges::all_of(andere.members(), [](auto& jedes) { return nennt_nur_wen(jedes.first); });
  if (!aendert && !leere.empty()) return std::unexpected(nicht_geaendert(leere));
  argumente = aendert ? std::move(andere) : genannte;
  if (!leere.empty()) argumente.set(uebergangen, leere);
  return {};
}

}  // namespace

Result<void> wie_gemeint(const Ruf& ruf, const Werkzeug& werkzeug, Json& argumente) {
  argumente = ohne_unsichtbares(argumente);
  if (werkzeug.argumente.empty()) return {};  // a company system knows its own
  std::vector<std::string> zu_leeren = Argumente(argumente).liste(leeren);
  argumente = ohne(argumente, vermerk);
  if (ruf.von_modell())
    if (auto allein = TRY(leere_weglassen(werkzeug, argumente))) zu_leeren.push_back(std::move(*allein));
  argumente = ohne(argumente, leeren);
  for (const std::string& feld : zu_leeren) {
    const auto argument = std::ranges::find(werkzeug.argumente, feld, &Argument::name);
    if (argument == werkzeug.argumente.end() || !(argument->leerbar() || argument->schaltet) ||
        Argumente(argumente).kommt_dazu(feld))
      return std::unexpected("„" + feld + "\" lässt sich so nicht leeren.");
    if (!argumente.find(feld)) argumente.set(feld, argument->leer());
  }
  return ruf.von_modell() ? aendert_etwas(werkzeug, argumente) : Result<void>();
}

Json mit_uebergangenem(Json ergebnis, const Json& argumente) {
  const std::vector<std::string> leere = Argumente(argumente).liste(uebergangen);
  if (leere.empty() || !ergebnis.is_object()) return ergebnis;
  return ergebnis.set("unveraendert", nicht_geaendert(leere));
}

std::string konto_der_quelle(const Json& argumente) {
  return argumente[quellkonto].text_or(wert(argumente, "konto"));
}

Result<void> vorbereiten(const Ruf& ruf, const Werkzeug& werkzeug, Json& argumente) {
  const std::vector<std::string> frueher_ergaenzt = Argumente(argumente).liste(ergaenzt);
  Json genannte = Json::object();
  for (const auto& [name, wert] : argumente.members())
    if ((!name.starts_with(vermerk) || name == ersetzter_entwurf || name == uebergangen || name == gemeint) &&
        std::ranges::count(frueher_ergaenzt, name) == 0)
      genannte.set(name, wert);
  argumente = std::move(genannte);
  if (argumente["ergaenzen"] == Json(true) && werkzeug.macht_neues(argumente))
    return std::unexpected("Zum Ergänzen fehlt die Kennung des Eintrags, der schon da ist.");
  TRY(postfach_binden(ruf, werkzeug, argumente));
  TRY(ordner_binden(ruf, werkzeug, argumente));
  TRY(gleiche_weglassen(ruf, werkzeug, argumente));
  return werkzeug.vorbereiten ? werkzeug.vorbereiten(ruf, argumente) : Result<void>();
}

Result<void> benennen(const Ruf& ruf, const Werkzeug& werkzeug, Json& argumente, bool frisch) {
  if (const auto id = argumente["id"].int64(); id && ruf.gang && nimmt(werkzeug, "id"))
    return gemerktes_benennen(*ruf.gang, *id, argumente);
  if (const std::string eltern = wert(argumente, "eltern"); !eltern.empty() && nimmt(werkzeug, "eltern")) {
    auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
    argumente.set("_vemraEltern", TRY(ordnername(leser, Ziel::mail, wert(argumente, "konto"), eltern)));
  }
  if (!werkzeug.ziel) return {};
  const std::string kennung = wert(argumente, "kennung"), konto = wert(argumente, "konto"),
                    wohin = wert(argumente, "ordner");
  if (frisch) auffrischen(ruf.state, werkzeug, argumente);
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  if (!kennung.empty()) {
    const Eintrag gefunden = TRY(eintrag_finden(ruf.state, leser, *werkzeug.ziel, konto, kennung));
    argumente.set(eintrag, gefunden.titel);
    const Json ersetzt = ersetztes(gefunden.werte, argumente);
    const bool nur_dazu = argumente["ergaenzen"] == Json(true) && ersetzt.size() == 0;
    argumente.set(stand, nur_dazu ? "" : gefunden.abdruck);  // whatever else is there, it is added
    argumente.set(bisher, ersetzt);
    if (werkzeug.meldet)
      argumente.set(empfaenger,
                    argumente["senden"] == Json(false) ? Json::list() : Json(gefunden.beteiligte));
  }
  if (const std::string quelle = wert(argumente, "quelle"); !quelle.empty())
    for (const Ziel art : {Ziel::mail, Ziel::termin})
      if (const auto woher = eintrag_finden(ruf.state, leser, art, konto_der_quelle(argumente), quelle))
        argumente.set("_vemraQuelle", woher->titel);
  if (!wohin.empty() && !werkzeug.ordner_ist_pfad)
    argumente.set(ordner, TRY(ordnername(leser, *werkzeug.ziel, konto, wohin)));
  return {};
}

Result<void> noch_wie_gefragt(const Ruf& ruf, const Werkzeug& werkzeug, const Json& argumente) {
  Json jetzt = argumente;
  TRY(benennen(ruf, werkzeug, jetzt));
  if (jetzt == argumente) return {};
  return std::unexpected("„" + argumente[eintrag].text_or() +
                         "“ wurde seit der Rückfrage geändert. Es wurde nichts ausgeführt.");
}

}  // namespace tamrek::werkzeuge
