#pragma once

#include <memory>
#include <string>

#include "server/http.h"

namespace server {

inline constexpr const char* documents_key = "suche-schluessel";

// A search in a company's documents, offered as an MCP server over streamable HTTP at /mcp. As strict as the
// protocol: it wants both media types accepted, the negotiated version in each request, and its session.
// Listings answer as JSON, tool calls as an event stream with a progress message before the result.
class DocumentSearch : public Service {
public:
  explicit DocumentSearch(std::string token = documents_key);
  ~DocumentSearch() override;

  Response answer(const Request& request) override;
  std::string operation(const Request& request) override;  // the method of the message: "tools/call"

  // Tools offered from now on say something else about themselves.
  void change_descriptions(const std::string& text);
  size_t sessions() const;  // open ones

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
