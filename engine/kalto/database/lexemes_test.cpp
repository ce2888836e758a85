/*
 * Builds small databases in a temporary folder and checks them from several sides: the exact
 * bytes, lookups, overlapping phrases, exports, failed builds, old layouts and damage. Most tests
 * go through the fixture, which builds from text lines and exports back to text, so that a round
 * trip can be compared as plain strings. A few call the kit below directly, for data that holds no
 * trust class or for a single kind of file.
 */
#include "engine/kalto/database/lexemes.h"

#include <gmock/gmock.h>

#include <iostream>
#include <sstream>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

using testing::ElementsAre;

// The temporary files go into the same folder as the database, so a test that lists the folder
// also sees whatever a build leaves behind.
class Database : public testing::Test {
 protected:
  int build(const std::string& lines) {
    std::istringstream text(lines);
    return lexemes_create_database_from_stream(text, folder.path(),
                                               {.temporary = folder.path(), .sort_memory = 1});
  }
  // The word "failed" stands for an export that returned an error, whether the folder did not open
  // or a record was bad.
  std::string exported(int kinds = LEX_ALL) {
    std::ostringstream text;
    return lexemes_export_database(folder.path(), kinds, text) == 0 ? text.str() : "failed";
  }
  // The file must exist, as the result is dereferenced unchecked. Each byte gives two digits, so
  // offsets into this text are doubled.
  std::string hexOf(const char* file) { return hexFromBytes(*readFile(folder / file)); }
  void write(const char* file, std::string_view hex) {
    ASSERT_TRUE(writeStringToFile(*bytesFromHex(hex), folder / file));
  }
  std::vector<std::string> files() { return *platform::listFolder(folder.path()); }

  // Answers with the trust class as text when the token is found, else with the number returned,
  // "0" or "-1". Each call has a search of its own, so no open phrase carries over.
  static std::string lookUp(const lex_storage& storage, int type, std::string_view token) {
    lex_search search(storage);
    lexemes_match match;
    const int found = lexemes_lookup(search, type, token, match);
    return found > 0 ? zendo_format_trust_class(match.record) : std::to_string(found);
  }

  // For each phrase: the word that completed it, its score, its words, how many of them no earlier phrase
  // has, and how many phrases lie within it.
  std::vector<std::string> phrasesIn(std::string_view text, uint8_t options = 0) {
    const auto storage = lexemes_storage_open(folder.path());
    lex_search search(*storage);
    lexemes_set_phrase_options(search, options);
    std::vector<std::string> found;
    for (const std::string_view word : split_phrase(text)) {
      lexemes_match match;
      EXPECT_GE(lexemes_search_token(search, ZENDO_WORD, word, match), 0);
      // Empties the queue of phrases before the next word, as lexemes_search_token fails while one
      // waits. The word's own record is overwritten, since only the phrases matter here.
      for (phr_result phrase; lexemes_next_phrase(search, match.record, phrase) > 0;) {
        found.push_back(std::string(word) + formatString(" %d: %zu %zu %zu", match.record[3],
                                                         phrase.word_count, phrase.uncovered.size(),
                                                         phrase.coherency.size()));
      }
    }
    return found;
  }

  TestFolder folder;
};

TEST_F(Database, FilesHoldExactlyTheseBytes) {
  // The word b is a lexeme and also starts the phrase, while c is known from the phrase alone and
  // so gets its record behind the version.
  ASSERT_EQ(build("b c,HAM,0,0,1\nb,SPAM,01,02,85\n10.1.2.3/8,SPAM,0,0,2\n"), 0);
  // Only the beginning is compared, because the hash tables of the cdb format follow the records.
  // The record of b takes 21 bytes and that of the version 8 + 4 + 4 = 16, which puts c at 2048 +
  // 21 + 16 = 2085, or 0x825, the number that the index holds for it.
  EXPECT_THAT(hexOf("cdb").substr(2 * LEX_FIRST_RECORD), testing::StartsWith("010000000c000000"
                                                                             "62"
                                                                             "700000002c"
                                                                             "00004002010285"
                                                                             "0400000004000000"
                                                                             "00000000"
                                                                             "03010000"
                                                                             "0100000001000000"
                                                                             "63"
                                                                             "20"));
  // Cuts 8 digits, the 4 bytes from byte 28 on, which differ from build to build.
  EXPECT_EQ(hexOf("phi").erase(56, 8),  // without its time
            "6936f7ad22f2167151b92a99340ffa92"
            "03010000"
            "03010000"
            "00000001"
            "00000001"
            "00000002"
            "00000042"
            "00000800"
            "00"
            "0001"
            "00000037"
            "00000825"
            "40"
            "0000"
            "00000000"
            "07"
            "00004001000001");
  EXPECT_EQ(hexOf("ips"),
            "ffffcead"
            "03010000"
            "00000001"
            "0000000c"
            "0a010203"
            "0affffff"
            "00000004"
            "00000000"
            "0700004002000002");
}

