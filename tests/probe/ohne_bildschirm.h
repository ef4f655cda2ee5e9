#pragma once

#include <condition_variable>
#include <deque>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "base/record.h"
#include "fenster/plattform.h"

namespace probe {

// Something the user would have seen.
struct Ereignis {
  std::string art;  // "fenster_offen", "fenster_zu", "fenster_vorn", "meldung", "im_system" or "gezogen"
  std::optional<std::string> fenster, seite, titel, text, ziel;
  FIELDS(art, fenster, seite, titel, text, ziel)
};

// The desktop without a screen: pages are served to whoever asks, and everything that would be seen is kept.
class OhneBildschirm : public fenster::Plattform {
public:
  // `bereit` is called on the main thread once the program runs. Addresses that would open in the browser are
  // appended to the file `browserliste`, when it is given.
  OhneBildschirm(std::function<void()> bereit, std::string browserliste);

  // Asks a scheme as a page would. 404 when there is no such scheme.
  void anfragen(const std::string& schema, fenster::Anfrage anfrage, fenster::Antworter antworten);

  std::vector<Ereignis> ereignisse();  // since the last call
  virtual void beenden();              // as if the user closed all windows

  void schema(std::string name, fenster::Schema bedienen) override;
  std::expected<void, std::string> oeffnen(const fenster::Fenster& fenster) override;
  std::expected<void, std::string> schliessen(const std::string& label) override;
  std::vector<std::string> offene() override;
  std::expected<void, std::string> nach_vorn(const std::string& label, const std::string& von,
                                             const std::string& marke) override;
  void gaeste(const std::string&, std::vector<fenster::Gast>) override {}
  std::expected<void, std::string> datei_ziehen(const std::string& label,
                                                const std::filesystem::path& datei) override;
  std::expected<fenster::Zwischenablage, std::string> zwischenablage() override { return {}; }
  std::expected<std::string, std::string> kopierter_text(fenster::Textart) override { return {}; }
  std::expected<void, std::string> im_system_oeffnen(const std::string& ziel) override;
  bool melden(const std::string& titel, const std::string& text) override;
  bool posten(std::function<void()> aufgabe) override;
  std::expected<void, std::string> laufen(const std::function<bool()>& fertig) override;

protected:
  const std::function<void()> bereit_;

private:
  void wecken();  // with mutex_ held

  const std::string browserliste_;
  std::mutex mutex_;
  std::condition_variable neues_;
  std::map<std::string, fenster::Schema> schemata_;
  std::set<std::string> fenster_;
  std::vector<Ereignis> ereignisse_;
  std::deque<std::function<void()>> aufgaben_;
  bool beendet_ = false;
  bool schluss_ = false;  // all windows were closed for good
};

}  // namespace probe
