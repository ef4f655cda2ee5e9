#pragma once

#include "app/leser.h"
#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/werkzeuge.h"

// Which mailbox and which entry a call means: found the same way for every tool and every caller.
namespace tamrek::werkzeuge {

// The mailbox with this address, in any case, or this name. The error names those that there are.
Result<std::string> postfach_namens(tamrek_app::Leser& leser, std::string_view genannt);
// Whether others read there, too.
Result<bool> ist_geteilt(tamrek_app::Leser& leser, const std::string& konto);

struct Eintrag {
  std::string konto;                        // "" when it belongs to no mailbox
  std::string titel;                        // what the user knows it by
  std::string abdruck;                      // changes with everything that he can see of it
  base::Json werte = base::Json::object();  // its fields, by the names of the tools' arguments
  // Who else hears of it by mail when it is changed, or when the user answers: "Eva Lang <eva@firma.de>".
  std::vector<std::string> beteiligte = {};
};
// `konto` as postfach_namens() answers it; "" when none was named: then it may lie in any. What isn't stored
// here, such as an appointment of next year, is asked for at the provider.
Result<Eintrag> eintrag_finden(AppState& state, tamrek_app::Leser& leser, Ziel art, const std::string& konto,
                               const std::string& kennung);
// … or none, when no mailbox has it.
Result<std::optional<Eintrag>> eintrag_suchen(AppState& state, tamrek_app::Leser& leser, Ziel art,
                                              const std::string& kennung);

// "Eva Lang <eva@firma.de>": whoever looks up a bare name finds somebody else who is called so.
std::string mit_adresse(const tamrek_core::Address& person);

inline constexpr std::string_view keine_nachricht = "Diese Nachricht gibt es im gewählten Postfach nicht: ";

}  // namespace tamrek::werkzeuge
