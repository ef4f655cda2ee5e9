#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/modell.h"

// What the user enters, as the operations of Api take it. Without an id, or with a blank one, it is new.
namespace tamrek_app {

struct TerminEingabe {
  std::optional<std::string> id;
  std::string titel;
  int64_t beginn = 0, ende = 0;  // epoch milliseconds
  bool ganztaegig = false;
  std::optional<std::string> ort;
  std::optional<std::string> nachricht;  // the appointment's own text; none keeps the stored one
  std::vector<std::string> teilnehmer;   // mail addresses; only for a new appointment
  std::optional<std::string> serie;      // RRULE text; none keeps the stored one
};

struct KontaktEingabe {
  std::optional<std::string> id;
  std::string name;
  std::vector<std::string> adressen, telefone;
  std::optional<std::string> firma;
  std::optional<tamrek_core::Anschrift> anschrift;
  std::optional<std::string> ordner;  // only for a new contact
};

struct AufgabeEingabe {
  std::optional<std::string> id;
  std::string titel;
  std::optional<int64_t> faellig;
  bool erledigt = false;
  std::optional<std::string> quelle;  // the message it was made from; none keeps the stored one
  std::optional<std::string> ordner;  // none keeps the stored one
};

struct NotizEingabe {
  std::optional<std::string> id;
  std::string titel, text;
  std::string html;        // empty when there is only text
  bool nur_lokal = false;  // keeps a new note on this computer
};

}  // namespace tamrek_app
