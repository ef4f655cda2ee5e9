#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "app/dto/mail.h"
#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_app {

class Leser;

struct EmpfaengerDto {
  std::vector<AdresseDto> an, cc;
  std::vector<std::string> verweise;  // Message-IDs of the conversation that the answer goes on with
  FIELDS(an, cc, verweise)
};

// Who gets an answer to this message: its sender, or with `allen` everybody who is in it. The user's own goes
// to those who got it.
Result<EmpfaengerDto> antwort_empfaenger(Leser& leser, const Kontowahl& konto, std::string_view id,
                                         bool allen);

}  // namespace tamrek_app
