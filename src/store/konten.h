#pragma once

#include "store/einblick.h"
#include "store/store.h"

// The user's accounts, and what is kept for the program or for one of them under a name.
namespace tamrek_store {

struct KontoUebersicht {
  AccountId id;
  std::string display_name;
  uint32_t ordner = 0, nachrichten = 0;
  std::string protokoll;  // "graph" when unset
  FIELDS(id, display_name, ordner, nachrichten, protokoll)
};

struct NotizenUndAufgaben {
  uint32_t notizen = 0, aufgaben = 0;
  FIELDS(notizen, aufgaben)
};

struct Bestand {
  uint64_t kontakte = 0, termine = 0, aufgaben_offen = 0, aufgaben_ueberfaellig = 0, notizen = 0;
  FIELDS(kontakte, termine, aufgaben_offen, aufgaben_ueberfaellig, notizen)
};

Result<std::optional<std::string>> meta(Store& store, std::string_view key);
Result<void> set_meta(Store& store, std::string_view key, std::string_view value);
Result<std::optional<std::string>> konto_wert(Store& store, std::string_view account, std::string_view key);
Result<void> set_konto_wert(Store& store, std::string_view account, std::string_view key,
                            std::string_view value);

// Notes that the provider's entries of this kind are here, up to the given time.
Result<void> set_geladen_bis(Store& store, std::string_view account, Eintragsart art, int64_t bis);

Result<std::vector<AccountId>> accounts(Store& store);
Result<bool> account_da(Store& store, std::string_view account);  // among those
// The one with this address, which is the same in any letter case.
Result<std::optional<AccountId>> account_mit_adresse(Store& store, std::string_view adresse);
Result<std::vector<KontoUebersicht>> account_uebersicht(Store& store);
// An existing account stays unchanged.
Result<void> ensure_account(Store& store, std::string_view id, std::string_view display_name);
// How much the account has beside its mail.
Result<Bestand> kontobestand(Store& store, std::string_view account, int64_t now_ms);

// Hides accounts at once, whatever happens next; delete_account() then takes all the time it needs. One of
// them may be the main account, whose place `hauptkonto` takes.
Result<void> konten_abmelden(Store& store, const std::vector<AccountId>& ids, std::string_view hauptkonto);
Result<std::vector<AccountId>> entfernte_konten(Store& store);  // hidden, but not deleted yet
// Both answer the ids of the messages that were stored. Large mailboxes go in steps, so that other
// connections can write meanwhile. An account that is emptied keeps its settings, the jobs of its outbox, and
// its folders until others are listed: by them the jobs find out where their messages are now.
Result<std::vector<ItemId>> delete_account(Store& store, std::string_view account);
Result<std::vector<ItemId>> konto_leeren(Store& store, std::string_view account);

Result<NotizenUndAufgaben> notizen_und_aufgaben(Store& store, std::string_view account);

}  // namespace tamrek_store
