#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/pool.h"
#include "base/result.h"

// The Model Context Protocol for agents on the same machine: sessions, rules and answers. What the tools are
// and do is the backend's business.
//
// Each request is one POST to "/mcp" and is answered by one JSON document; nothing is streamed. Whoever has
// the access key may ask, except browsers: those say where a page comes from and are refused.
namespace tamrek_mcp {

struct Call {
  std::string agent;  // as it calls itself
  std::string name;   // of the tool
  base::Json arguments;
  std::stop_token stop;  // nobody waits for the answer any more; what has begun by then may be finished
};

// Any thread may call, any number at a time.
class Backend {
public:
  virtual ~Backend() = default;
  // The tools as the protocol describes them; each has a "name".
  virtual base::Result<std::vector<base::Json>> tools() = 0;
  virtual base::Result<base::Json> call(const Call& call) = 0;
};

struct Options {
  uint16_t port = 0;                        // 0: the system chooses one
  std::string token;                        // the access key
  std::string name, version, instructions;  // what agents are told about the program
  std::function<std::chrono::steady_clock::time_point()> clock = std::chrono::steady_clock::now;
  std::chrono::seconds patience{300};  // for a call
};

std::string secret();  // 64 hexadecimal digits that nobody can guess

class Server {
public:
  // Calls run on the pool and may outlive the server.
  static base::Result<Server> start(Options options, std::shared_ptr<Backend> backend, base::Pool& pool);
  Server(Server&&) noexcept;
  Server& operator=(Server&&) noexcept;
  ~Server();  // ends all sessions and connections, within three seconds

  uint16_t port() const;

private:
  struct State;
  explicit Server(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace tamrek_mcp
