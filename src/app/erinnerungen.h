#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <stop_token>

#include "app/eingaben.h"
#include "base/record.h"
#include "base/result.h"
#include "base/zeit.h"
#include "core/modell.h"

namespace tamrek_store {
class Store;
}
// Reminders of appointments. What the user did with them is kept for each account in the store; several
// connections to it may be used at the same time. Errors are German sentences.
namespace tamrek_app::erinnerungen {

// A reminder that is due.
struct Erinnerung {
  std::string schluessel, konto, titel;
  int64_t beginnMs = 0;  // of an all-day appointment: midnight here
  bool ganztaegig = false;
  std::optional<std::string> ort;
  bool gemeldet = false;  // the desktop has shown it
  FIELDS(schluessel, konto, titel, beginnMs, ganztaegig, ort, gemeldet)
};

// What happened to a reminder.
struct Quittung {
  bool erledigt = false;  // closed for good
  int64_t bisMs = 0;      // not shown before; the end of a snooze
  bool gemeldet = false;
  int64_t zuletztMs = 0;  // when it was found due first, or when the user last closed it
  FIELDS(erledigt, bisMs, gemeldet, zuletztMs)
};

// The reminders of one account.
struct Speicher {
  int32_t minuten = -1;  // before the appointment; -1: no reminders
  std::map<std::string, Quittung> quittungen;
  FIELDS(minuten, quittungen)
  bool ungewaehlt =
      false;  // nothing is stored: the mailbox may become the main one, and reminds from then on

  // An account without settings, or with unreadable ones, reminds 15 minutes before when it is the main one,
  // and else not at all.
  static base::Result<Speicher> lesen(tamrek_store::Store& store, std::string_view konto, bool hauptkonto);
  base::Result<void> speichern(tamrek_store::Store& store, std::string_view konto) const;
  // Reads, lets `tun` change and writes back, while nobody else can.
  static base::Result<void> aendern(tamrek_store::Store& store, std::string_view konto, bool hauptkonto,
                                    const std::function<base::Result<void>(Speicher&)>& tun);

  base::Result<void> einstellen(int32_t minuten);
  // Closes the reminder, or lets it come back after some minutes.
  base::Result<void> quittieren(const std::string& schluessel, std::optional<uint32_t> schlummer_minuten,
                                int64_t jetzt);
  void gemeldet(const std::string& schluessel);
  // The due reminders among these appointments, earliest first; notes which were found due.
  std::vector<Erinnerung> faellig(const std::vector<tamrek_core::CalendarEvent>& termine, int64_t jetzt);
};

// An all-day appointment is stored on midnight in UTC or in some local time. Answers midnight of that day
// here; `zone` is a name like "Europe/Berlin", by default the system's zone.
int64_t ortsdatum(int64_t ms, const std::string& zone = "");

// When an appointment begins as far as reminders are concerned. A whole day does so at nine in the morning:
// at midnight nobody would see it, and the evening before is another day.
int64_t beginnt(int64_t beginn_ms, bool ganztaegig);

// Shows a notification; false when it could not be shown, which is tried again with the next pass.
using Melden = std::function<bool(const std::string& titel, const std::string& text)>;

// The due reminders of all accounts, earliest first. With `melden` those that are new are shown. An account
// that fails is passed over, and `klagen` hears why.
base::Result<std::vector<Erinnerung>> abfragen(tamrek_store::Store& store, const base::Clock& uhr,
                                               const Melden& melden = nullptr,
                                               const std::function<void(std::string)>& klagen = nullptr);

// The account that a reminder command is about: the given one or else the main one, if it is connected.
base::Result<std::string> konto_fuer(tamrek_store::Store& store, const Kontowahl& konto);

struct Zuhoerer {
  Melden melden = {};
  std::function<void(std::optional<std::string>)> klagen;  // after each pass: what went wrong, or none
  std::function<void()> neue = [] {};                      // other reminders are due than before
};

// Shows reminders when they become due, until it is told to stop or the program ends.
void bewachen(const std::filesystem::path& datenverzeichnis, const Zuhoerer& zuhoerer,
              const std::stop_token& stop = {}, const base::Clock& uhr = base::system_clock(),
              std::chrono::milliseconds abstand = std::chrono::seconds(15));

}  // namespace tamrek_app::erinnerungen
