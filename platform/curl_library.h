#pragma once

#include <curl/curl.h>

namespace Quellex::platform {

// libcurl, for the sources of this folder. It brings thirty other libraries, which would take a fifth of a
// program's start and of its memory, and most runs fetch nothing. So it is loaded when it is first needed.
class CurlLibrary {
 public:
  // Loads it and sets it up, once, from any thread. It then stays as long as the process. After a failure
  // the next call tries again: the process may only have been short of descriptors or memory.
  static bool load();
  // Only after `load` has succeeded.
  static const CurlLibrary& get();

 private:
  struct Missing {};
  CurlLibrary();  // throws Missing

  // Becomes a function of whatever type it is assigned to.
  struct Export {
    void* address;
    template <class Function>
    operator Function*() const {
      return reinterpret_cast<Function*>(address);
    }
  };
  Export find(const char* name) const;

  void* const library_;

 public:
#define QUELLEX_CURL_FUNCTION(name) decltype(&::curl_##name) const name = find("curl_" #name)
  QUELLEX_CURL_FUNCTION(global_init);
  QUELLEX_CURL_FUNCTION(free);
  QUELLEX_CURL_FUNCTION(url);
  QUELLEX_CURL_FUNCTION(url_set);
  QUELLEX_CURL_FUNCTION(url_get);
  QUELLEX_CURL_FUNCTION(url_cleanup);
  QUELLEX_CURL_FUNCTION(slist_append);
  QUELLEX_CURL_FUNCTION(slist_free_all);
  QUELLEX_CURL_FUNCTION(easy_init);
  QUELLEX_CURL_FUNCTION(easy_setopt);
  QUELLEX_CURL_FUNCTION(easy_getinfo);
  QUELLEX_CURL_FUNCTION(easy_perform);
  QUELLEX_CURL_FUNCTION(easy_reset);
  QUELLEX_CURL_FUNCTION(easy_strerror);
  QUELLEX_CURL_FUNCTION(easy_cleanup);
  QUELLEX_CURL_FUNCTION(multi_init);
  QUELLEX_CURL_FUNCTION(multi_add_handle);
  QUELLEX_CURL_FUNCTION(multi_perform);
  QUELLEX_CURL_FUNCTION(multi_info_read);
  QUELLEX_CURL_FUNCTION(multi_poll);
  QUELLEX_CURL_FUNCTION(multi_wakeup);
  QUELLEX_CURL_FUNCTION(multi_remove_handle);
  QUELLEX_CURL_FUNCTION(multi_cleanup);
#undef QUELLEX_CURL_FUNCTION
};

inline const CurlLibrary& curl() { return CurlLibrary::get(); }

// For a unique_ptr: `CurlRelease<&CurlLibrary::easy_cleanup>`.
template <auto release>
struct CurlRelease {
  void operator()(auto* handle) const { (curl().*release)(handle); }
};

}  // namespace Quellex::platform
