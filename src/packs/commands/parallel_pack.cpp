// The parallel tool: one command template for many items. Each command that comes of it is judged
// and started as the bash tool's would be.
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "base/arena.h"
#include "base/json.h"
#include "packs/commands/bash_output.h"
#include "packs/pack_call.h"
#include "parallel/parallel.h"
#include "parallel/parallel_jobs.h"
#include "tools/permission/confinement.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

constexpr size_t max_output = 16 << 20;

// What the arguments ask for. The permission and the handler both start from here.
struct request_t {
  const char* command;
  dovrik_parallel_opts_t opts;
  dovrik_parallel_source_t inputs;

  explicit request_t(const dovrik_json_t* args) : command(dovrik_tools_arg_str(args, "command")) {
    const auto flag = [&](const char* key) {
      return dovrik_json_bool(dovrik_json_object_get(args, key), 0) != 0;
    };
    const auto text = [&](const char* key) {
      const char* value = dovrik_tools_arg_str(args, key);
      return *value ? value : nullptr;
    };
    opts = {.jobs = dovrik_tools_arg_int(args, "jobs", -1),
            .keep_order = flag("keep_order"),
            .line_buffer = flag("line_buffer"),
            .tag = flag("tag") || text("tagstring"),
            .tagstring = text("tagstring"),
            .colsep = text("colsep"),
            .header = flag("header"),
            .shuf = flag("shuf"),
            .max_args = dovrik_tools_arg_int(args, "max_args", 0),
            .max_lines = dovrik_tools_arg_int(args, "max_lines", 0),
            .dry_run = flag("dry_run"),
            .results_dir = text("results_dir"),
            .joblog = text("joblog"),
            .follow_links = false,  // nor one that has come since the call was judged
            .timeout_ms = dovrik_tools_arg_int(args, "timeout_ms", -1),
            .retries = dovrik_tools_arg_int(args, "retries", 0),
            .delay_sec = dovrik_json_num(dovrik_json_object_get(args, "delay_sec"), 0),
            .pipe = flag("pipe"),
            .halt = text("halt"),
            .check_interrupt = true,
            .fixed_slots = true,  // or the commands that run are not those that were judged
            .output_limit = max_output};
    const dovrik_json_t* list = dovrik_json_object_get(args, "inputs");
    for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(list, i); i++)
      inputs.emplace_back(dovrik_json_str(item, ""),
                          item->type == DOVRIK_JSON_STRING ? item->string.length : 0);
  }

  // Null, or what is wrong with it.
  const char* fault() const {
    dovrik_parallel_halt_t rule;
    if (!*command) return "'command' is required";
    if (opts.pipe) return "'pipe' needs a standard input, which a tool call has not; use 'inputs'";
    if (inputs.empty()) return "'inputs' must hold at least one item";
    if (!dovrik_parallel_parse_halt(opts.halt, &rule))
      return "'halt' must read like now,fail=1 or soon,success=3";
    for (const char* text : {command, opts.tagstring})
      if (text && !dovrik_parallel_foreign_token(text).empty())
        return "'{=' and '{-1}' are not supported; write what differs into 'inputs'";
    if (dovrik_parallel_jobs_t(opts).open(command, {&inputs, 1}, -1) != 0)
      return "'colsep' is not a regular expression";
    return nullptr;
  }
};

void list_touches(const dovrik_json_t* args, dovrik_touches_t* out) {
  const request_t request(args);
  if (request.fault() || request.opts.dry_run) return;
  for (const std::string& command :
       dovrik_parallel_commands(request.opts, request.command, {&request.inputs, 1}))
    out->add(DOVRIK_TOUCH_RUN, command);
}

int precheck(const dovrik_pack_call_t& call) {
  const char* fault = request_t(call.args).fault();
  return fault ? call.answer(-EINVAL, "parallel: %s", fault) : 0;
}

class capture_t {
 public:
  ~capture_t() {
    if (file) fclose(file);
    free(bytes_);
  }

  std::string text(dovrik_arena_t* arena) {
    if (fflush(file) != 0) return "";
    const auto* data = reinterpret_cast<const unsigned char*>(bytes_);
    if (dovrik_tools_looks_binary(data, length_))
      return dovrik_tools_binary_preview(data, length_, arena);
    size_t length = length_;
    dovrik_bash_clean_output(bytes_, &length);
    return dovrik_bash_cut_lines(bytes_, length);
  }

 private:
  char* bytes_ = nullptr;
  size_t length_ = 0;

 public:
  FILE* const file = open_memstream(&bytes_, &length_);
};

std::string cut_notes(const dovrik_parallel_opts_t& opts, dovrik_arena_t* arena) {
  std::string notes;
  const auto add = [&](size_t captured, size_t total, const std::string& hint) {
    notes.append("\n")
        .append(dovrik_tools_truncation_marker(arena, "output", captured, total, hint.c_str()))
        .append("\n");
  };
  if (opts.truncated_jobs)
    add(0, 0, std::to_string(opts.truncated_jobs) + " job(s) exceeded the per-job output cap");
  if (opts.dropped_bytes)
    add(max_output, max_output + opts.dropped_bytes, "the jobs wrote too much; use results_dir");
  return notes;
}

