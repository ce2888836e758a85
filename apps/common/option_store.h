#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

// The settings of the background programs in one form: options such as "--listen_port" or "-L" with
// their values. Command line and quellex.conf both become such options.
namespace Quellex {

// Options with their values. Names are compared byte by byte, dashes included.
class OptionStore {
 public:
  // Takes a command line in place of what the store held and gives the number of different options. Element 0
  // is the program's name and is not read. The first occurrence of an option wins.
  int parse(std::span<const std::string> arguments);

  // Takes a settings file in the same way: "--key" with its value, whatever that begins with. Values become
  // lower case, but for those of dbg_logfile and the web proxy: files, users and passwords differ by case.
  // False, with nothing changed, when the file can't be opened.
  bool read(const std::string& path);

  // An option rather than a value: "-" and a character that is no digit. "-5" and "-" are values.
  static bool is_option(std::string_view text);

  bool has(std::string_view name) const { return options_.contains(name); }

  // Value number `index`, or the default when the option is absent or has fewer values.
  std::string get_string(std::string_view name, size_t index, std::string_view defaultValue) const;
  // Decided by the first letter, y or n in either case; anything else gives the default.
  bool get_bool(std::string_view name, size_t index, bool defaultValue) const;
  // The number that the value begins with; the default for a value that begins with none.
  int32_t get_int(std::string_view name, size_t index, int32_t defaultValue) const;

 private:
  const std::string* get_value(std::string_view name, size_t index) const;

  std::map<std::string, std::vector<std::string>, std::less<>> options_;
};

// Hands the file's settings to a configuration record. False, with the record untouched, when
// the file can't be opened.
template <class Config>
bool read_config_file(const std::string& path, Config& config) {
  OptionStore options;
  if (!options.read(path)) return false;
  config.apply_options(options);
  return true;
}

// One row of the table by which a configuration record takes its options.
template <class Record>
struct RecordOption {
  using Field = std::variant<std::string Record::*, int32_t Record::*, bool Record::*>;

  std::string_view name;  // "--scoring_timeout"
  Field field;
  // The value that a number gets when its option is named without one, and a switch when its option has no
  // usable one. Nothing stands for the value of a fresh record. A text keeps what it had, and so does a
  // number when the option's value is no number.
  std::optional<int32_t> withoutValue = {};
  std::string_view letter = {};  // "-t", or empty; the long name wins over it
};

// Copies every option that is present into its field; the other fields keep their values.
template <class Record>
void applyOptions(const OptionStore& options, std::span<const RecordOption<Record>> table, Record& record) {
  const Record fresh;
  for (const RecordOption<Record>& row : table) {
    for (const std::string_view name : {row.letter, row.name}) {
      if (name.empty() || !options.has(name)) continue;
      std::visit(
          [&](auto member) {
            auto& value = record.*member;
            using Value = std::remove_reference_t<decltype(value)>;
            if constexpr (std::is_same_v<Value, std::string>) {
              value = options.get_string(name, 0, value);
            } else if constexpr (std::is_same_v<Value, bool>) {
              value = options.get_bool(name, 0, row.withoutValue.value_or(fresh.*member) != 0);
            } else {
              const bool isEmpty = options.get_string(name, 0, "").empty();
              value = options.get_int(name, 0, isEmpty ? row.withoutValue.value_or(fresh.*member) : value);
            }
          },
          row.field);
    }
  }
}

}  // namespace Quellex
