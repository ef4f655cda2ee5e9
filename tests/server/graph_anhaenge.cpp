// Attachments of mail and appointments at Microsoft Graph.
#include <algorithm>

#include "server/graph_intern.h"
#include "server/text.h"

namespace server::graph {
namespace {

constexpr size_t smallest_upload = 3 << 20, largest_upload = 150 << 20, largest_range = 4 << 20;

File file_from(const json& from) {
  const std::string name = text(from, "name");
  if (name.empty()) throw Refusal{400, "ErrorInvalidProperty", "An attachment needs a name."};
  const std::string type = text(from, "contentType");
  return {.name = name,
          .type = type.empty() ? "application/octet-stream" : type,
          .content_id = text(from, "contentId"),
          .data = {},
          .is_inline = from.value("isInline", false)};
}

json add(const Call& call, Item& message, File file) {
  call.box->set_content(message, [&](Content& content) { content.files.push_back(std::move(file)); });
  call.box->touched(message);
  return attachment_json(call, message, call.box->content(message)->files.size() - 1, false);
}

}  // namespace

json attachment_json(const Call& call, const Item& item, size_t index, bool with_content) {
  const auto content = call.box->content(item);  // may be made up just now, and lives only here
  const File& file = content->files[index];
  const bool plain = !file.is_message && !file.is_link;
  json found = {{"@odata.type", file.is_message ? "#microsoft.graph.itemAttachment"
                                : file.is_link  ? "#microsoft.graph.referenceAttachment"
                                                : "#microsoft.graph.fileAttachment"},
                {"id", call.id(item, 'A', index + 1)},
                {"lastModifiedDateTime", iso_time(item.modified_at)},
                {"name", file.name},
                {"contentType", plain ? json(file.type) : json()},
                {"size", file.data ? file.data->size() : 0},
                {"isInline", file.is_inline}};
  if (plain && with_content) {
    found["contentId"] = file.content_id.empty() ? json() : json(file.content_id);
    found["contentBytes"] = base64(*file.data);
  }
  return found;
}

std::optional<Answer> attachments(const Call& call, Item& message) {
  const std::string& owners = call.path[0];  // "messages" or "events"
  if (call.is("GET", {owners, "*", "attachments"})) {
    call.allow({"$select", "$top", "$skip"});
    const bool with_content = call.parameter("$select").empty();
    return Answer{200, page(call, call.box->content(message)->files.size(), [&](size_t i) {
                    return selected(call, attachment_json(call, message, i, with_content), "attachment");
                  })};
  }
  if (call.is("POST", {owners, "*", "attachments"})) {
    const json body = call.body();
    if (text(body, "@odata.type") != "#microsoft.graph.fileAttachment")
      bad_request("The simulated server takes files only.");
    File file = file_from(body);
    const auto bytes = base64_decoded(text(body, "contentBytes"));
    if (!bytes) bad_request("Cannot convert contentBytes to the expected type 'Edm.Binary'.");
    file.data = std::make_shared<const std::string>(*bytes);
    return Answer{201, add(call, message, std::move(file))};
  }
  if (call.is("POST", {owners, "*", "attachments", "createUploadSession"})) {
    const json body = call.body().value("AttachmentItem", json::object());
    if (text(body, "attachmentType") != "file") bad_request("attachmentType is missing.");
    const size_t size = body.value("size", size_t{0});
    if (size < smallest_upload)
      throw Refusal{400, "ErrorAttachmentSizeShouldNotBeLessThanMinimumSize",
                    "Attachment size must be greater than the minimum size."};
    if (size > largest_upload)
      throw Refusal{400, "ErrorAttachmentSizeLimitExceeded", "The attachment is too large."};
    const std::string secret = random_token(24);
    const std::string name = base64url(secret);
    call.box->uploads[name] = {message.id, file_from(body), size, ""};
    const size_t origin = call.root.find('/', call.root.find("//") + 2);
    return Answer{201,
                  {{"uploadUrl",
                    call.root.substr(0, origin) + "/upload/" + std::to_string(call.box->number) + "/" + name},
                   {"expirationDateTime", iso_time(now_ms() + 3'600'000)},
                   {"nextExpectedRanges", {"0-"}}}};
  }
  if (call.path.size() < 4) return std::nullopt;
  const auto key = read_key(call.path[3]);
  const auto content = call.box->content(message);
  if (!key || key->type != 'A' || call.find(key->id) != &message || key->part > content->files.size())
    not_found();
  if (call.is("GET", {owners, "*", "attachments", "*"}))
    return Answer{200, attachment_json(call, message, key->part - 1, true)};
  if (call.is("GET", {owners, "*", "attachments", "*", "$value"})) {
    const File& file = content->files[key->part - 1];
    if (file.is_link) throw Refusal{405, "ErrorInvalidRequest", "A reference has no content."};
    return Answer{.status = 200, .body = {}, .raw = *file.data};
  }
  return std::nullopt;
}

Response upload_range(Site& site, const Request& request) {
  const auto refuse = [](int status, const std::string& text) {
    return Response{status,
                    {{"Content-Type", "application/json"}},
                    json{{"error", {{"code", "InvalidRequest"}, {"message", text}}}}.dump(),
                    {}};
  };
  if (!request.header("Authorization").empty()) return refuse(401, "No access token belongs here.");
  const auto guard = site.lock();
  const auto parts = split(request.path, '/');  // "upload", mailbox, secret
  Mailbox* box = parts.size() == 3 ? site.mailbox(static_cast<uint16_t>(std::stoul(parts[1]))) : nullptr;
  const auto found = box ? box->uploads.find(parts[2]) : std::map<std::string, Upload>::iterator();
  if (!box || found == box->uploads.end()) return refuse(404, "The upload session was not found.");
  Upload& upload = found->second;
  Item* message = box->item(upload.item);
  if (!message) return refuse(404, "The message was not found.");
  if (request.method != "PUT") return refuse(405, "Only PUT is understood here.");
  if (request.body.size() > largest_range) return refuse(413, "A range holds at most 4 MB.");
  const std::string expected = "bytes " + std::to_string(upload.data.size()) + "-" +
                               std::to_string(upload.data.size() + request.body.size() - 1) + "/" +
                               std::to_string(upload.size);
  if (request.body.empty() || request.header("Content-Range") != expected)
    return refuse(416, "Expected was " + expected + ".");
  upload.data += request.body;
  if (upload.data.size() < upload.size)
    return {200,
            {{"Content-Type", "application/json"}},
            json{{"nextExpectedRanges", {std::to_string(upload.data.size()) + "-"}}}.dump(),
            {}};
  upload.file.data = std::make_shared<const std::string>(std::move(upload.data));
  box->set_content(*message, [&](Content& content) { content.files.push_back(std::move(upload.file)); });
  box->touched(*message);
  box->uploads.erase(found);
  return {201, {{"Location", request.origin + "/done"}}, "", {}};
}

}  // namespace server::graph
