#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

#include "app/abgleich.h"
#include "app/api.h"
#include "app/postfaecher.h"
#include "base/testordner.h"
#include "postfach/anbieter.h"
#include "store/liste.h"
#include "store/ordner.h"

namespace tamrek_app {

using postfach::anna;

// Anna's kernel over one of the providers.
template <class Anbieter>
struct Kern : testing::Test {
  static constexpr int64_t jetzt = 1'750'000'000'000;  // June 2025

  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  Anbieter anbieter{site};
  Testordner daten;
  std::shared_ptr<Postfaecher> postfaecher = std::make_shared<Postfaecher>(daten.pfad);
  Api api = kern();

  Postfach postfach(const Kontowahl& konto = {}) {
    api.postfaecher_setzen(postfaecher);
    api.bekanntgeben();
    return OK(postfaecher->oeffnen(konto));
  }
  // Tells whether anybody has changed anything in any mailbox.
  std::string serverstand() {
    std::string alles;
    const auto sperre = site.lock();
    for (uint16_t nummer = 0; server::Mailbox* jedes = site.mailbox(nummer); ++nummer) {
      alles += std::to_string(jedes->clock);
      for (const server::Folder* ordner : jedes->folders_below(jedes->folder("msgfolderroot")->id, true))
        alles += "," + ordner->name + std::to_string(ordner->parent);
    }
    return alles;
  }
  Kern() {
    anbieter.http.set_time(jetzt);
    site.set_time(jetzt);
  }
  Api kern() { return OK(Api::mit_backend(daten.pfad, anbieter.backend(), anna, anna)); }
  std::string ordner(tamrek_core::FolderRole rolle) {
    for (const auto& jeder : OK(mail_folders(api.store(), anna)))
      if (jeder.role == rolle) return jeder.id;
    throw std::runtime_error("no such folder");
  }
};

using AlleAnbieter = testing::Types<postfach::Exchange, postfach::Graph>;
struct Namen {
  template <class Anbieter>
  static std::string GetName(int) {
    return std::is_same_v<Anbieter, postfach::Graph> ? "Graph" : "Exchange";
  }
};

}  // namespace tamrek_app
