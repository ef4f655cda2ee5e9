#pragma once

#include <string>
#include <utility>

#include "agent/provider.h"
#include "base/record.h"
#include "base/result.h"
#include "base/shortened.h"

namespace tamrek_agent {

// Why a task for a model came to nothing: the model could not be asked, or its answer is no use.
class AgentError {
public:
  AgentError(const LlmError& fehler)
      : text_(fehler.text()),
        grund_(fehler.grund()),
        verbrauch_(fehler.verbrauch()),
        ausfall_(fehler.ausfall()) {}
  static AgentError form(const std::string& meldung, const Verbrauch& verbrauch = {},
                         base::Grund grund = base::Grund::modell_unlesbar) {
    return {"Antwort passt nicht zur erwarteten Form: " + meldung, verbrauch, grund};
  }

  const std::string& text() const { return text_; }  // the German sentence shown to the user
  base::Grund grund() const { return grund_; }
  const Verbrauch& verbrauch() const { return verbrauch_; }  // tokens that the failed task has cost
  void set_verbrauch(const Verbrauch& insgesamt) { verbrauch_ = insgesamt; }
  const std::optional<Ausfall>& ausfall() const { return ausfall_; }

private:
  AgentError(std::string text, const Verbrauch& verbrauch, base::Grund grund)
      : text_(std::move(text)), grund_(grund), verbrauch_(verbrauch) {}

  std::string text_;
  base::Grund grund_;
  Verbrauch verbrauch_;
  std::optional<Ausfall> ausfall_;
};

// What became of a task, and what it cost.
template <class T>
using AgentErgebnis = base::Result<std::pair<T, Verbrauch>, AgentError>;

// Reads a model's answer as a record. The error is the message for AgentError::form.
template <class T>
base::Result<T> antwort_lesen(std::string_view antwort) {
  auto gelesen = base::from_json<T>(antwort);
  if (gelesen) return std::move(*gelesen);
  return std::unexpected(gelesen.error().text() + " — Antwort war: " + base::shortened(antwort, 200));
}

}  // namespace tamrek_agent
