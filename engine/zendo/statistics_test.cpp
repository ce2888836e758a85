/*
 * Tests the statistics through their public calls, from counting messages and posted values to
 * saving, loading and exporting them. A test makes a context, sets its options in the function
 * given to make, which runs before zendo_prepare, feeds it mails or single values, and compares
 * the counters or the exported text. Contexts made with 0 scanners only take posted values and
 * files here; those that read messages have at least one. Several tests load a saved file into a
 * second context, so that what they find there can only come from the file.
 */
#include "engine/zendo/statistics.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <memory>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/kit/unique_file.h"
#include "platform/file.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

// Posting takes codes, while queries and records take types, which are codes less
// ZENDO_FEATURE_BASE. Some tests below write the type as a number: 1 for ZENDO_URL, 7 for
// ZENDO_WORD, 87 for ZENDO_FROMEMAIL.
constexpr int kWord = ZENDO_LatinBasic - ZENDO_FEATURE_BASE;
constexpr int kRaw = ZENDO_RAW - ZENDO_FEATURE_BASE;
constexpr int kIp = ZENDO_IP - ZENDO_FEATURE_BASE;

class ZendoStatistics : public testing::Test {
 protected:
  using Kit = std::unique_ptr<zendo_context, int (*)(zendo_context*)>;

  // The default template argument is needed because a default function argument takes no part in
  // deduction; without it make() would not compile.
  template <class Configure = void (*)(zendo_context*)>
  static Kit make(
      int scanners = 1, Configure configure = [](zendo_context*) {}) {
    Kit kit(zendo_init(scanners), zendo_free);
    zendo_set_default_no_words(kit.get(), false);
    configure(kit.get());
    EXPECT_EQ(zendo_prepare(kit.get()), ZENDO_OK);
    return kit;
  }

  // A feature without a record gives zeros, just like a record whose counts were reset. Tests that
  // must tell the two apart look at the indexes or at the number of records.
  static zendo_counters countersOf(const Kit& kit, int type, std::string_view feature) {
    zendo_stat_record record;
    if (zendo_query_feature(kit.get(), type, feature, record) != ZENDO_OK) record.counters = {};
    return record.counters;
  }
  static uint32_t count(const Kit& kit, int type, std::string_view feature) {
    return countersOf(kit, type, feature)[ZENDO_COUNT_ALL];
  }
  // Sets only the first counter, ZENDO_COUNT_ALL; the ham and spam counts of the observation stay
  // 0.
  static int post(const Kit& kit, int code, const std::string& value, uint32_t times = 1) {
    return zendo_process_ext_value(kit.get(), code, value, {times});
  }
  std::string exported(const std::string& path) {
    const std::string text = folder_ / "export";
    std::FILE* stream = std::fopen(text.c_str(), "w");
    EXPECT_EQ(zendo_export_statistics_file(path, stream), ZENDO_OK);
    // The stream has to be closed before the file is read, or buffered text could be missing.
    std::fclose(stream);
    return readFile(text).value();
  }

  TestFolder folder_;
};

TEST_F(ZendoStatistics, CountsMessagesByTheirClass) {
  Kit kit = make();
  const std::string mail = "Subject: x\n\nviagra viagra viagra\n";
  zendo_process_message(kit.get(), nullptr, mail, {.spam = true, .ham = true});  // ham wins
  zendo_process_message(kit.get(), nullptr, mail, {.spam_bait = true, .spam = true});
  scanninfo* scanner = zendo_start_process_message(kit.get(), nullptr);
  zendo_process_chunk(scanner, mail);
  EXPECT_EQ(zendo_end_process_message(scanner, true), ZENDO_OK);  // not counted

  const zendo_counters counters = countersOf(kit, kWord, "viagra");
  // The word stands three times in each mail but counts once per message, so two counted messages
  // give 2. One went to ham and one to spam, and the second was also spam bait. The indexes after
  // the ninth counter are left out.
  EXPECT_THAT(std::vector(counters.begin(), counters.begin() + 9), ElementsAre(2, 1, 1, 0, 1, 0, 2, 1, 1));

  // With count_once off, all three occurrences count.
  Kit each = make(1, [](zendo_context* context) { zendo_set_count_once(context, false); });
  zendo_process_message(each.get(), nullptr, mail, {});
  EXPECT_EQ(count(each, kWord, "viagra"), 3u);
  scanner = zendo_start_process_message(each.get(), nullptr);
  zendo_process_chunk(scanner, mail);
  // This already counts the message, so ending it afterwards must not count it again: 3 + 3 is 6,
  // not 9.
  zendo_finish_message(scanner, false);
  zendo_end_process_message(scanner, false);  // it is finished already
  EXPECT_EQ(count(each, kWord, "viagra"), 6u);
}

