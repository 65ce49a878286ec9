// run_tests and build: start the project's own test suite or build system, in the environment and
// the sandbox of the bash tool.
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/utf8.h"
#include "packs/commands/program_text.h"
#include "packs/pack_call.h"
#include "parallel/shell_writer.h"
#include "tools/permission/confinement.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;
using std::string_view;

// One row per tool, telling both how to detect it and how to call it. The rows are tried from the
// top, so their order decides when a directory has the files of several.
struct framework_t {
  const char* name;        // of the program too
  // A tool with a single marker leaves the second one NULL, which is_in_use skips.
  const char* markers[2];  // files that tell it
  const char* plain;       // arguments without a target
  // Empty where the target follows the program's name directly, as in "make install"; npm needs
  // its "--" in between to pass the target on to the test script.
  const char* aimed;       // and those before one
  // Stays NULL where no failing line can be told from the rest; the answer then has no summary.
  bool (*is_failure)(string_view line) = nullptr;
};

// Each in the order of detection.
constexpr framework_t test_frameworks[] = {
    {"make", {"Makefile", "makefile"}, "check", ""},
    {"npm",
     {"package.json"},
     "test",
     "test --",
     [](string_view line) { return line.starts_with("FAIL "); }},
    {"cargo",
     {"Cargo.toml"},
     "test",
     "test",
     [](string_view line) {
       return line.starts_with("test ") && line.find(" ... FAILED") != line.npos;
     }},
    {"pytest",
     {"pyproject.toml", "setup.py"},
     "",
     "",
     [](string_view line) { return line.starts_with("FAILED ") || line.starts_with("ERROR "); }},
    {"go", {"go.mod"}, "test ./...", "test"},
};
// Cargo comes before npm here, the other way round than for tests: a directory with both
// Cargo.toml and package.json is built with cargo but tested with npm.
constexpr framework_t build_frameworks[] = {
    {"make", {"Makefile", "makefile"}, "all", ""},
    {"cargo", {"Cargo.toml"}, "build", "build"},
    {"npm", {"package.json"}, "run build", "run"},
    {"go", {"go.mod"}, "build ./...", "build"},
};

// What sets the two tools apart. choose, prepare and run are shared and take everything that
// differs from here, so a change in them affects both.
struct job_t {
  const char* tool;
  std::span<const framework_t> frameworks;
  // Upper bound of the clamp in prepare; the maximum in the tool's schema repeats it, so change
  // both together.
  int max_timeout_ms;
  const char *none_found, *cap_hint;
};

// The lines of the output that name a failing test.
struct failure_summary_t {
  const framework_t& framework;
  std::string text = {};
  // Number of the lines kept, not of those found: it stops rising when a limit in take is reached.
  int count = 0;

  // Static, with the summary passed through user, because the program runner takes a plain
  // function pointer. It is set only for frameworks that have is_failure, which is called here
  // without a check.
  static int take(const char* line, size_t len, void* user) {
    auto& summary = *static_cast<failure_summary_t*>(user);
    // Two limits, whichever comes first: 64 lines, or the 8192 bytes. The 256 in reserve cover a
    // line cut to 200 bytes and its newline. With lines of 200 bytes the text reaches 8040 after
    // 40 of them, and the 41st is dropped.
    if (summary.count < 64 && summary.text.size() + 256 < 8192 &&
        summary.framework.is_failure({line, len})) {
      // Cuts a long line without splitting a character. A zero byte ends it too, since the summary
      // is later printed as a C string and would lose all that follows.
      summary.text.append(line, strnlen(line, dovrik_utf8_safe_len_n(line, len, 200))) += '\n';
      summary.count++;
    }
    return 0;
  }
};

// One marker is enough, and its mere existence counts, not its contents. The names are relative,
// so the working directory decides.
bool is_in_use(const framework_t& framework) {
  struct stat status;
  return std::any_of(std::begin(framework.markers), std::end(framework.markers),
                     [&](const char* name) { return name && stat(name, &status) == 0; });
}

// An empty name and "auto" both ask for detection; anything else must match a row exactly.
bool detects(string_view name) {
  return name.empty() || name == "auto";
}

// The one that the call names or the working directory has; NULL when there is none.
const framework_t* find_framework(const dovrik_json_t* args, std::span<const framework_t> offered) {
  const string_view name = dovrik_tools_arg_str(args, "framework");
  // A framework given by name is taken without a look at its files, so "pytest" works in a
  // directory without pyproject.toml. Only detection asks for a marker.
  for (const framework_t& framework : offered)
    if (detects(name) ? is_in_use(framework) : name == framework.name) return &framework;
  // Either nothing was detected or the name is unknown; choose tells these apart by calling
  // detects again.
  return nullptr;
}

