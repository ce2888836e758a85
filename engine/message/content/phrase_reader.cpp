#include "engine/message/content/phrase_reader.h"

#include <algorithm>

#include "engine/kalto/classes/content_classes.h"
#include "engine/message/content/phrase_list.h"

namespace Quellex {
namespace {

using Token = MessageRecord::Token;
using Place = MessageRecord::Place;

bool isWord(int code) {
  return code == ZENDO_WORD || code == ZENDO_XWORD || (code >= ZENDO_LatinNum && code <= ZENDO_LatinDigit);
}
bool isIpAddress(int code) { return code == ZENDO_IPDOMAIN || code == ZENDO_IPTEXT; }
bool isAddress(int code) { return (code >= ZENDO_URL && code <= ZENDO_PHONE) || isIpAddress(code); }
bool isInText(const Token& token) { return token.place == Place::subject || token.place == Place::body; }

int bounceTypeOf(const zendo_trust_class& record) {
  return record[0] == kTrustBounce ? trustScoreOf(record) : CNT_TYPE_NONE;
}

// Whether the message may hold more than its tokens and the files that the detectors know: then nobody can
// call it blank.
bool holdsUnread(const MessageRecord& record) {
  return record.isCut || record.scan != MessageRecord::Scan::complete ||
         std::ranges::any_of(record.parts, [](const MessagePart& part) {
           return part.size > 0 && (part.isAttached || part.kind == ZENDO_KIND_OTHER);
         });
}

// Whether a colon follows. French has a blank before it.
bool beginsWithColon(std::string_view text) { return text.starts_with(':') || text.starts_with(" :"); }

// Tells the detectors of the content classes a message in their terms.
class ClassReader {
 public:
  ClassReader(const lex_storage& storage, const MessageRecord& record)
      : search_(storage), record_(record), part_(record.parts.begin()) {
    cnt_add_bounce(detector_, 16);
    cnt_add_phish(detector_, 128);
    for (const HeaderField& field : record.headers) readField(field);
  }

  void mark(const Token& token) {
    cnt_process_token(detector_, {token.code});
    if (token.code != ZENDO_BODY_START) return;
    while (part_ != record_.parts.end() && part_->number < token.part) ++part_;
    if (part_ != record_.parts.end() && part_->number == token.part)
      cnt_process_attachment(detector_, part_->kind);
  }

  // Some words are wording in the subject alone: a text that holds them, too, is often about the matter.
  int typeInSubject(std::string_view word) { return typeOf({"subject:", word}); }

  // Tells the detector a token, for a word of the text with its bounce type.
  void token(const Token& token, int type) {
    const zendo_link_info link{.kind = token.linkKind, .side = token.linkSide};
    cnt_token told{token.code, record_.text(token), type, 0, &link};
    if (!isInText(token)) translateHeaderToken(token, told);
    cnt_process_token(detector_, told);
  }

  void phrase(int type, size_t words) {
    cnt_process_token(detector_, {ZENDO_PHRASE, {}, type, static_cast<int>(words)});
  }

  // Tells the detector what a word means in the subject. Call it behind the word's own token and the phrases
  // that end with it.
  void subjectWord(std::string_view word, int type) {
    // Only phrases count as automatic wording, but a subject is often one word.
    if (cnt_is_automatic_wording(type)) phrase(type, 1);
    const bool isFirst = subjectRead_ == 0;
    if (isFirst) cnt_process_kind(detector_, typeOf({cnt_process_prefix(detector_, word)}));

    const size_t at = subject_.find(word, subjectRead_);
    subjectRead_ = at == subject_.npos ? subject_.size() + 1 : at + word.size();
    if (at == subject_.npos || !beginsWithColon(std::string_view(subject_).substr(subjectRead_))) return;
    cnt_process_prefix(detector_, ":");
    // A label such as "Auto:" says what the same word elsewhere does not.
    if (const int label = isFirst ? typeOf({word, ":"}) : 0; cnt_is_automatic_wording(label))
      phrase(label, 1);
  }

  void tell(Findings& findings, QXLog& log) const {
    constexpr int kSure = 60;
    const auto classOf = [&](int kind) {
      const cnt_verdict verdict = cnt_get_class(detector_, kind);
      debugLog(log, 8, "%s with confidence %d\n", cnt_class_name(verdict.id), verdict.confidence);
      return verdict.confidence >= kSure ? verdict.id : 0;
    };
    findings.classes[kBounceClass] = classOf(CNT_BOUNCE);
    findings.classes[kBlankClass] = holdsUnread(record_) ? 0 : classOf(CNT_BLANK);
    findings.classes[kAutoReplyClass] = classOf(CNT_AUTO_RPL);
    const int answer = classOf(CNT_RE_FW);
    findings.classes[answer == CNT_FORWARD ? kForwardClass : kReplyClass] = answer;
    findings.linkSchemes = cnt_get_class(detector_, CNT_PHISH).confidence;
  }

 private:
  int typeOf(std::initializer_list<std::string_view> pieces) {
    key_.clear();
    for (const std::string_view piece : pieces) key_ += piece;
    toLower(key_);
    lexemes_match match;
    return lexemes_lookup(search_, ZENDO_WORD, key_, match) > 0 ? bounceTypeOf(match.record) : CNT_TYPE_NONE;
  }