TEST_F(ZendoStatistics, KeepsTheSenderOfAMessage) {
  Kit kit = make();
  scanninfo* scanner = zendo_start_process_message(kit.get(), nullptr);
  // The sender's address is posted under a code of its own but kept as an ordinary IP record, with
  // the sender noted in one of its attributes.
  zendo_stat_post_token(scanner, ZENDO_SENDER_IP, "193.99.144.80");
  zendo_end_process_message(scanner, false);
  zendo_stat_record record;
  ASSERT_EQ(zendo_query_feature(kit.get(), kIp, "193.99.144.80", record), ZENDO_OK);
  EXPECT_EQ(record.attributes.values[ZENDO_IP_SENDER], 1u);
}

TEST_F(ZendoStatistics, TakesOnlyValuesThatMakeSense) {
  Kit kit = make(0);
  const struct {
    int code;
    std::string value;
    int result;
    int storedAs;
    std::string stored;
  } cases[] = {
      {ZENDO_DOMAIN, "www.example.com", 0, ZENDO_DOMAIN, "example.com"},
      {ZENDO_DOMAIN, "nonsense", 0, 0, ""},
      {ZENDO_IP, "193.99.144.80", 0, ZENDO_IP, "193.99.144.80"},
      {ZENDO_IP, "10.0.0.1", 0, 0, ""},
      {ZENDO_IP, "::1", 0, ZENDO_IP6, "::1"},
      {ZENDO_IPDOMAIN, "2001:db8::1", 0, ZENDO_IP6DOMAIN, "2001:db8::1"},
      {ZENDO_SENDER_IP, "193.99.144.81", 0, ZENDO_IP, "193.99.144.81"},
      {ZENDO_RULE, "abc", ZENDO_BAD_PARAMETER, 0, ""},
      {ZENDO_RAW, "", ZENDO_BAD_PARAMETER, 0, ""},
      {ZENDO_RAW, std::string(1024, 'x'), ZENDO_BAD_PARAMETER, 0, ""},
      {4096 + 196, "x", ZENDO_BAD_PARAMETER, 0, ""},
  };
  // The number of records must grow by one for each stored value, so no two rows may end as the
  // same record. That is why the ZENDO_SENDER_IP row uses another address than the ZENDO_IP row.
  for (const auto& [code, value, result, storedAs, stored] : cases) {
    const size_t before = zendo_stat_record_count(kit.get());
    EXPECT_EQ(post(kit, code, value), result) << code << " " << value;
    EXPECT_EQ(zendo_stat_record_count(kit.get()) - before, storedAs ? 1u : 0u) << code << " " << value;
    EXPECT_EQ(count(kit, storedAs - ZENDO_FEATURE_BASE, stored), storedAs ? 1u : 0u) << value;
  }
  zendo_stat_record record;
  EXPECT_EQ(zendo_query_feature(kit.get(), 0, "x", record), ZENDO_BAD_PARAMETER);
  EXPECT_EQ(zendo_query_feature(kit.get(), 1, std::string(1024, 'x'), record), ZENDO_BAD_PARAMETER);
  // A valid question about a feature that is not there has a result of its own, apart from the bad
  // type and the text of 1,024 bytes above, one more than allowed.
  EXPECT_EQ(zendo_query_feature(kit.get(), 1, "x", record), ZENDO_NOTHING_TO_DO);
}

