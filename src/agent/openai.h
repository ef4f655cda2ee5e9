#pragma once

#include <atomic>
#include <chrono>
#include <list>
#include <mutex>
#include <optional>
#include <string>

#include "agent/provider.h"
#include "base/http.h"
#include "base/result.h"

namespace tamrek_agent {

// What chat and embeddings requests go to.
struct Endpunkt {
  std::string basis;  // the address before "/chat/completions"; slashes at its end don't matter
  std::string modell;
  std::optional<std::string> schluessel;
};

// The POST with the JSON body below the endpoint's address.
base::http::Request anfrage_an(const Endpunkt& endpunkt, std::string_view pfad, const base::Json& koerper);

// What an endpoint complains about, without the key that some of them quote: it is shown, logged and kept in
// conversations.
std::string klage_von(const Endpunkt& endpunkt, const base::http::Response& antwort);

base::Grund modellgrund(const base::http::Error& fehler);  // of a question that got no whole answer
std::chrono::seconds wartezeit(const base::http::Response& ablehnung);  // as the endpoint wishes

struct Grenzen {
  std::chrono::seconds gesamt{600};
  std::chrono::seconds stillstand{90};  // between two pieces of an answer that has begun
  std::chrono::seconds geduld{120};     // until then at least, silence is no reason to ask something else
  uint32_t fenster = 0;                 // tokens that the model can hold; 0: unknown until it refuses more
};

// The questions that a model has before it. On an ordinary computer it may need minutes to read one, so what
// is too long depends on how long it has needed before.
class Offene {
public:
  using Uhr = std::chrono::steady_clock;

  // One of them, as long as it exists.
  class Frage {
  public:
    explicit Frage(Offene& offene);
    ~Frage();
    Frage(const Frage&) = delete;
    void antwort_beginnt();

  private:
    Offene& offene_;
    std::optional<std::list<Uhr::time_point>::iterator> platz_;  // none: it is being answered
  };

  explicit Offene(Uhr::duration geduld) : geduld_(geduld) {}
  bool stockt();

private:
  std::mutex mutex_;
  std::list<Uhr::time_point> stumme_;  // without a word so far, the newest last
  size_t beantwortete_ = 0;            // of which an answer is arriving
  Uhr::duration geduld_;
};

// What an endpoint does not take in a request, or not seriously. Stored, so their values never change.
enum Eigenheit : uint32_t {
  neue_antwortgrenze = 1,  // knows the limit of the answer as "max_completion_tokens"
  ohne_strombericht = 2,   // can't tell the usage of a streamed answer
  ohne_temperatur = 4,     // takes no temperature but its own
  ohne_denkschalter = 8,   // knows "reasoning_effort" only
  nur_json = 16,           // promises JSON, but no particular form
  keine_form = 32,         // promises nothing about the form
  form_in_worten = 64,     // needs to be told the form
  // What may be the matter with an endpoint that refuses without saying what.
  verdaechtige = ohne_strombericht | ohne_temperatur | ohne_denkschalter | keine_form | form_in_worten,
};

// An OpenAI-compatible chat endpoint. The answer is always streamed, so that servers in between see that
// something happens. What an endpoint refuses in a request it gets no more.
class OpenAiCompatible : public LlmProvider {
public:
  // With `denken` false the model is asked not to think before it answers.
  explicit OpenAiCompatible(Endpunkt endpunkt, bool denken = true, uint32_t eigenheiten = 0,
                            Grenzen grenzen = {});

  std::string name() const override { return endpunkt_.modell; }
  uint32_t fenster() const override { return fenster_; }
  bool stockt() const override { return offene_.stockt(); }
  uint32_t eigenheiten() const { return eigenheiten_; }   // as far as they have shown
  uint32_t fenster_erfragen(std::stop_token stop) const;  // tokens that the model can hold; 0: not told

private:
  struct Gespraech;
  base::Result<LlmAntwort, LlmError> fragen(const JsonRequest& request, const Vorschau& vorschau,
                                            std::stop_token stop) const override;
  Gespraech einmal_fragen(const JsonRequest& request, uint32_t eigenheiten, const Vorschau& vorschau,
                          std::stop_token stop) const;

  Endpunkt endpunkt_;
  bool denken_;
  mutable std::atomic<uint32_t> eigenheiten_, fenster_;
  Grenzen grenzen_;
  mutable Offene offene_;
  base::http::Client client_;
};

}  // namespace tamrek_agent
