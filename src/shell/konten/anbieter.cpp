#include "shell/konten/anbieter.h"

#include "base/bytes.h"
#include "ews/ews.h"
#include "graph/backend.h"

namespace tamrek {

std::unique_ptr<tamrek_core::Backend> Anbieter::graph(const std::string& konto,
                                                      const std::optional<std::string>& postfach) const {
  auto token = tamrek_auth::Tokenquelle::neu(dienst_, konto);
  auto transport = graph_.empty()
                       ? std::make_shared<tamrek_graph::Transport>(std::move(token),
                                                                   "https://graph.microsoft.com/v1.0", netz_)
                       : std::make_shared<tamrek_graph::Transport>(std::move(token), graph_, netz_);
  return std::make_unique<tamrek_graph::GraphBackend>(std::move(transport), postfach.value_or(konto),
                                                      postfach);
}

std::shared_ptr<tamrek_ews::Anmeldepause> Anbieter::pause(const EwsZugang& zugang) const {
  const auto adresse = base::http::parse_url(zugang.server);
  const auto pausen = pausen_.lock_trotzdem();
  auto& pause = (*pausen)[{adresse ? adresse->origin() : zugang.server, zugang.benutzer,
                           base::hex(base::sha256(zugang.kennwort))}];
  if (!pause) pause = std::make_shared<tamrek_ews::Anmeldepause>(zeitraffer_);
  return pause;
}

std::shared_ptr<tamrek_ews::Uebergang> Anbieter::ews_uebergang(const EwsZugang& zugang) const {
  return mit_pause(
      tamrek_ews::HttpUebergang::neu(zugang.server, zugang.benutzer, zugang.kennwort, {.netz = netz_}),
      pause(zugang));
}

std::unique_ptr<tamrek_core::Backend> Anbieter::ews(const EwsZugang& zugang,
                                                    const std::string& postfach) const {
  return tamrek_ews::EwsBackend::neu(ews_uebergang(zugang), postfach);
}

std::shared_ptr<void> Anbieter::kennwoerter_bereitlegen(const std::vector<std::string>& konten) const {
  auto neue = std::make_shared<Bereitgelegte>();
  for (const std::string& konto : konten) neue->emplace(konto, gelesen(konto));
  *bereitgelegte_.lock_trotzdem() = neue;
  return neue;
}

Anbieter::Kennwort Anbieter::kennwort(const std::string& konto) const {
  if (const auto bereit = bereitgelegte_.lock_trotzdem()->lock())
    if (const auto dieses = bereit->find(konto); dieses != bereit->end()) return dieses->second;
  return gelesen(konto);
}

Anbieter::Kennwort Anbieter::gelesen(const std::string& konto) const {
  auto anmeldung = dienst_->speicher.lesen(konto);
  if (!anmeldung) return std::unexpected(base::Klage::von(anmeldung.error()));
  // A refresh token lies in the same place and must never reach an Exchange server.
  if (!*anmeldung || (*anmeldung)->oauth) return std::nullopt;
  return (*anmeldung)->erneuerung;
}

}  // namespace tamrek