TEST_F(Database, LooksUpByKind) {
  // Carriage returns, an empty line and a remark behind the data must not end the reading.
  ASSERT_EQ(build("word,SPAM,01,02,85\r\n\r\n  indented,HAM,0,0,1\ncheap  pills,SPAM,0,0,1E\n"
                  "1.2.3.4 - 1.2.3.9,HAM,0,0,2 # near\n255.255.255.0/24,SPAM,0,0,3\n"),
            0);
  const auto storage = lexemes_storage_open(folder.path());
  const struct {
    int type;
    const char *token, *answer;
  } cases[] = {{ZENDO_WORD, "word", "SPAM,01,02,85"},
               {ZENDO_WORD, "indented", "0"},
               {ZENDO_WORD, "  indented", "HAM,00,00,01"},
               {ZENDO_WORD, "pills", "HIT,FF,FF,FF"},
               {ZENDO_IPTEXT, "1.2.3.9 and more", "HAM,00,00,02"},
               {ZENDO_IP, "1.2.3.10", "0"},
               {ZENDO_IPDOMAIN, "255.255.255.255", "SPAM,00,00,03"},
               {ZENDO_IP, "word", "-1"},
               {0x100, "word", "-1"}};
  for (const auto& [type, token, answer] : cases) EXPECT_EQ(lookUp(*storage, type, token), answer) << token;

  lex_search search(*storage);
  zendo_trust_class record;
  // The phrase was built with two blanks and is asked for with a tab: the kind and number of
  // blanks do not matter.
  EXPECT_EQ(lexemes_lookup_phrase(search, "cheap\tpills", record), 1);
  // The scores are hexadecimal, and 1E is 30.
  EXPECT_EQ(record[3], 30);
  // A part of the phrase, a word too many on either side and an empty text are all misses, not
  // failures.
  for (const char* text : {"cheap", "cheap pills word", "word cheap pills", ""}) {
    EXPECT_EQ(lexemes_lookup_phrase(search, text, record), 0) << text;
  }
}

TEST_F(Database, FindsOverlappingPhrases) {
  ASSERT_EQ(build("a b,SPAM,0,0,1\na b c,SPAM,0,0,2\nb c,SPAM,0,0,3\nx x,SPAM,0,0,4\n"), 0);
  // At b, "a b" is complete with two new words. At c, "b c" adds only c, as b was covered before;
  // then "a b c" adds nothing new and has two phrases within it.
  EXPECT_THAT(phrasesIn("a b c"), ElementsAre("b 1: 2 2 0", "c 3: 2 1 0", "c 2: 3 0 2"));
  // Now "a b" is not reported, since "a b c" goes on from it. Its words therefore count as new for
  // the phrases that follow.
  EXPECT_THAT(phrasesIn("a b c", PHR_ONLY_LONGEST), ElementsAre("c 3: 2 2 0", "c 2: 3 1 1"));
  // The unknown word breaks the phrase that a had opened, and what follows it makes none.
  EXPECT_THAT(phrasesIn("a unknown b a c"), ElementsAre());
  std::string endless;
  // Each x but the first completes a phrase with the one before it, so 300 words give 299.
  for (int i = 0; i < 300; ++i) endless += "x ";
  EXPECT_EQ(phrasesIn(endless).size(), 299u);

  const auto storage = lexemes_storage_open(folder.path());
  lex_search search(*storage);
  lexemes_match match;
  // A known word that completes nothing counts 1; b then counts 2, itself and "a b".
  EXPECT_EQ(lexemes_search_token(search, ZENDO_WORD, "a", match), 1);
  EXPECT_EQ(lexemes_search_token(search, ZENDO_WORD, "b", match), 2);
  EXPECT_EQ(lexemes_search_token(search, ZENDO_WORD, "c", match), -1) << "a phrase waits";
}

