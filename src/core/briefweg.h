#pragma once

#include <optional>
#include <string>

#include "core/modell.h"
#include "core/sendezweifel.h"

namespace tamrek_core {

// A letter as its provider has it.
struct Brief {
  ItemId id = {};            // "" when the provider doesn't tell
  std::string fassung = {};  // of a draft; "" when somebody may have written in it since it was made
  bool gesendet = false;     // otherwise it is a draft
};

// The way of a letter, the same at every provider: it is made a draft, and that draft is sent, by its id. A
// draft can be sent only once, so whatever gets lost, the next attempt sends the same one again. Another one
// is made only while none has been on its way.
class Briefweg {
public:
  Briefweg(Sendezweifel& zweifel, const std::string& marke) : zweifel_(zweifel), marke_(marke) {}
  virtual ~Briefweg() = default;

  // Makes the draft, or finds what became of the one that an earlier attempt has made. When a part of it is
  // refused, the rest is removed: somebody would take it for the whole letter.
  Result<Brief> ablegen();
  // Sends the draft, wherever it is by now. NotFound: neither it nor a sent copy is to be found, so nobody
  // knows whether it has gone. Any other error without retry(): it was refused, and the draft is removed.
  Result<Brief> senden(const Brief& entwurf);
  // What has become of it, when it isn't to be sent any more. NotFound: there is nothing of it.
  Result<Brief> verbleib();

protected:
  // What there is of the letter, a sent one before a draft. `ueberall`: somebody may have filed it since.
  virtual Result<std::optional<Brief>> suchen(bool ueberall) = 0;
  virtual Result<Brief> anlegen() = 0;
  // Brings up what a new draft still lacks, also when an earlier attempt has begun to.
  virtual Result<void> ergaenzen(Brief& /*entwurf*/) { return {}; }
  virtual Result<ItemId> abschicken(const Brief& entwurf) = 0;  // answers what it is called from now on
  virtual Result<void> entfernen(const Brief& entwurf) = 0;

private:
  // Searches until what there is `genuegt`, or until it is certain.
  template <class G>
  Result<std::optional<Brief>> finden(G&& genuegt);
  Result<Brief> gefunden_oder_neu();
  Result<Brief> verschicken(const Brief& entwurf);

  Sendezweifel& zweifel_;
  const std::string& marke_;
};

}  // namespace tamrek_core
