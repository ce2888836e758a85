/*
 * Reads short HTML pages and compares the text, links, charsets and reports that come out with
 * what is expected, both for the strict reading and for the one that follows browsers. Page sets a
 * page up as the body of a mail part, hands it to the decoder in pieces, drives the scanner token
 * by token and writes text and events into one string. Many pages go in whole and again in pieces
 * of a few bytes, as no result may depend on where the input is cut. The last tests use the output
 * buffer and the entity lookup without a scanner.
 */
#include "engine/zendo/html/html_scanner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/zendo/html/html_output.h"
#include "engine/zendo/html/test_reader.h"
#include "engine/zendo/mime/content_kind.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/disguised_words.h"

namespace Quellex {
namespace {

// Drives the scanner and listens to it at once: it hands itself to both the decoder and the
// scanner as their client. The scanner holds a reference to its client, so a Page has to stay
// where it was built for as long as its scanner is used.
class Page : public zendo_text_client {
 public:
  explicit Page(bool asBrowsers = true) : scanner(html_scanner_new(charsets, *this, asBrowsers)) {}

  int registeredDomain(std::string_view host, size_t& offset) override {
    offset = 0;
    return host.ends_with(".invalid") ? 5 : 0;
  }
  int htmlTag(int tag, std::string_view name, size_t, bool endTag) override {
    // Builds one entry for each report, such as "a:1 " for a tag and "/a:1 " for its end. The name
    // is added as it comes in, so a test also sees whether its capitals were kept.
    tags += (endTag ? "/" : "") + std::string(name) + ":" + std::to_string(tag) + " ";
    // Any result but 0 refuses the tag. The 99 comes back from html_next_token and ends the
    // reading. Until a test sets refusedTag it is empty and refuses no tag that has a name.
    return name == refusedTag ? 99 : 0;
  }
  // Adds up over all reads of this Page, since read() doesn't set it back. A test that wants the
  // count of one page has to clear it first.
  void hiddenText(size_t letters) override { hidden += letters; }
  int htmlAttribute(int attribute, std::string_view name) override {
    tags += std::string(name) + "=" + std::to_string(attribute) + " ";
    return 0;
  }

  // The text, with its line feeds as "\n", a "|" where a word is cut, and the
  // events in brackets.
  std::string read(std::string_view html, std::string_view charset = "utf-8", size_t chunkSize = 1 << 20) {
    // Only the reports of tags and attributes begin afresh with each page. The counter of hidden
    // letters and the refused tag are left as they are.
    tags.clear();
    std::string seen;
    // This one buffer serves the header line and then every piece of output, so the text of a
    // piece must be copied into seen before the next TextRoom is laid over it.
    char place[4096];
    zendo_decode_start_message(*decoder, {});
    // The header of the message is nothing but this empty line. It is read to its end before the
    // part is pushed, and the bytes of the page are handed over only later, when the scanner asks
    // for them.
    zendo_decode_set_input(*decoder, "\n");
    TextRoom line(place, sizeof place);
    EXPECT_EQ(zendo_decode_next_utf8_chunk(*decoder, line), 0);
    // The charset given here is that of the mail. An empty one stands for a mail that names none,
    // and then the page may name its own.
    zendo_decode_push_part(*decoder, ZENDO_KIND_HTML, 0, charset, {});
    zendo_decode_start_body(*decoder, 1);
    // The scanner reads from the decoder, so the part must be pushed and its body started before
    // this call.
    EXPECT_EQ(html_start(*scanner, *decoder), 0);
    // Ends at the token for the end of the page, or at the first result other than 0. Leaving
    // early still passes through html_stop and zendo_decode_end_message below, so the same Page
    // can read again after a refused tag.
    for (int kind = 0; kind != HTML_TOK_END;) {
      result = html_next_token(*scanner);
      if (result != 0) break;
      int reading = 0;
      // Text that stands before the event is fetched first. A 0 means that there may be more, so a
      // text longer than the buffer takes several turns, and any other value ends it.
      while (reading == 0) {
        TextRoom output(place, sizeof place);
        reading = html_read(*scanner, output);
        seen += output.text();
      }
      // Tells whether the event behind the text ends a word. "<a href='//b.com'>" in the browser
      // reading may leave a word whole, while a strict link shows up as "|[...]".
      if (reading == ZENDO_DECODE_TEXT_BREAK) seen += "|";
      kind = html_token_kind(*scanner);
      // The text of a token is taken before the token is consumed at the end of the turn.
      if (kind == HTML_TOK_URL || kind == HTML_TOK_CHARSET)
        seen += "[" + std::string(html_token_text(*scanner)) + "]";
      // Hands over the next piece. With a chunkSize of 3, "a<p>b" comes as "a<p" and ">b". Once
      // html is used up the piece is empty, and the loop goes on until the end token comes.
      if (kind == HTML_TOK_MORE) {
        zendo_decode_set_input(*decoder, html.substr(0, chunkSize));
        // The smaller of both sizes is needed because remove_prefix must not go beyond the end of
        // a view, and the last piece is often shorter than chunkSize.
        html.remove_prefix(std::min(html.size(), chunkSize));
      }
      html_token_consume(*scanner);
    }
    html_stop(*scanner);
    zendo_decode_end_message(*decoder);
    // These marks are taken out wherever they stand, so the expected texts show only the joined
    // word, as "bold" for "b<b>ol</b>d".
    std::erase(seen, ZENDO_TAG_IN_WORD);
    // Only one blank goes. A page whose text should end with two would still show one.
    if (seen.ends_with(' ')) seen.pop_back();  // the line feed at the end of every body
    return seen;
  }

