#include "server/dateien.h"

#include <zlib.h>

#include "server/text.h"

namespace server {
namespace {

uint32_t crc(std::string_view bytes) {
  return static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

std::string big(uint32_t value) {
  return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
          static_cast<char>(value)};
}
std::string little(uint32_t value, int bytes) {
  std::string out;
  for (int i = 0; i < bytes; ++i) out += static_cast<char>(value >> (8 * i));
  return out;
}

std::string chunk(std::string_view type, std::string_view data) {
  const std::string body = std::string(type) + std::string(data);
  return big(data.size()) + body + big(crc(body));
}

// The standard fonts of PDF take Windows-1252; every character used here lies in Latin-1.
std::string pdf_text(std::string_view utf8) {
  std::string out;
  for (size_t i = 0; i < utf8.size(); ++i) {
    const unsigned char c = utf8[i];
    if (c == '(' || c == ')' || c == '\\') out += '\\';
    if (c < 0x80)
      out += static_cast<char>(c);
    else if ((c == 0xC2 || c == 0xC3) && i + 1 < utf8.size())
      out += static_cast<char>((c & 3) << 6 | (utf8[++i] & 0x3F));
    else if (c == 0xE2 && utf8.substr(i, 3) == "€")
      out += "\200", i += 2;
    else if (c >= 0xC0)
      out += '-';
  }
  return out;
}

}  // namespace

std::string png(unsigned width, unsigned height, uint32_t rgb) {
  std::string rows;
  for (unsigned y = 0; y < height; ++y) {
    rows += '\0';
    for (unsigned x = 0; x < width; ++x)
      for (const int shift : {16, 8, 0}) {
        const unsigned colour = rgb >> shift & 255;
        rows += static_cast<char>(colour + (255 - colour) * x / width);
      }
  }
  std::string packed(compressBound(rows.size()), '\0');
  uLongf size = packed.size();
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(rows.data()),
           rows.size());
  packed.resize(size);
  return "\x89PNG\r\n\x1a\n" + chunk("IHDR", big(width) + big(height) + std::string("\x08\x02\0\0\0", 5)) +
         chunk("IDAT", packed) + chunk("IEND", "");
}

std::string pdf(const std::vector<std::string>& lines) {
  std::string text = "BT /F1 12 Tf 60 780 Td 16 TL\n";
  for (const std::string& line : lines) text += "(" + pdf_text(line) + ") Tj T*\n";
  text += "ET";
  const std::string objects[] = {
      "<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
      "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R "
      ">> >> >>",
      "<< /Length " + std::to_string(text.size()) + " >>\nstream\n" + text + "\nendstream",
      "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>"};
  std::string out = "%PDF-1.4\n", table = "xref\n0 6\n0000000000 65535 f \n";
  int number = 0;
  for (const std::string& object : objects) {
    const std::string offset = std::to_string(out.size());
    table += std::string(10 - offset.size(), '0') + offset + " 00000 n \n";
    out += std::to_string(++number) + " 0 obj\n" + object + "\nendobj\n";
  }
  const std::string start = std::to_string(out.size());
  return out + table + "trailer\n<< /Size 6 /Root 1 0 R >>\nstartxref\n" + start + "\n%%EOF\n";
}

std::string zip(const std::vector<std::pair<std::string, std::string>>& files) {
  std::string out, directory;
  for (const auto& [name, data] : files) {
    // version 2.0, UTF-8 names, stored, 1 January 2024
    const std::string common = little(20, 2) + little(0x800, 2) + little(0, 2) + little(0, 2) +
                               little(0x5821, 2) + little(crc(data), 4) + little(data.size(), 4) +
                               little(data.size(), 4) + little(name.size(), 2) + little(0, 2);
    directory += "PK\x01\x02" + little(20, 2) + common + little(0, 2) + little(0, 2) + little(0, 2) +
                 little(0, 4) + little(out.size(), 4) + name;
    out += "PK\x03\x04" + common + name + data;
  }
  return out + directory + "PK\x05\x06" + little(0, 4) + little(files.size(), 2) + little(files.size(), 2) +
         little(directory.size(), 4) + little(out.size(), 4) + little(0, 2);
}

namespace {

const std::string xml_head = "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\"?>",
                  schemas = "http://schemas.openxmlformats.org/";

std::string relationship(const std::string& kind, const std::string& target) {
  return xml_head + "<Relationships xmlns=\"" + schemas +
         "package/2006/relationships\"><Relationship Id=\"rId1\" Type=\"" + schemas +
         "officeDocument/2006/relationships/" + kind + "\" Target=\"" + target + "\"/></Relationships>";
}

// The parts as name, content type below "…officedocument." and content; the first is the document itself.
struct Part {
  std::string name, type, xml;
};
std::string office(const std::vector<Part>& parts,
                   std::vector<std::pair<std::string, std::string>> further = {}) {
  std::string types = xml_head + "<Types xmlns=\"" + schemas +
                      "package/2006/content-types\"><Default Extension=\"rels\" ContentType=\"application/"
                      "vnd.openxmlformats-package.relationships+xml\"/>";
  for (const Part& part : parts) {
    types += "<Override PartName=\"/" + part.name +
             "\" ContentType=\"application/vnd.openxmlformats-officedocument." + part.type + "+xml\"/>";
    further.emplace_back(part.name, xml_head + part.xml);
  }
  further.emplace_back("_rels/.rels", relationship("officeDocument", parts[0].name));
  further.emplace(further.begin(), "[Content_Types].xml", types + "</Types>");
  return zip(further);
}

}  // namespace

std::string docx(const std::vector<std::string>& paragraphs) {
  std::string body;
  for (const std::string& paragraph : paragraphs)
    body += "<w:p><w:r><w:t xml:space=\"preserve\">" + escaped(paragraph) + "</w:t></w:r></w:p>";
  return office({{"word/document.xml", "wordprocessingml.document.main",
                  "<w:document xmlns:w=\"" + schemas + "wordprocessingml/2006/main\"><w:body>" + body +
                      "</w:body></w:document>"}});
}

std::string xlsx(const std::string& sheet, const std::vector<std::vector<std::string>>& rows) {
  const std::string space = " xmlns=\"" + schemas + "spreadsheetml/2006/main\"";
  std::string cells;
  for (const auto& row : rows) {
    cells += "<row>";
    for (const std::string& cell : row)
      cells += cell.find_first_not_of("0123456789.") == cell.npos
                   ? "<c><v>" + cell + "</v></c>"
                   : "<c t=\"inlineStr\"><is><t>" + escaped(cell) + "</t></is></c>";
    cells += "</row>";
  }
  return office({{"xl/workbook.xml", "spreadsheetml.sheet.main",
                  "<workbook" + space + " xmlns:r=\"" + schemas +
                      "officeDocument/2006/relationships\"><sheets><sheet name=\"" + escaped(sheet) +
                      "\" sheetId=\"1\" r:id=\"rId1\"/></sheets></workbook>"},
                 {"xl/worksheets/sheet1.xml", "spreadsheetml.worksheet",
                  "<worksheet" + space + "><sheetData>" + cells + "</sheetData></worksheet>"}},
                {{"xl/_rels/workbook.xml.rels", relationship("worksheet", "worksheets/sheet1.xml")}});
}

}  // namespace server
