/*
 * Describes known programs in a constant table and finds options and their values in words that
 * are already split. dovrik_find_program gives the row for a name, and the lists in that row have
 * the form that dovrik_option_end and dovrik_option_value take as `options`. dovrik_is_listed
 * compares whole entries, for program names as well as for options with one dash. No state changes
 * here, and results point into the table or the caller's words instead of owning text.
 */
#include "tools/permission/programs.h"

#include <iterator>

namespace {

using text_t = std::string_view;
using enum dovrik_program_row_t::kind_t;

// Lists used more than once. fd_runs and rg_runs each fill two fields of their row, `strays` and
// `commands`, because the option starts a program and the command follows it.
constexpr text_t fd_runs = "-xX --exec --exec-batch", rg_runs = "--hostname-bin --pre",
                 into = "--output";
// What has such an option starts git in another repository, `git remote` when that is used.
constexpr text_t far = "--upload-pack";

// Fields are positional, and those left out keep their defaults, so the first row is simply
// `reads`. The number's meaning depends on the kind: 2 for uniq is the operand it writes to, while
// 1 for timeout is the one operand of its own before the command. The search stops at the first
// row with the name, so a name repeated further down would have no effect. find's options stand
// without their dash, as "delete", since dovrik_option_end removes it before it looks them up.
constexpr dovrik_program_row_t programs[] = {
    {": [ [[ basename cat cd cmp comm cut df diff dirname du echo exit export false for grep "
     "head id ls md5sum nl od popd printf ps pushd pwd readlink realpath seq set sha256sum sleep "
     "stat tail test tr true type uname wc whereis which whoami"},
    {"date", reads, "", "", "-s --set"},
    {"fd fdfind", reads, fd_runs, "-EScdejot", "", 0, "", fd_runs},
    {"file", reads, "", "", "-C --compile"},
    {"find", reads, "execdir okdir", "", "delete", 0, "", "exec execdir ok okdir", "",
     "fls fprint fprint0 fprintf"},
    {"hostname", reads, "", "", "", 1},
    {"rg", reads, rg_runs, "", "", 0, "", rg_runs},
    {"rsync", changes, "-e --rsh --rsync-path", "-@BMTf"},
    {"sed", reads, "", "", "-i --in-place"},
    {"sort", reads, "--compress-program", "-STkt", "", 0, "", "", "", "-o --output"},
    {"tar", changes,
     "-FI --checkpoint-action --info-script --new-volume-script --rmt-command --rsh-command "
     "--to-command --use-compress-program",
     "-CHKLNTVXbfg"},
    {"tree", reads, "", "", "-Ro"},
    {"uniq", reads, "", "", "", 2},

    {"git-cat-file git-check-attr git-check-ignore git-check-mailmap git-cherry git-count-objects "
     "git-describe git-for-each-ref git-help git-ls-files git-ls-tree git-merge-base "
     "git-merge-tree git-name-rev git-rev-parse git-show-branch git-show-ref git-status git-var "
     "git-verify-commit git-verify-tag git-version"},
    {"git-annotate git-blame git-diff git-diff-files git-diff-index git-diff-tree git-log "
     "git-range-diff git-rev-list git-shortlog git-show git-whatchanged",
     reads, "", "", "", 0, "", "", "", into},
    {"git-branch git-tag", reads, "", "", "--edit-description --unset-upstream", 1},
    {"git-config", reads, "", "-f --blob --file",
     "-e --add --edit --remove-section --rename-section --replace-all --unset-all", 2},
    {"git-grep", reads, "-O --open-files-in-pager", "-ABCefm"},
    {"git-ls-remote", reads, "--exec --upload-pack"},
    {"git-reflog", reads, "", "", "", 1, "", "", "", into},
    {"git-add git-am git-checkout git-clean git-commit git-fsck git-gc git-hash-object git-merge "
     "git-notes "
     "git-prune git-replace git-rerere git-reset git-restore git-rm git-sparse-checkout git-stage "
     "git-switch git-symbolic-ref git-update-index git-update-ref",
     changes},
    {"git-apply", changes, "--build-fake-ancestor --unsafe-paths"},
    {"git-archive", changes, "--exec --upload-pack", "", "", 0, "", "", "", "-o --output"},
    {"git-bisect", changes, "", "", "", 0, "", "", "bad good log new old reset skip start terms"},
    {"git-cherry-pick git-revert", changes, "--strategy", "", "", 0, "", "", "", into},
    {"git-clone", puts, "-cu --config --separate-git-dir --template --upload-pack", "-bjo"},
    {"git-fetch", changes, far},
    {"git-format-patch", changes, "", "-GSUlv", "", 0, "", "", "", "-o --output-directory"},
    {"git-init", puts, "--separate-git-dir --template", "-b"},
    {"git-mv", puts},
    {"git-pull", changes, "-s --strategy --upload-pack", "-SXj"},
    {"git-push", changes, "--exec --receive-pack"},
    {"git-rebase", changes, "-sx --exec --strategy", "-CSX", "", 0, "-x --exec"},
    {"git-remote", reads, far, "", "", 1},
    {"git-stash", changes, "", "", "", 0, "", "", "", into},
    {"git-submodule", puts, "", "", "", 0, "", "",
     "absorbgitdirs add deinit init set-branch set-url status summary sync update"},
    {"git-worktree", changes, "", "", "", 0, "", "", "list lock prune unlock"},

    {"builtin busybox chronic command nohup setsid unbuffer valgrind", runs},
    {"chroot", runs, "", "--groups --userspec", "", 1},
    {"chrt", runs, "", "-DPT --sched-deadline --sched-period --sched-runtime", "", 1},
    {"doas", runs, "", "-Cu"},
    {"env", runs, "-C --chdir", "-u --unset", "", 0, "-S --split-string"},
    {"exec", runs, "", "-a"},
    {"fakeroot", runs, "", "-is --faked --lib"},
    {"flock", runs, "", "-Ew --conflict-exit-code --timeout --wait", "", 1, "-c --command"},
    {"ionice", runs, "", "-cnpPu --class --classdata"},
    {"ltrace", runs, "", "-aelnopsu --output"},
    {"nice", runs, "", "-n --adjustment"},
    {"nsenter", runs, "", "-GSt --setgid --setuid --target"},
    {"pkexec", runs, "", "--user"},
    {"prlimit", runs, "", "-op --output --pid"},
    {"runuser", runs, "", "-Ggsu --group --shell --supp-group --user", "", 0, "-c --command"},
    {"script su", changes, "", "", "", 0, "-c --command"},
    {"setpriv", runs, "",
     "--ambient-caps --bounding-set --groups --inh-caps --pdeathsig --regid --reuid"},
    {"stdbuf", runs, "", "-eio --error --input --output"},
    {"strace", runs, "", "-EIOPSXabeopsu --output --trace"},
    {"sudo", runs, "",
     "-CDRTUghprtu --user --group --chdir --chroot --close-from --command-timeout --host "
     "--other-user --prompt --role --type"},
    {"systemd-run", runs, "",
     "-EGHMpu --description --gid --host --machine --nice --property --service-type --setenv "
     "--slice --uid --unit --working-directory"},
    {"taskset", runs, "", "", "", 1},
    {"time", runs, "", "-fo --format --output"},
    {"timeout", runs, "", "-ks --kill-after --signal", "", 1},
    {"unshare", runs, "",
     "-GRSw --map-group --map-user --propagation --root --setgid --setgroups --setuid --wd"},
    {"xargs", runs, "",
     "-EILPadns --arg-file --delimiter --max-args --max-chars --max-procs --process-slot-var"},
    {"xvfb-run", runs, "", "-efnpsw --auth-file --error-file --server-args --server-num --wait"},

    {"eval", texts},
    {"parallel", texts, "",
     "-CILNPSajn --arg-file --block --colsep --delay --halt --joblog --jobs --max-args --max-lines "
     "--results --retries --tagstring --timeout"},
    {"trap", texts, "", "", "", 1},
    {"watch", texts, "", "-nq --equexit --interval"},
    {". ash dash ksh source zsh", shell, "", "-o"},
    {"bash sh", shell, "", "-oO --init-file --rcfile"},
};

// "ab" of "-ab --long".
text_t letters_of(text_t options) {
  // A list that starts with a long option or a plain word has no letters. For "-xX --exec" the
  // blank is at 3, so two characters are taken; without a blank, npos - 1 takes all the rest.
  return options.size() > 1 && options[0] == '-' && options[1] != '-'
             ? options.substr(1, options.find(' ') - 1)
             : "";
}

}  // namespace