// As a line of the shell, which is what the sandbox takes and what rules speak of.
std::string command_line(const dovrik_json_t* args, const framework_t& framework) {
  // Without a target make gives "make check" for tests, and with the target "unit" it gives "make
  // unit". The fixed words go in as they stand, while the target goes through value, so that "a *"
  // reaches the program as one argument with its star unexpanded.
  const char* target = dovrik_tools_arg_str(args, "target");
  dovrik_shell_writer_t line;
  line.text(framework.name);
  if (const char* words = *target ? framework.aimed : framework.plain; *words)
    line.text(std::string(" ") + words);
  if (*target) line.text(" "), line.value(target);
  return line.written();
}

// Reports the line that prepare will run, built by the same function, so permission rules judge
// what really starts. When no framework is found there is no line to report. The table is a
// template argument because the tool definition holds a bare function pointer.
template <const auto& offered>
void list_command(const dovrik_json_t* args, dovrik_touches_t* out) {
  if (const framework_t* framework = find_framework(args, offered))
    out->add(DOVRIK_TOUCH_START, command_line(args, *framework));
}

// Checks the arguments and picks the framework; precheck and run share it. A return of 0 means
// that *out is set; otherwise the answer with the reason has been given and *out is untouched.
int choose(const call_t& call, const job_t& job, const framework_t** out) {
  constexpr int bad = DOVRIK_ERR_TOOL_SCHEMA;
  const string_view name = call.str("framework"), target = call.str("target");
  // Spaces and wildcards may pass, as the target is written as a single word.
  if (target.find_first_of("\n\"$&'();\\`|") != target.npos)
    return call.answer(
        bad,
        "%s: 'target' contains shell metacharacters; use the bash tool for complex invocations",
        job.tool);
  // The program would read such a target as an option of its own, which quoting for the shell
  // doesn't prevent.
  if (target.starts_with('-'))
    return call.answer(bad, "%s: 'target' must not start with '-'; use the bash tool for options",
                       job.tool);
  const framework_t* framework = find_framework(call.args, job.frameworks);
  if (!framework && detects(name))
    return call.answer(-1, "%s: %s. Specify 'framework' explicitly.", job.tool, job.none_found);
  if (!framework) return call.answer(bad, "%s: unknown framework: %s", job.tool, name.data());
  // An assignment can make make run any command.
  if (framework->name == string_view("make") && target.find('=') != target.npos)
    return call.answer(bad, "%s: 'target' must not contain '='; use the bash tool for variables",
                       job.tool);
  // Asked beforehand because the shell itself would start all right and fail only at the exec,
  // with a far less clear message.
  if (!dovrik_tools_command_on_path(framework->name))
    return call.answer(-1, "%s: %s not found in PATH (framework=%s)", job.tool, framework->name,
                       framework->name);
  *out = framework;
  return 0;
}

int prepare(const call_t& call, const job_t& job, const framework_t& framework,
            dovrik_program_t* program) {
  // With exec the tool takes the place of the shell, so the exit code and the time limit concern
  // the tool itself.
  program->words = {"/bin/sh", "-c", "exec " + command_line(call.args, framework)};
  // A returned text is an error and ends the call; NULL means that the program may run as it was
  // set up here.
  if (const char* error = dovrik_confine(program, call.ctx, call.arena, {.ends_jobs = true}))
    return call.answer(-1, "%s: %s", job.tool, error);
  program->cap = 1 << 20;
  // Values out of range are adjusted, not refused: 50 becomes 1000, and two hours become one for
  // build and half an hour for run_tests. Without the argument it is ten minutes.
  program->timeout_ms =
      std::clamp(dovrik_tools_arg_int(call.args, "timeout_ms", 600000), 1000, job.max_timeout_ms);
  return 0;
}

