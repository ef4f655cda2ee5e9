#pragma once

#include <optional>
#include <string>
#include <utility>

#include "base/record.h"

namespace tamrek_core {

// What the signature of a received mail says about its sender. Absent fields are left out of the JSON.
struct Signaturkontakt {
  std::optional<std::string> name, firma, rolle, telefon, mobil, fax, email, strasse, plz, ort, land,
      webseite;
  FIELDS(name, firma, rolle, telefon, mobil, fax, email, strasse, plz, ort, land, webseite)

  bool ist_leer() const {  // an empty text counts as present
    bool leer = true;
    each_field(*this, [&](std::string_view, const auto& feld) { leer = leer && !feld; });
    return leer;
  }
  void write_json(std::string& out) const {
    out += '{';
    bool erstes = true;
    each_field(*this, [&](std::string_view schluessel, const auto& feld) {
      if (!feld) return;
      if (!std::exchange(erstes, false)) out += ',';
      base::write_json_text(out, schluessel);
      out += ':';
      base::write_json_text(out, *feld);
    });
    out += '}';
  }
  bool operator==(const Signaturkontakt&) const = default;
};

}  // namespace tamrek_core
