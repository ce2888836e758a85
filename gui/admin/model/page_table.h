#pragma once

#include <string_view>
#include <vector>

namespace Quellex::admin {

// A heading with a sentence, on a page that tells what a group of pages is for.
struct Topic {
  std::string_view picture;
  std::string_view heading;
  std::string_view text;
  bool hidden = false;
};

// One page of the options window and its row in the tree. The page shows its text, then the rows of
// the settings table and of the list table that name it, then its extra.
struct Page {
  enum class Extra {
    none,
    welcome,  // logo, version, manual and FAQ
    scanNow,
    training,  // how far it has come
  };

  int number;
  std::string_view node;
  std::string_view parent;   // empty for the root, and for the pages that no row leads to
  std::string_view caption;  // in the tree
  std::string_view title;
  std::string_view picture;
  std::string_view helpTopic;
  std::string_view text = {};
  std::string_view note = {};  // at the end: what is easy to get wrong
  Extra extra = Extra::none;
  std::vector<Topic> topics = {};
};

inline constexpr std::string_view kRootNode = "Root";

// In the order of the tree, from the top.
const std::vector<Page>& pageTable();
const Page& pageOf(std::string_view node);

}  // namespace Quellex::admin