TEST_F(Database, ThePhraseIndexOpensByItself) {
  ASSERT_EQ(build("cheap pills,SPAM,0,0,1E\nword,HAM,0,0,1\n"), 0);
  const auto index = phr_storage_init_dir(folder.path());
  ASSERT_TRUE(index);
  phr_search_ctx search{*index};
  lex_record word;
  // Unlike lexemes_search_token, this count leaves out the word itself: 0 for a word that only
  // opens a phrase, 1 once it is complete.
  EXPECT_EQ(phr_search_feed(search, "cheap", word), 0);
  EXPECT_EQ(phr_search_feed(search, "pills", word), 1);

  EXPECT_FALSE(phr_storage_init_dir(folder / "missing"));
  // The index is of no use without the lexeme file, nor the other way round, so either one missing
  // makes the opening fail.
  EXPECT_FALSE(phr_storage_init(folder / "phi", folder / "missing"));
  EXPECT_FALSE(phr_storage_init(folder / "missing", folder / "cdb"));
}

TEST_F(Database, JoinsAndSplitsRanges) {
  const std::pair<const char*, const char*> cases[] = {
      {"9.255.255.0-10.0.0.255,x", "9.255.255.0-10.0.0.255,x"},
      {"0.0.0.0/0,x", "0.0.0.0-255.255.255.255,x"},
      {"1.0.0.0-1.0.0.9,x|1.0.0.10-1.0.0.19,x", "1.0.0.0-1.0.0.9,x|1.0.0.10-1.0.0.19,x"},
      {"2.0.0.0/8,x|1.0.0.0/8,x|3.0.0.0/32,y", "1.0.0.0-2.255.255.255,x|3.0.0.0-3.0.0.0,y"},
      {"1.0.0.0-1.0.0.9,x|1.0.0.5-1.0.0.19,x|1.0.0.7,x", "1.0.0.0-1.0.0.19,x"},
      {"5.6.7.8 - 5.6.7.1,x|300.1.1.1,x|1.1.1.1/33,x|1.1.1.1,x", "1.1.1.1-1.1.1.1,x"},
  };
  const auto linesOf = [](std::string_view text) {
    std::string lines;
    for (const std::string& line : splitString(text, "|")) {
      lines += line.substr(0, line.size() - 1) + (line.back() == 'x' ? "HAM" : "SPAM") + ",00,00,00\n";
    }
    return lines;
  };
  for (const auto& [given, stored] : cases) {
    ASSERT_EQ(build(linesOf(given)), 0) << given;
    // The export writes ranges in ascending order as first and last address, even for a single
    // one, so the expected text must have that form.
    EXPECT_EQ(exported(), linesOf(stored));
  }
}

TEST_F(Database, SkipsBadLinesAndEndsAtAnOddOne) {
  std::string longest;
  // A phrase of 64 words, which is still accepted; one more word makes it too long.
  for (int i = 0; i < 64; ++i) longest += i ? " w" : "w";
  const std::string kept = "one,HAM,00,00,00\n" + longest + ",HAM,00,00,00\n";
  // The key of 1025 bytes, the data that cannot be parsed and the phrase of 65 words are each
  // skipped. The line with nothing but a blank ends the reading, so "late" is never seen, and yet
  // the build succeeds with what came before.
  ASSERT_EQ(build(std::string(1025, 'k') + ",HAM,0,0,0\nbad,data\n" + longest + " w,HAM,0,0,0\n" + kept +
                  " \nlate,HAM,0,0,0\n"),
            0);
  EXPECT_EQ(exported(), kept);
}

