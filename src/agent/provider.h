#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "base/grund.h"
#include "base/json.h"
#include "base/record.h"
#include "base/result.h"

// What everything that asks a language model is built on.
namespace tamrek_agent {

// What is shown of an answer while it arrives.
enum class Lesbar {
  antwort,  // the text under the key "antwort", when that is the first key
  texte,    // every text of it, a line each
};

// One question to a model. The answer is JSON of this schema.
struct JsonRequest {
  std::string system, user;
  base::Json schema;
  uint32_t max_tokens = 0;  // of the answer, its thinking included
  Lesbar lesbar = Lesbar::antwort;
};

struct Verbrauch {
  uint32_t eingabe_token = 0, ausgabe_token = 0;
  bool geschaetzt = false;  // the service did not tell
  FIELDS(eingabe_token, ausgabe_token)

  uint32_t summe() const;  // at most what fits
  Verbrauch& operator+=(const Verbrauch& mehr);
  bool operator==(const Verbrauch&) const = default;
};

struct LlmAntwort {
  std::string text;  // complete, valid JSON; whether it fits the schema is for the caller to see
  Verbrauch verbrauch;
  std::vector<std::string> weitere = {};  // JSON objects that the model wrote after it, unasked
};

// A failure that has nothing to do with the question: any other would have met it as well.
struct Ausfall {
  bool dauerhaft = false;          // until the user does something about it
  std::chrono::seconds warten{0};  // the service wants to be left alone for so long
};

// What every call of a model fails with.
class LlmError {
public:
  enum class Art { Unerreichbar, Abgelehnt, Unlesbar, KeinEndpunkt };

  static LlmError unerreichbar(std::string meldung, Verbrauch verbrauch = {},
                               base::Grund grund = base::Grund::modell_abgerissen) {
    return {Art::Unerreichbar, std::move(meldung), 0, verbrauch, grund};
  }
  // With status 0 the service refuses without a number. `meldung` are its own words. `warten` is how long it
  // wants to be left alone. Without a `grund` the status tells the kind of failure.
  static LlmError abgelehnt(int status, std::string meldung, std::chrono::seconds warten = {},
                            base::Grund grund = {}) {
    LlmError fehler(Art::Abgelehnt, std::move(meldung), status, {}, grund);
    fehler.warten_ = warten;
    return fehler;
  }
  // … of which the program knows what it means, and `deutung` says so.
  static LlmError abgelehnt(int status, base::Klage deutung, std::chrono::seconds warten = {}) {
    LlmError fehler = abgelehnt(status, std::move(deutung.text), warten, deutung.grund);
    fehler.gedeutet_ = true;
    return fehler;
  }
  static LlmError unlesbar(std::string meldung, Verbrauch verbrauch = {},
                           base::Grund grund = base::Grund::modell_unlesbar) {
    return {Art::Unlesbar, std::move(meldung), 0, verbrauch, grund};
  }
  static LlmError kein_endpunkt() { return {Art::KeinEndpunkt, ""}; }

  Art art() const { return art_; }
  int status() const { return status_; }                     // of the HTTP answer, when it was refused
  const Verbrauch& verbrauch() const { return verbrauch_; }  // what the failed call cost all the same
  void dazu(const Verbrauch& mehr) { verbrauch_ += mehr; }
  std::optional<Ausfall> ausfall() const;
  std::string text() const;  // the German sentence shown to the user
  // For the chat, where no page explains it: what it means, and the service's own words as a quotation.
  std::string erklaert() const;
  base::Grund grund() const;

private:
  LlmError(Art art, std::string meldung, int status = 0, Verbrauch verbrauch = {}, base::Grund grund = {})
      : art_(art), meldung_(std::move(meldung)), status_(status), grund_(grund), verbrauch_(verbrauch) {}

  Art art_;
  std::string meldung_;
  int status_;
  base::Grund grund_;
  Verbrauch verbrauch_;
  std::chrono::seconds warten_{0};
  bool gedeutet_ = false;
};

// A language model. It has no state: any number of threads may ask it at the same time, and whoever holds a
// reference can go on asking it after the settings name another one. Calls block until the whole answer is
// there, which may take minutes; another thread can end them through the stop token. Never hold a lock
// meanwhile.
class LlmProvider {
public:
  // Gets the readable part of an answer, again and again from its beginning, while it arrives. Called on the
  // thread that waits for the answer.
  using Vorschau = std::function<void(const std::string&)>;

  virtual ~LlmProvider() = default;
  virtual std::string name() const = 0;           // of the model; stored beside its results
  virtual uint32_t fenster() const { return 0; }  // tokens that it can hold; 0: nobody has said
  // Whether it says nothing to all that it was asked, for longer than it has ever needed to begin an answer.
  // Other questions needn't wait any longer until it is free.
  virtual bool stockt() const { return false; }

  base::Result<LlmAntwort, LlmError> complete_json(const JsonRequest& request,
                                                   std::stop_token stop = {}) const {
    return fragen(request, nullptr, std::move(stop));
  }
  base::Result<LlmAntwort, LlmError> complete_json_live(const JsonRequest& request, const Vorschau& vorschau,
                                                        std::stop_token stop = {}) const {
    return fragen(request, vorschau, std::move(stop));
  }

private:
  virtual base::Result<LlmAntwort, LlmError> fragen(const JsonRequest& request, const Vorschau& vorschau,
                                                    std::stop_token stop) const = 0;
};

// Somebody who waits for an answer.
struct Wartender {
  LlmProvider::Vorschau vorschau;  // sees what has come so far
  std::stop_token stop;            // is requested when they leave
};

}  // namespace tamrek_agent