int dovrik_tool_parallel(const dovrik_pack_call_t& call) {
  if (const int rc = precheck(call)) return rc;
  request_t request(call.args);
  char places[2][DOVRIK_PATH_CAP];
  const auto resolve = [&](const char* key, const char** path, char* place) {
    if (!*path) return 0;
    *path = place;
    return call.resolve("parallel", key, dovrik_tools_path_check_write, place);
  };
  if (const int rc = resolve("results_dir", &request.opts.results_dir, places[0])) return rc;
  if (const int rc = resolve("joblog", &request.opts.joblog, places[1])) return rc;
  dovrik_program_t shell = {.words = {"/bin/sh", "-c"}};
  if (const char* error = dovrik_confine(&shell, call.ctx, call.arena))
    return call.answer(-1, "parallel: %s", error);
  request.opts.shell = {shell.words[0].c_str(), {}, shell.environment, shell.kept};
  for (const std::string& word : shell.words) request.opts.shell.words.push_back(word.c_str());
  const std::unique_ptr<dovrik_parallel_opts_t, decltype(&dovrik_parallel_opts_free)> opts(
      dovrik_parallel_opts_new(&request.opts), dovrik_parallel_opts_free);
  if (!opts) return call.answer(-ENOMEM, "parallel: out of memory");
  capture_t out, err;
  if (!out.file || !err.file) return call.answer(-ENOMEM, "parallel: memstream failed");

  const int rc = dovrik_parallel_run(opts.get(), request.command, {&request.inputs, 1}, -1,
                                     out.file, err.file);
  if (!opts->dry_run) dovrik_tools_command_done();
  std::string text = rc < 0 ? "parallel: engine error " + std::to_string(rc) + "\n" : "";
  text += out.text(call.arena);
  if (const std::string errors = err.text(call.arena); !errors.empty())
    text += "\n[stderr]\n" + errors;
  text += cut_notes(*opts, call.arena);
  if (rc > 0) text += "\n[" + std::to_string(rc) + " job(s) failed]";
  return call.answer(rc < 0 ? -EIO : 0, "%s", text.c_str());
}

constexpr dovrik_tool_def_t parallel_tool = {
    .name = "parallel",
    .description =
        "Run a command template across input items in parallel (GNU parallel-compatible).",
    .parameters_schema = R"json({"type":"object","properties":{
"command":{"type":"string","description":"Command template with replacement strings ({},{.},{/},...)."},
"inputs":{"type":"array","items":{"type":"string"},"description":"Input items (one command per item)."},
"jobs":{"type":"integer","description":"Parallelism (0=unlimited, default=ncpu)."},
"keep_order":{"type":"boolean","description":"Keep output in input order (-k)."},
"line_buffer":{"type":"boolean","description":"Output lines as they arrive."},
"tag":{"type":"boolean","description":"Prefix output with the input value."},
"tagstring":{"type":"string","description":"Custom tag template."},
"colsep":{"type":"string","description":"Regex to split input into columns (-C)."},
"header":{"type":"boolean","description":"First line names columns."},
"xapply":{"type":"boolean","description":"Zip multiple input arrays."},
"dry_run":{"type":"boolean","description":"Print commands without running."},
"results_dir":{"type":"string","description":"Save each job output under this dir."},
"joblog":{"type":"string","description":"Write the job log to this file, replacing it."},
"timeout_ms":{"type":"integer","description":"Per-job timeout in milliseconds."},
"retries":{"type":"integer","description":"Retry failed jobs up to N times."},
"delay_sec":{"type":"number","description":"Delay between job starts (seconds)."},
"shuf":{"type":"boolean","description":"Shuffle input order."},
"null_sep":{"type":"boolean","description":"NUL-separated inputs."},
"max_args":{"type":"integer","description":"Items per command (-N)."},
"max_lines":{"type":"integer","description":"Lines per command (-L)."},
"pipe":{"type":"boolean","description":"Feed stdin in blocks to commands."},
"block_size":{"type":"integer","description":"Block size for --pipe (bytes)."},
"halt":{"type":"string","description":"Halt policy (now,fail=N / soon,success=N)."}
},"required":["command"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_parallel>,
    .state = PROCESS,
    .place = DOVRIK_PLACE_SPARE,
    .risk_level = DOVRIK_RISK_WRITE,
    .precheck = dovrik_pack_handler<precheck>,
    .unstable_primary_arg = true,
    .permission_group = "bash",
    .touches = {.writes = "results_dir joblog", .list = list_touches, .others = "command inputs"},
};

}  // namespace

int dovrik_tools_register_parallel() {
  return dovrik_tools_register_all(&parallel_tool, 1);
}
