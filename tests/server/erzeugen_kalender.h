#pragma once

#include <vector>

#include "server/postfach.h"

namespace server {

// The calendar of somebody with forty meetings a week, around `now`: series with changed and missing dates,
// overlapping, all-day and long appointments, invitations in every state and the mails that brought them.
void fill_calendar(Mailbox& box, int64_t now, const std::vector<Address>& colleagues);

// A few appointments that a department shares.
void fill_shared_calendar(Mailbox& box, int64_t now, const std::vector<Address>& colleagues);

}  // namespace server
