/*
 * Turns source files into lists of definitions and keeps them by path. get() answers from the
 * cache while size and time match, or else reads and scans the file; refine() then adds what ctags
 * finds, for entries that get() has put there. The lock is held only inside find() and put(),
 * never while reading or parsing. Entries are not changed once stored, so a caller may keep one
 * after the map has dropped it.
 */
#include "state/map/symbol_cache.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <new>

#include "platform/linkless.h"
#include "platform/shim.h"
#include "state/map/symbol_scan.h"

namespace {

constexpr size_t max_weight = 200'000;  // about 15 MB
constexpr size_t sniffed = 512;         // a NUL byte among these makes a file binary

}  // namespace

dovrik_source_reader_t::result_t dovrik_source_reader_t::read(const std::string& path, size_t max) {
  // Without O_NONBLOCK, opening a pipe that has no writer would hang before fstat can turn it
  // down.
  const dovrik_fd_t fd(dovrik_linkless_open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY));
  if (!fd || fstat(fd.get(), &status) != 0 || !S_ISREG(status.st_mode)) return NO_SOURCE;
  const auto size = static_cast<size_t>(status.st_size);
  if (size > max) return TOO_LARGE;
  if (size > capacity_) {
    // The old block goes first, so that two large ones are never held at once.
    bytes_.reset();
    bytes_.reset(new (std::nothrow) char[size]);
    capacity_ = bytes_ ? size : 0;
    if (!bytes_) return TOO_LARGE;
  }
  size_t length = 0;
  // The size from fstat is the limit: what is appended meanwhile is left out, and a file that
  // shrank ends the loop early.
  while (length < size) {
    const ssize_t n = ::read(fd.get(), bytes_.get() + length, size - length);
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) break;
    length += static_cast<size_t>(n);
  }
  text = {bytes_.get(), length};
  return text.substr(0, sniffed).find('\0') == text.npos ? TEXT : NO_SOURCE;
}

dovrik_repomap_cache_t::entry_t dovrik_repomap_cache_t::find(const std::string& path) {
  const std::lock_guard hold(lock_);
  const auto known = files_.find(path);
  return known == files_.end() ? nullptr : known->second;
}

void dovrik_repomap_cache_t::put(const std::string& path, entry_t entry) {
  const std::lock_guard hold(lock_);
  if (weight_ > max_weight) {
    files_.clear();
    weight_ = 0;
  }
  // A file with 3 scanned and 2 parsed symbols weighs 6. The 1 makes files without symbols count
  // too.
  weight_ += 1 + entry->scanned.size() + entry->parsed.size();
  files_[path] = std::move(entry);
}

dovrik_repomap_cache_t::entry_t dovrik_repomap_cache_t::get(const std::string& path,
                                                            const dovrik_language_t& language) {
  struct stat now;
  if (entry_t known = find(path);
      known && lstat(path.c_str(), &now) == 0 && now.st_size == known->size &&
      now.st_mtim.tv_sec == known->changed.tv_sec && now.st_mtim.tv_nsec == known->changed.tv_nsec)
    return known;
  dovrik_source_reader_t reader;
  if (reader.read(path, DOVRIK_SOURCE_PARSED_MAX) != reader.TEXT) return nullptr;
  auto entry = std::make_shared<dovrik_file_symbols_t>();
  // The status was taken before the bytes were read, so a later write shows as a difference at the
  // next get().
  entry->size = reader.status.st_size;
  entry->changed = reader.status.st_mtim;
  dovrik_symbol_scan(language, reader.text, [&](const dovrik_symbol_t& symbol, int line) {
    // The name is copied because the symbol points into the reader's memory, which ends with this
    // call.
    entry->scanned.push_back({std::string(symbol.name), symbol.kind, line});
  });
  put(path, entry);
  return entry;
}

void dovrik_repomap_cache_t::refine(const std::vector<std::string>& paths) {
  std::vector<std::string> wanted;
  std::vector<entry_t> entries;
  for (const std::string& path : paths) {
    entry_t known = find(path);
    if (!known || known->refined) continue;
    wanted.push_back(path);
    entries.push_back(std::move(known));
  }
  std::map<std::string, std::vector<dovrik_tag_t>> tags;
  if (wanted.empty() || !dovrik_ctags_available() || !dovrik_ctags_run(wanted, &tags)) return;
  for (size_t i = 0; i < wanted.size(); i++) {
    // Other threads may be reading the old entry, so a copy takes its place.
    auto entry = std::make_shared<dovrik_file_symbols_t>(*entries[i]);
    entry->refined = true;
    // Where ctags found nothing, this stores an empty list, and `refined` keeps the file from
    // being asked about again.
    entry->parsed = std::move(tags[wanted[i]]);
    put(wanted[i], entry);
  }
}
