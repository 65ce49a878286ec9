// base/macros.h — array sizes, enclosing records, smaller and larger of two values.
#pragma once

#include <cstddef>
#include <type_traits>

template <class T, size_t N>
constexpr size_t dovrik_array_size(const T (&)[N]) {
  return N;
}
template <class A, class B>
constexpr std::common_type_t<A, B> dovrik_min(A a, B b) {
  const std::common_type_t<A, B> x = a, y = b;
  return y < x ? y : x;
}
template <class A, class B>
constexpr std::common_type_t<A, B> dovrik_max(A a, B b) {
  const std::common_type_t<A, B> x = a, y = b;
  return x < y ? y : x;
}

// <sys/param.h> has versions of its own, which evaluate an argument twice.
#undef MIN
#undef MAX
#undef ARRAY_SIZE

// Number of elements of a true array; pointers do not compile.
#define ARRAY_SIZE(array) dovrik_array_size(array)

// The record of type `type` whose `member` is at `pointer`.
#define CONTAINER_OF(pointer, type, member) \
  (reinterpret_cast<type*>(reinterpret_cast<char*>(pointer) - offsetof(type, member)))

#define MIN(a, b) dovrik_min((a), (b))
#define MAX(a, b) dovrik_max((a), (b))
