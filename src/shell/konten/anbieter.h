#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "auth/tokenquelle.h"
#include "base/grund.h"
#include "base/http.h"
#include "base/result.h"
#include "base/sperre.h"
#include "core/backend.h"
#include "ews/anmeldepause.h"
#include "ews/uebergang.h"

namespace tamrek {

// What it takes to open mailboxes on an Exchange server. A shared mailbox has no password of its own.
struct EwsZugang {
  std::string konto, server, benutzer, kennwort;
};

// Makes the connections to the mailbox providers. Making one sends no request.
class Anbieter {
public:
  // `graph` is the base address of Microsoft Graph, "" for the real one.
  Anbieter(std::shared_ptr<tamrek_auth::Anmeldedienst> dienst, std::string graph, base::http::Options netz,
           int zeitraffer = 1)
      : dienst_(std::move(dienst)),
        graph_(std::move(graph)),
        netz_(std::move(netz)),
        zeitraffer_(zeitraffer) {}

  // The mailbox of `konto`, or another one that this account may open.
  std::unique_ptr<tamrek_core::Backend> graph(const std::string& konto,
                                              const std::optional<std::string>& postfach = {}) const;
  std::unique_ptr<tamrek_core::Backend> ews(const EwsZugang& zugang, const std::string& postfach) const;
  std::shared_ptr<tamrek_ews::Uebergang> ews_uebergang(const EwsZugang& zugang) const;
  // The user has entered this password: it is tried, also when the server has refused it before.
  void wieder_anmelden(const EwsZugang& zugang) const { pause(zugang)->beenden(); }

  // The stored password of an Exchange account, none when there is none.
  using Kennwort = base::Result<std::optional<std::string>, base::Klage>;
  Kennwort kennwort(const std::string& konto) const;
  // Reads passwords beforehand: the keychain may ask the user something, and whoever holds the kernel must
  // not wait for that. For as long as the answer lives, kennwort() gives what was read.
  std::shared_ptr<void> kennwoerter_bereitlegen(const std::vector<std::string>& konten) const;

private:
  std::shared_ptr<tamrek_ews::Anmeldepause> pause(const EwsZugang& zugang) const;
  Kennwort gelesen(const std::string& konto) const;
  using Bereitgelegte = std::map<std::string, Kennwort>;
  std::shared_ptr<tamrek_auth::Anmeldedienst> dienst_;
  std::string graph_;
  base::http::Options netz_;
  int zeitraffer_;
  // By server, user and password: a new one is tried at once.
  mutable base::Sperre<std::map<std::vector<std::string>, std::shared_ptr<tamrek_ews::Anmeldepause>>> pausen_;
  mutable base::Sperre<std::weak_ptr<const Bereitgelegte>> bereitgelegte_;
};

}  // namespace tamrek
