#pragma once

#include "mcp/server.h"
#include "shell/werkzeuge/werkzeuge.h"

// What agents can do: the mailboxes' tools, each behind the gate.
namespace tamrek::mcp {

class Backend : public tamrek_mcp::Backend {
public:
  explicit Backend(AppState& state) : state_(state) {}

  tamrek_mcp::Ergebnis<std::vector<base::Json>> tools() override;
  tamrek_mcp::Ergebnis<base::Json> call(const tamrek_mcp::Call& ruf) override;

private:
  AppState& state_;
};

}  // namespace tamrek::mcp