TEST_F(ZendoStatistics, AsksTheTokenCallbackAboutPostedValues) {
  Kit kit = make(0, [](zendo_context* context) {
    zendo_set_token_callback(context,
                             [](scanninfo*, void*, int, std::string_view text, zendo_action& action) {
                               // The action and the result are separate answers: skipping still
                               // returns ZENDO_OK to the poster, while a result other than 0 is
                               // handed back as it is and nothing is stored.
                               action = text == "bad" ? ZENDO_SKIP : ZENDO_MARK_SPAM;
                               return text == "worse" ? 99 : 0;
                             });
  });
  EXPECT_EQ(post(kit, ZENDO_WORD, "bad"), ZENDO_OK);
  EXPECT_EQ(post(kit, ZENDO_WORD, "worse"), 99);
  EXPECT_EQ(post(kit, ZENDO_WORD, "spam", 5), ZENDO_OK);
  EXPECT_EQ(zendo_stat_record_count(kit.get()), 1u);
  // The post set only the count of all, so the 5 spam occurrences come from ZENDO_MARK_SPAM.
  EXPECT_EQ(countersOf(kit, 7, "spam")[ZENDO_COUNT_SPAM], 5u);
}

TEST_F(ZendoStatistics, SavesMergesAndExports) {
  Kit kit = make();
  zendo_process_message(kit.get(), nullptr, "Subject: x\n\nhello http://example.com/a\n", {.spam = true});
  // The key is the number 7 in four bytes, the lowest first, and the export shows it as 7. The
  // length is given because the literal holds zeros.
  zendo_process_ext_value(kit.get(), ZENDO_RULE, std::string("\7\0\0\0", 4), {3},
                          {.values = {1, 9, 4, 0, 0, 0}});
  zendo_process_ext_value(kit.get(), ZENDO_RAW, "APIx", {10000}, {.data = std::string(208, 'd')});
  zendo_process_grey_value(kit.get(), ZENDO_GREY_PASSED, "193.99.144.80");
  post(kit, ZENDO_PHRASEID, "\x01\x02");  // shorter than a number
  const std::string path = folder_ / "mstat.gz";
  ASSERT_EQ(zendo_calculate_save_statistics(kit.get(), path,
                                            {.only_active = true, .recalculate = true, .reset = true}),
            ZENDO_OK);
  // The reset clears the count but the record stays, and its index has followed the one spam
  // occurrence.
  EXPECT_EQ(count(kit, kWord, "hello"), 0u);
  EXPECT_EQ(countersOf(kit, kWord, "hello")[ZENDO_COUNT_INDEX_SPAM], 1u);

  Kit other = make();
  std::vector<bool> created;
  zendo_load_options options;
  options.postprocess = [&](const zendo_stat_record&, bool isNew) {
    created.push_back(isNew);
    return 0;
  };
  for (int i = 0; i < 2; ++i) ASSERT_EQ(zendo_load_statistics(other.get(), path, options), ZENDO_OK);
  EXPECT_EQ(count(other, kWord, "hello"), 2u);
  EXPECT_EQ(count(other, kRaw, "APIx"), 20000u);
  // The first load creates all n feature records and the second finds them again, which makes 2n
  // calls with n times true. The summary is reported as not created in each load, hence the 2
  // more.
  EXPECT_EQ(std::ranges::count(created, true) * 2 + 2, static_cast<int>(created.size()));  // 2: the summaries

  const std::string text = exported(path);
  EXPECT_TRUE(
      text.starts_with("# Format of this file is following for the most of features: \n# (1)  Feature"));
  // The export puts ham and spam before the count of all, unlike the enum, so 0, 1, 1 is one spam
  // occurrence.
  EXPECT_THAT(text, HasSubstr("\nLatinBasic, hello, 0, 1, 1, 0, 0, 0, 1, 1, 0, 1, 1, 0, 0, 1, 1\n"));
  EXPECT_THAT(text, HasSubstr("\nRULE, 7, 0, 0, 3, "));
  // The two bytes 1 and 2 are read with the lowest first: 1 + 2 * 256 = 513.
  EXPECT_THAT(text, HasSubstr("\nPHRASEID, 513, 0, 0, 1, "));
  EXPECT_THAT(text, HasSubstr(", 1, 9, 4, 0\n"));
  EXPECT_THAT(text, HasSubstr(", 208 bytes of binary data\n"));
  // The summary counts messages, so the values posted on their own do not show: one spam message
  // is 0, 1, 1.
  EXPECT_THAT(text, HasSubstr("\nSUMMARY, SUMMARY, 0, 1, 1, 0, 0, 0, "));
  EXPECT_THAT(text, HasSubstr("\nIP, 193.99.144.80, "));
}

