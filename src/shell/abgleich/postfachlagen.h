#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/grund.h"
#include "shell/rahmen/zustand.h"

// What is wrong with fetching from each mailbox, as it was last found out, by whomever. Pages show this, and
// not what an old answer said: a sync ends with the slowest server, and the user may have signed in
// meanwhile.
namespace tamrek {

enum class Bereich : uint8_t { post, zubehoer };
ENUM_TEXTS(Bereich, post, zubehoer)

struct Postfachlage {
  uint64_t nummer = 0;  // counts them; the newest stands last
  std::string konto;
  Bereich bereich = Bereich::post;
  std::vector<base::Klage> klagen;  // none: all went well
  FIELDS(nummer, konto, bereich, klagen)
};

struct Postfachlagen {
  std::vector<Postfachlage> alle;
  uint64_t letzte = 0;
  std::map<std::string, int64_t> angemeldet;  // when the user did so anew, by laufzeit_ms()
};

// `seit`: when the question began, by laufzeit_ms(). Of a sign-in that was renewed after that it tells
// nothing.
void lage_melden(AppState& state, const std::string& konto, Bereich bereich, std::vector<base::Klage> klagen,
                 int64_t seit);
void neue_anmeldung_melden(AppState& state, const std::string& konto);
// A letter has gone out from there, or new mail was fetched: its server lets the user in again.
void zutritt_melden(AppState& state, const std::string& konto);
// Whether the user reads that the keychain is closed.
bool schluesselbund_fehlt(AppState& state);

}  // namespace tamrek
