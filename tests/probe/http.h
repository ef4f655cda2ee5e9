#pragma once

#include <memory>

#include "probe/ohne_bildschirm.h"
#include "server/http.h"

namespace probe {

// The user interface and its calls over HTTP, so that any browser can show them. A call names its window in
// the query: /aufruf/NAME?window=LABEL.
std::unique_ptr<server::HttpServer> http_server(OhneBildschirm& bildschirm, unsigned short port);

}  // namespace probe
