#pragma once

#include "probe/ohne_bildschirm.h"

namespace probe {

// Windows are real here. What would lead out of the program is only kept, as without a screen.
//
// Whoever drives the program has two more schemes, which no page can reach:
//   skript://  POST: runs the body as a function in the page of the window and answers its text, apart
//              from the page's own scripts
//   lage://    where the page of the window lies, as JSON: {"flaeche": its X11 window, "x", "y", "massstab"}
class Bildschirm : public OhneBildschirm {
public:
  Bildschirm(std::function<void()> bereit, std::string browserliste);

  void beenden() override;
  void schema(std::string name, fenster::Schema bedienen) override;
  std::expected<void, std::string> oeffnen(const fenster::Fenster& fenster) override;
  std::expected<void, std::string> schliessen(const std::string& label) override;
  std::vector<std::string> offene() override;
  std::expected<void, std::string> nach_vorn(const std::string& label, const std::string& von,
                                             const std::string& marke) override;
  void tasten_nehmen(const std::string& label) override { echte_->tasten_nehmen(label); }
  void gaeste(const std::string& label, std::vector<fenster::Gast> alle) override;
  std::expected<void, std::string> datei_ziehen(const std::string& label,
                                                const std::filesystem::path& datei) override;
  std::expected<fenster::Zwischenablage, std::string> zwischenablage() override;
  std::expected<std::string, std::string> kopierter_text(fenster::Textart art) override;
  bool posten(std::function<void()> aufgabe) override;
  std::expected<void, std::string> laufen(const std::function<bool()>& fertig) override;

private:
  const std::unique_ptr<fenster::Plattform> echte_;
};

}  // namespace probe
