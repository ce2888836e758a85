/*
 * Feeds RequestReader in pieces of several sizes and checks when it is complete, what it keeps of
 * long mails and how large it grows. RequestView then has to tell the mail from the parameters
 * around it.
 */
#include "apps/qxserve/request_reader.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

// A request whose mail has this length, with a parameter on each side.
std::string requestWithMail(size_t length) {
  return "<qx_engine><qx_function>f</qx_function><qx_msg>" + std::string(length, 'm') +
         "</qx_msg><qx_offset>5</qx_offset></qx_engine>";
}

TEST(RequestReader, IsCompleteWithTheByteThatEndsIt) {
  const std::string text = requestWithMail(10);
  // Pieces of 7 bytes are shorter than the end tag, so it has to be found across several of them.
  for (const size_t chunk : {size_t{1}, size_t{7}, text.size()}) {
    RequestReader reader;
    for (size_t at = 0; at < text.size(); at += chunk) {
      EXPECT_EQ(reader.add(std::string_view(text).substr(at, chunk)), at + chunk >= text.size());
    }
    EXPECT_EQ(reader.text(), text);
  }
}

TEST(RequestReader, KeepsWhatTheEngineUsesOfAnyMail) {
  for (const size_t length : {102'400, 200'000, 300'000, 5'000'000}) {
    const std::string text = requestWithMail(length);
    for (const size_t chunk : {997, 65'536}) {
      RequestReader reader;
      bool complete = false;
      for (size_t at = 0; at < text.size(); at += chunk) {
        complete = reader.add(std::string_view(text).substr(at, chunk));
        // The reader cuts once it holds more than 102,447 + 131,072 = 233,519 bytes, 47 of them in
        // front of the mail. A piece of 65,536 on top of that makes 299,055 at most.
        ASSERT_LT(reader.text().size(), 310'000u);
      }
      EXPECT_TRUE(complete);
      const RequestView view(reader.text());
      EXPECT_GE(view.mail().size(), 102'400u);
      EXPECT_EQ(view.value("qx_function"), "f");
      EXPECT_EQ(view.value("qx_offset"), "5");
    }
  }
}

TEST(RequestReader, StaysSmallWhenARequestNeverEnds) {
  RequestReader reader;
  // The end tag is not put together from parts that were never next to each other.
  const std::string bytes = "engine>" + std::string(1000, 'x') + "</qx_";
  for (int i = 0; i < 5'000; ++i) {
    // The blank parts the beginning of the tag in one round from its end in the next, so the tag
    // could arise only where bytes were dropped.
    ASSERT_FALSE(reader.add(bytes + " "));
    ASSERT_LT(reader.text().size(), 310'000u);
  }
}

TEST(RequestView, FindsParametersOnlyOutsideTheMail) {
  struct Case {
    std::string text, mail, a;
  };
  // The first end tag closes the mail and the last one opens what is behind it. So in the third
  // case the 2 between them belongs to neither, and a is 3. An element that starts before the mail
  // and ends behind it isn't put together.
  const Case cases[] = {
      {"<a>1</a><qx_msg>x<a>2</a></qx_msg><a>3</a>", "x<a>2</a>", "1"},
      {"<qx_msg>x<a>2</a></qx_msg><a>3</a>", "x<a>2</a>", "3"},
      {"<qx_msg>x</qx_msg><a>2</a></qx_msg><a>3</a>", "x", "3"},
      {"<qx_msg>x<a>2</a></qx_msg>", "x<a>2</a>", ""},
      {"<qx_msg>x<a>2</a>", "", ""},
      {"<a>1<qx_msg>x</qx_msg></a>", "x", ""},
      {"<a>1", "", ""},
      {"POST / HTTP/1.1\r\n\r\n<a>1</a><qx_msg>x</qx_msg>", "", ""},
      {"x-y / HTTP/1.1\r\n\r\n<a>1</a><qx_msg>x</qx_msg>", "", ""},
      {"OPTIONS * HTTP/1.1\r\n\r\n<a>1</a><qx_msg>x</qx_msg>", "", ""},
      {"\x16\3\1\2<a>1</a><qx_msg>x</qx_msg>", "", ""},
      {"GET <a>1</a><qx_msg>x</qx_msg>", "x", "1"},
      {"POST", "", ""},
      {"", "", ""},
  };
  for (const Case& c : cases) {
    const RequestView view(c.text);
    EXPECT_EQ(view.mail(), c.mail) << c.text;
    EXPECT_EQ(view.value("a"), c.a) << c.text;
  }
}

}  // namespace
}  // namespace Quellex
