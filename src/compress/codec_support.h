// compress/codec_support.h — for whoever writes a source or a sink: making one, and the one-shot
// functions that wrap it.
#pragma once

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <span>

#include "base/buffer.h"
#include "base/io_interrupt.h"
#include "compress/compress.h"

// A T in the arena. Members without an initialiser stay untouched, so large buffers cost only the
// pages that get used.
template <class T>
T* dovrik_codec_new(dovrik_arena_t* arena) {
  static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= 8);
  void* place = arena ? dovrik_arena_push(arena, sizeof(T)) : nullptr;
  return place ? new (place) T : nullptr;
}

// The same in the form of the codecs' alloc functions.
template <class T>
int dovrik_codec_alloc(dovrik_arena_t* arena, T** out) {
  if (!arena || !out) return -EINVAL;
  T* made = dovrik_codec_new<T>(arena);
  if (!made) return -ENOMEM;
  *out = made;
  return 0;
}

// A source T whose refill is its member `int produce()`; with `in`, one that has a member `in`.
template <class T>
int dovrik_source_refill(dovrik_source_t* source) {
  return static_cast<T*>(source)->produce();
}
template <class T>
T* dovrik_source_make(dovrik_arena_t* arena) {
  T* source = dovrik_codec_new<T>(arena);
  if (source) source->refill = dovrik_source_refill<T>;
  return source;
}
template <class T>
T* dovrik_source_make(dovrik_arena_t* arena, dovrik_source_t* in) {
  T* source = in ? dovrik_source_make<T>(arena) : nullptr;
  if (source) source->in = in;
  return source;
}

// A sink T with the members `int consume(data, len)` and `int close()`; with `out`, one that has a
// member `out`.
template <class T>
T* dovrik_sink_make(dovrik_arena_t* arena) {
  T* sink = dovrik_codec_new<T>(arena);
  if (!sink) return nullptr;
  sink->write = [](dovrik_sink_t* s, const uint8_t* data, size_t len) {
    return static_cast<T*>(s)->consume(data, len);
  };
  sink->finish = [](dovrik_sink_t* s) { return static_cast<T*>(s)->close(); };
  return sink;
}
template <class T>
T* dovrik_sink_make(dovrik_arena_t* arena, dovrik_sink_t* out) {
  T* sink = out ? dovrik_sink_make<T>(arena) : nullptr;
  if (sink) sink->out = out;
  return sink;
}

// The same for a format that begins with fixed bytes, which go out at once.
template <class T>
T* dovrik_sink_make(dovrik_arena_t* arena, dovrik_sink_t* out, std::span<const uint8_t> opening) {
  T* sink = dovrik_sink_make<T>(arena, out);
  if (sink) sink->status = dovrik_sink_write(out, opening.data(), opening.size());
  return sink;
}

// The ways for `produce` to end with a piece: its own bytes, up to *left of those of `in`, or
// whatever `in` has next.
inline int dovrik_source_offer(dovrik_source_t* self, const uint8_t* data, size_t len) {
  self->next = data;
  self->end = data + len;
  return 1;
}
inline int dovrik_source_forward(dovrik_source_t* self, dovrik_source_t* in, uint64_t* left,
                                 int cut) {
  const int rc = dovrik_source_fill(in);
  if (rc <= 0) return rc ? rc : cut;
  const size_t n = std::min<uint64_t>(*left, in->at_hand());
  *left -= n;
  in->next += n;
  return dovrik_source_offer(self, in->next - n, n);
}
inline int dovrik_source_forward(dovrik_source_t* self, dovrik_source_t* in) {
  uint64_t all = dovrik_compress_unlimited;
  return dovrik_source_forward(self, in, &all, 0);
}

// Reads the first `len` bytes of a stream. The result is `foreign` when they differ from `magic`,
// as far as there are any, else `cut` when there are fewer.
inline int dovrik_source_read_opening(dovrik_source_t* in, uint8_t* bytes, size_t len,
                                      std::span<const uint8_t> magic, int foreign, int cut) {
  size_t got;
  if (const int rc = dovrik_source_read(in, bytes, len, &got)) return rc;
  if (memcmp(bytes, magic.data(), std::min(got, magic.size()))) return foreign;
  return got < len ? cut : 0;
}

// Passes over zero bytes; the result is that of dovrik_source_fill.
inline int dovrik_source_skip_zeros(dovrik_source_t* in) {
  int rc;
  while ((rc = dovrik_source_fill(in)) > 0 && *in->next == 0) in->next++;
  return rc;
}

