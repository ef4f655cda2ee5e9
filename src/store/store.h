#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string_view>

#include "base/zeit.h"
#include "core/modell.h"
#include "core/neuanlagen.h"
#include "store/fehler.h"

namespace tamrek_store {

using tamrek_core::AccountId;
using tamrek_core::CollectionId;
using tamrek_core::FolderId;
using tamrek_core::ItemId;

class Datenbank;

// One connection to tamrek.db, the local mirror of everything the user sees. What stands in it is read and
// written by functions, a header for each subject:
//
//   #include "store/termine.h"
//   const auto termin = TRY(termin_lesen(store, account, id));
//
// Any number of connections to one file work side by side; each is used by one thread at a time. Every
// operation blocks only briefly. Rows that are not there are no failure: reading answers none or an empty
// list, changing and deleting does nothing. Account ids are used exactly as given, the empty one too.
class Store {
public:
  // Opens or creates the file; its folder must exist. The clock dates what is noted in passing.
  static Result<Store> open(const std::filesystem::path& pfad, base::Clock uhr = base::system_clock());
  static Result<Store> open_in_memory(base::Clock uhr = base::system_clock());
  Store(Store&&) noexcept;
  Store& operator=(Store&&) noexcept;
  ~Store();

  bool auf_platte() const;
  std::filesystem::path datei() const;  // empty: in memory
  bool verschluesselt() const { return false; }

  // For other threads, at any time: makes the operation that runs just now fail, if it takes long.
  std::function<void()> abbrecher() const;

  // For a connection that writes much and doesn't live long: keeps more of the file in memory, and waits for
  // a slow disk.
  Result<void> fuer_grosse_mengen();
  // For one that calls spuren_tilgen() after it has deleted much.
  Result<void> fuer_das_entfernen();

  // Makes many small changes one transaction, which is several times as fast; a failure undoes them all.
  // Nobody else can write meanwhile: no waiting inside, and no more than some hundred changes.
  Result<void> gebuendelt(const std::function<Result<void>()>& arbeit);

  // The same for what must be there after a power cut, too: it waits for the disk. Others see the change
  // before that. Who tells the world of it calls sichern() first, which waits for all that they have seen.
  Result<void> dauerhaft(const std::function<Result<void>()>& arbeit);
  Result<void> sichern();

  // Takes what is left of deleted mail out of the file, which becomes smaller; then out of its log, as the
  // last that this connection does.
  Result<void> spuren_tilgen();
  Result<void> protokoll_leeren();

  // For the functions of this folder, which say what can be read and written: each subject has its header.
  Datenbank& db() { return *db_; }
  int64_t jetzt() const { return uhr_(); }

private:
  explicit Store(std::unique_ptr<Datenbank> db, base::Clock uhr);
  static Result<Store> einrichten(std::unique_ptr<Datenbank> db, base::Clock uhr);

  std::unique_ptr<Datenbank> db_;
  base::Clock uhr_;
};

}  // namespace tamrek_store
