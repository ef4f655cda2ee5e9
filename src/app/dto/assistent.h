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
  bool ausAblage = false;                  // stored earlier
  FIELDS(priority, bullets, needsReply, model, uebergangen, ausAblage)
  DEFAULTED(ausAblage)
};

struct VerbrauchZeileDto {
  std::string konto, anlass;
  uint64_t eingabeToken = 0, ausgabeToken = 0, aufrufe = 0;
  FIELDS(konto, anlass, eingabeToken, ausgabeToken, aufrufe)
};

struct VerbrauchDto {
  uint64_t eingabeToken = 0, ausgabeToken = 0, aufrufe = 0;
  std::vector<VerbrauchZeileDto> zeilen;
  FIELDS(eingabeToken, ausgabeToken, aufrufe, zeilen)
};

}  // namespace tamrek_app
