#pragma once

#include <gio/gio.h>

#include <mutex>
#include <set>

#include "base/pool.h"
#include "base/stream.h"

namespace fenster {

// Hands contents to pages while they are made, each on a thread of its own.
class Stroeme {
public:
  ~Stroeme();  // breaks off what is under way

  // What the page reads from; null when the system is out of files. The maker of the content learns from its
  // next piece that the page has gone, and the page gets an error when the content breaks off.
  GInputStream* senden(base::Stream strom);

private:
  void liefern(const base::Stream& strom, int ende);

  std::mutex mutex_;
  std::set<int> offen_;
  base::Pool pool_;  // the last member: its threads use the others
};

}  // namespace fenster
