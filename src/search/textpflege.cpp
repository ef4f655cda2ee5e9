#include "search/textpflege.h"

#include <pthread.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <future>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "base/leistung.h"
#include "base/patient_thread.h"
#include "base/pool.h"
#include "base/result.h"
#include "core/texte.h"
#include "search/ordnerrecht.h"
#include "store/textindex.h"

namespace tamrek_search {

base::Result<bool, QueueError> textindex_nachziehen(
    tamrek_store::Store& store, Volltext& volltext,
    const std::function<void(const std::function<void()>&)>& arbeit, const std::function<bool()>& stoerung) {
  // Who disturbs may be gone a moment later, but what was left out for them is still left out.
  bool gestoert = false;
  const auto halt = [&] { return gestoert = gestoert || stoerung(); };
  constexpr uint32_t portion = 500;    // messages held in memory
  constexpr uint32_t ladung = 20'000;  // written at once: small ones make the index rewrite itself often
  TRY(textindex_alles(store, volltext.neu_begonnen()));
  int64_t bis = 0;
  for (uint32_t offen = 0, gelesen = portion; gelesen == portion && !halt();) {
    const auto zeilen = TRY(textindex_offen(store, bis, portion));
    gelesen = static_cast<uint32_t>(zeilen.size());
    offen += gelesen;
    if (offen == 0) break;
    if (!zeilen.empty()) bis = zeilen.back().lauf;
    const bool schreiben = offen && (offen >= ladung || gelesen < portion);
    Result<void> ergebnis;
    arbeit([&] {
      for (const auto& zeile : zeilen) {
        if (!ergebnis || halt()) return;
        const std::string key = tamrek_core::doc_key(zeile.account, zeile.id);
        ergebnis = zeile.nachricht ? volltext.upsert({.key = key,
                                                      .account = zeile.account,
                                                      .subject = zeile.nachricht->subject,
                                                      .body = zeile.nachricht->body_text,
                                                      .sender = zeile.nachricht->sender,
                                                      .received_at = zeile.nachricht->received_at,
                                                      .embedding = {}})
                                   : volltext.remove(key);
      }
      if (ergebnis && schreiben && !halt()) ergebnis = volltext.commit();
    });
    if (!ergebnis || halt()) volltext.verwerfen();
    TRY(std::move(ergebnis));
    if (!schreiben || halt()) continue;
    TRY(textindex_erledigt(store, bis));
    offen = 0;
  }
  return !gestoert;
}

namespace {

// On a thread of its own, because a thread cannot become a normal one again. It must not hold anything that
// others wait for, such as the right to write into the store.
void nebenher(const std::function<void()>& arbeit) {
  std::async(std::launch::async, [&] {
    const sched_param ohne{};
    pthread_setschedparam(pthread_self(), SCHED_IDLE, &ohne);
    constexpr int diesen_faden = 1, nur_im_leerlauf = 3 << 13;
    syscall(SYS_ioprio_set, diesen_faden, 0, nur_im_leerlauf);
    arbeit();
  }).get();
}

}  // namespace

struct Textpflege::Werkstatt {
  mutable std::mutex mutex;  // never held while the library works
  std::condition_variable neues, fertig;
  bool gewuenscht = false, ende = false, beendet = false;
  std::vector<std::promise<Result<void>>> leerungen;
  std::chrono::milliseconds geduld{10'000};  // for those who close it
  std::atomic<int> ruhende = 0;
  std::atomic<bool> gestoert = false;  // a caller wants something else than the current work
  std::atomic<uint64_t> anzahl = 0;

  void arbeiten(const Oeffner& oeffner, const std::filesystem::path& ordner, const IndexSettings& settings) {
    std::error_code egal;
    std::filesystem::create_directories(ordner, egal);
    const Ordnerrecht recht(ordner / "text");
    auto volltext = Volltext::open(ordner, settings.writer_heap);
    if (!volltext) {
      tamrek::leistung::fehler(volltext.error().text());
      return;
    }
    std::unique_lock lock(mutex);
    for (;;) {
      anzahl = volltext->doc_count();
      neues.wait(lock, [&] { return ende || !leerungen.empty() || (gewuenscht && !ruhende); });
      if (ende) return;
      gestoert = false;
      gewuenscht = false;
      auto auftraege = std::exchange(leerungen, {});
      lock.unlock();
      for (auto& auftrag : auftraege) auftrag.set_value(volltext->leeren());
      bool durch = true;
      base::guarded("Textindex", [&] { durch = nachziehen(oeffner, *volltext); });
      lock.lock();
      if (!durch) gewuenscht = true;
    }
  }

  // False when somebody has disturbed it. A failure leaves everything noted, and the next call tries again.
  bool nachziehen(const Oeffner& oeffner, Volltext& volltext) {
    const auto stoerung = [&] { return gestoert || ruhende; };
    if (stoerung()) return false;
    auto store = oeffner();
    return !store || textindex_nachziehen(*store, volltext, nebenher, stoerung).value_or(true);
  }

  void stoeren() {
    gestoert = true;
    neues.notify_one();
  }
};

Textpflege::Textpflege(Oeffner store, const std::filesystem::path& ordner, const IndexSettings& settings)
    : werkstatt_(std::make_shared<Werkstatt>()) {
  // Detached, for one that hangs can't be joined.
  base::patient_thread([werkstatt = werkstatt_, store = std::move(store), ordner, settings] {
    base::guarded("Textindex", [&] { werkstatt->arbeiten(store, ordner, settings); });
    const std::lock_guard lock(werkstatt->mutex);
    werkstatt->ende = werkstatt->beendet = true;
    werkstatt->leerungen.clear();  // callers that wait for one hear of it
    werkstatt->fertig.notify_all();
  }).detach();
}

Textpflege::~Textpflege() {
  std::unique_lock lock(werkstatt_->mutex);
  werkstatt_->ende = true;
  werkstatt_->stoeren();
  werkstatt_->fertig.wait_for(lock, werkstatt_->geduld, [&] { return werkstatt_->beendet; });
}

void Textpflege::loslassen() {
  const std::lock_guard lock(werkstatt_->mutex);
  werkstatt_->geduld = {};
  werkstatt_->ende = true;
  werkstatt_->stoeren();
}

void Textpflege::anstossen() {
  const std::lock_guard lock(werkstatt_->mutex);
  werkstatt_->gewuenscht = true;
  werkstatt_->neues.notify_one();
}

uint64_t Textpflege::anzahl() const {
  return werkstatt_->anzahl;
}

std::shared_ptr<void> Textpflege::ruhe() {
  ++werkstatt_->ruhende;
  return {nullptr, [werkstatt = werkstatt_](void*) {
            const std::lock_guard lock(werkstatt->mutex);
            --werkstatt->ruhende;
            werkstatt->neues.notify_one();
          }};
}

Result<void> Textpflege::leeren(std::chrono::milliseconds hoechstens) {
  std::promise<Result<void>> auftrag;
  auto bald = auftrag.get_future();
  {
    const std::lock_guard lock(werkstatt_->mutex);
    if (werkstatt_->ende) return std::unexpected(SearchError::text_index("geschlossen"));
    werkstatt_->leerungen.push_back(std::move(auftrag));
    werkstatt_->stoeren();
  }
  if (bald.wait_for(hoechstens) != std::future_status::ready)
    return std::unexpected(SearchError::text_index("noch beschäftigt"));
  try {
    return bald.get();
  } catch (const std::future_error&) {
    return std::unexpected(SearchError::text_index("geschlossen"));
  }
}

}  // namespace tamrek_search
