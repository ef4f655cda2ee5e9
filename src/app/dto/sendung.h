#pragma once

#include <optional>
#include <string>
#include <vector>

namespace tamrek_app {

namespace mime {
struct NeuerAnhang {
  std::string name, art;  // file name; media type
  std::string daten;      // the content
};
}  // namespace mime

// The draft whose place a letter takes, as the user saw it when going on with it.
struct Vorgaenger {
  std::string konto, id;
  std::string fassung;  // its version then; of no account for one that its window has saved itself
};

// The message that a letter answers.
struct Vorrede {
  std::string konto, id;
};

// A message as it comes from the composer. A recipient is "adresse" or "Name <adresse>".
struct NeueSendung {
  std::vector<std::string> an, cc, bcc;
  std::string betreff, html;
  std::vector<mime::NeuerAnhang> anhaenge;
  std::string kennung =
      {};  // of the letter that it was made from, which goes out once; "" when there is none
  std::optional<Vorgaenger> ersetzt = {};
  std::optional<Vorrede> antwort_auf = {};
  std::vector<std::string> verweise = {};  // of the conversation that it goes on with, when it was begun
};

}  // namespace tamrek_app
