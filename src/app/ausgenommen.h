#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "app/dto/assistent.h"
#include "app/fehler.h"
#include "store/store.h"

namespace tamrek_app {

Result<std::optional<KiUmfang>> ki_umfang(tamrek_store::Store& store, std::string_view konto);  // its own
Result<std::vector<std::string>> ki_gesperrt(tamrek_store::Store& store);

// An error when the mailbox is switched off for language models: then nothing of it goes to one, also when
// the user asks.
Result<void> ki_erlaubt(tamrek_store::Store& store, const std::string& konto);
std::string ki_ausgeschaltet(const std::string& konto);  // the sentence for it; several may be named

// Whose mail never goes to a language model by itself: mailboxes that are switched off for it, and the
// senders that the user has named. Those hold for what nobody has asked for.
class Ausgenommene {
public:
  static Result<Ausgenommene> lesen(tamrek_store::Store& store);

  bool postfach(std::string_view konto) const { return postfaecher_.contains(std::string(konto)); }
  const std::set<std::string>& postfaecher() const { return postfaecher_; }
  bool absender(std::string_view adresse) const;
  bool operator==(const Ausgenommene&) const = default;

private:
  std::set<std::string> postfaecher_;
  std::vector<std::string> absender_;
};

}  // namespace tamrek_app