TEST_F(ZendoStatistics, AFailedSaveLosesNothing) {
  Kit kit = make();
  zendo_process_message(kit.get(), nullptr, "Subject: x\n\nhello\n", {.ham = true});
  zendo_process_ext_value(kit.get(), ZENDO_RAW, "note", {5}, {.data = "data"});
  const zendo_save_options options{.only_active = true, .recalculate = true, .reset = true};
  // The folder does not exist, so the file can't be opened. The options ask for a reset, yet
  // counts and data must still be there afterwards.
  EXPECT_EQ(zendo_calculate_save_statistics(kit.get(), folder_ / "missing/file", options), ZENDO_CANT_OPEN);
  EXPECT_EQ(countersOf(kit, kWord, "hello")[ZENDO_COUNT_HAM], 1u);
  zendo_stat_record record;
  zendo_query_feature(kit.get(), kRaw, "note", record);
  EXPECT_EQ(record.attributes.data, "data");

  // A callback can stop a save too, or move the start of its period.
  const std::string path = folder_ / "stat";
  // The callback holds this by reference, so setting it to 0 further down lets the next save
  // through without a new callback.
  int answer = 1;
  zendo_set_file_user_value(kit.get(), 5);
  zendo_set_saving_time_callback(kit.get(), [&](uint32_t value, int64_t& start, int64_t saved) {
    EXPECT_EQ(value, 5u);
    EXPECT_LE(start, saved);
    start = 1'277'942'400;  // July, so that it is 2010 in every time zone
    return answer;
  });
  EXPECT_EQ(zendo_calculate_save_statistics(kit.get(), path, options), ZENDO_FAILED);
  // The callback is asked before the file is written, so its refusal leaves no file behind.
  EXPECT_FALSE(platform::fileStatus(path));
  answer = 0;

  // The next save tells it all, the message too; the one after has nothing to tell.
  ASSERT_EQ(zendo_calculate_save_statistics(kit.get(), path, options), ZENDO_OK);
  // The ham message is still counted after two failed saves, and the year comes from the start
  // that the callback put in.
  EXPECT_THAT(exported(path), AllOf(HasSubstr("SUMMARY, SUMMARY, 1, 0, 1, 0, 0, 0"), HasSubstr(" 2010, ")));
  // Uses the same path on purpose: with only_active and nothing new there is no file afterwards,
  // not even the one from the save before.
  ASSERT_EQ(zendo_calculate_save_statistics(kit.get(), path, options), ZENDO_OK);
  EXPECT_FALSE(platform::fileStatus(path));
}

TEST_F(ZendoStatistics, WritesTheHighestRanksFirst) {
  Kit kit = make(0);
  for (int i = 0; i < 20; ++i) post(kit, ZENDO_URL, "http://example.com/" + std::to_string(i));
  zendo_process_ext_value(kit.get(), ZENDO_WORD, "clear", {10, 0, 10});
  post(kit, ZENDO_WORD, "unclear");
  const std::string path = folder_ / "stat";
  // The limit holds for each partition, so exactly two records come out only because this table
  // has a single one.
  ASSERT_EQ(zendo_calculate_save_statistics(kit.get(), path, {.record_limit = 2}), ZENDO_OK);
  std::vector<std::string> features;
  zendo_load_options collect;
  collect.preprocess = [&](const zendo_stat_record& record) {
    features.push_back(record.feature);
    // Leaves every record out of the load, so the walk lists the file in its order and changes no
    // counts.
    return int{ZENDO_ALTERNATIVE};
  };
  zendo_load_statistics(kit.get(), path, collect);
  EXPECT_THAT(features, ElementsAre("clear", "unclear", "SUMMARY"));

  features.clear();
  zendo_type_set urls;
  urls.set(1);
  ASSERT_EQ(zendo_calculate_save_statistics(kit.get(), path, {.types = urls}), ZENDO_OK);
  zendo_load_statistics(kit.get(), path, collect);
  // The 20 addresses and the summary, which is written although its type is not in the set.
  EXPECT_THAT(features, SizeIs(21));  // also those of range 0
}

