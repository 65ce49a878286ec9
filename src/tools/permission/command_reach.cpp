#include "tools/permission/command_reach.h"

#include <sys/stat.h>

#include <cctype>
#include <utility>

#include "base/split.h"
#include "text/sed_script.h"
#include "tools/permission/git_places.h"
#include "tools/permission/tool_paths.h"

namespace {

using text_t = std::string_view;
using words_t = dovrik_command_words_t;
using word_t = dovrik_command_word_t;

constexpr size_t max_aliases = 8;  // one may stand for another
constexpr size_t max_folders = 8;

const dovrik_program_row_t* find_git_command(const word_t& word) {
  return dovrik_find_program("git-" + word.text);
}

// Can a setting start nothing, nor lead git to another place?
bool is_harmless_setting(text_t setting) {
  std::string key(dovrik_take_until(&setting, '='));
  std::transform(key.begin(), key.end(), key.begin(), tolower);
  constexpr text_t harmless =
      "advice.detachedhead color.diff color.ui commit.gpgsign core.abbrev core.autocrlf "
      "core.editor=: core.editor=true core.filemode core.pager=cat core.quotepath diff.noprefix "
      "diff.mnemonicprefix diff.renames init.defaultbranch log.showsignature=false "
      "merge.conflictstyle pull.rebase rebase.autosquash user.email user.name";
  return dovrik_is_listed(harmless, key) ||
         dovrik_is_listed(harmless, key.append("=").append(setting));
}

// Could the shell make an option of it? Of programs other than git only where the text for that
// stands right here, as in ${X:--o}: loops over "$file" are their daily work.
bool is_open(const word_t& word, bool is_git) {
  const size_t at = is_git ? word.unknown : word.worded;
  return at != word.none &&
         (word.splits || at == 0 || (word.text[0] == '-' && word.text.find('=') >= at));
}

// Does "--" end the options here, or is it the value of the one before?
bool ends_options(const dovrik_program_row_t& row, const words_t& words, size_t i) {
  const text_t before = words[i - 1].text;
  return words[i].text == "--" &&
         (!before.starts_with('-') || before.find('=') != before.npos ||
          (dovrik_is_listed("--all --cached --follow --graph --name-only --name-status --no-color "
                            "--numstat --oneline --patch --quiet --staged --stat -E -F -P -a -b -i "
                            "-p -q -s -u -v -w -z",
                            before) &&
           dovrik_option_end(before, row.valued) == word_t::none)) &&
         !is_open(words[i - 1], true);
}

// Nobody's work but the program's: `tar -I "zstd -T0"`, `rsync -e "ssh -p 2222"`, `rebase -s ours`.
bool is_usual_helper(text_t value) {
  if (value.find_first_of("\"$&'();<>\\`|\n") != value.npos ||
      !dovrik_is_listed(
          "bzip2 gzip lz4 lzip lzop octopus ort ours pbzip2 pigz recursive resolve ssh "
          "subtree xz zstd",
          dovrik_take_until(&value, ' ')))
    return false;
  while (!value.empty()) {
    const text_t word = dovrik_take_until(&value, ' ');
    if (word.starts_with('-') && word.find_first_not_of("-0123456789Tipq") != word.npos)
      return false;
  }
  return true;
}

// The text with a number in place of all that the shell or another program fills in.
std::string filled(const word_t& word) {
  std::string text;
  for (text_t rest = word.text; !rest.empty();) {
    const size_t sign = word.computed && rest[0] == '$';
    size_t end = std::min(rest.find_first_not_of(dovrik_name_letters, sign), rest.size());
    if (sign && end == 1 && rest.size() > 1 && (rest[1] == '{' || rest[1] == '('))
      end = std::min(rest.find(rest[1] == '{' ? '}' : ')'), rest.size() - 1) + 1;
    const bool is_filled = rest.starts_with("{}") || (sign && end > 1);
    text += is_filled ? '1' : rest[0];
    rest.remove_prefix(is_filled ? std::max<size_t>(end, 2) : 1);
  }
  return text;
}

// The words of an alias, as git parts them.
words_t alias_words(text_t text, const word_t& place) {
  words_t words;
  char quote = 0;
  bool open = false;
  for (size_t i = 0; i < text.size(); i++) {
    const char c = text[i];
    if (!quote && isspace(uint8_t(c))) {
      open = false;
      continue;
    }
    if (!std::exchange(open, true)) words.push_back({.begin = place.begin, .end = place.end});
    if (quote ? c == quote : c == '"' || c == '\'')
      quote = quote ? '\0' : c;
    else
      words.back().text += c == '\\' && quote != '\'' && i + 1 < text.size() ? text[++i] : c;
  }
  return words;
}

// False when the subcommand there is no alias, or one that runs a shell command.
bool replace_alias(words_t* words) {
  const word_t place = words->front();
  const std::string alias = dovrik_git_user_alias(place.text);
  if (alias.empty() || alias[0] == '!') return false;
  const words_t meant = alias_words(alias, place);
  words->erase(words->begin());
  words->insert(words->begin(), meant.begin(), meant.end());
  return true;
}

// One command: the program or git's subcommand, and what follows.
class measure_t {
 public:
  measure_t(words_t words, bool fed, std::vector<std::string> folders)
      : words_(std::move(words)), fed_(fed), folders_(std::move(folders)) {}

