/*
 * Finds dates in mail fields and turns them into seconds since 1970. A reader walks the text once
 * and fills a std::tm whose year stays as written until the caller has brought it to years since
 * 1900. Only then is the date checked, and only after that is the zone applied, since this may
 * push hours and minutes out of range, which timegm carries. The two parsers share these steps but
 * apply the zone with opposite signs.
 */
#include "engine/zendo/text/mail_date.h"

#include <ctime>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kMonths[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                        "jul", "aug", "sep", "oct", "nov", "dec"};

// Reads a text from left to right; every step answers whether it found its piece.
class Reader {
 public:
  explicit Reader(std::string_view text) : text_(text) {}

  // A zero byte stands for the end, so the loops below stop there without a check of their own.
  char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
  size_t position() const { return at_; }
  std::string_view rest() const { return text_.substr(at_); }

  bool blanks() {
    size_t start = at_;
    while (isSpace(peek())) ++at_;
    return at_ > start;
  }
  bool character(char c) {
    if (peek() != c) return false;
    ++at_;
    return true;
  }
  // Takes up to longest digits and fails if another follows: with 2, "123" is refused, not read as
  // 12. The cap also keeps the value from overflowing. A failed step does not move the reader
  // back.
  bool number(int& value, size_t longest = 4) {
    size_t start = at_;
    value = 0;
    while (isDigit(peek()) && at_ - start < longest) value = value * 10 + (text_[at_++] - '0');
    return at_ > start && !isDigit(peek());
  }
  std::string_view letters() {
    size_t start = at_;
    while (isLetter(peek())) ++at_;
    return text_.substr(start, at_ - start);
  }
  bool month(int& month) {
    month = zendo_month(letters());
    return month >= 0;
  }

 private:
  std::string_view text_;
  size_t at_ = 0;
};

struct Zone {
  std::string_view name;
  int hours;
};
constexpr Zone kZones[] = {{"ut", 0},   {"gmt", 0},  {"est", -5}, {"edt", -4}, {"cst", -6},
                           {"cdt", -5}, {"mst", -7}, {"mdt", -6}, {"pst", -8}, {"pdt", -7}};

// The sign goes on both parts: "-0130" becomes -1 and -30. What follows the four digits is
// ignored, but a name must fill the whole text.
bool readZone(std::string_view text, int& hours, int& minutes) {
  if (text.size() >= 5 && (text[0] == '+' || text[0] == '-')) {
    for (int i = 1; i < 5; ++i)
      if (!isDigit(text[i])) return false;
    int sign = text[0] == '-' ? -1 : 1;
    hours = sign * ((text[1] - '0') * 10 + text[2] - '0');
    minutes = sign * ((text[3] - '0') * 10 + text[4] - '0');
    return true;
  }
  char lower[3] = {};
  if (text.empty() || text.size() > sizeof lower) return false;
  for (size_t i = 0; i < text.size(); ++i) lower[i] = lowerCase(text[i]);
  std::string_view name(lower, text.size());
  minutes = 0;
  if (name.size() == 1) {
    // The letters of military zones; j is none.
    if (name[0] >= 'a' && name[0] <= 'i')
      hours = -(name[0] - 'a' + 1);
    else if (name[0] >= 'n' && name[0] <= 'y')
      hours = name[0] - 'n' + 1;
    else
      hours = 0;
    return name[0] == 'z' || hours != 0;
  }
  for (const Zone& zone : kZones)
    if (zone.name == name) {
      hours = zone.hours;
      return true;
    }
  return false;
}

// Takes the month from 0 and the full year: February has 28 days in 1900 and 29 in 2000.
int daysOf(int month, int year) {
  constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  bool leap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
  return month == 1 && leap ? 29 : kDays[month];
}

// Everything up to the zone. False when the text has another form.
bool readDateTime(Reader& reader, std::tm& date) {
  // Seconds may be absent and then keep their old value, so callers pass a zeroed date.
  if (!reader.number(date.tm_mday, 2) || !reader.blanks() || !reader.month(date.tm_mon) || !reader.blanks() ||
      !reader.number(date.tm_year) || !reader.blanks() || !reader.number(date.tm_hour, 2) ||
      !reader.character(':') || !reader.number(date.tm_min, 2))
    return false;
  return !reader.character(':') || reader.number(date.tm_sec, 2);
}

bool exists(const std::tm& date) {
  return date.tm_hour <= 23 && date.tm_min <= 59 && date.tm_sec <= 59 && date.tm_mday >= 1 &&
         date.tm_mday <= daysOf(date.tm_mon, date.tm_year + 1900);
}

}  // namespace

int zendo_month(std::string_view name) {
  for (int month = 0; month < 12; ++month)
    if (startsWithNoCase(name, kMonths[month])) return month;
  return -1;
}

std::string_view zendo_find_date(std::string_view value) {
  size_t day = 0;
  while (day < value.size() && !isDigit(value[day])) ++day;
  // Only the first digit of the value is tried as the day; there is no second attempt further on.
  value.remove_prefix(day);
  Reader reader(value);
  std::tm date{};
  if (!readDateTime(reader, date) || !reader.blanks()) return {};
  // Without a sign or letters the reader stays here, which is how a missing zone is told.
  size_t zone = reader.position();
  if (reader.character('+') || reader.character('-')) {
    int digits;
    if (!reader.number(digits)) return {};
  } else {
    reader.letters();
  }
  return reader.position() > zone ? value.substr(0, reader.position()) : std::string_view();
}

int64_t zendo_parse_date(std::string_view text) {
  Reader reader(text);
  std::tm date{};
  int zoneHours;
  int zoneMinutes;
  if (!readDateTime(reader, date) || !reader.blanks() || !readZone(reader.rest(), zoneHours, zoneMinutes))
    return -1;
  // 2008 becomes 108, while a year written as 108 already has that form.
  if (date.tm_year > 1900) date.tm_year -= 1900;
  if (!exists(date)) return -1;
  date.tm_hour += zoneHours;
  date.tm_min += zoneMinutes;
  date.tm_isdst = -1;
  return utc_time(date);
}

int64_t mail_time(std::string_view value) {
  // Without a semicolon rfind gives npos, and adding 1 wraps to 0, so the whole value stays.
  value.remove_prefix(value.rfind(';') + 1);
  Reader reader(zendo_find_date(value));
  std::tm date{};
  if (!readDateTime(reader, date) || !reader.blanks()) return -1;
  // 08 becomes 108, for 2008, and 98 stays, for 1998. This must run before the next line, or 1910
  // would become 10 and then 110.
  if (date.tm_year < 50) date.tm_year += 100;
  if (date.tm_year >= 1000) date.tm_year -= 1900;
  if (date.tm_sec == 60) date.tm_sec = 59;  // a leap second
  if (!exists(date)) return -1;
  int hours = 0;
  int minutes = 0;
  // The letters of military zones are used either way round: they tell nothing.
  if (reader.rest().size() > 1 && readZone(reader.rest(), hours, minutes)) {
    date.tm_hour -= hours;
    date.tm_min -= minutes;
  }
  return utc_time(date);
}

int64_t utc_time(std::tm& fields) {
  // timegm also corrects the fields in place, so hour 24 ends up as hour 0 of the next day.
  const time_t seconds = timegm(&fields);
  return seconds < 0 ? -1 : seconds;
}

}  // namespace Quellex
