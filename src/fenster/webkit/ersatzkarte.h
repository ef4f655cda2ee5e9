#pragma once

#include <webkit/webkit.h>

#include <filesystem>

// Without a graphics card there is software that stands in for one. To load it takes a tenth of a second and
// a lot of memory, and where the processor paints nobody draws with it.
namespace fenster {

// This process does without it. To be called before there are threads.
void ersatzkarte_sparen();

// So do those of the pages, which can't show WebGL then: in the folder they find a driver that can do
// nothing. The first is to be called before there are threads, the other before the first page.
void attrappe_ankuendigen(const std::filesystem::path& ordner);
void attrappe_ablegen(WebKitWebContext* kontext, const std::filesystem::path& ordner);

// One of the pages' processes has ended. In case it missed the card, the next one gets the stand-in.
void attrappe_wegnehmen();

}  // namespace fenster