  void git();
  void use(const dovrik_program_row_t& row);
  dovrik_command_reach_t found = {};

 private:
  // The pattern must spell out this word.
  void need(size_t i) {
    found.end = std::max(found.end, words_[std::min(i, words_.size() - 1)].end);
  }
  bool is_operand(size_t i) const { return !words_[i].text.starts_with('-'); }
  void judge_folders(size_t named);
  std::vector<std::string> places(text_t name) const;
  bool is_changing(const dovrik_program_row_t& row) const;
  bool is_harmless(const dovrik_program_row_t& row, size_t i) const;
  bool is_place(const std::string& path) const;
  bool is_harmless_config() const;
  size_t judge_bundle(const dovrik_program_row_t& row);
  void judge_sed();

  words_t words_;
  bool fed_, is_git_ = false;
  std::vector<std::string> folders_;
};

void measure_t::git() {
  is_git_ = true;
  size_t folder_end = word_t::none;  // of the word that names it
  size_t i = 1;
  for (; i < words_.size() && !is_operand(i) && !is_open(words_[i], true); i++) {
    const text_t word = words_[i].text;
    const bool has_next = i + 1 < words_.size();
    if (word == "-C" && has_next && !words_[i + 1].splits) {
      words_[++i].computed |= fed_;  // xargs -I
      dovrik_enter_folder(&folders_, words_[i], true);
      folder_end = words_[i].end;
    } else if (word == "-c" && has_next) {
      if (words_[++i].computed || !is_harmless_setting(words_[i].text)) need(i);
    } else if (!dovrik_is_listed("-P -h -p -v --help --literal-pathspecs --no-optional-locks "
                                 "--no-pager --paginate --version",
                                 word)) {
      need(i);
    }
  }
  if (i < words_.size() && words_[i].computed) return need(i);
  words_ = dovrik_git_call(words_, 0);
  const dovrik_program_row_t* row = words_.empty() ? nullptr : find_git_command(words_[0]);
  if (row)
    use(*row);
  else if (!words_.empty())
    need(0);
  else if (fed_)
    found.end = word_t::none;
  judge_folders(folder_end);
  if (!found.trap.empty()) found.end = word_t::none;
}

// Git obeys the configuration that it finds where it starts, and writes there.
void measure_t::judge_folders(size_t named) {
  for (const std::string& folder : folders_) {
    char real[DOVRIK_PATH_CAP];
    if (folder == ".") continue;
    const bool is_known = !folder.empty() && dovrik_tools_path_normalize(folder.c_str(), real) == 0;
    if (is_known && dovrik_tools_path_in_repository(real)) found.trap = real;
    if (!is_known || (found.changes && !dovrik_tools_path_in_project(real)))
      found.end = std::max(found.end, named);
  }
}

// Where the name leads from each folder that the program may start in; "" where nobody knows.
std::vector<std::string> measure_t::places(text_t name) const {
  std::vector<std::string> found;
  for (const std::string& folder : folders_) {
    char real[DOVRIK_PATH_CAP];
    const std::string path = (name.starts_with('/') ? "" : folder + "/") + std::string(name);
    found.push_back(dovrik_tools_path_normalize(path.c_str(), real) == 0 ? real : "");
  }
  return found;
}

bool measure_t::is_changing(const dovrik_program_row_t& row) const {
  if (row.kind != row.reads) return row.kind != row.runs;
  size_t operands = 0;
  for (size_t i = 1; i < words_.size(); i++) {
    const text_t word = words_[i].text;
    operands += is_operand(i);
    for (const text_t options : {row.writes, row.strays, row.outputs})
      if (dovrik_option_end(word, options, row.valued) != word_t::none) return true;
    i += word.find('=') == word.npos && dovrik_option_end(word, row.valued) == word.size();
  }
  return row.operands && operands >= row.operands;
}

// Reads settings, or sets or unsets a harmless one of this repository.
bool measure_t::is_harmless_config() const {
  std::string setting;
  for (size_t i = 1; i < words_.size(); i++) {
    if (is_open(words_[i], true)) return false;
    if (dovrik_is_listed("--local --unset", words_[i].text)) continue;
    if (found.changes && !is_operand(i)) return false;
    setting.append(setting.empty() ? "" : "=").append(words_[i].text);
  }
  return !found.changes || is_harmless_setting(setting);
}

// Does the operand name a place of the project's own files? From others commands are started later.
bool measure_t::is_place(const std::string& name) const {
  if (name[0] == '~' || name.find("::") != name.npos) return false;  // another transport
  for (const char* inside : {"", "/x"})  // what is put there may end up in it
    for (const std::string& real : places(name + inside))
      if (!dovrik_tools_path_in_project(real.c_str()) ||
          dovrik_tools_path_runs_later(real.c_str()) ||
          dovrik_tools_path_leads_to_running(real.c_str()))
        return false;
  return true;
}

bool measure_t::is_harmless(const dovrik_program_row_t& row, size_t i) const {
  const word_t& word = words_[i];
  if (is_open(word, is_git_)) return false;
  for (const text_t options : {row.strays, row.outputs}) {
    const size_t at = dovrik_option_end(word.text, options, row.valued);
    if (at == word_t::none) continue;
    const bool is_next = at == word.text.size() && i + 1 < words_.size();
    const std::string value = is_next ? words_[i + 1].text : word.text.substr(at);
    if (word.computed || (is_next && words_[i + 1].computed)) return false;
    return options == row.strays ? row.commands.empty() && is_usual_helper(value) : is_place(value);
  }
  return true;
}

// `tar cfI out zstd`: the values of letters without a dash follow in their order.
size_t measure_t::judge_bundle(const dovrik_program_row_t& row) {
  size_t next = 1;
  for (const char letter : words_[1].text) {
    const std::string option = {'-', letter};
    const bool strays = dovrik_option_end(option, row.strays) != word_t::none;
    if (!strays && dovrik_option_end(option, row.valued) == word_t::none) continue;
    if (++next >= words_.size()) break;
    if (strays && (words_[next].computed || !is_usual_helper(words_[next].text))) need(next);
  }
  return next + 1;
}

// Sed starts programs and writes files where its script says so. One that can't be made out may.
void measure_t::judge_sed() {
  std::string text, first;
  for (size_t i = 1; i < words_.size(); i++) {
    const size_t at = dovrik_option_end(words_[i].text, "-e --expression", "-i");
    const bool is_next = at == words_[i].text.size() && i + 1 < words_.size();
    if (dovrik_option_end(words_[i].text, "-f --file", "-i") != word_t::none)
      return found.changes = true, need(i);
    if (at != word_t::none)
      text += (is_next ? filled(words_[++i]) : filled(words_[i]).substr(at)) + "\n";
    else if (first.empty() && is_operand(i))
      first = filled(words_[i]);
  }
  const auto effects = dovrik_sed_effects(text.empty() ? first : text);
  const bool strays = !effects || effects->starts_programs || (fed_ && (text + first).empty()) ||
                      !std::all_of(effects->files.begin(), effects->files.end(),
                                   [&](const std::string& file) { return is_place(file); });
  if (strays) found.end = word_t::none;
  found.changes |= strays || !effects->files.empty();
}

void measure_t::use(const dovrik_program_row_t& row) {
  found.changes = is_changing(row);
  if (row.names == "sed") judge_sed();
  size_t i = 1;
  if (!row.operations.empty()) {
    while (i < words_.size() && !is_operand(i) && !words_[i].computed) i++;
    if (i < words_.size() ? !dovrik_is_listed(row.operations, words_[i].text) : fed_) need(0);
  }
  if (row.names == "git-config" && !is_harmless_config()) need(0);
  // Of what `mv` moves, only the last operand says where to.
  for (size_t at = words_.size(); row.kind == row.puts && at-- > 1;) {
    if (!is_operand(at)) continue;
    if (fed_ || words_[at].computed || !is_place(words_[at].text)) need(0);
    if (row.names == "git-mv") break;
  }
  // Nor does git start in a repository that a clone has brought along.
  for (i = 1; row.strays.find("-pack") != row.strays.npos && i < words_.size(); i++) {
    text_t name = words_[i].text;
    if (name.starts_with("--")) name.remove_prefix(name.find('=') + 1);
    if (name.starts_with("file://")) name.remove_prefix(7);
    if (name.find("{}") != name.npos) need(i);
    for (const std::string& real : places(name))
      if (dovrik_tools_path_in_project(real.c_str()) && dovrik_tools_path_in_repository(real))
        found.trap = real;
  }
  if (row.strays.empty() && row.outputs.empty()) return;
  i = row.names == "tar" && words_.size() > 1 && is_operand(1) ? judge_bundle(row) : 1;
  for (; i < words_.size() && !ends_options(row, words_, i); i++)
    if (!is_harmless(row, i)) need(i);
  if (fed_ && is_git_) found.end = word_t::none;
}

}  // namespace

