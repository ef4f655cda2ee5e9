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
Antwort<Json> mail_aktionsstand(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_entfernen(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_entwurf(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_gespraech(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_kategorien(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_lesen(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_liste(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_markieren(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_ordner(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_ordner_anlegen(Postfach& postfach, const Argumente& argumente);
Antwort<Json> mail_postausgang(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_senden(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_suchen(Leser& leser, const Argumente& argumente);
Antwort<Json> mail_verschieben(Leser& leser, const Argumente& argumente);

// ---- kalender.cpp
Antwort<Json> kalender_absagen(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kalender_anlegen(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kalender_einladung_beantworten(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kalender_konflikte(Leser& leser, const Argumente& argumente);
Antwort<Json> kalender_lesen(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kalender_speichern(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kalender_termine(Leser& leser, const Argumente& argumente);
Antwort<Json> zeit_umrechnen(AppState& state, const Argumente& argumente);

// ---- ablage.cpp: contacts, tasks and notes
Antwort<Json> aufgaben_lesen(Leser& leser, const Argumente& argumente);
Antwort<Json> aufgaben_liste(Leser& leser, const Argumente& argumente);
Antwort<Json> aufgaben_speichern(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kontakte_lesen(Leser& leser, const Argumente& argumente);
Antwort<Json> kontakte_liste(Leser& leser, const Argumente& argumente);
Antwort<Json> kontakte_speichern(Postfach& postfach, const Argumente& argumente);
Antwort<Json> kontakte_suchen(Leser& leser, const Argumente& argumente);
Antwort<Json> notizen_lesen(Leser& leser, const Argumente& argumente);
Antwort<Json> notizen_speichern(Postfach& postfach, const Argumente& argumente);
Antwort<Json> notizen_suchen(Leser& leser, const Argumente& argumente);

// ---- programm.cpp
Antwort<Json> buero_funktionen(AppState& state, const Argumente& argumente);
Antwort<Json> dateien_lesen(AppState& state, const Argumente& argumente);
Antwort<Json> dateien_ordner(AppState& state, const Argumente& argumente);

// ---- quarantaene.cpp: the mail that the spam filter holds back
Antwort<Json> quarantaene_anmelden(AppState& state, const Argumente& argumente);
Antwort<Json> quarantaene_liste(AppState& state, const Argumente& argumente);
Antwort<Json> quarantaene_trennen(AppState& state, const Argumente& argumente);
Antwort<Json> quarantaene_verbinden(AppState& state, const Argumente& argumente);

template <tamrek_app::sperrwerk::Aktion aktion>
Antwort<Json> quarantaene(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->ausfuehren(aktion, argumente["verbindung"].uint64(),
                                     argumente["id"].uint64().value_or(0));
}

// ---- what is the same for contacts, tasks and notes

template <auto operation>
Antwort<Json> entfernen(Postfach& postfach, const Argumente& argumente) {
  TRY((postfach.*operation)(TRY(argumente.pflicht("kennung"))));
  return Json::object({{"entfernt", true}});
}

template <auto operation>
Antwort<Json> verschieben(Postfach& postfach, const Argumente& argumente) {
  const std::string kennung = TRY(argumente.pflicht("kennung")), ordner = TRY(argumente.pflicht("ordner"));
  return Json::object({{"kennung", TRY((postfach.*operation)(kennung, ordner))}});
}

template <auto operation>
Antwort<Json> ordnerliste(Leser& leser, const Argumente& argumente) {
  return Json::object({{"ordner", as_json(TRY((leser.*operation)(argumente.konto())))}});
}

template <auto operation>
Antwort<Json> ordner_anlegen(Postfach& postfach, const Argumente& argumente) {
  return Json::object({{"ordner", as_json(TRY((postfach.*operation)(TRY(argumente.pflicht("name")))))}});
}

}  // namespace tamrek::werkzeuge
