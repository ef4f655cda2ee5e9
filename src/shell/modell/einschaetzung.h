#pragma once

#include <optional>
#include <string>

#include "agent/provider.h"
#include "app/dto/assistent.h"
#include "app/eingaben.h"
#include "app/fehler.h"
#include "base/result.h"
#include "shell/rahmen/absage.h"
#include "shell/rahmen/zustand.h"

// What a received message wants from the user, as a language model sees it.
namespace tamrek {

struct Einschaetzfehler : Absage {
  std::optional<tamrek_agent::Ausfall> ausfall;  // other messages would fare no better

  Einschaetzfehler(Absage absage, std::optional<tamrek_agent::Ausfall> ausfall = {})
      : Absage(std::move(absage)), ausfall(ausfall) {}
  Einschaetzfehler(const tamrek_app::ApiError& fehler) : Absage(fehler) {}
  Einschaetzfehler(const std::string& text) : Absage(text) {}
};

// The stored assessment, or a new one, or why there is none. With `erzwingen` the user has asked for a new
// one; otherwise a model is called only for a `wartender` who stays for a moment.
base::Result<tamrek_app::AssistDto, Einschaetzfehler> einschaetzung(
    AppState& state, const std::string& id, const tamrek_app::Kontowahl& konto, bool erzwingen,
    const tamrek_agent::Wartender& wartender = {});

// Assesses new mail by itself, a few messages at a time and only while the user waits for no model.
void warteschlange_starten(AppState& state);

}  // namespace tamrek
