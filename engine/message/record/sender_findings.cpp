#include "engine/message/record/sender_findings.h"

#include <map>

#include "engine/message/record/evidence.h"

namespace Quellex {

std::string SenderFindings::countryList() const {
  std::string list;
  for (const std::string& country : countries) {
    if (list.find(country) == list.npos) (list += list.empty() ? "" : ",") += country;
  }
  return list;
}

std::string SenderFindings::dnsInfo() const {
  static const std::map<int, std::string> kTypes = {{QXDnsQuery::a, "A"},
                                                    {QXDnsQuery::cname, "CNAME"},
                                                    {QXDnsQuery::ptr, "PTR"},
                                                    {QXDnsQuery::mx, "MX"},
                                                    {QXDnsQuery::txt, "TXT"}};
  std::string text;
  for (const QXDnsQuery& query : queries) {
    if (query.state == QXDnsQuery::skipped) continue;
    const std::string answer = query.state != QXDnsQuery::answered ? "no answer"
                               : query.answerText.empty()          ? "none"
                                                                   : query.answerText;
    (text += text.empty() ? "" : ", ") += kTypes.at(query.type) + ' ' + query.queryName + ": " + answer;
  }
  return printable(text);
}

}  // namespace Quellex
