#pragma once

#include <vector>

#include "server/postfach.h"

namespace server {

// An address book with every field a contact can have, and with entries that have hardly any.
void fill_contacts(Mailbox& box, int64_t now, const std::vector<Address>& colleagues, size_t count);

// Tasks that are late, due in the days around `now`, without a date and done; in two folders.
void fill_tasks(Mailbox& box, int64_t now);

// Notes with and without formatting, in two folders.
void fill_notes(Mailbox& box, int64_t now);

}  // namespace server
