#pragma once

#include <string>
#include <vector>

namespace base {

// Sets a variable of the environment that is meant for this program alone, unless the user has set it. To be
// called before there are threads.
void nur_hier_setzen(const char* name, const char* wert);

// The environment for a program that opens something for the user, without what is meant for this one alone.
class Umgebung {
public:
  Umgebung();
  char** data() { return zeiger_.data(); }

private:
  std::vector<std::string> texte_;
  std::vector<char*> zeiger_;
};

}  // namespace base
