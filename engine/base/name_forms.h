#pragma once

#include <string_view>
#include <vector>

// The names under which a list may know a host or a sender, the most exact first. All are views of the text.
namespace Quellex {

// "a.example.org", "example.org", "org".
inline std::vector<std::string_view> domainAndParents(std::string_view domain) {
  std::vector<std::string_view> forms{domain};
  for (size_t dot; (dot = domain.find('.')) != domain.npos;) forms.push_back(domain = domain.substr(dot + 1));
  return forms;
}

// The address, then its domain and the parents of that.
inline std::vector<std::string_view> formsOf(std::string_view address) {
  const size_t at = address.find('@');
  std::vector<std::string_view> forms;
  if (at != address.npos) forms = domainAndParents(address.substr(at + 1));
  forms.insert(forms.begin(), address);
  return forms;
}

}  // namespace Quellex
