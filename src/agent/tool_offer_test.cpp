/*
 * Checks what a conversation's requests offer: which tools give way when there are too many, what
 * joins later, and how compact mode shortens descriptions. A fixture registers made-up tools,
 * limits the config to them and renders each offer as one string, tool after tool. A prefix
 * comparison of two such strings therefore proves both that the order was kept and that earlier
 * descriptions stayed the same. The tests share the tool registry and one static flag, so each
 * fixture takes its tools out again.
 */
#include "agent/tool_offer.h"

#include <cstring>
#include <deque>
#include <string>
#include <vector>

#include "agent/harness.h"
#include "api/api.h"
#include "api/api_capability.h"
#include "base/arena.h"
#include "selftest/tap.h"
#include "state/context.h"
#include "tools/tool_registry.h"

namespace {

// Flipped between requests to change the answer of needs_repository, which is handed nothing of
// the test's own.
bool has_repository;

bool needs_repository(const dovrik_api_config_t*) {
  return has_repository;
}

bool has(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

// A conversation, and tools that nobody else offers.
class offering_t {
 public:
  explicit offering_t(const char* mode) {
    config_.tool_schema_mode = mode;
    add("tool_info", DOVRIK_PLACE_ESSENTIAL, {"Tells of a tool.", "name"});
  }
  ~offering_t() {
    // Only names whose registration succeeded are removed; one that was refused is still listed
    // for the offer but is not ours to take away. This runs before the members go, while the
    // definitions still exist.
    for (const char* name : ours_) dovrik_tools_unregister(name);
    dovrik_context_free(context_);
  }
  offering_t(const offering_t&) = delete;
  offering_t& operator=(const offering_t&) = delete;

  dovrik_tool_def_t* add(const char* name, int place, dovrik_tool_brief_t brief = {},
                         const char* schema = "{}") {
    // The registry is given the address of the element. A deque leaves its elements in place when
    // it grows at the end, which a vector would not; names_ is a deque for the same reason, as its
    // c_str() pointers are kept.
    defs_.push_back({.name = name,
                     .description = "In full.",
                     .parameters_schema = schema,
                     .handler = [](auto*, auto*, auto*, auto*, auto*) { return 0; },
                     .place = place,
                     .brief = brief,
                     .is_mcp = strchr(name, ':') != nullptr});
    if (dovrik_tools_register(&defs_.back()) == 0) ours_.push_back(name);
    listed_.push_back(name);
    // Set again after each push, because growth may have moved the vector's storage.
    config_.whitelist = listed_.data();
    config_.whitelist_count = int(listed_.size());
    return &defs_.back();
  }
  void add_many(const char* prefix, int count, int place) {
    for (int i = 0; i < count; i++) {
      names_.push_back(prefix + std::to_string(i));
      add(names_.back().c_str(), place);
    }
  }

  void call(const char* tool, const char* arguments = "{}") {
    dovrik_tool_offer_note_call(&config_, context_, dovrik_tools_find(tool), arguments);
  }

  // Each tool as "name: description parameters".
  std::string next() {
    dovrik_api_caps_t caps = {};
    caps.supports_tools = 1;
    // Holds the offer while it is rendered; the text returned is a copy and outlives it.
    const dovrik_arena_scope_t arena;
    std::string text;
    count = 0;
    for (const dovrik_api_tool_t& tool : dovrik_tool_offer(&config_, &caps, context_, arena)) {
      text +=
          std::string(tool.name) + ": " + (tool.description ?: "") + " " + tool.parameters + "\n";
      count++;
    }
    return text;
  }

  size_t count = 0;

 private:
  std::deque<std::string> names_;
  std::deque<dovrik_tool_def_t> defs_;
  std::vector<const char*> listed_, ours_;
  dovrik_harness_config_t config_ = {};
  dovrik_context_t* context_ = dovrik_context_new();
};

// With tool_info there are 1 + 5 + 5 + 92 + 26 = 129 tools, one above DOVRIK_TOOL_OFFER_MAX. The
// expected 120 are those without the five spare ones and four of the five rare ones, so eight
// places stay free for later. Searching for "\nname:" finds a described tool, not one that is
// merely named in a list.
void test_room() {
  offering_t offering("full");
  offering.add_many("offer_spare", 5, DOVRIK_PLACE_SPARE);
  offering.add_many("offer_rare", 5, DOVRIK_PLACE_RARE);
  offering.add_many("offer_usual", 92, DOVRIK_PLACE_USUAL);
  offering.add_many("files:offer", 26, DOVRIK_PLACE_SERVED);
  const std::string offer = offering.next();
  dovrik_test_ok(offering.count == 120 && !has(offer, "\noffer_spare0:") &&
                     !has(offer, "\noffer_rare1:") && has(offer, "\noffer_rare0:") &&
                     has(offer, "\nfiles__offer25:") && has(offer, "offer_rare1, offer_rare2"),
                 "what is asked for least makes room, and the model hears its name");
  offering.call("offer_rare4");
  dovrik_test_ok(offering.next().starts_with(offer) && offering.count == 121,
                 "and gets it back by a call");
}

void test_growth() {
  offering_t offering("full");
  has_repository = false;
  offering.add("offer_commit", DOVRIK_PLACE_GIT)->is_of_use = needs_repository;
  offering.add("offer_other", DOVRIK_PLACE_USUAL);
  const std::string first = offering.next();
  // The flag goes up for the second request and down before the third, which must still equal the
  // second.
  has_repository = true;
  const std::string second = offering.next();
  has_repository = false;
  dovrik_test_ok(!has(first, "offer_commit") && second.starts_with(first) &&
                     has(second, "offer_commit") && offering.next() == second,
                 "a family joins when it becomes of use, and does not leave again");
}

void test_compact() {
  offering_t offering("compact");
  constexpr char schema[] =
      R"({"type":"object","properties":{"path":{"type":"string","description":"Where"},)"
      R"("mode":{"type":"string","default":"x"},"edits":{"type":"array","maxItems":4096,"items":)"
      R"({"type":"object","properties":{"old":{"type":"string"},"odd":{"type":"string"}},)"
      R"("required":["old"]}}},"required":["path"],"additionalProperties":false})";
  // The brief names "path edits", so "mode" must vanish from the schema. Inside "edits" only the
  // required "old" stays and "odd" goes, along with descriptions and limits.
  offering.add("offer_edit", DOVRIK_PLACE_ESSENTIAL, {"Edits.", "path edits"}, schema);
  offering.add("offer_patch", DOVRIK_PLACE_USUAL, {}, schema);
  const std::string first = offering.next();
  dovrik_test_ok(
      has(first,
          R"(offer_edit: Edits. {"type":"object","properties":{"path":{"type":"string"},"edits":)"
          R"({"type":"array","items":{"type":"object","properties":{"old":{"type":"string"}},)"
          R"("required":["old"]}}},"required":["path"]})") &&
          !has(first, "offer_patch:") && has(first, "\n- agent: offer_patch"),
      "few tools are described, with what matters, and the others named");
  offering.call("tool_info", R"({"name":"offer_patch"})");
  const std::string second = offering.next();
  dovrik_test_ok(second.starts_with(first) && has(second, "\noffer_patch: In full.") &&
                     has(second, R"("description":"Where")") &&
                     !has(second, "additionalProperties") && !has(second, "maxItems"),
                 "what the model has asked about joins them, in full but for what helps nobody");
  // offer_edit is already offered with its brief, so here the question must bring the full
  // description of a tool that was there before.
  offering.call("tool_info", R"({"name":"offer_edit"})");
  dovrik_test_ok(has(offering.next(), "offer_edit: In full."), "also one of the few");
}

}  // namespace

int test_tool_offer() {
  // Two checks, one and three, in the order of the calls below; a new check must raise this
  // number.
  dovrik_test_plan(6);
  test_room();
  test_growth();
  test_compact();
  return dovrik_test_done();
}