  // What html_next_token returned last: 0 after a page that was read to its end, else the reason
  // why reading stopped.
  int result = 0;
  size_t hidden = 0;
  std::string tags;
  std::string refusedTag;
  // The order of these three members matters. The decoder and the scanner are made with the
  // charsets and must not outlive them, and members are built from first to last and destroyed
  // from last to first.
  zendo_charsets charsets;
  zendo_decoder_ptr decoder = zendo_decode_init(charsets, *this);
  html_scanner_ptr scanner;
};

struct Case {
  std::string html;
  std::string expected;
};

// Pages for the strict reading. Some differ on purpose from the browser cases further down: "I <3
// you" loses its "<3" here and keeps it there, and of "<table>x<tr>y<td>z" only the z in the cell
// is shown.
const Case kCases[] = {
    {"b<b>ol</b>d", "bold"},
    {"a<p>b", "a\nb"},
    {"a  \n b\t&#32; c", "a b c"},
    {"<html><head><title>x</title></head><body>y</body></html>z", "\nx\ny\nz"},
    // What no one sees
    {"a<script>if (a<b) '<p>x</p>';</script>b", "ab"},
    {"a<style><!-- p {x} --></style>b", "ab"},
    {"a<select>x<option>y</select>b", "a\nyb"},
    {"<table>x<tr>y<td>z</td></tr></table>", "\nz\n"},
    {"a<!-- b -- > <a href=http://x.com/>c</a> <table> -->d", "a|[http://x.com/]d"},
    {"a<!-->b<!--->c<!-- x --!>d<!-- x -->e", "abcde"},
    {"a<!-- b < c -->d<!-- <b -->e<!-- <a title=\"> --><i title=\"x\">f", "adef"},
    {"a<!-- <img alt=b> -->c<script>x='<img alt=\"y\">'</script>d", "acd"},
    {"a<script><!-- \"<a href='</script>b<style><!-- </style>c", "abc"},
    {"<!DOCTYPE html PUBLIC \"-//W3C//DTD\">a<![if !x]>b<?xml:namespace prefix = o />c", "abc"},
    // Character references
    {"&#65;&#x42;&amp;&lt;&eacute;&nosuch;&copy &;", "AB&<é&copy &;"},
    {"&#0;&#99999999999;a", "a"},
    // Links
    {"<a href='HTTP://ExAmple.COM/a//b'>x</a>", "|[HTTP://example.com/a/b]x"},
    {"<a href = \"http://x.com/?a&amp;b\nc\">x", "|[http://x.com/?a&bc]x"},
    {"x<img src=http://x.com/i.gif alt='Buy &quot;now&quot;'>y", "x|[http://x.com/i.gif] Buy \"now\" y"},
    {"<img alt=Buy now>!", " Buy !"},
    {"<a href=\"a>b\" title='>'>x", "|[a]x"},
    {"<a href=''>x<a href>y", "xy"},
    // Tags and what only looks like one
    {"a <= b", "a = b"},
    {"a < word < b c", "a word c"},
    {"a</<b c=\">b</b></!<b c=\">c</b>", "abc"},
    {"a <x-y> b", "a x-y> b"},
    {"I <3 you <b>so</b>", "I you so"},
    {"<td nowrap>a<input checked>b<hr noshade size=1/>c", "\nab\nc"},
    {"a</p/>b", "a\nb"},
    {"<a notrack \"\" href=http://x.com/>x</a/ >", "|[http://x.com/]x"},
    {"a<br/>b<BR>c", "a\nb\nc"},
    // Pages with parts in the wrong order
    {"a</head>b</html>c<body>d<body>e</body>f</body>g", "a\nb\nc\nd\ne\nf\ng"},
    {"<table>a</i>b", "\nb"},
    {"a<frameset>b", "a\nb"},
    {"<frameset>a", "\n"},
    {"a<", "a"},
    {"a<a href=\"x", "a|[x]"},
    // Charsets of the page
    {"<meta http-equiv=content-type content='text/html; charset=koi8-r'>\xd0\x9f", "|[KOI8-R]\nП"},
};

// One Page reads all the cases in a row, so anything that a page leaves behind in the scanner,
// such as an open script or comment, would spoil the next one.
TEST(HtmlScanner, ShowsWhatAPersonSees) {
  Page page(false);
  for (const Case& item : kCases) {
    SCOPED_TRACE(item.html);
    EXPECT_EQ(page.read(item.html), item.expected);
    // Byte by byte, every tag, reference, quoted value and character of several bytes is cut at
    // each possible place. Pieces of three bytes also bring cuts with some markup on either side.
    EXPECT_EQ(page.read(item.html, "utf-8", 1), item.expected);
    EXPECT_EQ(page.read(item.html, "utf-8", 3), item.expected);
  }
}

// Pages, and what Chromium shows of them. An "x" stands for text that it hides, or shows only sometimes.
const Case kBrowserCases[] = {
    // Everywhere text is seen
    {"<table>one<tr>two<td>big</table><form>red<fieldset>car</fieldset></form><object>s</object>",
     "one\ntwo\nbig\nred\ncar\ns"},
    {"<title>x</title>a<iframe>x</iframe>b</i>c<div/>d", "abc\nd"},
    {"a<xyz>b</xyz>c<x-y>d<wbr>e<section>f", "abcde\nf"},
    {"a<br><frameset>b", "a\nb"},
    // What begins a tag, and what ends it
    {"a< style>b< !--c<\ntitle>d", "a< style>b< !--c< title>d"},
    {"I <3 you <b>so</b> a <= b <", "I <3 you so a <= b <"},
    {"a</ style>b</1 <!-->c</>d<? <!-->e<!>f", "abcdef"},
    {"a<z foo a=\"<!--\">b<z-y '<!-->c<b/a='<!--'/>d<b a = <!-- >e<b =a=\">\" x>f", "abcdef"},
    {"a<b\fstyle='display:none'>x</b>b<a foo", "ab"},
    // Text alone
    {"<title><!--</title>a<style><!--</style>b<noframes><!--</noframes>c<iframe></iframex </iframe >d",
     "abcd"},
    {"<textarea><!--</textarea>a<xmp><b>b</xmp>c", "<!--a\n<b>b\nc"},
    {"<script><!-- <script></script>x</script>a<script><!--> <script></script>b", "ab"},
    {"<script><!-- <script></script x='......'>x</script>a<script><!--x--><script></script>b", "ab"},
    {"<svg><style><p>a</svg><svg><![CDATA[<!--]]><p>b", "a<!--\nb"},
    {"<!--a-- >x--!>a<!--x<!-->b<!--x--->c<![CDATA[<!--]]>d", "abcd"},
    // Character references
    {"&#97&#98;&#x63 &#100&#;&amp&nosuch;&copyb", "abc d&#;&&nosuch;©b"},
    {"&#000000000000000000000000000000000000000097;&#x61;&lpar;&#146;&fjlig;", "aa(’fj"},
    // What a style hides
    {"a<div style='display:none'>x<p>x</p></i>x<img alt=x></div>b", "ab"},
    {"a<span hidden>x</span>b<span style=\"font-family:';';DISPLAY : none!important\">x</span>c", "abc"},
    {"<p style='visibility:hidden'>x<b style='visibility:visible'>a</b>x</p>b<i "
     "style='visibility:collapse'>x",
     "a\nb"},
    {"<table><td style='font-size:0px'>x<div style='font-size:13px'>a</div>x<font size=2>b</font></td>c",
     "a\nb\nc"},
    {"<i style='font-size:1pt'>x<table><td>a</table></i>", "a\n"},
    {"<div style='display&#58;none'>x</div>a<div hidden style='color:red'>x", "a"},
    {"<table><tr style='display:none'><td>x<tr><td>a</table>", "a\n"},
    {"<div style='font-size:0'>x<p style='font-size:100%'>x</p>x", ""},
    // What a style only seems to hide
    {"<b style='display:none;display:block'>a</b><b style='display:block!important;display:none'>b</b>",
     "a\nb"},
    {"<b style='/*;display:none;*/'>a</b><b style='x:\";display:none;\"'>b</b>", "ab"},
    {"<b style='' style='display:none'>a</b><b style='font-size:1em'>b</b>", "ab"},
    {"<b style='display:none!x'>a</b><b style='x:[;display:none;]'>b</b><b style='x:)(;display:none'>c</b>",
     "abc"},
    {"<p style='font-size:-1px'>a<p style='font-size:1px;zoom:9'>b<div style='scale:9'><p "
     "style='font-size:1px'>c",
     "a\nb\nc"},
    {"<b style='dis\nplay:none'>a</b><b style='font-size:0x'>b</b><b style='font-size:0;font-size:1em'>c</b>",
     "abc"},
    {"<p style='font-size:1px;font-size-adjust:none'>x<p style='font-size:1px;font-size-adjust:9'>a", "a"},
    {"<p style='font-size:1px'>x<svg viewBox='0 0 9 9'><text style='font-size:1px'>a</text><foreignObject><p "
     "style='font-size:1px'>b</p></foreignObject></svg>x",
     "a\nb\n"},
    // Styles on tags that open no such element there, and elements that the next tag ends
    {"<td style='display:none'>a<tr style='display:none'>b<caption style='display:none'>c", "abc"},
    {"<p style='display:none'>x<p>a<div style='display:none'>x</div>b", "a\nb"},
    {"<p style='display:none'>x<br>x<hr>a<p style='display:none'>x<section>b", "a\nb"},
    {"<li style='display:none'>x<li>a<a style='display:none'>x<a>b<h1 style='display:none'>x<h2>c", "ab\nc"},
    {"<table><div style='display:none'>x<td>a<tbody style='display:none'><td>x<tbody><td>b", "a\nb"},
    {"<table><b><form style='display:none'>a</b><tr><td>b<svg hidden><text>c", "a\nbc"},
    {"<form><form style='display:none'>a<embed style='display:none'>b<svg style='display:none'>x<p>c",
     "ab\nc"},
    {"<b style='display:none'>x<div>x</b>a</div>b", "a\nb"},
    {"<noscript style='display:none'>a<marquee hidden>b</marquee><p>c<img alt=\"x", "ab\nc"},
    {"<title style='display:block'>x</title>a<title style='display:block'>b</title><title "
     "style='color:red'>x",
     "a\nb\n"},
    {"a<iframe style='display:block'>x</iframe><script style='display:inline'>b</script>c", "abc"},
    // Text with a size inside of an element without one
    {"<div style='font-size:0'>x<section style='font-size:16px'>a</section>x<z style='font:9px b'>b</z>x",
     "a\nb"},
    {"<div style='font-size:0'>x<p><b style='font-size:16px'>a</p>b", "a\nb"},
    {"<div style='font-size:0'><div style='font-size:9px'>a<b><div></b></div>b", "a\nb"},
    // What begins a new line: boxes that are shown, and no others
    {"b<template>x</template>u<audio>x</audio>y<area> <param>n</td>o<title>x</title>w", "buy now"},
    {"b<datalist><option>x</datalist>u<ruby><rp>x</rp></ruby>y<col> <dialog>x</dialog>n</li>o</body>w",
     "buy now"},
    {"b<b hidden><p>x</p></b>u<p style='display:none'>x</p>y <div style='display:inline'>n</div>ow",
     "buy now"},
    {"buy<b style='display:block'>now</b>or<dt>never<br style='display:none'>!</p>so<dialog "
     "open>be</dialog>it",
     "buy\nnow\nor\nnever!\nso\nbe\nit"},
    {"<style>z{display:block}</style>b<rp>x</rp>uy", "buy x"},
    {"b<svg><title>x</title></svg>u<z popover>x</z>y<div style='display:inline-block'>er</div>"
     "<div style='display:inline-block;width:9em'>now</div>",
     "buyer\nnow\n"},
    {"b<div style='display:inline-block;margin:9px auto;width:auto'>u</div>y<div "
     "style='display:inline-flex;padding:0 1px'>er</div><div style='display:inline-block;margin:0 "
     ".2em'>now</div>"
     "<div style='display:inline-block;width:calc(50% - 9px)'>so</div>",
     "buyer\nnow\nso\n"},
    {"b<rp style='display:inline'>u</rp>y<datalist style='display:inline'>er</datalist><video "
     "style='display:inline'>x</video>",
     "buyer"},
    // Letters in boxes
    {"<table><tr><td>b<td>u<td>y<tr><td>n<td>o<td>w</table>so", "buy now\nso"},
    {"<p>b</p><p>u</p><p>y</p>, <p>i</p><p>t</p> <p>n</p><p>o</p><p>w</p>", "buy,it now"},
    {"<div>b</div> <div>u</div> <div><a href='//b.com'>y</a></div><br><div>&zwnj;n</div> <div>o</div> <div>w",
     "|[http://b.com/]buy now"},
    {"<p>b<p>u<p>y<p>&nbsp;<p>n<p>o<p>w<p>so", "buy now\nso"},
    {"<p>b<p>u<p>y<p>\xE2\u200B\x82\u200B\xAC", "buy€"},
    {"<p>\xE9s<p>\xE9s<p>\xE9s<p>\xE9s", "\xE9s\n\xE9s\n\xE9s\n\xE9s"},  // two letters in each box
    {"<td>a<p>b<p>c<p>so<p>1<p>2<p>3<p>4", "a\nb\nc\nso\n1\n2\n3\n4"},
    // Values that are shown
    {"a <input value=buy> b <input type=submit value='n&ograve;w'>c<input type=hidden value=x>d <img alt=e>f",
     "a buy b nòw cd e f"},
    {"n<img alt=x>ow", "now x"},
    {"buy\rnow\r\nso", "buy now so"},
    {"<textarea placeholder='<b>buy'></textarea><input value=now placeholder=x><input placeholder=or>",
     " <b>buy now or"},
    {"<select><optgroup label=buy><option label=now></select><area alt=x><p title=x>so", " buy \n now \nso"},
    {"a<img alt=x hidden><input value=x style='display:none'>b<input value=\"x", "ab"},
    {"<style>p:before{color:red;content:'buy! now;' \"\\20or n\\65ver\"}</style><p>a",
     "a buy! now; or never"},
    {"<style>p:before{content:'\\'buy cheap tablets now\\''}</style><p>a", "a 'buy cheap tablets now'"},
    {"<style>p:before{content:'x'}</style><p>a", "a"},
    {"a<style style='display:block'>&p:before{content:'buy cheap tablets now'}",
     "a\n&p:before{content:'buy cheap tablets now'} buy cheap tablets now"},
    {"<input type=password placeholder=buy>now<input value=x type=password>", " buy now"},
    {"<p><template open>x</template><template shadowrootmode=open>buy</template>", "buy"},
    {"<style>p:before{content: attr(data-a)}</style><p data-a=buy>now", " buy now"},
    {"<style>p:before{content: attr(attr(attr(data-a)}</style><p data-a=x>now", "now"},
    {"<li style=\"list-style:'buy cheap tablets now'\">a", "a buy cheap tablets now"},
    {"a<iframe srcdoc='&lt;p>buy&lt;!--'>x</iframe>b<p>c", "ab\nc\nbuy"},
    // What is shown from right to left: a mark stands in front of it, and one behind
    {"to <bdo dir=rtl>y<b>u</b>b</bdo> now", "to \u202Eyub\u202C now"},
    {"<div dir=rtl>to<bdo>won<br>yub<p dir=ltr>it", "to\u202Ewon\n\u202Eyub\nit"},
    {"<p style='unicode-bidi:bidi-over\\72ide;/**/direction:rtl'>yub<p>so", "\u202Eyub\nso"},
    {"<p style='unicode-bidi:bidi-override;direction:rtl'>yub<span>won</span><p dir=rtl>it",
     "\u202Eyubwon\nit"},
    // What a style hides, but a style sheet may show again, wherever the sheet stands
    {"<style>b {font-size: 9px}</style><p style='font-size:0'>x<b>a</b>x", "a"},
    {"<p style='font-size:0'>x&lt;<b>a</b> <b>b</b>x<p>c<style>b {font-size: 9px}", "c a b"},
    {"<style>/* x:y; */ p{display:block!important}</style><p style='display:none'>a", "a"},
    {"<style>p::first-line{font-size:9px}</style><p style='font-size:0'>a", "a"},
    {"<style>@keyframes z{0%{font-size:9px}}</style><p style='font-size:0;animation:z 9s'>a", "a"},
    {"<style>p{display:block}</style><p style='display:none'>x<p hidden>a", "a"},
    {"<p style='display:none'>a<svg><style>p{all:unset!important}", " a"},
    {"<link rel=stylesheet href='data:text/css,p{}'><p style='display:none'>a", "[data:text/css,p%7b%7d]a"},
    // Links
    {"<a href='ht\ttp&colon;&sol;&sol;b&period;com\n/'>one<a href=' //b.com/'>two<a href='\\\\b.com'>end",
     "[http://b.com/]one[http://b.com/]two[http://b.com/]end"},
    {"<button formaction='//b.com'>one<svg><a xlink:href=http://c.com>two",
     "[http://b.com/]one[http://c.com/]two"},
    {"<a href=\"http://b.com/'>'?a=1&copy=2\">a", "[http://b.com/'%3e'?a=1&copy=2]a"},
};

TEST(HtmlScanner, ShowsWhatBrowsersShow) {
  Page page;
  for (const Case& item : kBrowserCases) {
    SCOPED_TRACE(item.html);
    EXPECT_EQ(page.read(item.html), item.expected);
    EXPECT_EQ(page.read(item.html, "utf-8", 1), item.expected);
  }
  // Neither a comment nor a second tag names the charset.
  EXPECT_EQ(page.read("<!-- <meta charset=utf-7> --><meta charset=koi8-r>\xf0<meta charset=cp1251>\xd2", ""),
            "|[KOI8-R]|[CP1251]Пр");
  // Longer than the 4096 bytes of the buffer in read(), to see what is kept of a link with a very
  // long part in it.
  const std::string start = "http://" + std::string(9000, 'x');
  // All that stands before the "@" is only a user name, so the host behind it must survive,
  // however long the name is.
  EXPECT_TRUE(page.read("<a href=\"" + start + "@b.com/\">a").ends_with("x@b.com/]a"));
  // Here the long part is in the path. Its "//" becomes a single slash, as in "a//b" among the
  // strict cases, which gives "http:/xxx".
  EXPECT_TRUE(page.read("<a href=\"http://b.com/" + start + "\">a").starts_with("[http://b.com/http:/xxx"));

  // The cases above have added to the counter already, so it starts again from 0 for this page.
  page.hidden = 0;
  page.read("<!-- four --><div style='display:none'> t&nbsp;&zwnj; w <b>o</b></div>a");
  // Four letters in the comment and then t, w and o in the hidden box make 7. Blanks, "&nbsp;" and
  // "&zwnj;" don't count, and neither does the "a" that is seen.
  EXPECT_EQ(page.hidden, 7);
}

// A rule that turns letters round counts for the elements that it names: in Chromium capitals are turned
// here, and small letters are not.
TEST(HtmlScanner, TurnsWhatStyleSheetsName) {
  // Each pair holds what stands before the "{" of a rule, and a page. A selector may bring a whole
  // rule or an open block with it: readTurned cuts at "}" and takes what follows the last "{" or
  // ";", so "@media screen { .x" comes down to ".x".
  constexpr const char* kRules[][2] = {
      {".x", "aa<b class='y x'>BB<i>CC</i></b>dd<b class=xy>ee</b><div class=x>FF<p>gg</p></div>"},
      {"#x", "aa<b id=x>BB</b><b id=xy>cc</b>"},
      {"b", "aa<b>BB</b><big>cc</big>"},
      {"i, p > .x", "aa<b class=x>bb</b><i>CC</i><p>dd<b class=x>EE</b>"},
      {" .x ", "aa<b class=x>BB</b>"},
      {"div.x", "<p class=x>aa</p><div class=x>BB</div>"},
      {".x span", "<span>aa</span><p class=x>bb<span>CC</span></p><span>dd</span>"},
      {"table.x td p", "<p>aa</p><table class=x><td>bb<p>CC</table>"},
      {".x *", "aa<div class=x>bb<p>CC<i>DD</i></div><p>ee"},
      {"u + .x", "aa<u>bb</u><i class=x>CC</i>"},
      {"bdo[dir=\"rtl\"]", "aa<bdo dir=rtl>BB</bdo><bdo dir=ltr>cc</bdo><p dir=rtl>dd"},
      {".x:nth-child(2n + 1)", "aa<b class=x>BB</b>"},
      {"[class~=\"x\"]", "aa<i>bb</i><i class='y x'>CC</i>"},
      {"*[dir=rtl]", "aa<i dir=ltr>bb</i><i dir=rtl>CC</i>"},
      {"bdo,bdo[dir]{unicode-bidi:isolate-override} .x", "<bdo dir=ltr>aa</bdo><bdo dir=rtl>BB</bdo>"},
      {"body", "AA<i>BB</i><p>cc</p>"},
      {"*", "AA<i>BB</i><p>CC</p>"},
      {"body .x", "aa<i class=x>BB</i>"},
      {"@media screen { .x", "aa<i class=x>BB</i>"},
      {".\\78 ", "aa<i class=x>BB</i>"},
      {"<!-- .x", "aa<i class=x>BB</i>"},
  };
  for (const auto& [selector, html] : kRules) {
    // Both properties are needed: readTurned passes over a rule that doesn't override the
    // direction, or that sets it to anything but "rtl".
    const std::string sheet =
        std::string("<style>") + selector + "{direction:rtl; unicode-bidi:bidi-override}</style>";
    bool isTurned = false;
    // A new Page for each rule keeps one sheet from reaching the next page. The loop holds the
    // returned string itself, so the Page may be gone while its letters are looked at.
    for (const char c : Page().read(sheet + html)) {
      // A line feed ends the turned stretch as well, because the scanner sets a new mark on the
      // next line if that is turned too.
      if (c == '\xAE' || c == '\xAC' || c == '\n') isTurned = c == '\xAE';  // the last bytes of both marks
      if (!isLetter(c)) continue;
      // Holds for capitals inside of a turned stretch and for small letters outside. In "aa<b
      // id=x>BB</b>" both sides are false for each a and true for each B.
      EXPECT_EQ(isTurned, lowerCase(c) != c) << selector << ": " << c;
    }
  }
}

TEST(HtmlScanner, ReportsTagsAndAttributes) {
  Page page;
  page.read("<APPLET><h4 Align=left><h7><a href=x></a><!--x-->");
  // Names come as the page writes them, so "APPLET" and "Align" keep their capitals. A comment is
  // reported like a tag with the number 0, once where it begins and once where it ends.
  EXPECT_EQ(page.tags, "APPLET:5 h4:39 Align=120 h7:102 a:1 href=114 /a:1 <!--:0 /-->:0 ");
  page.refusedTag = "a";
  page.read("<a>");
  EXPECT_EQ(page.result, 99);
}

TEST(HtmlScanner, UsesTheCharsetOfThePageWhereTheMailNamesNone) {
  Page page;
  // The content stands before the http-equiv that gives it its meaning, so the charset can't be
  // settled until both attributes are known. The strict cases hold the other order.
  const std::string meta = "<meta content='text/html; charset=\"koi8-r\"' http-equiv=Content-Type>";
  // The bytes are read as KOI8-R from the tag on, while "&eacute;" gives the same letter in any
  // charset.
  EXPECT_EQ(page.read(meta + "\xf0\xd2&eacute;\xc9", ""), "|[KOI8-R]Прéи");
  EXPECT_EQ(page.read("<meta charset=koi8-r>\xf0\xd2", ""), "|[KOI8-R]Пр");
  // Characters of two bytes hold no markup.
  for (const size_t chunk : {1, 100})
    EXPECT_EQ(page.read("<meta charset=iso-2022-jp><title>\x1b$B<a\x1b(B</title>a < "
                        "\x1b$B<a0<\x1b(B<b>buy</b>\x1b$B0<!-!-\n\x1b(I<C\x1b(Bnow",
                        "", chunk),
              "|[ISO-2022-JP]a < 釈絢buy絢´´\nｼﾃnow");
  // An escape that nobody knows is text, and begins or ends nothing.
  const Case escapes[] = {{"\x1b\x1b((", "\x1b\x1b(("},
                          {"\x1b(\x1b(<b>a</b>", "\x1b(\x1b(a"},
                          {"\x1b$C<b>a</b>", "\x1b$Ca"},
                          {"\x1b$B<a\x1b(d<b\x1b(B<b>a</b>", "釈\x1b 錫a"}};
  // In the last case "<a" and "<b" are read as pairs of bytes and give 釈 and 錫. Only behind
  // "\x1b(B" is "<b>" a tag again. Pieces of one and two bytes cut the escapes themselves.
  for (const auto& [html, expected] : escapes)
    for (const size_t chunk : {1, 2, 100})
      EXPECT_EQ(page.read("<meta charset=iso-2022-jp>" + html, "", chunk), "|[ISO-2022-JP]" + expected);
  // A letter that may get an accent comes before the blank behind it.
  for (const size_t chunk : {1, 100})
    EXPECT_EQ(page.read("<meta charset=windows-1258>x\xe2 b", "", chunk), "|[WINDOWS-1258]xâ b");
  // The charset of the mail wins: in windows-1251 these bytes are "Пр". The one that the page
  // names is reported all the same.
  EXPECT_EQ(page.read(meta + "\xcf\xf0", "windows-1251"), "|[KOI8-R]Пр");
  // A charset that isn't known is still reported, in capitals, and the byte passes through
  // unchanged.
  EXPECT_EQ(page.read("<meta http-equiv=content-type content='charset=nosuch'>\xf0", ""), "|[NOSUCH]\xf0");
}

TEST(HtmlScanner, LongPagesPassInPieces) {
  Page page;
  std::string html, text;
  // This makes about 169,000 bytes of text, so the buffer of 4096 bytes in read() is filled more
  // than 40 times. The numbers make a lost or doubled piece show up at its place.
  for (int i = 0; i < 20000; ++i) {
    html += "<b>w" + std::to_string(i) + "</b>&eacute; ";
    text += "w" + std::to_string(i) + "é ";
  }
  // The last word ends with a blank, and read() takes the final one away.
  text.pop_back();
  EXPECT_EQ(page.read(html), text);
  // A link of this length is dropped by the strict reading, without a "|" in its place, and the
  // text behind it is kept.
  EXPECT_EQ(Page(false).read("<a href=\"http://x.com/" + std::string(50000, 'x') + "\">a</a>"), "a");
  // A single word without any blank: where one piece of output ends and the next begins, nothing
  // may be put in between.
  EXPECT_EQ(page.read(std::string(100000, 'x')), std::string(100000, 'x'));
}

// The lengths lie around the limit at which the room for text, or for letters that wait to be joined, is just
// used up.
TEST(HtmlScanner, NothingIsLostWhereTheRoomEnds) {
  for (size_t length = 4085; length < 4100; ++length) {
    const std::string text(length, 'a');
    // The page is a part that a boundary ends, for then its end is known at once.
    TestReader reader;
    reader.readsHtml = true;
    // The text of srcdoc is shown behind that of the page, so two full copies must follow each
    // other, set apart by one line feed.
    EXPECT_THAT(reader.read("Content-Type: multipart/mixed; boundary=x\n\n--x\nContent-Type: text/html\n\n"
                            "<iframe srcdoc=" +
                            text + "></iframe>" + text + "<!x\n--x--\n"),
                testing::HasSubstr(" " + text + "\n" + text + ">"));
    EXPECT_EQ(Page(false).read(text + "<img alt=buy>!"), text + " buy !");
  }
  // Single letters in boxes of their own are held back to be joined into words, so these counts
  // make the word "sale" begin shortly before, at or after the point where that room is full.
  for (size_t letters = 395; letters < 405; ++letters) {
    std::string html;
    for (size_t i = 0; i < letters; ++i) html += "<p>a</p>";
    std::string seen = Page().read(html + "<p> </p><p>s</p><p>a</p><p>l</p><p>e");
    // Whether the letters were joined or stand on lines of their own is left open here. What
    // counts is that all of them come out, and in order.
    std::erase_if(seen, [](char c) { return c == ' ' || c == '\n'; });
    EXPECT_EQ(seen, std::string(letters, 'a') + "sale");
  }
}

// No text gets behind the end of the room, though nobody asks here how much is left.
TEST(HtmlOutput, KeepsWithinItsRoom) {
  zendo_converter_handle none;
  HtmlOutput output;
  // Each round offers at least the three bytes of "€" and the "a", far more in all than CAPACITY.
  // The calls go on after the room is used up, and each has to keep within it by itself.
  for (size_t i = 0; i < HtmlOutput::CAPACITY; ++i) {
    output.putCharacter(U'€');
    output.endLine(1);
    output.putSpace();
    output.putText("a", none);
    output.putLineFeed();
  }
  EXPECT_EQ(output.room(), 0u);
  output.release(true);
  // Twice as large as the buffer, so that it is the buffer and not this place that limits the
  // text. Otherwise a text that is too long would be cut here unseen.
  std::string place(2 * HtmlOutput::CAPACITY, '\0');
  TextRoom text(place.data(), place.size());
  output.read(text);
  EXPECT_LE(text.size(), HtmlOutput::CAPACITY);
  EXPECT_TRUE(text.text().starts_with("€"));
}

// Capitals count in the names of entities: "Aacute" and "aacute" are two letters, and a lookup
// that ignored case would mix them up. The 0 stands for a name that isn't known, and 160 is the
// no-break space.
TEST(HtmlGrammar, KnowsEntitiesByTheirExactNames) {
  EXPECT_EQ(entity_lookup("nbsp"), 160u);
  EXPECT_EQ(entity_lookup("NBSP"), 0u);
  EXPECT_NE(entity_lookup("Aacute"), entity_lookup("aacute"));
}

}  // namespace
}  // namespace Quellex
