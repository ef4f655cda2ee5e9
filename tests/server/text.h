#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Small helpers of the simulated servers. They share no code with the clients, so that a fault in a helper
// there cannot hide behind the same fault here.
namespace server {

std::string percent_decoded(std::string_view text, bool plus_is_space);
std::string percent_encoded(std::string_view text);
std::vector<std::pair<std::string, std::string>> form_decoded(std::string_view text);

std::string base64(std::string_view bytes);
std::string base64url(std::string_view bytes);                     // unpadded
std::optional<std::string> base64_decoded(std::string_view text);  // white space is passed over
std::string sha256(std::string_view bytes);

std::string lower(std::string_view ascii);
std::string trimmed(std::string_view text);
std::vector<std::string> split(std::string_view text, char at);
std::string text_of_html(std::string_view html);
std::string escaped(std::string_view text);  // for HTML and XML

int64_t now_ms();
std::string iso_time(int64_t ms);  // "2024-05-01T08:00:00Z"
// A date, or a date and time with or without fraction and offset; without an offset it is read as UTC and
// `local` is set.
std::optional<int64_t> read_time(std::string_view text, bool* local = nullptr);

std::string random_token(size_t bytes = 24);  // base64url

}  // namespace server
