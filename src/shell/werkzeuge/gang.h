#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <vector>

#include "base/shutdown.h"
#include "base/try.h"
#include "mitarbeiter/speicher.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

namespace tamrek::mitarbeiter {

using base::Json;

// Something that the assistant has written in the conversation, or that waits there for the user's yes.
struct Geschriebenes {
  int64_t nummer = 0;                  // by which a call names it that changes it
  std::vector<int64_t> fruehere = {};  // … those of its versions before
  std::string werkzeug, stand;
  bool karte = false;  // it asks the user
  bool offen = false;  // … and he can still say yes
  Json argumente;      // of a call that would write it as it is
  Json namen;          // … and what ids in them stand for
  Json davor;          // what it said in the version before
  Json weiter;         // what another version takes over from it
  Json entwurf;        // … and whose place that takes: see `ersetzter_entwurf` in briefe.h
  bool fest = false;   // a letter that the user has approved, and that hasn't gone yet
};

// One job while a step of it runs.
struct Gang {
  AppState& state;
  Speicher& speicher;
  int64_t id = 0, gespraech = 0;
  Auftragsart art = Auftragsart::chat;
  Auftrag inhalt;
  std::stop_token stop = {};
  std::vector<Geschriebenes> geschriebenes = {};  // as this step has told it to the model

  // Nobody waits for the model's answer now: what the user has written goes first, or the program ends.
  bool unterbrochen() const { return stop.stop_requested() || base::shutdown_token().stop_requested(); }
  // Only what the user writes in the chat is an order. All else is work on the side.
  bool im_chat() const { return art == Auftragsart::chat; }
  // … and only what he has typed himself is in his words: not a suggestion that he clicked on, nor a text
  // into which he has pasted something.
  bool getippt() const { return im_chat() && !inhalt.vorgeschlagen && !inhalt.eingefuegt; }
};

}  // namespace tamrek::mitarbeiter
