#pragma once

#include "mcp/server.h"
#include "shell/werkzeuge/werkzeuge.h"

// What agents can do: the mailboxes' tools, each behind the gate, and some that only agents have.
namespace tamrek::mcp {

class Backend : public tamrek_mcp::Backend {
public:
  explicit Backend(AppState& state) : state_(state) {}

  tamrek_mcp::Ergebnis<std::vector<base::Json>> tools() override;
  tamrek_mcp::Ergebnis<base::Json> call(const tamrek_mcp::Call& ruf) override;

private:
  AppState& state_;
};

// They ask nothing: the user sees their work himself, or it only reads.
struct EigenesWerkzeug {
  std::string_view name;
  tamrek_app::Recht recht;
  bool liest = false;
  std::vector<werkzeuge::Argument> argumente = {};
  std::string_view beschreibung = {};
  std::expected<base::Json, std::string> (*rumpf)(AppState&, const base::Json& argumente,
                                                  const werkzeuge::Einspruch& noch_erlaubt) = nullptr;
};
const std::vector<EigenesWerkzeug>& eigene_werkzeuge();  // eigene.cpp

}  // namespace tamrek::mcp
