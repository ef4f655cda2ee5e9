#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "graph/transport.h"

namespace tamrek_graph {

using namespace tamrek_core;

// The requests of one mailbox: its root address, judged answers, whole lists.
class Zugang {
public:
  // Without `postfach` the signed-in user's own mailbox.
  Zugang(std::shared_ptr<Transport> transport, const std::optional<std::string>& postfach);

  const std::string& wurzel() const { return wurzel_; }
  std::optional<int64_t> serverzeit() const { return transport_->serverzeit(); }

  // `pfad` includes the root. Addresses that the service hands out are taken as well. An error names the
  // request by `kontext`, or by its path.
  Result<base::Json> hole(const std::string& pfad, std::string_view wunsch = {},
                          std::string_view kontext = {}, std::stop_token stop = {}) const;
  // With a `fassung` only what is still the same since.
  Result<base::Json> schreiben(const char* methode, const std::string& pfad,
                               const std::optional<base::Json>& koerper = {},
                               const std::string& fassung = {}) const;
  Result<base::Json> mime(const std::string& pfad, std::string_view nachricht) const;

  Result<std::string> datei(const std::string& pfad) const;
  // What is no longer there counts as deleted.
  Result<void> loeschen(const std::string& pfad) const;
  Result<void> loeschen_was_da_ist(const std::string& pfad) const;  // fails when nothing is
  // Sends a file to an address that the service gave for it.
  Result<void> hochladen(const std::string& adresse, std::string_view bytes) const;

  // Many GETs at once. Answers to all of them in order, none of them a refusal for reasons of load: what is
  // refused for now is asked for again after the time that the service names.
  Result<std::vector<Antwort>> stapel(const std::vector<std::string>& pfade, std::stop_token stop = {}) const;

  // The elements of a list from all its pages.
  Result<std::vector<base::Json>> alle_seiten(const std::string& pfad, std::string_view wunsch = {},
                                              std::stop_token stop = {}) const;

private:
  Result<std::vector<Antwort>> stapelrunde(const std::vector<std::string>& pfade,
                                           const std::stop_token& stop) const;

  std::shared_ptr<Transport> transport_;
  std::string wurzel_;
};

// Makes the service state the times of events in UTC.
inline constexpr std::string_view zeiten_in_utc = "outlook.timezone=\"UTC\"";

extern const std::string mit_puenktlichkeit;  // … and the one for appointments that remind at their time
extern const std::string mit_marke;  // the $expand for the mark that an entry was made with (anlegen.cpp)
std::string segment(std::string_view text);                 // an id or address as a part of a path
std::string mit_internet_id(std::string_view internet_id);  // the filter for messages with this Message-ID

// The body of a successful answer; `kontext` names the request in the error.
Result<base::Json> pruefen(Antwort antwort, std::string_view kontext);

// The string member `key`, none when it is missing, no text or empty.
std::optional<std::string> kennung(const base::Json& json, std::string_view key = "id");
std::string fassung_von(const base::Json& eintrag);  // comes with every entry, whatever was asked for

}  // namespace tamrek_graph
