#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "fenster/plattform.h"
#include "shell/rahmen/sperren.h"

// Long pictures in the text of a letter that is being written. A page reads, cleans and writes that text with
// each pause in typing, which takes seconds with 25 megabytes of photographs in it. So they lie beside it,
// like attachments, and the text names their addresses here. What goes out has them in it as they came.
namespace tamrek::briefbilder {

// `bilder` are what the HTML names "qd:0", "qd:1" and so on, see `tamrek_core::bilder_herausnehmen`.
std::string ablegen(const std::filesystem::path& ordner, const std::string& html,
                    const std::vector<std::string>& bilder);
// Puts them back in their places. A letter never goes without one of them.
Result<std::string> einsetzen(const std::filesystem::path& ordner, const std::string& html);
void freigeben(const std::filesystem::path& ordner, const std::string& html);

bool ist_adresse(std::string_view pfad);
// The picture, or with "/text" behind its address the text that takes its place in HTML.
fenster::Antwort antwort(const std::filesystem::path& ordner, std::string_view pfad);

}  // namespace tamrek::briefbilder
