#pragma once

#include <mutex>
#include <vector>

#include "fenster/plattform.h"

// A desktop that only remembers what it was asked for.
struct OhneFenster : fenster::Plattform {
  std::mutex mutex;
  std::vector<fenster::Fenster> geoeffnet;
  std::vector<std::string> geschlossen;
  std::vector<fenster::Gast> gezeigte;
  std::string klage;  // when set, no window opens or closes

  void schema(std::string, fenster::Schema) override {}
  std::expected<void, std::string> oeffnen(const fenster::Fenster& fenster) override {
    const std::lock_guard sperre(mutex);
    if (!klage.empty()) return std::unexpected(klage);
    geoeffnet.push_back(fenster);
    return {};
  }
  std::expected<void, std::string> schliessen(const std::string& label) override {
    const std::lock_guard sperre(mutex);
    if (!klage.empty()) return std::unexpected(klage);
    geschlossen.push_back(label);
    return {};
  }
  std::vector<std::string> offene() override { return {}; }
  std::expected<void, std::string> nach_vorn(const std::string&, const std::string&,
                                             const std::string&) override {
    return {};
  }
  void gaeste(const std::string&, std::vector<fenster::Gast> alle) override {
    const std::lock_guard sperre(mutex);
    gezeigte = std::move(alle);
  }
  std::expected<void, std::string> datei_ziehen(const std::string&, const std::filesystem::path&) override {
    return {};
  }
  std::expected<fenster::Zwischenablage, std::string> zwischenablage() override { return {}; }
  std::expected<std::string, std::string> kopierter_text(fenster::Textart) override { return {}; }
  std::expected<void, std::string> im_system_oeffnen(const std::string&) override { return {}; }
  bool melden(const std::string&, const std::string&) override { return true; }
  bool posten(std::function<void()>) override { return false; }
  std::expected<void, std::string> laufen(const std::function<bool()>&) override { return {}; }
};