TEST_F(Database, AFailedBuildLeavesTheOldOneAndAGoodOneNothingOfIt) {
  const std::string old = "word,HAM,00,00,01\ntwo words,HAM,00,00,02\n1.1.1.1-1.1.1.1,HAM,00,00,03\n";
  ASSERT_EQ(build(old), 0);
  // Opened before the later builds and kept to the end, to show that a reader goes on with the
  // files it opened.
  const auto reader = lexemes_storage_open(folder.path());
  // One failure for each kind: a lexeme given twice, a phrase given twice that differs only in its
  // blanks, and an address with other data than the range around it.
  for (const char* lines : {"a,HAM,0,0,0\nb,HAM,0,0,0\na,HAM,0,0,0\n", "a b,HAM,0,0,0\n a\tb,SPAM,0,0,0\n",
                            "a,HAM,0,0,0\n1.0.0.0/8,HAM,0,0,0\n1.2.3.4,SPAM,0,0,0\n"}) {
    EXPECT_EQ(build(lines), -1) << lines;
    EXPECT_EQ(exported(), old);
    // Nothing else may be there, neither half-written files nor temporary ones.
    EXPECT_THAT(files(), ElementsAre("cdb", "ips", "phi"));
  }
  // Without phrases and ranges their old files must go, or they would be opened together with the
  // new lexemes.
  ASSERT_EQ(build("other,HAM,0,0,0\n"), 0);
  EXPECT_THAT(files(), ElementsAre("cdb"));
  ASSERT_EQ(build(""), 0);
  // An import without records succeeds and removes all three files, after which there is no
  // database to open.
  EXPECT_THAT(files(), ElementsAre());
  EXPECT_FALSE(lexemes_storage_open(folder.path()));
  // The files are gone from the folder, but the reader still answers from the first build.
  EXPECT_EQ(lookUp(*reader, ZENDO_WORD, "word"), "HAM,00,00,01");
}

