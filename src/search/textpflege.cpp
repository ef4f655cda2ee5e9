#include "search/textpflege.h"

#include <pthread.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <future>

#include "base/pool.h"
#include "core/texte.h"

namespace tamrek_search {

QueueResult<void> textindex_nachziehen(tamrek_store::Store& store, Volltext& volltext,
                                       const std::function<void(const std::function<void()>&)>& arbeit,
                                       const std::function<bool()>& halt) {
  constexpr uint32_t portion = 500;    // messages held in memory
  constexpr uint32_t ladung = 20'000;  // written at once: small ones make the index rewrite itself often
  if (volltext.neu_begonnen()) TRY(store.textindex_alles());
  int64_t bis = 0;
  for (uint32_t offen = 0, gelesen = portion; gelesen == portion && !halt();) {
    const auto zeilen = TRY(store.textindex_offen(bis, portion));
    gelesen = static_cast<uint32_t>(zeilen.size());
    offen += gelesen;
    if (!zeilen.empty()) bis = zeilen.back().lauf;
    const bool schreiben = offen && (offen >= ladung || gelesen < portion);
    SearchResult<void> ergebnis;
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
    TRY(store.textindex_erledigt(bis));
    offen = 0;
  }
  return {};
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

Textpflege::Textpflege(Oeffner store, std::shared_ptr<Volltext> volltext)
    : store_(std::move(store)),
      volltext_(std::move(volltext)),
      faden_([this](const std::stop_token& stop) { laufen(stop); }) {}
Textpflege::~Textpflege() = default;

void Textpflege::anstossen() {
  const std::lock_guard lock(mutex_);
  gewuenscht_ = true;
  neues_.notify_all();
}

std::shared_ptr<void> Textpflege::ruhe() {
  ++*ruhende_;
  return {nullptr, [ruhende = ruhende_](void*) { --*ruhende; }};
}

void Textpflege::laufen(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (neues_.wait(lock, stop, [&] { return gewuenscht_ && !*ruhende_; })) {
    gewuenscht_ = false;
    lock.unlock();
    // A failure leaves everything noted, and the next call tries again.
    base::guarded("Textindex", [&] {
      if (auto store = store_())
        (void)textindex_nachziehen(*store, *volltext_, nebenher,
                                   [&] { return stop.stop_requested() || *ruhende_; });
    });
    lock.lock();
    if (*ruhende_) gewuenscht_ = true;
  }
}

}  // namespace tamrek_search
