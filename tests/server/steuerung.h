#pragma once

#include <optional>

#include "server/http.h"
#include "server/postfach.h"

namespace server {

// The mailboxes by HTTP, for browser tests and for people; the same on every server of a Site.
//   POST /_control/deliver {"to", "from", "subject", "text" or "html", "receipt", "draft"} → {"id"}
//   GET  /_control/sent → [{"from", "recipients", "subject", "size", "mime"}], the start of each mime only
//   POST /_control/sent-delay {"ms"}: how long a sent mail stays invisible to its sender
//   POST /_control/grant, /_control/revoke {"user", "mailbox"}
//   POST /_control/password {"user", "password"}
//   POST /_control/expire {"mailbox"}: makes all sync states invalid
//   POST /_control/device {"mailbox", "item": id or title, "do": "move", "copy", "delete" or "rename",
//     "folder": id, well-known or own name, "title": the new one} → {"id"}: another device at work
//   POST /_control/damage {"mailbox", "id"}: nobody can read this item any more
std::optional<Response> control_mailboxes(Site& site, const Request& request);

}  // namespace server
