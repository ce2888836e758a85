#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/base/cached_table.h"
#include "engine/update/rule_files.h"

namespace Quellex {

class gzbf;
struct EngineSettings;

// Brings one large store in step with its set of rule files. With its cache flag on, the store is compiled
// into a database in the work folder, and a later load reads only the files that came since. It answers
// the same however it was loaded.
//
// A subclass holds two stores: the one in force, and the next one while it is being filled. One thread at
// a time may call.
class CachedStoreLoader {
 public:
  struct Kind {
    int set;
    int fallbackSet;  // is read when the set has no full file or no cache; 0: there is none
    bool (*wanted)(const EngineSettings&);
    enum Merging { never, whenDue, always } merging;  // of incremental files into a new full one
  };

  struct Outcome {
    bool complete = true;  // false: a file could not be read now, and the store in force stays
    bool merged = true;    // false: a merge was due and failed
  };

  virtual ~CachedStoreLoader() = default;

  // Does nothing when the files and the options are those of the last time.
  Outcome load(const RuleFolders& folders, const EngineSettings& settings);
  // Whether the options want something else than at the last load.
  bool isDue(const EngineSettings& settings) const { return wishOf(settings) != wish_; }

 protected:
  explicit CachedStoreLoader(const Kind& kind) : kind_(kind) {}

  // All of these work on the next store.
  virtual void prepare(StoreCache cache) = 0;
  virtual RuleFileState read(const RuleFolders& folders, const std::string& name) = 0;
  virtual void writeText(gzbf& file, const EngineSettings& settings) const = 0;
  virtual void exportCdb(QXCdbWriter& writer) const = 0;
  virtual void putInForce() = 0;

 private:
  enum class Wish { off, inMemory, cached };
  using Names = std::vector<std::string>;  // the full file, then what changes it

  struct Plan {
    StoreCache cache;     // to begin with
    size_t compiled = 0;  // so many of the files are in it
    bool rebuild = false;
    bool merge = false;
  };

  Wish wishOf(const EngineSettings& settings) const;
  std::string chooseBase(const RuleFolders& folders) const;
  std::string cacheName() const { return rule_file_base(kind_.set) + ".tmp"; }
  Plan makePlan(const RuleFolders& folders, const EngineSettings& settings, const std::string& base,
                const Names& names) const;
  std::optional<Outcome> loadFiles(const RuleFolders& folders, const EngineSettings& settings,
                                   std::set<std::string>& bad);
  bool merge(const RuleFolders& folders, const EngineSettings& settings, const std::string& base,
             Names& names) const;
  void compile(const RuleFolders& folders, const Names& names);

  const Kind kind_;
  Wish wish_ = Wish::off;
  std::optional<std::vector<RuleFileStamp>> loaded_;  // what the store in force was made from
};

}  // namespace Quellex