TEST_F(ZendoStatistics, FullTablesForgetWhatSaysLeast) {
  Kit kit =
      make(0, [](zendo_context* context) { ASSERT_EQ(zendo_set_stat_table_size(context, 1), ZENDO_OK); });
  zendo_process_ext_value(kit.get(), ZENDO_WORD, "clear", {10, 0, 10});
  for (int i = 0; i < 3000; ++i) post(kit, ZENDO_URL, "http://example.com/" + std::to_string(i));
  // One unit has room for 1,024 records, and the table stays at that size however many arrive. The
  // word seen 10 times, always as spam, outranks the addresses seen once and survives, while the
  // first address had to make room.
  EXPECT_EQ(zendo_stat_record_count(kit.get()), 1024u);
  EXPECT_EQ(count(kit, 7, "clear"), 10u);
  EXPECT_EQ(count(kit, 1, "http://example.com/0"), 0u);
  EXPECT_EQ(count(kit, 1, "http://example.com/2999"), 1u);
}

TEST_F(ZendoStatistics, LocalTablesKeepTheirTypesApart) {
  Kit kit = make(1, [](zendo_context* context) {
    zendo_set_local_tables(context, true);
    zendo_type_set urls;
    urls.set(1);
    zendo_set_local_types(context, urls);
  });
  post(kit, ZENDO_FROMEMAIL, "a@example.com");
  post(kit, ZENDO_URL, "http://example.com/");
  post(kit, ZENDO_WORD, "word");
  // Only the word is in the main table, which is all that this number covers. The address URL went
  // to the local table through the set, the sender's mail address without being named in it.
  EXPECT_EQ(zendo_stat_record_count(kit.get()), 1u);
  EXPECT_EQ(count(kit, 87, "a@example.com"), 1u);
  const std::string path = folder_ / "local";
  ASSERT_EQ(zendo_save_local_statistics(kit.get(), path, false), ZENDO_OK);
  EXPECT_THAT(exported(path), AllOf(HasSubstr("a@example.com"), HasSubstr("URL"), Not(HasSubstr("word"))));
}

TEST_F(ZendoStatistics, ATableSavedAtTheEndLosesNothingBefore) {
  Kit kit = make(0, [](zendo_context* context) {
    zendo_set_stat_table_size(context, 1);
    zendo_set_main_only_at_stop(context, true);
    zendo_set_compressed(context, true);
  });
  ASSERT_EQ(zendo_start_savethread(kit.get(), folder_.path(), 0, 0), ZENDO_BAD_PARAMETER);
  // An hour is far longer than the test runs, so no regular save comes in between and the files
  // stem from full partitions and from the end.
  ASSERT_EQ(zendo_start_savethread(kit.get(), folder_.path(), 3600, 0), ZENDO_OK);
  constexpr int kWords = 2500;
  for (int i = 0; i < kWords; ++i) post(kit, ZENDO_WORD, "word" + std::to_string(i));
  // Freeing the context writes what is left. With room for 1,024 records, 2,500 words cause saves
  // after 1,024 and 2,048 of them, and the last 452 make the third file.
  kit.reset();

  Kit sum = make(0);
  const auto files = platform::listFolder(folder_.path()).value();
  EXPECT_THAT(files, SizeIs(3));
  for (const std::string& name : files) {
    // 16 is 5 for mstat, 8 for the unique part and 3 for the suffix.
    EXPECT_TRUE(name.starts_with("mstat") && name.ends_with(".gz") && name.size() == 16) << name;
    EXPECT_EQ(zendo_load_statistics(sum.get(), folder_ / name), ZENDO_OK);
  }
  EXPECT_EQ(zendo_stat_record_count(sum.get()), static_cast<size_t>(kWords));
  // The files must not overlap either: a word that was saved twice would have a count of 2 here.
  EXPECT_EQ(count(sum, 7, "word0"), 1u);
}

