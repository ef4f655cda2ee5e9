// Build tool: turns the files of the user interface into a C++ file that carries them compressed.
//
//   einbetten FOLDER OUTPUT.cpp CACHE QUALITY
//
// Compressed files are kept in the cache folder under the hash of their content, so that a build after a
// small change compresses only what changed.
#include <brotli/encode.h>
#include <openssl/evp.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

namespace fs = std::filesystem;

namespace {

struct Datei {
  std::string schluessel, hash, base64;
  fs::path gepackt;
  size_t groesse = 0;
};

std::string lesen(const fs::path& pfad) {
  std::ifstream datei(pfad, std::ios::binary);
  if (!datei) throw std::runtime_error("cannot read " + pfad.string());
  return {std::istreambuf_iterator<char>(datei), {}};
}

void schreiben(const fs::path& pfad, const std::string& inhalt) {
  // Two equal files are packed to the same place, perhaps at the same time.
  static std::atomic<int> nummer = 0;
  const fs::path neu = pfad.string() + ".neu" + std::to_string(nummer++);
  std::ofstream datei(neu, std::ios::binary);
  datei << inhalt;
  datei.close();
  if (!datei) throw std::runtime_error("cannot write " + neu.string());
  fs::rename(neu, pfad);
}

void packen(Datei& datei, const fs::path& quelle, const fs::path& vorrat, int guete) {
  const std::string inhalt = lesen(quelle);
  datei.groesse = inhalt.size();
  unsigned char hash[32];
  EVP_Digest(inhalt.data(), inhalt.size(), hash, nullptr, EVP_sha256(), nullptr);
  for (unsigned char byte : hash) {
    datei.hash += "0123456789abcdef"[byte >> 4];
    datei.hash += "0123456789abcdef"[byte & 15];
  }
  unsigned char base64[45];
  EVP_EncodeBlock(base64, hash, sizeof hash);
  datei.base64 = reinterpret_cast<const char*>(base64);

  datei.gepackt = vorrat / (datei.hash + "." + std::to_string(guete) + ".br");
  if (fs::exists(datei.gepackt)) return;
  size_t groesse = BrotliEncoderMaxCompressedSize(inhalt.size()) + 1024;
  std::string gepackt(groesse, '\0');
  if (!BrotliEncoderCompress(guete, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_GENERIC, inhalt.size(),
                             reinterpret_cast<const uint8_t*>(inhalt.data()), &groesse,
                             reinterpret_cast<uint8_t*>(gepackt.data())))
    throw std::runtime_error("cannot compress " + quelle.string());
  gepackt.resize(groesse);
  schreiben(datei.gepackt, gepackt);
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 5) throw std::runtime_error("usage: einbetten FOLDER OUTPUT.cpp CACHE QUALITY");
  const fs::path ordner = argv[1], ausgabe = argv[2], vorrat = fs::absolute(argv[3]);
  const int guete = std::stoi(argv[4]);
  fs::create_directories(vorrat);

  std::vector<Datei> dateien;
  for (const auto& eintrag : fs::recursive_directory_iterator(ordner))
    if (eintrag.is_regular_file())
      dateien.push_back({.schluessel = "/" + eintrag.path().lexically_relative(ordner).generic_string()});
  std::ranges::sort(dateien, {}, &Datei::schluessel);

  std::atomic<size_t> naechste = 0;
  std::atomic<bool> gescheitert = false;
  {
    std::vector<std::jthread> faeden;
    for (int i = 0; i < 3; ++i)
      faeden.emplace_back([&] {
        for (size_t n; (n = naechste++) < dateien.size();) {
          try {
            packen(dateien[n], ordner / dateien[n].schluessel.substr(1), vorrat, guete);
          } catch (const std::exception& fehler) {
            std::cerr << "einbetten: " << fehler.what() << "\n";
            gescheitert = true;
          }
        }
      });
  }
  if (gescheitert) return 1;

  std::string cpp =
      "// Made by the build from the files of the user interface.\n#include \"fenster/dateien.h\"\n\n";
  for (size_t i = 0; i < dateien.size(); ++i) {
    const std::string name = "tamrek_datei_" + std::to_string(i);
    cpp += "asm(\".section .rodata\\n.global " + name + "\\n" + name + ":\\n.incbin \\\"" +
           dateien[i].gepackt.string() + "\\\"\\n.global " + name + "_ende\\n" + name +
           "_ende:\\n.previous\\n\");\n" + "extern \"C\" const char " + name + "[], " + name + "_ende[];\n";
  }
  cpp +=
      "\nnamespace fenster {\n\nconst std::vector<Datei>& dateien() {\n  static const std::vector<Datei> "
      "alle{\n";
  for (size_t i = 0; i < dateien.size(); ++i) {
    const std::string name = "tamrek_datei_" + std::to_string(i);
    cpp += "      {\"" + dateien[i].schluessel + "\", {" + name + ", " + name + "_ende}, " +
           std::to_string(dateien[i].groesse) + ", \"" + dateien[i].base64 + "\"},\n";
  }
  cpp += "  };\n  return alle;\n}\n\n}  // namespace fenster\n";
  schreiben(ausgabe, cpp);
  return 0;
} catch (const std::exception& fehler) {
  std::cerr << "einbetten: " << fehler.what() << "\n";
  return 1;
}
