#pragma once

#include "store/store.h"

// Whom the user writes to and how: addresses, salutations and categories.
namespace tamrek_store {

enum class Anrede { du, sie };
ENUM_TEXTS(Anrede, du, sie)
enum class AnredeHerkunft { gesetzt, erschlossen };  // by the user; from the mail exchanged
ENUM_TEXTS(AnredeHerkunft, gesetzt, erschlossen)

struct AnredeEintrag {
  std::string adresse;  // the address key
  Anrede anrede = Anrede::sie;
  AnredeHerkunft herkunft = AnredeHerkunft::erschlossen;
  int64_t wann_ms = 0;
  FIELDS(adresse, anrede, herkunft, wann_ms)
};

// The identity of a mail address, or none: "Eva <Eva@Firma.de>" gives "eva@firma.de".
std::optional<std::string> adresse_schluessel(std::string_view text);
Result<void> gesendet_vermerken(Store& store, const std::vector<tamrek_core::Address>& adressen,
                                int64_t time);
struct BekannteAdresse {
  std::string email;
  std::optional<std::string> name;
  // The name is that of a contact, or the user has sent mail to it. All others have chosen theirs themselves.
  bool vertraut = false;
  FIELDS(name, email, vertraut)
  bool operator==(const BekannteAdresse&) const = default;
};
Result<std::vector<BekannteAdresse>> bekannte_adressen(
    Store& store, uint32_t n);  // the user's own choice first, then by use

// How the mailbox itself is called: by its provider in sent mail, or else in the address book. What others
// call it doesn't count.
Result<std::optional<std::string>> eigener_name(Store& store, std::string_view account);

// The user's own addresses beside those of the accounts.
Result<std::vector<std::string>> vermerkte_adressen(Store& store);
Result<void> eigene_adresse_setzen(Store& store, std::string_view address, int64_t time);
Result<void> eigene_adresse_vergessen(Store& store, std::string_view address);

Result<std::vector<std::string>> kategorien_in_gebrauch(Store& store);
Result<void> kategorie_austragen(Store& store, std::string_view name);  // until a message has it again

// Salutations. Writing answers false when nothing was written; what was learnt never takes the place of what
// the user has set.
Result<std::optional<AnredeEintrag>> anrede_lesen(Store& store, std::string_view account,
                                                  std::string_view address);
Result<std::vector<AnredeEintrag>> gemerkte_anreden(Store& store, std::string_view account);
Result<bool> anrede_eintragen(Store& store, std::string_view account, std::string_view address, Anrede anrede,
                              int64_t time);
Result<bool> anrede_vormerken(Store& store, std::string_view account, std::string_view address, Anrede anrede,
                              int64_t time);
Result<bool> anrede_streichen(Store& store, std::string_view account, std::string_view address);

}  // namespace tamrek_store
