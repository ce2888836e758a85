/*
 * Tests the DKIM code from its parts up to whole messages: canonical forms, tag sets, address
 * splitting, signing, verifying and policy lookups. The tests of whole messages mostly sign a mail
 * with a generated key, change the mail, the key record or the settings, and expect a certain
 * status. The key record is handed to the verifier directly, so no DNS is asked.
 */
#include <gmock/gmock.h>

#include "engine/base/text.h"
#include "engine/sender/dkim/dkim_policy.h"
#include "engine/sender/dkim/dkim_verify.h"
#include "engine/sender/dkim/test_key.h"

namespace Quellex {
namespace {

using enum dkim_canon_type;
using testing::ElementsAre;

// Holds what the two canonical forms treat differently: a blank before a colon, a folded field,
// runs of white space and empty lines at the end. The repeated Received shows which of several
// equal fields is meant.
const std::string kMail =
    "Received: 2\r\nReceived: 1\r\nFrom: Ann <ann@example.org>\r\nSubject :  a   b\r\n\tab=c \r\n\r\n a \t b "
    "\r\n\r\nc\r\n\r\n";

// Made on first use and then shared, so that the record verify() takes by default fits what was
// signed with key().options().
const TestKey& key() {
  static const TestKey made;
  return made;
}

// Changes the first match only. `from` must occur in the text, or std::string::replace throws
// std::out_of_range.
std::string replaced(std::string text, std::string_view from, std::string_view to) {
  return text.replace(text.find(from), from.size(), to);
}

dkim_status verify(const std::string& message, const std::string& record = key().record) {
  return dkim_verify_buffer({}, message, record);
}

TEST(DkimCanon, BodiesHashAlikeInPiecesOfAnySize) {
  const struct {
    std::string body, simpleForm, relaxedForm;
  } kCases[] = {
      {"", "\r\n", ""},
      {"abc", "abc\r\n", "abc\r\n"},
      {"a\f\f b\v\r\n", "a\f\f b\v\r\n", "a\f\f b\v\r\n"},  // only blanks and tabs are white
      {"\r\n\r\n", "\r\n", ""},
      {"\r\n a \t b \r\n \r\nc\r\n\t\r\n\r\n", "\r\n a \t b \r\n \r\nc\r\n\t\r\n", "\r\n a b\r\n\r\nc\r\n"},
      {"a\rb\n\r\r\n\r", "a\rb\n\r\r\n\r\r\n", "a\rb\n\r\r\n\r\r\n"},
      {std::string(70'000, 'x') + "\r\n", std::string(70'000, 'x') + "\r\n",
       std::string(70'000, 'x') + "\r\n"},
  };
  for (const auto& [body, simpleForm, relaxedForm] : kCases) {
    // Pieces of one byte cut each CR LF in two; the last size takes the whole body at once.
    for (const size_t piece : {size_t{1}, size_t{3}, body.size() + 1}) {
      for (const auto& [type, limit] :
           {std::pair{simple, 1'000'000u}, {relaxed, 1'000'000u}, {relaxed, 5u}}) {
        dkim_canon canon({type, dkim_hash::sha1, limit});
        for (size_t at = 0; at < body.size(); at += piece)
          canon.add(std::string_view(body).substr(at, piece));
        dkim_digest expected(dkim_hash::sha1);
        // The limit counts bytes of the canonical form, not of the body as it came, so the
        // expected text is cut after its conversion.
        expected.add((type == simple ? simpleForm : relaxedForm).substr(0, limit));
        EXPECT_EQ(canon.dkim_canon_getfinal(), base64Encode(expected.finish()))
            << body.substr(0, 20) << piece;
      }
    }
  }
  // The expected hashes above come from dkim_digest itself, so a fault there would cancel out;
  // this one is compared with a literal.
  dkim_canon abc({});
  abc.add("abc");
  EXPECT_EQ(abc.dkim_canon_getfinal(), "VSuraGTHp7aaUC7RhUuSRcDhow8AiqoLKB2mJYX9sCU=");
}

TEST(DkimCanon, FieldsAreTakenFromTheBottom) {
  const std::vector<dkim_hdr> fields = {dkim_hdr("A: 2"), dkim_hdr("Subject :  a   b\r\n\t c  "),
                                        dkim_hdr("a: 1")};
  std::string text;
  // Each name takes the lowest field not yet taken: the first "a" gets "a: 1" and "A" gets "A: 2".
  // "to" and the last "a" find nothing and add nothing.
  for (const dkim_hdr* field : dkim_canon_selecthdrs(fields, "a:to:SUBJECT:A:a"))
    dkim_canon_header(text += '|', *field, relaxed);
  EXPECT_EQ(text, "|a:1|subject:a b c|a:2");
}

TEST(DkimSet, ReadsTagsAndRefusesWhatIsNone) {
  dkim_set set;
  // Tag names are lowered, white space within a value goes, the later of two equal tags wins and
  // unknown tags vanish. k and s aren't in the text; they are defaults.
  ASSERT_EQ(set.dkim_process_set(dkim_set::key, " P = a\r\n b; t=x; t=y:s ; other=1; g=; "), DKIM_OK);
  EXPECT_EQ(set.tags(), (dkim_set::Tags{{"g", ""}, {"k", "rsa"}, {"p", "ab"}, {"s", "*"}, {"t", "y:s"}}));
  // An empty tag is refused between semicolons, though the text above may end in "; ".
  for (const char* text : {"p=a;;", "p p=a", "p", "-p=a", "p=\xe9"})
    EXPECT_EQ(set.dkim_process_set(dkim_set::key, text), DKIM_SYNTAX) << text;
}

TEST(DkimUtil, FindsTheFirstAddress) {
  const std::pair<const char*, const char*> kCases[] = {
      {"\"Doe, J@x\" <j.doe@example.org>", "j.doe|example.org"},
      {"Doe, J <@relay,@other:j @ example.org>, b@c", "j|example.org"},
      {", team: j@example.org (J (x) \\)), b@c;", "j|example.org"},
      {"a b@c@[1.2.3.4]", "a b@c|[1.2.3.4]"},
      {"nobody", "nobody|"}};
  for (const auto& [text, parts] : kCases) {
    const auto address = rfc2822_split_address(text).value();
    EXPECT_EQ(address.local_part + '|' + address.domain, parts);
  }
  // A quoted string, a comment and a literal, none of them closed.
  for (const char* open : {"\"a", "(a", "a@[b"}) EXPECT_FALSE(rfc2822_split_address(open)) << open;
  EXPECT_EQ(dkim_qp_decode("a=3Db"), "a=b");
  EXPECT_FALSE(dkim_qp_decode("=3d"));
  // The blank is skipped, which leaves five characters, one more than a full group of four.
  EXPECT_FALSE(dkim_base64_decode("YWJj Z="));
}

TEST(Dkim, WhatIsSignedVerifiesUntilItChanges) {
  // The bits choose the header form, the body form, the hash and the copies. Thus 5 is a relaxed
  // header, a simple body, SHA-1 and no copies.
  for (int form = 0; form < 16; ++form) {
    dkim_sign_options options = key().options();
    options.header_canon = form & 1 ? relaxed : simple;
    options.body = {form & 2 ? relaxed : simple, form & 4 ? dkim_hash::sha1 : dkim_hash::sha256};
    options.copy_headers = form & 8;
    const std::string mail = TestKey::sign(options, kMail);
    EXPECT_EQ(verify(mail), DKIM_OK) << mail;
    // h= names Received twice and fields are taken from the bottom, so a third one on top isn't
    // covered. The extra empty line at the end is dropped by both body forms.
    EXPECT_EQ(verify("Received: 3\r\n" + mail + "\r\n"), DKIM_OK);
    EXPECT_EQ(verify(mail + "d"), DKIM_BAD_SIGNATURE);
    EXPECT_EQ(verify(replaced(mail, "Ann <", "Bob <")), DKIM_BAD_SIGNATURE);
    // Relaxed forms reduce a run of white space to one blank, so only they survive this. Copies in
    // z= can't be hit instead, as their blanks are escaped.
    EXPECT_EQ(verify(replaced(mail, "a   b", "a b")) == DKIM_OK, options.header_canon == relaxed);
    EXPECT_EQ(verify(replaced(mail, "a \t b", "a b")) == DKIM_OK, options.body.type == relaxed);

    const dkim_lib lib;
    dkim_verifier bytewise(lib);
    bytewise.dkim_set_public_key(key().record);
    for (const char& c : mail) ASSERT_EQ(bytewise.dkim_feed({&c, 1}), DKIM_OK);
    EXPECT_EQ(bytewise.dkim_eom(), DKIM_OK);
    EXPECT_EQ(bytewise.dkim_get_signature()->dkim_ohdrs()->size(), form & 8 ? 4u : 0u);
    // The end of a message can be told only once.
    EXPECT_EQ(bytewise.dkim_eom(), DKIM_INVALID);
  }
  EXPECT_EQ(verify(TestKey::sign(key().options(), "From: ann@example.org")), DKIM_OK);

  const std::string longField =
      TestKey::sign(key().options(), "X: " + std::string(70'000, 'x') + "\r\n" + kMail);
  EXPECT_EQ(verify(longField), DKIM_OK);
  EXPECT_EQ(verify(replaced(longField, "x\r\n", "xy\r\n")), DKIM_BAD_SIGNATURE);
}

TEST(Dkim, NobodySpoilsASignatureByAddingFields) {
  const std::string mail = TestKey::sign(key().options(), kMail);
  // None of these fields is named in h=, and the broken signatures among them must not keep the
  // good one from being found.
  for (const std::string added :
       {"Sender: x", "Resent-From: \"x", "DKIM-Signature: v=1", "DKIM-Signature: ;"})
    EXPECT_EQ(verify(added + "\r\n" + mail), DKIM_OK) << added;
  // This list is longer than the 4096 bytes that the signer holds to be the most verifiers take.
  const std::string longList =
      "DKIM-Signature: v=1; a=rsa-sha256; d=x; s=x; bh=x; b=AAAA; h=from:" + std::string(5000, 'x');
  EXPECT_EQ(verify(longList + "\r\n" + mail), DKIM_OK);
}

TEST(Dkim, TheSignatureHasItsTagsInOrderAndFitsTheMargin) {
  dkim_sign_options options = key().options();
  options.fixed_time = 1000;
  options.lifetime = 50;
  options.signer = "ann@example.org";
  options.always_listed = {"To", "from"};
  options.body.limit = 3;
  const std::string folded = TestKey::sign(options, kMail);
  // 77 is the margin of 75, the uncounted space in front of a tag and the CR that splitting at LF
  // leaves.
  for (const auto line : splitViews(folded, "\n")) EXPECT_LE(line.size(), 77u) << line;
  options.margin = 0;
  // A margin of 0 puts all on one line for the pattern. "from" isn't added to h=, as the mail has
  // that field, but "To" is. 44 and 172 are the Base64 lengths of a SHA-256 hash and of a 1024-bit
  // signature.
  EXPECT_THAT(TestKey::sign(options, kMail),
              testing::ContainsRegex(
                  "^DKIM-Signature: v=1; a=rsa-sha256; c=simple/simple; d=example.org; s=s1; t=1000; x=1050; "
                  "i=ann@example.org; bh=[^ ]{44}; l=3; h=Received:Received:From:Subject:To; b=[^ "
                  "]{172}\r\nReceived"));

  options = key().options();
  options.repair_line_ends = true;
  // The signature is made over the repaired line ends while the mail keeps its own, so it fits
  // only once these are changed as well.
  EXPECT_EQ(verify(replaced(TestKey::sign(options, kMail + "a\nb\rc\r\n"), "a\nb\rc", "a\r\nb\r\nc")),
            DKIM_OK);
}

TEST(Dkim, SigningTellsWhatIsWrong) {
  char buffer[1000];
  size_t size = 16;
  // This call fails but leaves the needed size in `size`, with which the next one succeeds.
  ASSERT_EQ(dkim_sign_buffer(key().options(), kMail, buffer, size), DKIM_SMALL_BUFFER);
  ASSERT_EQ(dkim_sign_buffer(key().options(), kMail, buffer, size), DKIM_OK);
  EXPECT_EQ(size, std::string_view(buffer).size() + 1);
  std::string name;
  EXPECT_EQ(dkim_key_query_name(buffer, name), DKIM_OK);
  EXPECT_EQ(name, "s1._domainkey.example.org");

  EXPECT_EQ(dkim_sign_buffer(key().options(), "To: a@b\r\n\r\n", buffer, size), DKIM_SYNTAX);
  EXPECT_EQ(dkim_sign_buffer(key().options(), "\r\n" + kMail, buffer, size), DKIM_BAD_PARAMETER);
  EXPECT_EQ(dkim_sign_buffer(key().options(""), kMail, buffer, size), DKIM_BAD_PARAMETER);
  EXPECT_EQ(dkim_sign_buffer(TestKey(512, "secret").options(), kMail, buffer, size), DKIM_NO_RESOURCE);
  // The name alone brings the h= list to the 4096 bytes at which signing is refused.
  EXPECT_EQ(dkim_sign_buffer(key().options(), std::string(4096, 'x') + ": 1\r\n" + kMail, buffer, size),
            DKIM_INTERNAL);
}

TEST(Dkim, EachFaultOfTagsOrKeyHasItsError) {
  dkim_sign_options options = key().options();
  // An identity in a subdomain, which is fine until the key's "t=s" forbids it.
  options.signer = "ann@mail.example.org";
  options.margin = 0;
  const std::string mail = TestKey::sign(options, kMail);
  // Each tag goes in front of b= and, being the later one, overrides the signed tag; keyTag does
  // the same in the key record. The numbers are those of dkim_sig_error and dkim_status: 4 is
  // "Unable to verify", 8 "Revoked key". "q=foo:dns/txt" is valid, so it fails only because the
  // signed field was changed.
  const struct {
    const char *tag, *keyTag;
    int error, status;
  } kCases[] = {
      {"", "v=DKIM1; h=sha1:sha256; s=email; g=a*n; t=y", 0, 0},
      {"v=0.5", "", 1, 4},
      {"i=@badexample.org", "", 2, 4},
      {"x=1000", "", 3, 4},
      {"t=99999999999", "", 4, 4},
      {"c=odd", "", 7, 4},
      {"c=simple/", "", 8, 4},
      {"a=rsa-sha512", "", 10, 4},
      {"l=1x", "", 12, 4},
      {"q=dns", "", 13, 4},
      {"q=dns/foo:dns/txt", "", 14, 4},
      {"q=foo:dns/txt", "", 28, 1},
      {"d=", "", 16, 4},
      {"bh=", "", 26, 4},
      {"h=fr", "", 32, 4},
      {"l=1000", "", 33, 4},
      {"", "v=DKIM2", 35, 4},
      {"", "h=md5", 36, 4},
      {"", "h=sha1", 37, 4},
      {"", "s=web", 38, 4},
      {"", "g=b*", 39, 4},
      {"", "k=ed25519", 41, 4},
      {"", "p=", 42, 8},
      {"", "p=AAAA", 43, 4},
      {"", "t=s", 29, 4},
      {"", "; x", 23, 4},
  };
  for (const auto& [tag, keyTag, error, status] : kCases) {
    const dkim_lib lib;
    dkim_verifier verifier(lib);
    verifier.dkim_set_public_key(key().record + "; " + keyTag);
    ASSERT_EQ(verifier.feedWhole(*tag ? replaced(mail, "; b=", std::string("; ") + tag + "; b=") : mail),
              DKIM_OK);
    EXPECT_EQ(verifier.dkim_eom(), status) << tag << keyTag;
    EXPECT_STREQ(dkim_sig_get_error_text(verifier.dkim_get_signature()->error),
                 dkim_sig_get_error_text(error))
        << tag << keyTag;
  }
  EXPECT_EQ(verify(mail, key().record + std::string(1024, ' ')), DKIM_NO_KEY);
  EXPECT_EQ(verify(kMail), DKIM_NO_SIGNATURE);
  // There is a signature field but none that can be used, which differs from having none at all.
  EXPECT_EQ(verify("DKIM-Signature: v=1\r\n" + kMail), DKIM_SYNTAX);
}

TEST(Dkim, TheCallerHasASay) {
  // Signed twice with different keys. The record given below belongs to the inner signature, so
  // the outer one, which stands first, fails.
  const std::string mail =
      TestKey::sign(TestKey().options("list.example"), TestKey::sign(key().options(), kMail));
  dkim_lib lib;
  EXPECT_EQ(dkim_verify_buffer(lib, mail, key().record), DKIM_OK);  // by the second

  auto oneLine = key().options();
  oneLine.margin = 0;
  const std::string elsewhere = replaced(TestKey::sign(oneLine, kMail), "; b=", "; q=http; b=");
  EXPECT_EQ(dkim_verify_buffer(lib, elsewhere, key().record), DKIM_CANT_VERIFY);
  // With this rule q=http no longer stops the check, which then goes on to find that the field was
  // changed.
  lib.rules.force_dns = true;
  EXPECT_EQ(dkim_verify_buffer(lib, elsewhere, key().record), DKIM_BAD_SIGNATURE);

  lib.must_cover = {"to"};
  // Leaves out the outer signature and puts a To field on top that the inner one doesn't name in
  // h=.
  EXPECT_EQ(dkim_verify_buffer(lib, "To: x\r\n" + mail.substr(mail.find("\nDKIM") + 1), key().record),
            DKIM_CANT_VERIFY);
  // Marks the one signature that would pass; prescreen then has it ignored, so only the failing
  // one is left.
  lib.on_signature = [](dkim_sig& signature) { signature.context = signature.domain() == "example.org"; };
  lib.prescreen = [](dkim_verifier& message) {
    for (dkim_sig& signature : message.dkim_get_signatures())
      signature.ignored = std::any_cast<bool>(signature.context);
    return dkim_callback_result::proceed;
  };
  EXPECT_EQ(dkim_verify_buffer(lib, mail, key().record), DKIM_BAD_SIGNATURE);
  lib.final_review = [](dkim_verifier& message) {
    return message.dkim_get_min_body() ? dkim_callback_result::invalid : dkim_callback_result::try_again;
  };
  EXPECT_EQ(dkim_verify_buffer(lib, mail, key().record), DKIM_TRY_AGAIN);
  // The signature that is left has failed by the end of the header, so verifying stops there and
  // final_review isn't reached.
  lib.stop_early = true;
  EXPECT_EQ(dkim_verify_buffer(lib, mail, key().record), DKIM_CANT_VERIFY);
}

TEST(DkimVerifier, TellsOfTheKeyAndOfHowMuchWasSigned) {
  auto options = key().options("example.org");
  options.body.limit = 3;
  const dkim_lib lib;
  dkim_verifier verifier(lib);
  verifier.dkim_set_public_key("t=y; " + key().record.substr(key().record.find("p=")));
  ASSERT_EQ(verifier.feedWhole(TestKey::sign(options, "From: a@example.org\r\n\r\nlonger\r\n")), DKIM_OK);
  ASSERT_EQ(verifier.dkim_eom(), DKIM_OK);
  const dkim_sig& signature = *verifier.dkim_get_signature();
  EXPECT_TRUE(signature.key_is_testing);
  // An RSA signature is as long as the key's modulus.
  EXPECT_EQ(signature.key_bits, 8 * std::ssize(signature.data));
  // "longer" and its CR LF make 8 bytes, of which the limit lets 3 into the hash.
  EXPECT_EQ(verifier.bodyBytesReceived(), 8u);
  EXPECT_EQ(signature.body->hashed(), 3u);
}

TEST(DkimPolicy, GoesOnWhereItWasToldToTryAgain) {
  std::vector<std::string> asked;
  const auto lookUp = [&](const std::string& name, bool existence, std::string& record, int& count) {
    asked.push_back(name);
    count = name == "missing.test";
    record = "dkim=discardable; t=y:x";
    if (existence) return dkim_callback_result::proceed;
    // Only the second question is put off. As `asked` isn't cleared, this can't happen again for
    // the later domain.
    return asked.size() == 2 ? dkim_callback_result::try_again : dkim_callback_result::not_found;
  };
  dkim_policy_state state;
  ASSERT_EQ(dkim_policy("a.test", lookUp, state), DKIM_TRY_AGAIN);
  ASSERT_EQ(dkim_policy("a.test", lookUp, state), DKIM_OK);
  // The second call repeats the question that was put off but not the one about the domain, whose
  // answer `state` has kept.
  EXPECT_THAT(asked, ElementsAre("a.test", "_adsp._domainkey.a.test", "_adsp._domainkey.a.test"));
  EXPECT_EQ(state.policy, dkim_policy_state::discardable);
  EXPECT_TRUE(state.testing && !state.no_subdomains && state.result == dkim_policy_state::author_policy);

  // A fresh state makes the lookup start from the beginning.
  ASSERT_EQ(dkim_policy("missing.test", lookUp, state = {}), DKIM_OK);
  EXPECT_EQ(state.result, dkim_policy_state::no_domain);
}

}  // namespace
}  // namespace Quellex
