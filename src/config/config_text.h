// config/config_text.h — the text of the configuration file, parsed and rendered. For the modules
// of this folder.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct dovrik_config_key_t;
struct dovrik_config_t;

// Takes the next line off `rest`, with its line end.
std::string_view dovrik_config_next_line(std::string_view* rest);

// Without the blanks, tabs and line ends around it.
std::string_view dovrik_config_trim(std::string_view text);

// Splits at the first "=" and trims both sides. False when there is none.
bool dovrik_config_split(std::string_view line, std::string_view* key, std::string_view* value);

// The text for people: what would steer a terminal becomes visible, like "\x1b". The project's
// settings may hold anything.
std::string dovrik_config_visible(std::string_view text);

// Whether the text is a name: letters, digits, "-", "." and "_", at least one.
bool dovrik_config_is_name(std::string_view text);

struct dovrik_config_line_t {
  std::string_view text;  // with its line end
  int number;             // in the file, from 1
  bool is_managed;        // in the managed block
};

// The lines in the order in which they count: those of the managed block before the sections, since
// its keys are plain ones, also when people put a section above it.
std::vector<dovrik_config_line_t> dovrik_config_lines(std::string_view text);

// The text in that order.
std::string dovrik_config_sections_last(std::string_view text);

// Sets the plain keys and approval timers that the text holds. Values that a key refuses are
// skipped.
void dovrik_config_parse(std::string_view text, dovrik_config_t* config);

// Says that a plain line does nothing, when `file`, which it stands in, has another value for its
// key; else "".
std::string dovrik_config_overruled(std::string_view line, const dovrik_config_t& file);

// The file that holds the record's values in place of those in `old`, and every other line of it.
// The user is told which lines of the old one go without ever having counted.
std::string dovrik_config_render(const dovrik_config_t* config, std::string_view old);

// What in the project's settings file does nothing: all of it when it is no JSON, and members whose
// name or value is mistyped.
std::vector<std::string> dovrik_config_project_faults();

// After a change of a plain key: providers that have no value of their own take it.
void dovrik_config_keep_plain(const dovrik_config_key_t* key, dovrik_config_t* config);
