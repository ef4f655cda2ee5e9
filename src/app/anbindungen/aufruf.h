#pragma once

#include "app/anbindungen/schluessel.h"
#include "base/result.h"

// Calls of a connection's tools. The user may be asked between preparing a call and carrying it out; when the
// connection or the remote tool has changed by then, nothing is called.
namespace tamrek_app::anbindungen {

// An error tells the place in the arguments that the schema doesn't allow.
base::Result<void> argumente_pruefen(const base::Json& schema, const base::Json& argumente);

// Checks the arguments and marks them with the state of the connection.
base::Result<void> vorbereiten(const Verbindung& verbindung, const Werkzeug& werkzeug, base::Json& argumente);

// The system's answer with its sources, as data for the assistant.
base::Result<base::Json> ausfuehren(const Verbindung& verbindung, const Werkzeug& werkzeug,
                                    const base::Json& argumente, const Schluessel& schluessel);

// What the MCP server offers, as proposals: switched off, and taken for writing.
base::Result<std::vector<Werkzeug>> entdecken(const Verbindung& verbindung, const Schluessel& schluessel);

}  // namespace tamrek_app::anbindungen
