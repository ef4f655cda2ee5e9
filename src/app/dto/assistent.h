#pragma once

#include "base/record.h"

// What language models made of messages, and what they used for it.
namespace tamrek_app {

// How far language models may go with a mailbox.
enum class KiUmfang {
  aus,
  knopf,  // when the user asks
  voll    // by themselves, too
};
ENUM_TEXTS(KiUmfang, aus, knopf, voll)

// What a model is given, and the account that it is for.
template <class Eingabe>
struct Modellauftrag {
  std::string konto;
  Eingabe eingabe;
};

struct AssistDto {
  std::string priority;
  std::vector<std::string> bullets;
  bool needsReply = false;
  std::string model;
  std::optional<std::string> uebergangen;  // why there is no assessment
  bool abgeschaltet = false;               // … because the user wants none for this mailbox
  bool ausAblage = false;                  // stored earlier
  FIELDS(priority, bullets, needsReply, model, uebergangen, abgeschaltet, ausAblage)
  DEFAULTED(abgeschaltet, ausAblage)
};

// What the list shows of an assessment.
struct AssistMarkeDto {
  std::string id, priority;
  bool needsReply = false;
  FIELDS(id, priority, needsReply)
};

// What goes to a service by itself as soon as it is set up.
struct ModellreichweiteDto {
  bool vonSelbst = false;    // new mail is assessed without being asked for
  uint64_t posteingang = 0;  // messages there that have no assessment yet
  uint64_t alle = 0;         // messages that the search by meaning would have to know
  FIELDS(vonSelbst, posteingang, alle)
};

struct VerbrauchZeileDto {
  std::string konto, anlass;
  uint64_t eingabeToken = 0, ausgabeToken = 0, aufrufe = 0;
  bool geschaetzt = false;  // a service did not tell all of it
  FIELDS(konto, anlass, eingabeToken, ausgabeToken, aufrufe, geschaetzt)
};

struct VerbrauchDto {
  uint64_t eingabeToken = 0, ausgabeToken = 0, aufrufe = 0;
  std::vector<VerbrauchZeileDto> zeilen;
  bool geschaetzt = false;
  FIELDS(eingabeToken, ausgabeToken, aufrufe, zeilen, geschaetzt)
};

}  // namespace tamrek_app
