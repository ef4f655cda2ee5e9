#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "server/inhalt.h"

namespace server {

// Reads an Internet message into a mail item (with its content); the error says what is wrong with it.
std::expected<Item, std::string> read_mime(std::string text);

// The item's MIME text: the original one, or one written from its fields. Blind recipients are left out.
std::string mime_of(const Item& item, const Content& content);

}  // namespace server
