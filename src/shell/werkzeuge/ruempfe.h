#pragma once

#include "app/dto/ablage.h"
#include "app/leser.h"
#include "app/postfaecher.h"
#include "app/sperrwerk/sperrwerk.h"
#include "base/try.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/werkzeuge.h"

// What the tools do; katalog.cpp says which tool does what.
namespace tamrek::werkzeuge {

using base::Json;
using tamrek_app::Leser;
using tamrek_app::Postfach;

// ---- mail.cpp
Ausgang mail_aktionsstand(Leser& leser, const Argumente& argumente);
Ausgang mail_entfernen(Leser& leser, const Argumente& argumente);
Ausgang mail_gespraech(Leser& leser, const Argumente& argumente);
Ausgang mail_kategorien(Leser& leser, const Argumente& argumente);
Ausgang mail_lesen(Leser& leser, const Argumente& argumente);
Ausgang mail_liste(Leser& leser, const Argumente& argumente);
Ausgang mail_markieren(Leser& leser, const Argumente& argumente);
Ausgang mail_ordner(Leser& leser, const Argumente& argumente);
Ausgang mail_ordner_anlegen(Postfach& postfach, const Argumente& argumente);
Ausgang mail_postausgang(Leser& leser, const Argumente& argumente);
Ausgang mail_suchen(Leser& leser, const Argumente& argumente);
Ausgang mail_verschieben(Leser& leser, const Argumente& argumente);

Result<void> markierung_vorbereiten(const Ruf& ruf, Json& argumente);

// ---- kalender.cpp
Result<void> termin_vorbereiten(const Ruf& ruf, Json& argumente);
Ausgang kalender_absagen(Postfach& postfach, const Argumente& argumente);
Ausgang kalender_anlegen(Postfach& postfach, const Argumente& argumente);
Ausgang kalender_einladung_beantworten(AppState& state, const Argumente& argumente);
Ausgang kalender_konflikte(Leser& leser, const Argumente& argumente);
Ausgang kalender_lesen(Postfach& postfach, const Argumente& argumente);
Ausgang kalender_speichern(Postfach& postfach, const Argumente& argumente);
Ausgang kalender_termine(Leser& leser, const Argumente& argumente);
Ausgang zeit_umrechnen(AppState& state, const Argumente& argumente);

// ---- ablage.cpp: contacts, tasks and notes
Ausgang aufgaben_lesen(Leser& leser, const Argumente& argumente);
Ausgang aufgaben_liste(Leser& leser, const Argumente& argumente);
Ausgang aufgaben_speichern(Postfach& postfach, const Argumente& argumente);
Ausgang kontakte_lesen(Leser& leser, const Argumente& argumente);
Ausgang kontakte_liste(Leser& leser, const Argumente& argumente);
Ausgang kontakte_speichern(Postfach& postfach, const Argumente& argumente);
Result<void> kontakt_vorbereiten(const Ruf& ruf, Json& argumente);
Ausgang kontakte_suchen(Leser& leser, const Argumente& argumente);
Ausgang notizen_lesen(Leser& leser, const Argumente& argumente);
Ausgang notizen_speichern(Postfach& postfach, const Argumente& argumente);
Ausgang notizen_suchen(Leser& leser, const Argumente& argumente);

// ---- programm.cpp
Ausgang buero_funktionen(AppState& state, const Argumente& argumente);
Ausgang dateien_lesen(AppState& state, const Argumente& argumente);
Ausgang dateien_ordner(AppState& state, const Argumente& argumente);

// ---- quarantaene.cpp: the mail that the spam filter holds back
Ausgang quarantaene_anmelden(AppState& state, const Argumente& argumente);
Ausgang quarantaene_liste(AppState& state, const Argumente& argumente);
Ausgang quarantaene_trennen(AppState& state, const Argumente& argumente);
Ausgang quarantaene_verbinden(AppState& state, const Argumente& argumente);

template <tamrek_app::sperrwerk::Aktion aktion>
Ausgang quarantaene(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->ausfuehren(aktion, argumente["verbindung"].uint64(),
                                     argumente["id"].uint64().value_or(0));
}

// ---- what is the same for contacts, tasks and notes

template <auto operation>
Ausgang entfernen(Postfach& postfach, const Argumente& argumente) {
  TRY((postfach.*operation)(TRY(argumente.pflicht("kennung"))));
  return Json::object({{"entfernt", true}});
}

template <auto operation>
Ausgang verschieben(Postfach& postfach, const Argumente& argumente) {
  const std::string kennung = TRY(argumente.pflicht("kennung")), ordner = TRY(argumente.pflicht("ordner"));
  return Json::object({{"kennung", TRY((postfach.*operation)(kennung, ordner))}});
}

template <auto operation>
Ausgang ordnerliste(Leser& leser, const Argumente& argumente) {
  return Json::object({{"ordner", as_json(TRY(operation(leser, argumente.konto())))}});
}

template <auto operation>
Ausgang ordner_anlegen(Postfach& postfach, const Argumente& argumente) {
  return Json::object({{"ordner", as_json(TRY((postfach.*operation)(TRY(argumente.pflicht("name")))))}});
}

}  // namespace tamrek::werkzeuge