TEST_F(ZendoStatistics, AFullTableTriesAgainAfterAFailure) {
  Kit kit = make(0, [](zendo_context* context) {
    zendo_set_stat_table_size(context, 1);
    zendo_set_main_only_at_stop(context, true);
  });
  const std::string folder = folder_ / "later";
  zendo_start_savethread(kit.get(), folder, 3600, 0);
  const auto postWords = [&](int from) {
    for (int i = from; i < from + 1100; ++i) post(kit, ZENDO_WORD, "word" + std::to_string(i));
  };
  // The folder is still missing, so the save that word 1,025 sets off fails and halves the number
  // of changed records to 512. The remaining words bring it to 588.
  postWords(0);
  platform::createFolders(folder);
  // Starts at 2000 so that all words are new. After 436 of them the partition counts as full
  // again, and this time the save finds its folder.
  postWords(2000);
  // Checked while the context still lives, so the file can't be the one written at the end.
  EXPECT_THAT(platform::listFolder(folder).value(), Not(testing::IsEmpty()));
}

TEST_F(ZendoStatistics, ATableSavedAtTheEndGetsAllOfALongMessage) {
  Kit kit = make(1, [](zendo_context* context) {
    zendo_set_msg_table_size(context, 1);
    zendo_set_main_only_at_stop(context, true);
  });
  std::string mail = "\n";
  // More words than the message's own table of 1,024 holds, so they must reach the main table in
  // several portions instead of being dropped.
  for (int i = 0; i < 2500; ++i) mail += "word" + std::to_string(i) + '\n';
  ASSERT_EQ(zendo_process_message(kit.get(), nullptr, mail, {.spam = true}), ZENDO_OK);
  EXPECT_EQ(zendo_stat_record_count(kit.get()), 2500u);
  ASSERT_EQ(zendo_save_statistics(kit.get(), folder_ / "saved", false), ZENDO_OK);
  // Handing the words over in portions must not count the message more than once.
  EXPECT_THAT(exported(folder_ / "saved"), HasSubstr("SUMMARY, SUMMARY, 0, 1, 1,"));  // one message
}

TEST_F(ZendoStatistics, ShowsTheFeaturesOfAMessageAndTakesTheirAttributes) {
  Kit kit = make();
  scanninfo* scanner = zendo_start_process_message(kit.get(), nullptr);
  zendo_process_chunk(scanner, "\nheavy light light\n");
  EXPECT_EQ(zendo_set_message_feature_weight(scanner, ZENDO_LatinBasic, "heavy", 6), ZENDO_OK);
  EXPECT_EQ(zendo_set_message_feature_weight(scanner, ZENDO_LatinBasic, "light", 0), ZENDO_OK);
  // The same text was found as ZENDO_LatinBasic, and the code is part of what identifies a
  // feature.
  EXPECT_EQ(zendo_set_message_feature_weight(scanner, ZENDO_WORD, "light", 1), ZENDO_NOTHING_TO_DO);
  std::string seen;
  zendo_view_message_features(scanner, [&](const zendo_message_feature& feature, unsigned weight) {
    seen +=
        std::string(feature.text) + ':' + std::to_string(feature.count) + ':' + std::to_string(weight) + ' ';
  });
  // Features come from the lowest weight up, each as text, occurrences and weight.
  EXPECT_EQ(seen, "light:2:0 heavy:1:6 ");

  for (const uint32_t value : {10u, 30u})
    EXPECT_EQ(zendo_stat_post_token(scanner, ZENDO_RULE, "rule", {{value, value, value, 0, 0, 0}}), ZENDO_OK);
  EXPECT_EQ(zendo_end_process_message(scanner, false), ZENDO_OK);
  zendo_stat_record rule;
  ASSERT_EQ(zendo_query_feature(kit.get(), ZENDO_RULE - ZENDO_FEATURE_BASE, "rule", rule), ZENDO_OK);
  // From the values 10 and 30: smallest, largest, average 40 / 2, an empty window before, sum and
  // count. Both came in one message, so its count of messages is 1.
  EXPECT_THAT(rule.attributes.values, ElementsAre(10, 30, 20, 0, 40, 2));
  EXPECT_EQ(rule.counters[ZENDO_MESSAGES_ALL], 1u);
}

