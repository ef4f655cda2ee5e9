#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "app/dto/sendung.h"
#include "core/modell.h"

// Outgoing mail as the text that the outbox keeps and the provider gets, and what the outbox list reads back
// from it.
namespace tamrek_app::mime {

struct Nachrichtenteile {
  tamrek_core::Address von;
  std::span<const tamrek_core::Address> an, cc, bcc;
  std::string_view betreff, text;
  std::optional<std::string_view> html;
  std::span<const NeuerAnhang> anhaenge;
  std::span<const std::string> verweise = {};  // Message-IDs of the conversation; the last one is answered
};

// The whole message. `kennung` is the job's mark: ASCII, and another one for every message, because the
// boundaries are made from it. Pictures that the HTML holds in data addresses become parts of their own.
std::string nachricht(const Nachrichtenteile& teile, int64_t zeit, std::string_view kennung);

// For messages of the form that nachricht() gives; this is no general reader.
std::optional<std::string> kopf_feld(std::string_view mime, std::string_view name);
std::string rumpf_text(std::string_view mime);  // the plain text, at most 2000 characters of it
NeueSendung sendung(std::string_view mime);     // as it came from the composer

// Of file contents from the user interface: no white space; padding may be missing, but not be wrong.
std::optional<std::string> b64_dekodieren(std::string_view text);

}  // namespace tamrek_app::mime