// The job is a template argument, which gives each tool a handler of its own that fits the plain
// function type in its definition.
template <const job_t& job>
int run(const call_t& call) {
  const framework_t* framework = nullptr;
  dovrik_program_t program = {};
  // The choice is made anew, as precheck keeps nothing and the files may have changed since.
  if (const int rc = choose(call, job, &framework)) return rc;
  if (const int rc = prepare(call, job, *framework, &program)) return rc;
  failure_summary_t summary = {*framework};
  // The program holds a bare pointer to the summary, which must therefore live until the last run
  // is over.
  if (framework->is_failure) program.line_fn = failure_summary_t::take, program.user = &summary;
  dovrik_program_result_t result;
  // Runs at least once, and again for as long as dovrik_confine_again, having seen the output,
  // asks for it.
  do result = dovrik_program_run(program);
  while (dovrik_confine_again(program, result.output));
  if (!result.started)
    return call.answer(-1, "%s: %s could not be started", job.tool, program.words[0].c_str());
  dovrik_tools_command_done();

  // Lines that look like failures are ignored when the program itself reports success. Builds have
  // no is_failure, so their count stays 0 and the run_tests headings below can't appear for them.
  const bool summarises = result.exit_code != 0 && summary.count > 0;
  std::string head = summarises ? " failures=" + std::to_string(summary.count) : "";
  if (result.status == DOVRIK_PROC_TIMEOUT) head += " (TIMED OUT)";
  if (result.status == DOVRIK_PROC_INTERRUPTED) head += " (INTERRUPTED)";
  if (summarises)
    head += "\n[run_tests fail summary]\n" + summary.text + "\n[run_tests full output]";
  std::string text = dovrik_program_text(result, job.cap_hint, call.arena);
  if (!result.ended_jobs.empty()) text += dovrik_ended_jobs_note(result.ended_jobs);
  // A failed suite is still a successful call: 0 goes back and the exit code stands in the text.
  // Two failures in pytest begin "[run_tests] framework=pytest exit=1 failures=2", then come the
  // summary and the full output.
  return call.answer(0, "[%s] framework=%s exit=%d%s\n%s\n[exit code: %d]", job.tool,
                     framework->name, result.exit_code, head.c_str(), text.c_str(),
                     result.exit_code);
}

// Needs static storage, as the templates take it by reference.
constexpr job_t testing = {
    "run_tests", test_frameworks, 1800000,
    "no test framework detected in cwd (no Makefile / package.json / Cargo.toml / "
    "pyproject.toml / setup.py / go.mod)",
    "test output exceeded cap; filter to a specific test or raise verbosity scope"};

constexpr job_t building = {
    "build", build_frameworks, 3600000,
    "no build system detected in cwd (no Makefile / Cargo.toml / package.json / go.mod)",
    "build output exceeded cap; narrow target or raise verbosity scope"};

// Gives the same refusals as run but starts nothing; the framework found is thrown away.
template <const job_t& job>
int precheck(const call_t& call) {
  const framework_t* framework = nullptr;
  return choose(call, job, &framework);
}

// The enum in the schema repeats the names in test_frameworks plus "auto". A new row there must be
// added here as well, or the schema doesn't offer it.
constexpr dovrik_tool_def_t run_tests = {
    .name = "run_tests",
    .description =
        "Auto-detect and invoke the project test suite (make check / npm test / cargo test / "
        "pytest / go test). Convenience wrapper around bash; set framework=<name> to disambiguate "
        "polyglot repos.",
    .parameters_schema = R"json({"type":"object","properties":{
"framework":{"type":"string","enum":["auto","make","npm","cargo","pytest","go"],"default":"auto","description":"Test framework; auto goes by the files of the working directory."},
"target":{"type":"string","description":"Test, file, package or make target to run, passed as one argument. No options, variables or shell metacharacters."},
"timeout_ms":{"type":"integer","minimum":1000,"maximum":1800000,"default":600000,"description":"Time limit in milliseconds."}
},"additionalProperties":false})json",
    .handler = dovrik_pack_handler<run<testing>>,
    .state = PROCESS,
    .risk_level = DOVRIK_RISK_WRITE,
    .precheck = dovrik_pack_handler<precheck<testing>>,
    .permission_group = "edit",
    .touches = {.list = list_command<test_frameworks>},
};

// As above, the enum follows build_frameworks and the maximum follows the limit in building.
constexpr dovrik_tool_def_t build = {
    .name = "build",
    .description =
        "Auto-detect and invoke the project build (make / cargo build / npm run build / go build); "
        "the sibling of run_tests for the build step.  Returns the raw output with the exit code.  "
        "Build errors are not summarised: use search_files{regex_test: or regex_test} on the "
        "captured output.  The timeout is 10 minutes by default and 1 hour at most.",
    .parameters_schema = R"json({"type":"object","properties":{
"framework":{"type":"string","enum":["auto","make","cargo","npm","go"],"default":"auto","description":"Build system; auto goes by the files of the working directory."},
"target":{"type":"string","description":"Make target, npm script or package to build, passed as one argument. No options, variables or shell metacharacters."},
"timeout_ms":{"type":"integer","minimum":1000,"maximum":3600000,"default":600000,"description":"Time limit in milliseconds."}
},"additionalProperties":false})json",
    .handler = dovrik_pack_handler<run<building>>,
    .state = PROCESS,
    .risk_level = DOVRIK_RISK_WRITE,
    .precheck = dovrik_pack_handler<precheck<building>>,
    .permission_group = "edit",
    .known_by_command = true,
    .touches = {.list = list_command<build_frameworks>},
};

}  // namespace

int dovrik_tools_register_run_tests() {
  return dovrik_tools_register_all(&run_tests, 1);
}

int dovrik_tools_register_build() {
  return dovrik_tools_register_all(&build, 1);
}
