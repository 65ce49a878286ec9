// agent/tool_offer.h — which tools a request offers to the model, and how they are described.
//
// Servers reuse their work on requests that begin alike. So a conversation's offer keeps its order
// and never shrinks; what joins it goes to the end: a family that has become of use, a tool that
// the model asked tool_info for or called. All others can be called too.
//
// Schema mode "full" describes every tool that can do anything here. "compact" describes only those
// with a brief in their record, and names the others.
#pragma once

#include <cstddef>
#include <span>

struct dovrik_api_caps_t;
struct dovrik_api_tool_t;
struct dovrik_arena_t;
struct dovrik_context_t;
struct dovrik_harness_config_t;
struct dovrik_tool_def_t;

// Servers refuse requests with more tools.
inline constexpr size_t DOVRIK_TOOL_OFFER_MAX = 128;

// What the next request of the conversation offers under the turn's settings.
std::span<const dovrik_api_tool_t> dovrik_tool_offer(const dovrik_harness_config_t* config,
                                                     const dovrik_api_caps_t* caps,
                                                     dovrik_context_t* context,
                                                     dovrik_arena_t* arena);

// Has the tools of a call join the offer. `def` may be null.
void dovrik_tool_offer_note_call(const dovrik_harness_config_t* config, dovrik_context_t* context,
                                 const dovrik_tool_def_t* def, const char* arguments);

// What that offer will add to the request, in bytes. Changes nothing: settings may still change.
size_t dovrik_tool_offer_measure(const dovrik_harness_config_t* config,
                                 const dovrik_api_caps_t* caps, dovrik_context_t* context);

// What tools add to a request.
size_t dovrik_tool_offer_bytes(std::span<const dovrik_api_tool_t> tools);