TEST_F(ZendoStatistics, MergesDataThroughCallbacks) {
  Kit kit = make(0, [](zendo_context* context) {
    zendo_set_userdata_size(context, 4);
    zendo_set_raw_feature_callback(context, [](zendo_stat_record& record, const zendo_attributes& posted) {
      record.attributes.data += posted.data;
      return 0;
    });
    zendo_set_userdata_callback(context, [](zendo_stat_record& record, const zendo_attributes& posted) {
      record.attributes.user_data[0] = posted.user_data[0];
      return 0;
    });
  });
  for (const char* text : {"ab", "cd"})
    zendo_process_ext_value(kit.get(), ZENDO_RAW, "x", {1}, {.data = text, .user_data = text});
  zendo_stat_record record;
  zendo_query_feature(kit.get(), kRaw, "x", record);
  EXPECT_EQ(record.attributes.data, "abcd");
  // The first post makes the record without the callbacks and fills its user data with zeros to
  // "ab\0\0". The second replaces only the first byte.
  EXPECT_EQ(record.attributes.user_data, std::string("cb\0\0", 4));

  // A context without user data refuses such a file.
  const std::string path = folder_ / "stat";
  ASSERT_EQ(zendo_save_statistics(kit.get(), path, false), ZENDO_OK);
  EXPECT_EQ(zendo_load_statistics(kit.get(), path), ZENDO_OK);
  EXPECT_EQ(zendo_load_statistics(make(0).get(), path), ZENDO_BAD_FILE_FORMAT);
  // One with more leaves them out, unless it takes any length.
  for (bool any : {false, true}) {
    // Asks for 6 bytes where the file has 4. Both loads succeed, but the saved bytes arrive only
    // when any length is allowed, with zeros behind them.
    Kit larger = make(0, [&](zendo_context* context) {
      zendo_set_userdata_size(context, 6);
      zendo_set_load_options2(context, any);
    });
    EXPECT_EQ(zendo_load_statistics(larger.get(), path), ZENDO_OK);
    zendo_query_feature(larger.get(), kRaw, "x", record);
    EXPECT_EQ(record.attributes.user_data, any ? std::string("cb\0\0\0\0", 6) : std::string(6, '\0'));
  }
}

TEST_F(ZendoStatistics, WeighsTheFeaturesOfAMessage) {
  // Stands before the context because the callback refers to it, and locals are destroyed in
  // reverse order.
  int places = 0;
  Kit kit = make(1, [&](zendo_context* context) {
    zendo_set_userdata_size(context, 1);
    zendo_set_msg_table_size(context, 1);
    zendo_set_weight_callback(context,
                              [&](scanninfo*, void*, const zendo_message_feature& feature, unsigned& weight) {
                                places += feature.count == 0;
                                if (feature.text == "worse") return 99;
                                if (feature.text == "bad") return int{ZENDO_ALTERNATIVE};
                                if (feature.text == "first") weight = feature.highest;
                                // Places without a text have a count of 0 and are no features, so
                                // there is nothing to write for them.
                                if (feature.count > 0)
                                  feature.user_data[0] = static_cast<char>('0' + feature.count);
                                return int{ZENDO_OK};
                              });
  });
  std::string mail = "\nfirst bad first\n";
  for (int i = 0; i < 3000; ++i) mail += "http://example.com/" + std::to_string(i) + "\n";
  EXPECT_EQ(zendo_process_message(kit.get(), nullptr, mail, {}), ZENDO_OK);
  EXPECT_EQ(places, 3);  // the start and the end of the body, the end of the message
  // The main table has room for far more; it is the message's table of one unit that limits this.
  // The highest weight keeps "first" among the 3,000 addresses.
  EXPECT_EQ(zendo_stat_record_count(kit.get()), 1024u);
  EXPECT_EQ(count(kit, kWord, "bad"), 0u);
  zendo_stat_record record;
  ASSERT_EQ(zendo_query_feature(kit.get(), kWord, "first", record), ZENDO_OK);
  EXPECT_EQ(record.attributes.user_data, "2");
  EXPECT_EQ(zendo_process_message(kit.get(), nullptr, "\nworse\n", {}), 99);
}

