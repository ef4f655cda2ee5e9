#pragma once

#include <string>

#include "ews/xml.h"

namespace tamrek_ews {

// A file of an appointment, as another one gets it.
struct Beilage {
  std::string name;
  xml::Stueck datei;  // the FileAttachment element
};

}  // namespace tamrek_ews
