#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "base/grund.h"
#include "core/fehler.h"

namespace tamrek_core {

// One attempt to change something that a provider has. Its answer may get lost, and nobody can tell then
// whether it arrived, nor may a repetition undo what others have done since. So the provider's version of the
// entry is noted when all questions are answered and there is nothing left but to change it. Where the next
// attempt meets the same version, this one never arrived.
class Anlauf {
public:
  Anlauf() = default;  // nobody will repeat it
  // `frueher`: the version that an earlier one has noted, "" where that isn't known, and none when none has
  // gone out.
  Anlauf(std::optional<std::string> frueher, std::function<void(const std::string&)> vermerken)
      : frueher_(std::move(frueher)), vermerken_(std::move(vermerken)) {}

  bool wird_vermerkt() const { return vermerken_ != nullptr; }  // else the version needn't be asked for
  bool nochmals() const { return frueher_.has_value(); }
  std::string frueher() const { return frueher_.value_or(""); }

  // Something has happened since an earlier one: it has arrived, or others have changed the entry.
  bool ist_anders(const std::string& fassung) const {
    return frueher_ && !frueher_->empty() && *frueher_ != fassung;
  }

  // To be called directly before the change goes out, and only if there is something to change. Fails when
  // others have changed the entry since an earlier attempt, or that one has: then the contents tell.
  Result<void> los(const std::string& fassung) const {
    if (!vermerken_) return {};
    ueberholt_ = ist_anders(fassung);
    if (ueberholt_) return std::unexpected(Error::vielleicht_getan());
    vermerken_(fassung);
    unterwegs_ = true;
    return {};
  }
  bool ueberholt() const { return ueberholt_; }  // it has failed so

  // After a failure of this kind it, or an earlier one, may have arrived. A refusal may come from somebody in
  // between, after the provider has acted.
  bool ist_offen(base::Grund grund) const {
    using enum base::Grund;
    const bool nie_angekommen = grund == unbekannt || grund == unverbunden || grund == unsicher ||
                                grund == anmeldung || grund == anmeldedienst || grund == ueberlastet;
    return !unterwegs_ || nochmals() || !nie_angekommen;
  }

private:
  std::optional<std::string> frueher_;
  std::function<void(const std::string&)> vermerken_;
  mutable bool unterwegs_ = false, ueberholt_ = false;
};

}  // namespace tamrek_core
