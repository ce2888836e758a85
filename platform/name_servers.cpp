/*
 * Reads a resolver file line by line and keeps the IPv4 name servers.
 */
#include "platform/name_servers.h"

#include <arpa/inet.h>

#include <sstream>

#include "platform/file.h"

namespace Quellex::platform {

std::vector<uint32_t> nameServers(const std::string& resolverFile) {
  std::string text;
  readFile(resolverFile, text);
  std::vector<uint32_t> servers;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::string keyword, value;
    // Cuts off a comment first. Reading by words then takes blanks, tabs and a final carriage
    // return alike.
    std::istringstream(line.substr(0, line.find_first_of("#;"))) >> keyword >> value;
    in_addr address;
    // A missing value or an IPv6 address fails in inet_pton(), and the line is passed over.
    if (keyword == "nameserver" && ::inet_pton(AF_INET, value.c_str(), &address) == 1) {
      servers.push_back(ntohl(address.s_addr));
    }
  }
  return servers;
}

}  // namespace Quellex::platform
