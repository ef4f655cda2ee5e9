#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace fenster {

// What a screen reader finds: a window with a page, or a question of the program's own with its buttons.
struct Vorlesefenster {
  unsigned nummer = 0;  // stays the same
  std::string titel;
  std::string adresse;  // of the page
  bool vorn = false;
  std::vector<std::string> knoepfe = {};
  std::size_t gewaehlt = 0;  // the button that has the keyboard
};

// Answers screen readers, in a thread of its own. The pages' processes describe their pages by themselves;
// here they get their places in the windows. Nothing of this runs as long as none listens.
class Vorlesebus {
public:
  Vorlesebus();
  ~Vorlesebus();
  Vorlesebus(const Vorlesebus&) = delete;

  void zeigen(std::vector<Vorlesefenster> alle);

private:
  class Faden;
  std::unique_ptr<Faden> faden_;
};

}  // namespace fenster
