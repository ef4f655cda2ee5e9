#pragma once

#include "base/result.h"
#include "mcp/server.h"
#include "shell/werkzeuge/werkzeuge.h"

// What agents can do: the mailboxes' tools, each behind the gate.
namespace tamrek::mcp {

class Backend : public tamrek_mcp::Backend {
public:
  explicit Backend(AppState& state) : state_(state) {}

  base::Result<std::vector<base::Json>> tools() override;
  base::Result<base::Json> call(const tamrek_mcp::Call& ruf) override;

private:
  AppState& state_;
};

}  // namespace tamrek::mcp
