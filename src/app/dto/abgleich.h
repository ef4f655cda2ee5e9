#pragma once

#include <set>
#include <string>
#include <vector>

#include "base/grund.h"
#include "base/record.h"

// What the user interface learns of syncing and of the state of the local data.
namespace tamrek_app {

// Why a sync brought less than all.
struct TeilfehlerDto {
  std::string konto;  // the mailbox that this is about
  base::Klage klage;
  FIELDS(konto, klage)
};

struct SyncResultDto {
  uint64_t upserted = 0, deleted = 0;  // messages
  uint64_t embedded = 0, embedBacklog = 0;
  uint64_t restored = 0;             // texts queued again for their vector
  uint64_t versandt = 0;             // jobs of the outbox
  uint64_t haengtImPostausgang = 0;  // jobs of all accounts that are still open
  std::optional<TeilfehlerDto> teilFehler;
  std::vector<TeilfehlerDto> weitereFehler;  // of further mailboxes
  std::set<std::string> nachzulesen;         // folders of one mailbox that its outbox has put something into
  FIELDS(upserted, deleted, embedded, embedBacklog, restored, versandt, haengtImPostausgang, teilFehler,
         weitereFehler)
};

struct FortschrittDto {
  bool laeuft = false;
  std::string ordner;
  uint64_t ordnerFertig = 0, ordnerGesamt = 0;
  uint64_t geholt = 0, erwartet = 0;  // messages
  int64_t dauerMs = 0;
  std::optional<int64_t> restMs;  // estimated
  FIELDS(laeuft, ordner, ordnerFertig, ordnerGesamt, geholt, erwartet, dauerMs, restMs)
};

struct ZubehoerDto {
  uint64_t kontakte = 0, termine = 0, aufgaben = 0, notizen = 0;  // that are stored as the server has them
  uint64_t adressenVerworfen = 0;   // of contacts: unreadable ones and repetitions
  std::vector<base::Klage> klagen;  // one for each thing that failed
  bool kalenderDa = false;          // the appointments, all but unreadable ones
  bool neues = false;               // something is stored otherwise than before
  bool verstummt = false;           // the server stopped answering; no page needs to know
  FIELDS(kontakte, termine, aufgaben, notizen, adressenVerworfen, klagen, kalenderDa, neues)
};

struct StatusDto {
  std::string account;
  uint64_t messageCount = 0, embedBacklog = 0;
  uint64_t volltextOffen = 0;  // messages that the full-text search does not find yet
  uint64_t indexedDocuments = 0, indexedVectors = 0;
  bool semanticReady = false;
  std::string storage;      // "Platte", "Arbeitsspeicher"
  std::string vectorStart;  // "neu", "geladen", "verworfen", "unbekannt"
  bool encrypted = false;
  FIELDS(account, messageCount, embedBacklog, volltextOffen, indexedDocuments, indexedVectors, semanticReady,
         storage, vectorStart, encrypted)
};

}  // namespace tamrek_app