  void readField(const HeaderField& field) {
    constexpr std::string_view kDaemon = "mailer-daemon";
    const std::string_view value = trimmed(field.value);
    if (const int type = typeOf({field.name, ":"})) {
      cnt_process_header(detector_, type,
                         typeOf({field.name, ":", trimmed(value.substr(0, value.find_first_of(";(")))}),
                         value);
    }
    if (equalNoCase(field.name, "Subject") && subject_.empty()) subject_ = lowerCaseOf(value);
    // The mail reader takes a sender without a domain for no address, so a bare "MAILER-DAEMON" is looked for
    // here.
    if (equalNoCase(field.name, "From") && value.find('@') == value.npos &&
        findNoCase(value, kDaemon) != value.npos) {
      cnt_process_token(detector_, {ZENDO_FROMUSER, kDaemon, typeOf({kDaemon, "@"})});
    }
  }

  void translateHeaderToken(const Token& token, cnt_token& told) {
    if (token.code == ZENDO_FROMUSER) told.type = typeOf({told.text, "@"});
    if (token.code == ZENDO_HRETPATHEMAIL && told.text == "<>") told.code = ZENDO_SMTPFROMEMAIL;
    if (token.code == ZENDO_RCPTTOEMAIL && token.place == Place::recipientField &&
        !std::exchange(hasRecipient_, true)) {
      told.code = ZENDO_HRTOEMAIL;
    }
  }

  lex_search search_;  // its own: a look-up would end the phrases of the text
  const MessageRecord& record_;
  std::vector<MessagePart>::const_iterator part_;
  cnt detector_ = cnt_create();
  std::string key_;
  std::string subject_;
  size_t subjectRead_ = 0;
  bool hasRecipient_ = false;
};

class PhraseReader {
 public:
  PhraseReader(const PhraseDatabase& database, MessageRecord& record, bool withClasses)
      : database_(database), record_(record), search_(*database.storage) {
    if (withClasses) classes_.emplace(*database.storage, record);
  }

  void run(QXLog& log) {
    record_.replay([this](const Token& token) {
      if (token.length == 1) return passOver(token);
      if (isInText(token) && (isWord(token.code) || isAddress(token.code))) return lookUp(token);
      if (token.code == ZENDO_LIMIT_REACHED) return;  // a number of bytes, no place in the text
      lex_search_phrase_reset(search_);
      if (classes_)
        token.code < ZENDO_FEATURE_BASE ? classes_->mark(token) : classes_->token(token, CNT_TYPE_NONE);
    });
    if (classes_) classes_->tell(record_.findings, log);
    record_.findings.phrasesRead = true;
  }

 private:
  // Passes over a token that is no word of a phrase, nor of the wording around it. A message that holds it is
  // not blank.
  void passOver(Token token) {
    token.code = ZENDO_XWORD;
    if (classes_) classes_->token(token, CNT_TYPE_NONE);
  }

  void lookUp(const Token& token) {
    const std::string_view text = record_.text(token);
    if (!database_.skippedTokens.empty() && database_.skippedTokens.contains(text)) return passOver(token);
    lexemes_match match;
    const int found = lexemes_search_token(search_, token.code, text, match);
    if (found < 0) lex_search_phrase_reset(search_);
    const bool hasEntry = found > 0 && match.record != LEXEMES_PHRASE_WORD;
    const bool isSubjectWord = classes_ && token.place == Place::subject && isWord(token.code);
    int type = hasEntry ? bounceTypeOf(match.record) : CNT_TYPE_NONE;
    if (type == CNT_TYPE_NONE && isSubjectWord) type = classes_->typeInSubject(text);
    if (hasEntry)
      count({isIpAddress(token.code) ? LEX_IP : LEX_LEXEME, match.position}, match.record,
            [&] { return std::string(text); });
    if (classes_) classes_->token(token, type);
    if (found > 1) takePhrases();
    if (isSubjectWord) classes_->subjectWord(text, type);
  }

  void takePhrases() {
    zendo_trust_class entry;
    for (phr_result phrase; lexemes_next_phrase(search_, entry, phrase) > 0;) {
      count({LEX_PHRASE, phrase.id}, entry, [&] { return textOf(phrase); });
      if (classes_) classes_->phrase(bounceTypeOf(entry), phrase.word_count);
    }
  }

  template <class Text>
  void count(PhraseDatabase::EntryId id, const zendo_trust_class& entry, Text text) {
    const int32_t points = entry[0] == kTrustSpam  ? trustScoreOf(entry)
                           : entry[0] == kTrustHam ? -trustScoreOf(entry)
                                                   : 0;
    const auto custom = database_.customTexts.find(id);
    const bool isCustom = custom != database_.customTexts.end();
    if ((points == 0 && !isCustom && ruleIdOf(entry) == 0) || !counted_.insert(id).second) return;
    Findings& findings = record_.findings;
    if (ruleIdOf(entry) != 0) findings.ruleIds.push_back(ruleIdOf(entry));
    if (points != 0 || isCustom)
      findings.phrases.push_back({isCustom ? custom->second : text(), points, isCustom});
  }

  std::string textOf(const phr_result& phrase) const {
    std::string text;
    for (const uint32_t position : phrase.words) {
      lex_record word;
      lex_search_at(*database_.storage->lexemes, position, word);
      text.append(text.empty() ? "" : " ").append(word.key);
    }
    return text;
  }

  const PhraseDatabase& database_;
  MessageRecord& record_;
  lex_search search_;
  std::optional<ClassReader> classes_;
  std::set<PhraseDatabase::EntryId> counted_;
};

}  // namespace

void readPhrases(const PhraseDatabase& database, MessageRecord& record, bool withClasses, QXLog& log) {
  PhraseReader(database, record, withClasses).run(log);
}

}  // namespace Quellex
