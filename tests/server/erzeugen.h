#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "server/postfach.h"

namespace server {

struct Filling {
  std::string address = "anna.berg@nordlicht.example";
  std::string name = "Anna Berg";
  std::string password = "geheim";
  size_t messages = 450;  // roughly; with many, older ones are made up from their number when asked for
  size_t contacts = 70;
  uint64_t seed = 1;  // the same seed and day give the same mailbox
  int64_t now = 0;    // epoch milliseconds; 0: the present
};

// A mailbox worth looking at: a project manager at a machine builder, her colleagues, and the shared mailbox
// "vertrieb@…" that she may open. Answers hers.
Mailbox& fill(Site& site, const Filling& filling = {});

}  // namespace server
