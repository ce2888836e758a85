#include "apps/qxrelay/webmail/http_mail_account.h"

#include <algorithm>

#include "apps/common/xml_elements.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

std::string rootRequest(const std::string& schemaHost) {
  return "<?xml version=\"1.0\"?><D:propfind xmlns:D=\"DAV:\" xmlns:h=\"http://" + schemaHost +
         "/webmail/\" xmlns:hm=\"urn:schemas:httpmail:\"><D:prop><hm:contacts/><hm:inbox/><hm:outbox/>"
         "<hm:sendmsg/><hm:sentitems/><hm:deleteditems/><hm:drafts/><hm:msgfolderroot/></D:prop>"
         "</D:propfind>\r\n";
}

constexpr std::string_view kFolderListRequest =
    "<?xml version=\"1.0\"?><D:propfind xmlns:D=\"DAV:\" xmlns:hm=\"urn:schemas:httpmail:\"><D:prop>"
    "<D:isfolder/><D:displayname/><hm:special/><D:hassubs/><D:nosubs/><hm:unreadcount/><D:visiblecount/>"
    "<hm:special/></D:prop></D:propfind>\r\n";

constexpr std::string_view kMessageListRequest =
    "<?xml version=\"1.0\"?><D:propfind xmlns:D=\"DAV:\" xmlns:hm=\"urn:schemas:httpmail:\" "
    "xmlns:m=\"urn:schemas:mailheader:\"><D:prop><D:isfolder/><hm:read/><m:hasattachment/><m:to/><m:from/>"
    "<m:subject/><m:date/><D:id/><D:getcontentlength/></D:prop></D:propfind>\r\n";

std::string moveRequest(const std::vector<std::string>& ids) {
  std::string body = "<?xml version=\"1.0\"?><D:move xmlns:D=\"DAV:\"><D:target>\r\n";
  for (const std::string& id : ids) body += "<D:href>" + id + "</D:href>\r\n";
  return body + "</D:target></D:move>\r\n";
}

std::vector<XmlRange> elements(std::string_view reply, std::string_view path) {
  std::vector<XmlRange> ranges;
  xml_select(reply, path, ranges);
  return ranges;
}

// Ids and addresses go into header lines and POP3 replies: one with a control character is none.
std::string lineValue(std::string_view reply, std::string_view path, XmlRange range = {0, 0}) {
  const std::string value = xml_value(reply, path, range);
  const bool clean = std::ranges::none_of(value, [](unsigned char c) { return c < ' ' || c == 0x7f; });
  return clean ? value : std::string();
}

struct HttpMailFolder {
  std::string name;
  std::string url;
};

HttpMailFolder parse_response(std::string_view reply, XmlRange range, const std::string& root) {
  HttpMailFolder folder{.name = xml_value(reply, "//hm:special", range),
                        .url = lineValue(reply, "//D:href", range)};
  if (!folder.name.empty()) return folder;
  const bool belowRoot = folder.url.size() > root.size() && folder.url.find(root) != std::string::npos;
  folder.name = folder.url.substr(belowRoot ? root.size() : 0);
  if (folder.name.size() > 1 && folder.name.ends_with('/')) folder.name.pop_back();
  return folder;
}

// ---- What came in place of an answer? With status 200 it may be the page of a login that has run out, or of
// a hotel's network. Where no length is stated, an answer may also end anywhere.

constexpr std::string_view kList = "multistatus";

// False for a list that breaks off.
bool hasItsEnd(std::string_view reply) {
  const size_t root = reply.find(kList);
  if (root == reply.npos) return true;
  const size_t rootEnd = reply.find('>', root);
  if (rootEnd == reply.npos) return false;
  if (reply[rootEnd - 1] == '/') return true;
  const std::string_view lastTag = reply.substr(std::min(reply.rfind("</"), reply.size()));
  return lastTag.substr(0, lastTag.find_first_of("> \t\r\n")).ends_with(kList);
}

