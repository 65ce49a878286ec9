#include "tools/permission/command_reach.h"

#include <cctype>
#include <iterator>
#include <utility>

#include "base/split.h"
#include "tools/permission/git_places.h"

namespace {

using text_t = std::string_view;
using words_t = dovrik_command_words_t;
using word_t = dovrik_command_word_t;

constexpr size_t max_aliases = 8;  // one may stand for another

// Programs, or subcommands of git, and those of their options that name a program or a place to
// write to. All else that they do is what they are for.
struct use_t {
  text_t names;
  text_t options = "";     // long ones; they may be cut short
  text_t letters = "";     // short ones
  text_t valued = "";      // short ones that take the rest of the word for their value
  text_t operations = "";  // the first operand must be one of these
};

constexpr use_t git_uses[] = {
    {"add am branch cat-file check-attr check-ignore check-mailmap checkout cherry clean commit "
     "count-objects describe for-each-ref fsck gc hash-object help ls-files ls-tree merge "
     "merge-base merge-tree mv name-rev notes prune remote replace rerere reset restore rev-parse "
     "rm show-branch show-ref sparse-checkout stage status switch symbolic-ref tag update-index "
     "update-ref var verify-commit verify-tag version"},
    {"annotate blame diff diff-files diff-index diff-tree log range-diff reflog rev-list shortlog "
     "show stash whatchanged",
     "output"},
    {"cherry-pick revert", "output strategy"},
    {"rebase", "exec strategy", "sx", "CSX"},
    {"pull", "strategy upload-pack", "s", "SXj"},
    {"fetch ls-remote push", "exec receive-pack upload-pack"},
    {"grep", "open-files-in-pager", "O", "ABCefm"},
    {"archive format-patch", "exec output output-directory", "o", "vUlSG"},
    {"apply", "build-fake-ancestor unsafe-paths"},
    {"init", "separate-git-dir template"},
    {"bisect", "", "", "", "bad good log new old reset skip start terms"},
    {"submodule", "", "", "",
     "absorbgitdirs add deinit init set-branch set-url status summary sync update"},
    {"worktree", "", "", "", "list lock prune unlock"},
};

constexpr use_t other_uses[] = {
    {"fd fdfind", "exec exec-batch", "xX", "EScdejot"},
    {"find", "fls fprint fprint0 fprintf"},
    {"rg", "hostname-bin pre"},
    {"rsync", "rsh rsync-path", "e", "@BMTf"},
    {"sort", "compress-program output", "o", "STkt"},
    {"tar",
     "checkpoint-action info-script new-volume-script rmt-command rsh-command to-command "
     "use-compress-program",
     "FI", "CHKLNTVXbfg"},
};

template <size_t N>
const use_t* find_use(const use_t (&uses)[N], text_t name) {
  const use_t* row = std::find_if(std::begin(uses), std::end(uses), [&](const use_t& use) {
    return dovrik_is_listed(use.names, name);
  });
  return row == std::end(uses) ? nullptr : row;
}

// Can a setting given with "-c" start nothing, nor lead git to another place?
bool is_harmless_setting(text_t setting) {
  const size_t end = std::min(setting.find('='), setting.size());
  std::string key(setting.substr(0, end));
  std::transform(key.begin(), key.end(), key.begin(), tolower);
  const text_t value = setting.substr(std::min(end + 1, setting.size()));
  const text_t section = text_t(key).substr(0, key.find('.'));
  if (std::count(key.begin(), key.end(), '.') == 1) {
    if (dovrik_is_listed("advice author blame branch color column commit fetch grep i18n log pull "
                         "push rebase rerere stash status user",
                         section))
      return true;
    if (dovrik_is_one_of(section, {"diff", "merge"}) &&
        !dovrik_is_one_of(
            key, {"diff.external", "diff.tool", "diff.guitool", "merge.tool", "merge.guitool"}))
      return true;
  }
  if (dovrik_is_one_of(
          key, {"core.abbrev", "core.autocrlf", "core.eol", "core.filemode", "core.ignorecase",
                "core.quotepath", "core.safecrlf", "core.whitespace", "format.pretty",
                "init.defaultbranch", "tag.gpgsign", "tag.sort"}))
    return true;
  // These name programs, but not every program does something.
  return (section == "pager" ||
          dovrik_is_one_of(key, {"core.pager", "core.editor", "core.fsmonitor", "sequence.editor",
                                 "credential.helper"})) &&
         dovrik_is_one_of(value, {"", "cat", "true", "false"});
}

// Reads `git config` settings, or sets harmless ones of this repository?
bool is_harmless_config(const words_t& words, size_t i) {
  bool elsewhere = false, unsets = false;
  for (; i < words.size(); i++) {
    const text_t word = words[i].text;
    if (dovrik_is_one_of(word, {"--get", "--get-all", "--get-regexp", "--get-urlmatch", "--list",
                                "-l", "get", "list"}))
      return true;
    if (dovrik_is_one_of(word, {"--global", "--system"})) {
      elsewhere = true;
    } else if (dovrik_is_one_of(word, {"-f", "--file", "--blob"})) {
      elsewhere = true;
      i++;
    } else if (dovrik_is_one_of(word, {"--unset", "--unset-all", "unset"})) {
      unsets = true;
    } else if (!dovrik_is_one_of(word, {"--local", "--add", "--replace-all", "--all", "--bool",
                                        "--int", "--path", "--null", "-z", "--includes",
                                        "--show-origin", "--show-scope", "--name-only", "set"}) &&
               !word.starts_with("--type=")) {
      break;
    }
  }
  if (i == words.size() || words[i].computed || words[i].text.starts_with('-')) return false;
  if (i + 1 == words.size()) return !unsets || !elsewhere;
  return !elsewhere && (unsets || is_harmless_setting(words[i].text + "=" + words[i + 1].text));
}

// Could the shell make an option of it? Of programs other than git only where the text for that
// stands right here, as in ${X:--o}: loops over "$file" are their daily work.
bool is_open(const word_t& word, bool is_git) {
  const size_t at = is_git ? std::min(word.unknown, word.glob) : word.worded;
  return at != word.none &&
         (word.splits || at == 0 || (word.text[0] == '-' && word.text.find('=') >= at));
}

// Is the word one of these long options? Most programs also take the beginning of one.
bool names_option(text_t word, text_t options) {
  if (!word.starts_with('-')) return false;
  if (!word.starts_with("--")) return dovrik_is_listed(options, word.substr(1));  // find has such
  word = word.substr(2, word.find('=') - 2);
  return !word.empty() && (" " + std::string(options)).find(" " + std::string(word)) != word.npos;
}

// Does the word hold one of the letters, before one of those that take a value?
bool has_letter(text_t word, text_t letters, text_t valued) {
  const size_t at = word.find_first_of(letters);
  return at != word.npos && at < word.find_first_of(valued);
}

// Does "--" end the options here, or is it the value of the one before?
bool ends_options(const words_t& words, size_t i) {
  const text_t before = words[i - 1].text;
  return words[i].text == "--" &&
         (!before.starts_with('-') || before.find('=') != before.npos ||
          dovrik_is_listed("--all --cached --follow --graph --name-only --name-status --no-color "
                           "--numstat --oneline --patch --quiet --staged --stat -E -F -P -a -b -i "
                           "-p -q -s -u -v -w -z",
                           before)) &&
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

bool leads_elsewhere(text_t path) {
  return path.starts_with('/') || path.starts_with('~') || path.find("..") != path.npos;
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
bool replace_alias(words_t* words, size_t at) {
  const word_t place = (*words)[at];
  const std::string alias = dovrik_git_user_alias(place.text);
  if (alias.empty() || alias[0] == '!') return false;
  const words_t meant = alias_words(alias, place);
  words->erase(words->begin() + at);
  words->insert(words->begin() + at, meant.begin(), meant.end());
  return true;
}

class measure_t {
 public:
  measure_t(const words_t& words, bool fed) : words_(words), fed_(fed) {}

  void git(size_t program);
  void use(const use_t& use, size_t from, bool is_git);
  size_t reach() const { return reach_; }

 private:
  void need(size_t i) { reach_ = std::max(reach_, words_[std::min(i, words_.size() - 1)].end); }
  bool is_harmless(const use_t& use, size_t from, size_t i, bool is_git) const;

  words_t words_;
  bool fed_;
  size_t reach_ = 0;
};

void measure_t::git(size_t program) {
  size_t i = program + 1, aliases = 0;
  const use_t* known = nullptr;
  while (!known) {
    for (; i < words_.size() && words_[i].text.starts_with('-') && !is_open(words_[i], true); i++) {
      const text_t word = words_[i].text;
      if (dovrik_is_listed("-P -p -v -h --glob-pathspecs --help --icase-pathspecs "
                           "--literal-pathspecs --no-optional-locks --no-pager "
                           "--no-replace-objects --noglob-pathspecs --paginate --version",
                           word))
        continue;
      const bool has_next = i + 1 < words_.size();
      if (word == "-C" && has_next && !words_[i + 1].splits) {
        i++;
      } else if (word == "-c" && has_next) {
        i++;
        if (words_[i].computed || !is_harmless_setting(words_[i].text)) need(i);
      } else {
        need(i);
      }
    }
    if (i >= words_.size()) {
      if (fed_) reach_ = word_t::none;
      return;
    }
    if (words_[i].computed) return need(i);
    if (words_[i].text == "config") {
      if (!is_harmless_config(words_, i + 1)) need(i);
      return;
    }
    known = find_use(git_uses, words_[i].text);
    if (!known && (aliases++ == max_aliases || !replace_alias(&words_, i))) return need(i);
  }
  use(*known, i + 1, true);
}

bool measure_t::is_harmless(const use_t& use, size_t from, size_t i, bool is_git) const {
  const word_t& word = words_[i];
  if (is_open(word, is_git)) return false;
  if (use.names == "init" && (word.computed || leads_elsewhere(word.text))) return false;
  const bool is_long = word.text.starts_with("--");
  const bool is_bundle = use.names == "tar" && i == from;  // `tar czf`, without the dash
  const bool is_short = !is_long && (word.text.starts_with('-') || is_bundle);
  if (!names_option(word.text, use.options) &&
      !(is_short && has_letter(word.text, use.letters, use.valued)))
    return true;
  const size_t at = is_long ? word.text.find('=') : word.text.find_first_of(use.letters);
  text_t value = at == word.none ? text_t() : text_t(word.text).substr(at + 1);
  bool is_known = !word.computed;
  if (value.empty() && i + 1 < words_.size()) {
    value = words_[i + 1].text;
    is_known &= !words_[i + 1].computed;
  }
  return is_known && is_usual_helper(value);
}

void measure_t::use(const use_t& use, size_t from, bool is_git) {
  if (!use.operations.empty()) {
    size_t i = from;
    while (i < words_.size() && words_[i].text.starts_with('-') && !words_[i].computed) i++;
    if (i < words_.size() ? !dovrik_is_listed(use.operations, words_[i].text) : fed_)
      need(from - 1);
    return;
  }
  if (use.options.empty()) return;
  for (size_t i = from; i < words_.size(); i++) {
    if (ends_options(words_, i)) return;
    if (!is_harmless(use, from, i, is_git)) need(i);
  }
  if (fed_ && is_git) reach_ = word_t::none;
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
    if (call.empty() || aliases == max_aliases || find_use(git_uses, call[0].text) ||
        !replace_alias(&call, 0))
      return call;
  }
}

size_t dovrik_command_reach(const words_t& words, size_t program, bool fed) {
  const text_t name = text_t(words[program].text).substr(words[program].text.rfind('/') + 1);
  measure_t measure(words, fed);
  if (name == "git")
    measure.git(program);
  else if (const use_t* known = find_use(other_uses, name))
    measure.use(*known, program + 1, false);
  return measure.reach();
}
