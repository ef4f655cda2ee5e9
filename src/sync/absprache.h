#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/auftrag.h"

namespace tamrek_sync {

// What those who work with one mailbox at the same time have to know of one another: a listing that was
// fetched before an edit must not undo the edit, the jobs of the outbox keep their order, and nothing is
// stored any more for a mailbox that was removed.
class Absprache {
public:
  // The right to write into the store, for as long as it lives; empty when there is none. Not to be kept
  // while waiting for the provider.
  using Schreibrecht = std::unique_lock<std::recursive_mutex>;

  // What listings and edits call the list of mail folders, which is stored as a whole.
  static constexpr const char* ordnerliste = "";

  // A listing, from before it is asked for until it is stored.
  class Abruf {
  public:
    explicit Abruf(Absprache& absprache);
    ~Abruf();
    Abruf(const Abruf&) = delete;

    // For an entry that the listing names, or no longer names. None when the entry was edited meanwhile: then
    // what is stored is newer.
    Schreibrecht fuer(const std::string& id) const;
    // What the outbox has carried out meanwhile.
    std::vector<tamrek_core::Mutation> ausgefuehrt() const;

  private:
    Absprache& absprache_;
    size_t eingriffe_, auftraege_;  // how many there were at the beginning
  };

  // The right to bring one mail folder up to date, or to move one entry, for as long as it lives. Waits while
  // another thread does so.
  std::shared_ptr<void> ordner(const std::string& id);

  // Nothing is moved into these folders for as long as the answer lives.
  std::shared_ptr<void> geschlossen(const std::vector<std::string>& ordner);
  std::vector<std::string> geschlossene() const;

  // For storing what the provider made of an edit; names the entry by all the ids it has or had.
  Schreibrecht eingriff(std::initializer_list<std::string_view> ids);
  // To be called before the job counts as done. The content of outgoing mail is of no interest here.
  void ausgefuehrt(const tamrek_core::Mutation& auftrag);
  void beenden();  // the mailbox was removed

  // Whether to ask again for a message that the provider fails to deliver: more and more rarely, since it may
  // cost a time-out or hundreds of megabytes each time.
  bool nochmal_fragen(const tamrek_core::ItemId& id);
  void geliefert(const tamrek_core::ItemId& id);  // that is over

  std::mutex abgleich;  // held while this mailbox is synced
  std::mutex versand;   // held while the outbox goes to the provider
  // What it has to know of its last run, guarded by `versand`: how long the server wants to be left alone (by
  // laufzeit_ms()), and the outgoing mail that got no answer, which must not keep all others waiting each
  // time.
  int64_t ruhe_bis = 0;
  std::string ohne_antwort;
  // What the provider has carried out and the own database couldn't note, by the marks of the jobs.
  std::map<std::string, tamrek_core::MutationResult> unvermerkt;
  std::mutex zubehoer;  // held while calendar, contacts, tasks and notes are fetched

private:
  mutable std::recursive_mutex mutex_;
  std::condition_variable_any ordner_frei_;
  std::set<std::string> ordner_;
  std::multiset<std::string> geschlossen_;
  bool beendet_ = false;
  int abrufe_ = 0;  // without one nothing needs to be remembered
  std::vector<std::string> eingriffe_;
  std::vector<tamrek_core::Mutation> auftraege_;

  struct Nachfrage {
    int versuche = 0;
    std::chrono::steady_clock::time_point ab{};
  };
  std::map<tamrek_core::ItemId, Nachfrage> nachfragen_;
};

}  // namespace tamrek_sync