// 0 when `in` has nothing more, else DOVRIK_ERR_COMPRESS_TRAILING or its error.
inline int dovrik_source_expect_end(dovrik_source_t* in) {
  const int rc = dovrik_source_fill(in);
  return rc > 0 ? DOVRIK_ERR_COMPRESS_TRAILING : rc;
}

// Base of an encoder T that works on blocks of one size. T has the members `uint8_t* block()`,
// `size_t block_size()` and `int encode(size_t len, bool last)`. A full block waits for one more
// byte, so the last block is known as such, and is empty only when all the data is.
template <class T>
struct dovrik_block_sink_t : dovrik_sink_t {
  dovrik_sink_t* out;
  size_t held = 0;

  int consume(const uint8_t* data, size_t len) {
    T* self = static_cast<T*>(this);
    while (len > 0) {
      if (held == self->block_size()) {
        if (const int rc = flush(false)) return rc;
      }
      const size_t n = std::min(len, self->block_size() - held);
      memcpy(self->block() + held, data, n);
      held += n, data += n, len -= n;
    }
    return 0;
  }
  int close() { return flush(true); }

 private:
  int flush(bool last) {
    const size_t len = held;
    held = 0;
    return dovrik_is_interrupted() ? -EINTR : static_cast<T*>(this)->encode(len, last);
  }
};

// Gathers what is written on the heap.
struct dovrik_heap_sink_t : dovrik_sink_t {
  dovrik_buffer_t bytes;

  dovrik_heap_sink_t() {
    write = [](dovrik_sink_t* s, const uint8_t* data, size_t len) {
      dovrik_buffer_t& all = static_cast<dovrik_heap_sink_t*>(s)->bytes;
      all.append({reinterpret_cast<const char*>(data), len});
      return all.failed() ? -ENOMEM : 0;
    };
  }
  int copy_to(dovrik_arena_t* arena, uint8_t** out, size_t* out_len) const {
    char* copy = bytes.copy_to(arena);
    if (!copy) return -ENOMEM;
    *out = reinterpret_cast<uint8_t*>(copy);
    *out_len = bytes.size();
    return 0;
  }
};

// Writes into a buffer of the caller, as much as fits; fails with `full` beyond that.
struct dovrik_span_sink_t : dovrik_sink_t {
  uint8_t* start;
  size_t capacity;
  size_t used = 0;
  int full;

  dovrik_span_sink_t(void* buffer, size_t size, int full_code)
      : start(static_cast<uint8_t*>(buffer)), capacity(size), full(full_code) {
    write = [](dovrik_sink_t* s, const uint8_t* data, size_t len) {
      auto* self = static_cast<dovrik_span_sink_t*>(s);
      const size_t n = std::min(len, self->capacity - self->used);
      memcpy(self->start + self->used, data, n);
      self->used += n;
      return n == len ? 0 : self->full;
    };
  }
};

// One-shot decoding through `reader(scratch arena, source)`, into the arena or into a buffer.
template <class F>
int dovrik_codec_decode_all(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                            size_t* out_len, F reader) {
  if (!src || !arena || !out || !out_len) return -EINVAL;
  dovrik_arena_scope_t scratch;
  dovrik_source_t in = dovrik_source_from_memory(src, len);
  return dovrik_source_collect(reader(scratch, &in), arena, out, out_len);
}
template <class F>
int dovrik_codec_decode_into(const void* src, size_t len, void* out, size_t out_cap,
                             size_t* out_len, int full, F reader) {
  if (!src || !out || !out_len) return -EINVAL;
  dovrik_arena_scope_t scratch;
  dovrik_source_t in = dovrik_source_from_memory(src, len);
  dovrik_span_sink_t sink(out, out_cap, full);
  const int rc = dovrik_source_pump(reader(scratch, &in), &sink);
  if (rc == 0) *out_len = sink.used;
  return rc;
}

// One-shot encoding through `writer(scratch arena, sink)`. `src` may be NULL when `len` is 0.
template <class F>
int dovrik_codec_encode_all(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                            size_t* out_len, F writer) {
  if ((!src && len > 0) || !arena || !out || !out_len) return -EINVAL;
  dovrik_arena_scope_t scratch;
  dovrik_heap_sink_t all;
  dovrik_sink_t* encoder = writer(scratch, &all);
  if (encoder) dovrik_sink_write(encoder, src, len);
  const int rc = dovrik_sink_finish(encoder);
  return rc ? rc : all.copy_to(arena, out, out_len);
}
