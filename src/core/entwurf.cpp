#include "core/entwurf.h"

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/texte.h"

namespace tamrek_core {

std::string entwurfsstand(const Message& entwurf) {
  std::string alles = entwurf.subject;
  for (const auto* liste : {&entwurf.to, &entwurf.cc, &entwurf.bcc}) {
    alles += '\n';
    for (const Address& wer : *liste) alles += base::lower_ascii(wer.email) + ";";
  }
  const std::string text =
      entwurf.body_html ? text_aus_html(*entwurf.body_html) : entwurf.body_text.value_or("");
  return base::fnv1a_hex(alles + "\n" + base::collapse_space(text));
}

}  // namespace tamrek_core