TEST_F(ZendoStatistics, ChecksItsOptions) {
  // Not built with make, because the options are tried before zendo_prepare.
  Kit kit(zendo_init(7), zendo_free);
  EXPECT_EQ(zendo_get_partition_base(kit.get()), 4u);
  EXPECT_EQ(zendo_set_stat_table_size(kit.get(), 131073), ZENDO_BAD_PARAMETER);
  // One more than the 64 units of 1,024 records that the table has by default.
  EXPECT_EQ(zendo_set_max_file_entries(kit.get(), 64 * 1024 + 1), ZENDO_BAD_PARAMETER);
  EXPECT_EQ(zendo_set_local_table_size(kit.get(), 0), ZENDO_OK);
  EXPECT_EQ(zendo_set_local_max_file_entries(kit.get(), 1000), ZENDO_OK);
  EXPECT_EQ(zendo_set_keep_reserve(kit.get(), 65), ZENDO_BAD_PARAMETER);
  EXPECT_EQ(zendo_set_stat_range_count(kit.get(), 5), ZENDO_BAD_PARAMETER);
  EXPECT_EQ(zendo_set_saved_userdata_size(kit.get(), 1), ZENDO_BAD_PARAMETER);
  // The refused size further up has left the default in place.
  EXPECT_EQ(zendo_get_stat_table_size(kit.get()), 64u);

  EXPECT_EQ(zendo_set_keep_reserve(kit.get(), 2), ZENDO_OK);
  EXPECT_EQ(zendo_get_keep_reserve(kit.get()), 2u);
  EXPECT_EQ(zendo_get_local_keep_reserve(kit.get()), 0u);
  EXPECT_EQ(zendo_set_keep_reserve(kit.get(), 0), ZENDO_OK);
  zendo_set_load_options(kit.get(), 7);
  EXPECT_EQ(zendo_get_load_options(kit.get()), 7u);
  // Still 0 before zendo_prepare, meaning that the number of records decides; prepared contexts
  // report the count that was chosen.
  EXPECT_EQ(zendo_get_stat_range_count(kit.get()), 0u);
  EXPECT_GT(zendo_get_stat_range_count(make().get()), 0u);
  EXPECT_GT(zendo_get_msg_range_count(make().get()), 0u);

  // Without a table messages are read, but nothing is counted.
  ASSERT_EQ(zendo_set_stat_table_size(kit.get(), 0), ZENDO_OK);
  ASSERT_EQ(zendo_prepare(kit.get()), ZENDO_OK);
  EXPECT_EQ(zendo_process_message(kit.get(), nullptr, "Subject: x\n\nhello\n", {}), ZENDO_OK);
  EXPECT_EQ(post(kit, ZENDO_WORD, "x"), ZENDO_OK);
  EXPECT_EQ(zendo_stat_record_count(kit.get()), 0u);
}

TEST(ZendoUniqueFile, ReplacesTheXBeforeTheSuffix) {
  TestFolder folder;
  std::string path = folder / "mstatXXXXXXXX.gz";
  // The 3 is the length of the suffix, which stays as it is while the X before it are replaced one
  // for one. The file is created as well, so the name is taken at once.
  ASSERT_TRUE(zendo_mktemps(path, 3));
  EXPECT_TRUE(path.starts_with(folder / "mstat") && path.ends_with(".gz"));
  EXPECT_EQ(path.size(), (folder / "mstatXXXXXXXX.gz").size());
  EXPECT_TRUE(platform::fileStatus(path));
  std::string noPlace = folder / "mstat";
  // Without any X there is no place for a unique part, and the call fails.
  EXPECT_FALSE(zendo_mktemps(noPlace, 0));
  std::string newFolder = folder / "dXXXXXX";
  EXPECT_TRUE(zendo_mkdtemp(newFolder));
  EXPECT_TRUE(platform::fileStatus(newFolder)->folder);
}

}  // namespace
}  // namespace Quellex