// A reply of 207 may still say of single messages that they were refused.
bool saysMoved(std::string_view reply) {
  const std::vector<XmlRange> results = elements(reply, "//D:status");
  if (results.empty()) return isBlank(reply) || reply.find(kList) != reply.npos;
  return hasItsEnd(reply) && std::ranges::none_of(results, [reply](XmlRange status) {
           const auto words = splitViews(reply.substr(status.first, status.second), " ", false, true);
           return words.size() > 1 && leadingInt(words[1]) >= 300;
         });
}

bool isMessage(std::string_view text, size_t listedSize) {
  const std::string_view line = text.substr(0, text.find('\n'));
  // Without a header only the size tells a message from a page with a blank line on top.
  if (isBlank(line)) return !text.empty() && text.size() == listedSize;
  const auto inName = [](char c) { return isLetter(c) || isDigit(c) || c == '-' || c == '_' || c == '.'; };
  const auto nameEnd = std::ranges::find_if_not(line, inName);
  const auto next = std::find_if_not(nameEnd, line.end(), isSpace);
  return line.starts_with("From ") || (nameEnd != line.begin() && next != line.end() && *next == ':');
}

}  // namespace

HttpMailAccount::HttpMailAccount(HttpTransfer transfer, const SiteSettings::Webmail& site)
    : client_(std::move(transfer)), site_(site) {}

bool HttpMailAccount::login(const std::string& user, const std::string& password) {
  client_.setLogin(user, password);
  const std::string url = endpoint_ == 1 ? "http://" + site_.host2 + "/cgi-bin/hmdata"
                                         : "http://" + site_.host1 + "/svcs/webmail/httpmail.asp";
  const auto reply = client_.perform(url, "PROPFIND", rootRequest(site_.schemaHost));
  if (!reply || reply->empty()) return false;
  folderRoot_ = lineValue(*reply, "//hm:msgfolderroot");
  return true;
}

bool HttpMailAccount::list_folders() {
  const auto reply = client_.perform(folderRoot_, "PROPFIND", kFolderListRequest);
  if (!reply || !hasItsEnd(*reply)) return false;
  for (const XmlRange& range : elements(*reply, "//D:response")) {
    const HttpMailFolder folder = parse_response(*reply, range, folderRoot_);
    if (folder.name == "inbox") inbox_ = folder.url;
    if (folder.name == "deleteditems") deletedItems_ = folder.url;
  }
  return true;
}

bool HttpMailAccount::list_messages() {
  const auto reply = client_.perform(inbox_, "PROPFIND", kMessageListRequest);
  if (!reply || !hasItsEnd(*reply)) return false;
  for (const XmlRange& range : elements(*reply, "//D:response")) {
    messages_.push_back({.id = lineValue(*reply, "//D:id", range),
                         .size = std::max(leadingInt(xml_value(*reply, "//D:getcontentlength", range)), 0)});
  }
  // Some other page is no empty inbox: the client would forget which messages it has.
  return !messages_.empty() || reply->find(kList) != std::string::npos;
}

std::optional<std::string> HttpMailAccount::fetch_message(const HttpMailMessage& message) {
  const auto listedSize = static_cast<size_t>(message.size);
  // Services count a line's end as one character or as two.
  auto text = client_.perform(inbox_ + message.id, "GET", "", {}, listedSize - listedSize / 10);
  if (text && !isMessage(*text, listedSize)) text.reset();
  return text;
}

bool HttpMailAccount::commit_deletes() {
  std::vector<std::string> ids;
  for (const HttpMailMessage& message : messages_) {
    if (message.deleted) ids.push_back(message.id);
  }
  // An empty id would name the inbox itself.
  const bool leftOut = std::erase(ids, "") > 0;
  return (ids.empty() || move_messages(ids, deletedItems_)) && !leftOut;
}

bool HttpMailAccount::move_messages(const std::vector<std::string>& ids, const std::string& destination) {
  if (!isWebAddress(destination)) return false;
  const auto reply = client_.perform(inbox_, "BMOVE", moveRequest(ids), {"Destination: " + destination});
  return reply && saysMoved(*reply);
}

}  // namespace Quellex