words_t dovrik_git_call(const words_t& words, size_t program) {
  words_t call = {words.begin() + program + 1, words.end()};
  for (size_t aliases = 0;; aliases++) {
    size_t i = 0;
    for (; i < call.size() && call[i].text.starts_with('-'); i++)
      i += dovrik_is_listed(
          "-C -c --attr-source --config-env --git-dir --namespace --shallow-file --super-prefix "
          "--work-tree",
          call[i].text);
    call.erase(call.begin(), call.begin() + std::min(i, call.size()));
    if (call.empty() || aliases == max_aliases || find_git_command(call[0]) ||
        !replace_alias(&call))
      return call;
  }
}

dovrik_command_reach_t dovrik_command_reach(const words_t& words, size_t program, bool fed,
                                            const std::vector<std::string>& folders) {
  const text_t name = text_t(words[program].text).substr(words[program].text.rfind('/') + 1);
  measure_t measure({words.begin() + program, words.end()}, fed, folders);
  if (name == "git")
    measure.git();
  else if (const dovrik_program_row_t* row = dovrik_find_program(name))
    measure.use(*row);
  return measure.found;
}

void dovrik_enter_folder(std::vector<std::string>* folders, const word_t& word, bool surely) {
  struct stat status;
  char real[DOVRIK_PATH_CAP];
  for (size_t i = 0, count = folders->size(); i < count; i++) {
    const std::string from = (*folders)[i];
    const bool is_absolute = word.text[0] == '/' || word.text == "~" || word.text.starts_with("~/");
    const bool is_known = !word.computed && word.text.find('{') == word.text.npos &&
                          (is_absolute || (word.text[0] != '~' && !from.empty()));
    const std::string to = !is_known ? "" : is_absolute ? word.text : from + "/" + word.text;
    // `cd` may fail, unless the folder is made on the way, or not be reached: no way out of a trap.
    const bool stays = !surely && (dovrik_tools_path_normalize(from.c_str(), real) != 0 ||
                                   dovrik_tools_path_in_repository(real) ||
                                   (is_known && stat(to.c_str(), &status) != 0));
    if (!stays || count == max_folders)
      (*folders)[i] = stays ? "" : to;
    else if (to != from)
      folders->push_back(to);
  }
}
