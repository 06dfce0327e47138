#include <dlfcn.h>

#include <filesystem>
#include <stdexcept>

#include "links/nimba/runs/memory.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

// The library is in the same folder as this one.
const SearchLibrary& load() {
  constexpr std::size_t size = 64 << 20;  // with those that it needs
  requireMemory(size);
  Dl_info here{};
  dladdr(reinterpret_cast<void*>(&NBcreateEnv), &here);
  const auto path = std::filesystem::path(here.dli_fname).replace_filename("libnimba_search.so");
  void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  const void* const found = library ? dlsym(library, "KARST_SEARCH_LIBRARY") : nullptr;
  if (!found) throw std::runtime_error(dlerror());
  return *static_cast<const SearchLibrary*>(found);
}

}  // namespace

const SearchLibrary& searchLibrary() {
  static const SearchLibrary& library = load();
  return library;
}

}  // namespace karst::nimba
