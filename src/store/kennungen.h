#pragma once

#include "store/einblick.h"
#include "store/store.h"

// The register of names. A provider may call an entry something else since it was moved, and windows, forms,
// jobs and the assistant still hold the former id. Each of them asks here before working on the entry.
namespace tamrek_store {

// What an entry is called until it has an id: by the number of the form that makes it.
std::string name_des_formulars(std::string_view nummer);
bool noch_ohne_kennung(std::string_view id);

// The id that the entry has by now; the same one when no other is known.
Result<ItemId> heutige_kennung(Store& store, std::string_view account, std::string_view id);
// All that the entry is and was called, for whoever holds one of these ids and a list that was read at
// another time.
Result<std::vector<std::string>> alle_kennungen(Store& store, std::string_view account, std::string_view id);
// Whether it stands here under this id.
Result<bool> steht_hier(Store& store, Eintragsart art, std::string_view account, std::string_view id);
// Whether the id is, or was, a message of this mailbox. Windows and pages may name any, and the server would
// move and delete an appointment as readily.
Result<bool> war_nachricht(Store& store, std::string_view account, std::string_view id);
// Whether the message was here before, under this id or another: then it was only moved, and is no news.
Result<bool> war_schon_hier(Store& store, std::string_view account, std::string_view id);
// By what the provider knows the entry again, wherever it has gone; "" when that isn't known.
Result<tamrek_core::Wiederkennung> wiederkennung_von(Store& store, Eintragsart art, std::string_view account,
                                                     std::string_view id);

// … also of a message that never stood here.
Result<void> wiederkennung_merken(Store& store, std::string_view account, std::string_view id,
                                  std::string_view wiederkennung);

// The entry is called `neue` from now on. Its row stays, so that a page which shows it sees nothing of this,
// and whatever names it here follows: its tasks, its open jobs and what the assistant knows about it.
Result<void> umbenennen(Store& store, Eintragsart art, std::string_view account, std::string_view id,
                        std::string_view neue);
// Another entry takes the place of this one, as a newer version does of a draft; and that one was taken back.
Result<void> weiterleiten(Store& store, Eintragsart art, std::string_view account, std::string_view id,
                          std::string_view neue);
Result<void> weiterleitung_aufheben(Store& store, std::string_view id, std::string_view neue);
// The provider still has this one, or has it again: a draft that another device has written in stays beside
// the newer version.
Result<void> steht_fuer_sich(Store& store, std::string_view account, std::string_view id);
// The entry is gone under this id; perhaps it was only moved. False: it wasn't here.
Result<bool> austragen(Store& store, Eintragsart art, std::string_view account, std::string_view id);
// A message that the job with this mark is to take away: it can come back, see umzug.h.
Result<void> weglegen(Store& store, std::string_view account, std::string_view id, std::string_view marke);

// The user has it deleted, and perhaps it is by now. No copy of it must take its place.
Result<void> wiederkennung_vergessen(Store& store, Eintragsart art, std::string_view account,
                                     std::string_view id);

// All ids of the mailbox's mail are others from now on. Drafts, the newest messages, and those that something
// waits for, stay known by their key; on another kind of server that is their Message-ID, "<…>". Jobs for
// messages without one are given up.
Result<void> serverwechsel(Store& store, std::string_view account, bool andere_art);
// Another kind of server has this draft, whose version is called something else there.
Result<void> fassung_wiedererkennen(Store& store, const tamrek_core::Message& entwurf);

// Entries that the provider knows again by the same key. Copies have the same one, too.
struct Verwandter {
  ItemId id;
  bool hier = false;  // false: it is gone under this id, and nobody knows where to
  FIELDS(id, hier)
};
Result<std::vector<Verwandter>> verwandte(Store& store, Eintragsart art, std::string_view account,
                                          std::string_view wiederkennung);

// Attachments have other ids in another folder, too.
struct Anhangort {
  ItemId nachricht;
  std::string anhang;
};
Result<Anhangort> heutiger_anhang(Store& store, std::string_view account, std::string_view nachricht,
                                  std::string_view anhang);

}  // namespace tamrek_store
