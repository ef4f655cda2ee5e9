#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/grund.h"
#include "base/result.h"
#include "search/index.h"
#include "store/einbettung.h"
#include "store/store.h"

namespace tamrek_search {

class Vektorindex;

class EmbedError {
public:
  enum class Art {
    Unreachable,  // another try may succeed
    Refused,      // the service refuses all texts until the user does something about it
    Model,        // the model answered with an error
  };
  static EmbedError unreachable(std::string cause, std::chrono::seconds wait = {}, base::Grund grund = {}) {
    EmbedError error(Art::Unreachable, std::move(cause), grund);
    error.wait_ = wait;
    return error;
  }
  static EmbedError refused(std::string cause, base::Grund grund = {}) {
    return {Art::Refused, std::move(cause), grund};
  }
  static EmbedError model(std::string cause, base::Grund grund = {}) {
    return {Art::Model, std::move(cause), grund};
  }

  Art art() const { return art_; }
  bool any_text() const { return art_ != Art::Model; }  // every text would fail
  std::chrono::seconds wait() const { return wait_; }   // the service wants to be left alone for so long
  base::Grund grund() const { return grund_; }
  std::string text() const {
    const std::string kind =
        art_ == Art::Unreachable ? "Modell nicht erreichbar" : "Modell meldet einen Fehler";
    return cause_.starts_with(kind) ? cause_ : kind + ": " + cause_;  // the client's errors say it themselves
  }

private:
  EmbedError(Art art, std::string cause, base::Grund grund)
      : art_(art), grund_(grund), cause_(std::move(cause)) {}
  Art art_;
  base::Grund grund_;
  std::string cause_;
  std::chrono::seconds wait_{0};
};

// Turns texts into vectors: one for each text, in the same order.
class Embedder {
public:
  using Vektoren = std::vector<std::vector<float>>;
  virtual ~Embedder() = default;
  virtual base::Result<Vektoren, EmbedError> embed(const std::vector<std::string>& texte,
                                                   std::stop_token stop = {}) = 0;
};

// Works without a model: a hashed bag of words, 64 wide, the same on every machine.
inline constexpr uint64_t demo_breite = 64;
std::vector<float> embed_text(std::string_view text);
class DemoEmbedder : public Embedder {
public:
  base::Result<Vektoren, EmbedError> embed(const std::vector<std::string>& texte,
                                           std::stop_token = {}) override;
};

// The store's or the index's error.
class QueueError {
public:
  QueueError(const tamrek_store::StoreError& error) : text_("Speicher: " + error.text()) {}
  QueueError(const SearchError& error) : text_("Index: " + error.text()) {}
  const std::string& text() const { return text_; }

private:
  std::string text_;
};

struct QueueReport {
  uint64_t embedded = 0;  // got their vector
  uint64_t deferred = 0;  // failed, and will be tried again
  uint64_t given_up = 0;  // failed for the last time, or by an error of the model or the index
  uint64_t backlog = 0;   // left in the queue, given up or not
};

// The store's queue of mail texts that wait for their vector.
namespace queue {

// Some texts of the queue, each with its vector or why it has none.
struct Ladung {
  std::vector<tamrek_store::EinbettAuftrag> texte;
  std::vector<base::Result<std::vector<float>, EmbedError>> vektoren;
};
// May take long. A text that the model refuses does not take the others with it.
Ladung rechnen(Embedder& embedder, std::vector<tamrek_store::EinbettAuftrag> texte);
// `wenn_gueltig` calls what it gets, which enters the vectors at once; not when another model was chosen
// meanwhile.
using Pruefer = std::function<void(const std::function<void()>&)>;
base::Result<QueueReport, QueueError> ablegen(
    tamrek_store::Store& store, Vektorindex& vektoren, const Ladung& ladung,
    const Pruefer& wenn_gueltig = [](const auto& eintragen) { eintragen(); });
// Queues the account's mails that have neither a vector nor a try left in the queue; answers how many.
base::Result<uint64_t, QueueError> nachtragen(tamrek_store::Store& store, const Vektorindex& vektoren,
                                              std::string_view account, int64_t now,
                                              const std::set<std::string>& ordner_auslassen);

}  // namespace queue

}  // namespace tamrek_search
