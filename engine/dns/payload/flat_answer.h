#pragma once

#include <string>

#include "engine/dns/wire/answer.h"

// Two forms of an answer as bytes, both of words with the lowest byte first. Neither names the type of its
// items: the reader is told. Writers append.
namespace Quellex {

// For the tunnel, with its results: names and addresses are texts that end with a zero byte.
int dns_answer_write(std::string& out, int queryType, const dns_answer& answer);
int dns_answer_read(dns_bytes& in, int queryType, dns_answer& answer);
// The same with what the service knows of it around it.
int dns_answer_record_write(std::string& out, const orvel_answer& answer);
int dns_answer_record_read(dns_bytes& in, orvel_answer& answer);

// For streams, also of DNS_PKT, with the service's results: addresses are bytes, names have their length
// in front.
int orvel_rr_write(std::string& out, int queryType, const dns_answer& answer);
int orvel_rr_read(dns_bytes& in, int queryType, dns_answer& answer);

}  // namespace Quellex