TEST_F(Database, BeyondTheSortMemoryExportAndImportGiveTheSame) {
  std::string lines;
  // 7919 shares no factor with 100,000, so every number below it comes exactly once, but out of
  // order. The largest product is about 792 million and fits into an int.
  for (int i = 0; i < 100'000; ++i) lines += formatString("w%d,SPAM,0,0,%x\n", i * 7919 % 100'000, i % 128);
  // The running number in the second word keeps all phrases distinct, though their first words
  // repeat.
  for (int i = 0; i < 40'000; ++i) lines += formatString("w%d p%d q,HAM,0,0,1\n", i % 999, i);
  ASSERT_EQ(build(lines), 0);
  const std::string first = exported(), lexemeFile = hexOf("cdb");
  EXPECT_EQ(std::ranges::count(first, '\n'), 140'000);
  // Built from its own export, the database must come out the same. Only the lexeme file is
  // compared by bytes, as the index carries its time.
  ASSERT_EQ(build(first), 0);
  EXPECT_TRUE(exported() == first);
  EXPECT_TRUE(hexOf("cdb") == lexemeFile);
  // w5 is among the keys already, far from the end, so only the sorted check over all keys can
  // notice it.
  EXPECT_EQ(build(lines + "w5,HAM,0,0,0\n"), -1);
}

TEST_F(Database, KeepsDataOfAnyFormUnderAName) {
  const auto import = lex_import_init_dir(folder.path(), {.name = "a"});
  const std::string large(300, 'd');
  ASSERT_EQ(lex_import_add(*import, LEX_ALL, "two words", large), LEX_OK);
  // This single word is no phrase, so it goes on to the lexemes. Its data has no trust class,
  // which later makes the lookup return 0 although the word is there.
  ASSERT_EQ(lex_import_add(*import, LEX_ALL, "words", *bytesFromHex("00002007")), LEX_OK);
  // Holds a trust class and something more, so reading it takes the slow way through the unpacker.
  ASSERT_EQ(lex_import_add(*import, LEX_ALL, "both", *bytesFromHex("0000600201028507")), LEX_OK);
  // With lexemes not permitted no kind is left for a single word. The import stays usable after
  // the refusal.
  EXPECT_EQ(lex_import_add(*import, LEX_IP | LEX_PHRASE, "word", "d"), LEX_INVALID);
  ASSERT_EQ(lex_import_create_db(*import), LEX_OK);

  // Two names are equal, so each gets its extension. No ranges exist under b, and the database
  // opens without them.
  const auto storage = lexemes_storage_open(folder.path(), {"a", "a", "b"});
  EXPECT_EQ(lookUp(*storage, ZENDO_WORD, "both"), "SPAM,01,02,85");
  EXPECT_EQ(lookUp(*storage, ZENDO_WORD, "words"), "0") << "it has no trust class";
  lex_search search(*storage);
  phr_result phrase;
  // Asks the kit itself, which hands out the data as it stands; these 300 bytes are no trust
  // class.
  ASSERT_EQ(lex_search_phrase_text(search, "two words", phrase), 1);
  EXPECT_EQ(phrase.data, large);
}

TEST_F(Database, ReadsLinesOfAnyDataFromSeveralSourcesAndPrintsThem) {
  // Copies first and compares afterwards, so "bad" fails as a conversion in both directions.
  const auto copy = [](std::string_view from, std::string& to) { return (to = from) != "bad"; };
  const auto import = lex_import_init_dir(folder.path(), {.name = "a"});
  // Each source has one line that does not fit its kind, "alone" for phrases and "word" for
  // ranges. These are skipped, and both scans return LEX_OK.
  std::istringstream phrases("alone,x\ntwo words,b\n"), ranges("1.0.0.0/8,c\nword,x\n");
  EXPECT_EQ(lex_import_scan_line(*import, "word,a\n", copy, 7), LEX_OK);
  // 5 bytes of key and comma with 6141 of data make 6146, one more than a line may have.
  EXPECT_EQ(lex_import_scan_line(*import, "long," + std::string(6141, 'x'), copy, 8), LEX_FAILED);
  // Adding takes the data without converting it, so "bad" gets into the database; the export
  // cannot convert it and leaves the record out, still returning LEX_OK.
  EXPECT_EQ(lex_import_add(*import, LEX_ALL, "unprintable", "bad"), LEX_OK);
  EXPECT_EQ(phr_import_scan_file(import->phrases, phrases, copy), LEX_OK);
  EXPECT_EQ(ip_import_scan_file(import->ranges, ranges, copy), LEX_OK);
  ASSERT_EQ(lex_import_create_db(*import), LEX_OK);

  const auto storage = lexemes_storage_open_name(folder.path(), "a");
  std::ostringstream whole, apart, closed;
  EXPECT_EQ(lex_storage_export(*storage, LEX_ALL, whole, copy), LEX_OK);
  EXPECT_EQ(phr_storage_export(*storage->phrases, apart, copy), LEX_OK);
  EXPECT_EQ(ip_storage_export(*storage->ranges, apart, copy), LEX_OK);
  EXPECT_EQ(apart.str(), "two words,b\n1.0.0.0-1.255.255.255,c\n");
  // The whole export is the lexemes, then the phrases, then the ranges, just as the single exports
  // would give them one after another.
  EXPECT_EQ(whole.str(), "word,a\n" + apart.str());
  // A stream that is already broken stands in for a full disk or a closed pipe.
  closed.setstate(std::ios::badbit);
  EXPECT_EQ(lex_storage_export(*storage, LEX_ALL, closed, copy), LEX_FILE_ERROR);
}

TEST_F(Database, OnlyAByteOrderMarkInFrontOfTheTextBelongsToNoKey) {
  const std::string mark = "\xEF\xBB\xBF", line = "word,HAM,00,00,01\n";
  ASSERT_EQ(build(mark + line), 0);
  EXPECT_EQ(exported(), line);
  // Of two marks in front the build drops the first and keeps the second in the key. The export
  // must put one in front again, or the next import would take the key's own mark away. A mark at
  // the start of a later line is part of that key.
  for (const std::string& text : {mark + mark + line, line + mark + line, mark + mark + "two " + line}) {
    ASSERT_EQ(build(text), 0);
    EXPECT_EQ(exported(), text);
  }
}

TEST_F(Database, IsBuiltFromTheStandardInput) {
  std::stringbuf input("word,HAM,00,00,01\n");
  std::streambuf* const before = std::cin.rdbuf(&input);
  EXPECT_EQ(lexemes_create_database_from_stdin(folder.path()), 0);
  // The old buffer must be back before the local one goes out of scope, or later reads from
  // std::cin would use a dead object.
  std::cin.rdbuf(before);
  EXPECT_EQ(exported(), input.str());
}

TEST_F(Database, ReadsTheOldLayouts) {
  {
    // The block ends the life of the replacement before the folder is read.
    platform::FileReplacement file(folder / "cdb");
    cdb_make maker;
    cdb_make_start(&maker, file.descriptor());
    // The sizes are given as numbers because the values contain zero bytes.
    cdb_make_add(&maker, "a", 1, "\x01\0\0\x01\x07\0\0\0\x28\0\0\0", 12);
    cdb_make_add(&maker, "b", 1, "\x01\0\0\x02\x09\0\0\0", 8);
    ASSERT_TRUE(cdb_make_finish(&maker) == 0 && file.commit());
  }
  write("phi",
        "6936f7ad22f2167151b92a99340ffa92"
        "03010000"
        "02000000"
        "010000000000000001000000"
        "40000000"
        "07000000"
        "0100"
        "0000"
        "34000000"
        "09000000"
        "0000"
        "0080"
        "02000003");
  write("ips",
        "01000000"
        "00030201"
        "ff030201"
        "02000004");
  // Old values hold the record without packing, and the export must give the same kind of text as
  // for a new database.
  EXPECT_EQ(exported(),
            "a,HAM,00,00,01\nb,HAM,00,00,02\na b,SPAM,00,00,03\n1.2.3.0-1.2.3.255,SPAM,00,00,04\n");
  // The third figure is 0 here, while a new index gives 2 for the first phrase of a text: the old
  // one does not tell which words are new.
  EXPECT_THAT(phrasesIn("b a b"), ElementsAre("b 3: 2 0 0"));
  EXPECT_EQ(lookUp(*lexemes_storage_open(folder.path()), ZENDO_IP, "1.2.3.4"), "SPAM,00,00,04");

  write("ips", "ffffcead030100000000000000000000");
  EXPECT_FALSE(lexemes_storage_open(folder.path())) << "old and new files together";
}

TEST_F(Database, RefusesDamagedFiles) {
  // Each case overwrites a few bytes at one offset. Where opens is false the damage shows when the
  // files are opened; otherwise it is met only while reading, and then the export must fail
  // without looping or running past the end. In the last case the sizes add up to 8 + 0xFFFFFFF8 +
  // 0, which is 0 in 32 bits, so the next record would be the same one again.
  const struct {
    const char* file;
    size_t at;
    const char* hex;
    bool opens;
  } cases[] = {
      {"phi", 3, "00", false},                  // signature
      {"phi", 40, "00010000", false},           // data area
      {"phi", 51, "0000002c", true},            // a node is its own child
      {"phi", 49, "ffff", true},                // number of children
      {"phi", 62, "fffffff0", true},            // place of the data
      {"ips", 8, "10000000", false},            // number of ranges
      {"ips", 24, "0000ffff", true},            // place of the data
      {"cdb", 2052, "ffffff7f", true},          // length of a value
      {"cdb", 2048, "f8ffffff00000000", true},  // a record is followed by itself
  };
  for (const auto& [file, at, hex, opens] : cases) {
    // Built anew each time, so that one case's damage does not reach the next.
    ASSERT_EQ(build("b c,HAM,0,0,1\nb,SPAM,01,02,85\n10.1.2.3/8,SPAM,0,0,2\n"), 0);
    // Replaces as many digits as it removes, so the file keeps its length and only the content is
    // wrong.
    write(file, hexOf(file).replace(2 * at, std::string_view(hex).size(), hex));
    EXPECT_EQ(lexemes_storage_open(folder.path()) != nullptr, opens) << file << at;
    EXPECT_EQ(exported(), "failed") << file << at;
  }
}

}  // namespace
}  // namespace Quellex