// The name must be one whole entry, so a git command is looked up in its joined form, "git-log".
// The row is part of the static table: it stays valid and is not to be freed.
const dovrik_program_row_t* dovrik_find_program(text_t name) {
  const auto* row = std::find_if(std::begin(programs), std::end(programs), [&](const auto& one) {
    return dovrik_is_listed(one.names, name);
  });
  return row == std::end(programs) ? nullptr : row;
}

bool dovrik_is_listed(text_t list, text_t word) {
  // A word with a blank could match across two neighbouring entries, and an empty one would be
  // found at once.
  if (word.empty() || word.find(' ') != word.npos) return false;
  // A hit inside a longer entry is passed over and the search goes on behind it: "ls" is first
  // found in "false", and only later as an entry of its own.
  for (size_t at = list.find(word); at != list.npos; at = list.find(word, at + 1)) {
    const size_t end = at + word.size();
    if ((at == 0 || list[at - 1] == ' ') && (end == list.size() || list[end] == ' ')) return true;
  }
  return false;
}

// Three results to tell apart: a position inside the word, where an attached value starts; the
// word's size, when the value would be the next word; and npos for no match. A lone "-" is no
// option.
size_t dovrik_option_end(text_t word, text_t options, text_t valued) {
  if (word.size() < 2 || word[0] != '-') return word.npos;
  if (word[1] == '-') {
    const text_t name = word.substr(0, word.find('='));
    // Finding the name anywhere in the list lets shortened options match, "--out" for "--output".
    // It also matches more than one entry where they begin alike. The length check keeps a bare
    // "--" from matching every long option.
    const bool is_one = name.size() > 2 && options.find(name) != word.npos;
    // For "--out=x" the name has 5 characters, so the value begins at 6. For "--output" the
    // minimum is the word's size, 8.
    return is_one ? std::min(name.size() + 1, word.size()) : word.npos;
  }
  // Options of several letters behind one dash, as "-delete", must be tried as a whole before the
  // word is read as a group of letters.
  if (dovrik_is_listed(options, word.substr(1))) return word.size();
  const size_t at = word.find_first_of(letters_of(options), 1);
  // The letter counts only when it comes before any letter that takes a value. With options "-O"
  // and valued "-ABCefm", "-nOless" gives 3, where "less" begins, but "-eO" gives npos, since the
  // O is then the value of e. A letter in both lists would give npos too. An empty list gives npos
  // as its position, which is larger than any real one.
  return at < word.find_first_of(letters_of(valued), 1) ? at + 1 : word.npos;
}

// `i` must be a valid index. The result is a view of a word's text, so `words` has to outlive it.
std::optional<text_t> dovrik_option_value(const dovrik_command_words_t& words, size_t i,
                                          text_t options, size_t* next) {
  const text_t word = words[i].text;
  const size_t at = dovrik_option_end(word, options);
  *next = i + 1;
  // The value is attached, as in "-Sls", and *next stays at i + 1. npos is the largest size_t and
  // so does not pass here.
  if (at < word.size()) return word.substr(at);
  // No such option and an option without a word behind it look alike to the caller. An empty next
  // word is different: it is returned as a value of length 0.
  if (at == word.npos || *next == words.size()) return {};
  // The value is a word of its own, so it is consumed as well: *next becomes i + 2, and a caller
  // that goes on from there does not take it for an operand.
  return words[(*next)++].text;
}
