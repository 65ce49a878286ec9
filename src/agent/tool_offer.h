// agent/tool_offer.h — which tools a request offers to the model, and how they are described.
#pragma once

#include <span>

struct dovrik_api_caps_t;
struct dovrik_api_tool_t;
struct dovrik_arena_t;
struct dovrik_harness_config_t;

// Servers refuse requests with more tools.
inline constexpr size_t DOVRIK_TOOL_OFFER_MAX = 128;

// The registered tools that the turn's settings allow, in registration order. Tools left out for
// want of room can still be called.
std::span<const dovrik_api_tool_t> dovrik_tool_offer(const dovrik_harness_config_t* config,
                                                     const dovrik_api_caps_t* caps,
                                                     dovrik_arena_t* arena);

// What they add to a request.
size_t dovrik_tool_offer_bytes(std::span<const dovrik_api_tool_t> tools);

// A schema without its descriptions, the first sentence of a text; the original when they cannot be
// made.
const char* dovrik_tool_offer_short_schema(const char* schema, dovrik_arena_t* arena);
const char* dovrik_tool_offer_first_sentence(const char* text, dovrik_arena_t* arena);
