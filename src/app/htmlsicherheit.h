#pragma once

#include <string>
#include <string_view>

namespace tamrek_app::htmlsicherheit {

// The HTML with formatting, links and pictures only: safe to store and to show in the user interface.
//
// What comes out is written anew: listed elements, listed attributes with checked values in quotes, escaped
// text. So the result is harmless also where the input is read otherwise than a browser would read it. Every
// element is closed, and no end tag closes one of the page around it.
//
// It builds no document tree on purpose. The rules of HTML let a quarter of a megabyte, however well its tags
// are closed, grow to gigabytes of nodes; here the time grows with the length alone.
std::string bereinigen(std::string_view html);

}  // namespace tamrek_app::htmlsicherheit
