#pragma once

#include "app/dto/abgleich.h"
#include "base/bald.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/mit_postfach.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "shell/werkzeuge/werkzeuge.h"

// The tools as the assistant and others call them, with a mailbox on a simulated server behind them.
namespace tamrek::werkzeuge {

using base::Json;

inline constexpr int64_t stunde = 3'600'000;

template <class Anbieter>
struct WerkzeugeBei : MitPostfachBei<Anbieter> {
  Ausgang versuchen(std::string_view name, Json argumente) {
    TRY(vorbereiten({this->state}, *finden(name), argumente));
    return ausfuehren({this->state}, *finden(name), argumente);
  }
  Json rufen(std::string_view name, std::initializer_list<Json::Member> argumente = {}) {
    auto ergebnis = versuchen(name, Json::object(argumente));
    if (!ergebnis) throw std::runtime_error(std::string(name) + ": " + ergebnis.error().text);
    return std::move(*ergebnis);
  }
  std::string klage(std::string_view name, std::initializer_list<Json::Member> argumente) {
    const auto ergebnis = versuchen(name, Json::object(argumente));
    return ergebnis ? "" : ergebnis.error().text;
  }
};

struct Werkzeuge : WerkzeugeBei<postfach::Exchange> {
  // The program has one kernel, which also works in the background from now on.
  void mit_hintergrund() {
    state.zeitraffer = 3000;
    state.kern = std::make_shared<base::Sperre<tamrek_app::Api>>(std::move(api));
  }
  void abgleichen() {
    if (!state.kern) return void(OK(sync_now(api, now_ms())));
    const auto zugriff = [this](const tamrek_app::Api::Schritt& schritt) {
      return schritt(*OK(sperren(*state.kern)));
    };
    OK(tamrek_app::Api::abgleichen(
        zugriff, [](const tamrek_app::FortschrittDto&) {}, now_ms()));
  }
  // "Plan" from a customer, with a file, is here.
  void plan_zustellen() {
    server::Content inhalt{.text = "Anbei."};
    inhalt.files.push_back(
        {.name = "Plan.pdf", .type = "application/pdf", .data = std::make_shared<const std::string>("Plan")});
    server::Item mail{.subject = "Plan"};
    mail.content = std::make_shared<const server::Content>(std::move(inhalt));
    mail.data = server::Mail{.from = {"b@kunde.example", "B"}, .to = {{postfach::anna, postfach::anna}}};
    box.deliver(std::move(mail));
    abgleichen();
  }
};

}  // namespace tamrek::werkzeuge
