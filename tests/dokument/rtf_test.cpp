#include "dokument/rtf.h"

#include <gtest/gtest.h>

#include "base/bytes.h"

namespace tamrek_dokument::rtf {
namespace {

const std::string png = std::string("\x89PNG\r\n\x1a\n", 8) + std::string(40, 'x');
const std::string jpeg = std::string("\xff\xd8\xff\xe0", 4) + std::string(40, 'y');

TEST(Rtf, HasEachPictureOnceAndInItsPlace) {
  const std::string text =
      R"({\rtf1\ansi{\*\listpicture{\pict\pngblip )" + base::hex(png) + R"(}}Ein \{Bild\}: )" +
      R"({\*\shppict{\pict{\*\picprop{\sp{\sn abc}{\sv 0123}}}\picw40\pich-20\pngblip)" + "\n" +
      base::hex(png).substr(0, 30) + "\r\n" + base::hex(png).substr(30) + "}}" +
      R"({\nonshppict{\pict\wmetafile8 0100}} und {\pict\jpegblip\bin)" + std::to_string(jpeg.size()) + " " +
      jpeg + R"(} und {\pict\emfblip 01000000} ab 12.})";
  EXPECT_EQ(bilder(text), (std::vector<std::string>{png, jpeg, ""}));
}

TEST(Rtf, EndsWithWhateverComes) {
  for (const std::string_view text :
       {"", "\\", "{\\pict\\bin99 ab", "}}}{\\pict 8", "{\\pict\\bin99999999999999999999 }"})
    EXPECT_LE(bilder(text).size(), 1U) << text;
}

}  // namespace
}  // namespace tamrek_dokument::rtf
