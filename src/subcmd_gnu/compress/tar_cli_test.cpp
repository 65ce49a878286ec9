// tar's command line, creating, listing and extracting.
#include "selftest/command_cases.h"

namespace {

// Runs tar through short shell scripts and compares their output, exit code and complaints with
// what is expected. The cases are rows of data, and test_tar_cli hands them to the shared runner
// together with this fixture. The fixture makes one small tree, d/f, d/s/g, t and an empty x, and
// defines two shell functions for the scripts: all prints the paths below a directory without
// their leading ./, and names prints the members of an archive. Both sort and join their lines, so
// the order of a directory walk can't change a result. Expected outputs rely on this tree, so a
// change to it reaches many rows.
constexpr char fixture[] =
    "mkdir -p d/s x; echo one > d/f; echo two > d/s/g; echo top > t; "
    "all() { (cd $1; find . -mindepth 1 | cut -c3- | sort | xargs); }; "
    "names() { tar tf $1 | sort | xargs; }";

// What all prints for a directory into which the fixture's d was extracted in full.
constexpr char whole[] = "d d/f d/s d/s/g\n";
// Setup for rows that need an archive a to read: d with all that is below it, and then t.
constexpr char packed[] = "tar cf a d t";

// Builds a row that has no standard input and whose last field is false. The error is a fragment
// and not the whole message: "you must specify one of" is only the start of what tar prints.
// before holds shell commands that prepare more than the fixture does, such as making a pipe.
constexpr command_case_t ours(const char* arguments, const char* output, int exit = 0,
                              const char* error = nullptr, const char* before = nullptr) {
  // The fields go by position: script, standard input, output, exit code, error fragment, setup
  // and flag.
  return {arguments, "", output, exit, error, before, false};
}

// The exit code is that of the whole script, so a tar that fails in the middle shows up as a 1
// printed by echo $?, while the row itself expects 0. The damage rows depend on sizes: t takes
// 1024 bytes of its archive, so a cut at 90000 falls inside b, and t is extracted while b is not.
// The row that writes XXXX hits the first four of the last eight bytes, where gzip keeps its CRC.
// That error appears only after all data is unpacked, and yet x/t must still be old.
constexpr command_case_t cases[] = {
    // The command line
    {"cfC a d f; names a", "", "f\n"},
    {"cfz a d; gzip -t < a && tar --extract --file=a -C x; all x", "", whole},
    ours("cfa.tar t; tar -tfa.tar", "t\n"),
    ours("cfdoc t d/f; tar tfdoc; tar cfzoo d/f t; cat t; ls", "t\nd/f\ntop\nd\ndoc\nt\nx\nzoo\n"),
    ours("cfvP a t; echo $?; ls", "2\nd\nt\nx\n", 0, "invalid key — P"),
    {"chof - t | tar xvfo - -C x; cat x/t", "", "t\ntop\n"},
    {"vf a", "", "", 2, "you must specify one of"},
    {"cf", "", "", 2, "-f: missing argument"},
    ours("cq", "", 2, "invalid key"),
    ours("-x -", "", 2, "invalid option"),
    {"czjf a t", "", "", 2, "conflicting compression options"},
    {"cf a", "", "", 2, "refusing to create an empty archive"},
    ours("cf a --exclude-vcs-ignores d", "", 2, "--exclude-vcs-ignores is not supported"),
    {"cf a --format=gnu --same-owner t; names a", "", "t\n"},
    ours("cf a --format=cpio t", "", 2, "--format=cpio is not supported"),
    ours("cf a t --mtime", "", 2, "--mtime: missing argument"),
    {"cf a t -C d", "", "", 2, "put it before them"},
    {"cf a -T list --null", "", "", 2, "put it first", "echo t > list"},
    ours("xf a -C x t -C d d", "", 2, "-C between names is not supported", packed),
    ours("cf a --mtime=2020-01-01 t", "", 2, "not supported"),
    ours("cf a --mode=u+x t", "", 2, "not supported"),
    ours("cf a --owner=alice:1000 --group=7 --mode=0640 --mtime=@2000 t; tar tvf a",
         "-rw-r----- 1000/7        4 1970-01-01 00:33 t\n"),
    ours("xz; echo $?; tar tf a; echo $?; tar df a; echo $?; tar rf a t; tar tf a", "1\n1\n1\nt\n",
         0, "a: unexpected end of archive", ": > a"),

    // Creating
    {R"sh(cf a "$n"; tar tf a; tar xvf a -C x; test -f "x/$n")sh", "",
     "é\\033[2J\\nb\\302\\233\né\\033[2J\\nb\\302\\233\n", 0, nullptr,
     R"sh(n=$(printf 'é\033[2J\nb\302\233'); touch "$n")sh", false},
    ours("cjf j t; tar cJf J t; tar cZf Z t; tar cf s --zstd t; tar cf a.tbz t; "
         "for a in j J Z s a.tbz; do od -An -tx1 -N2 $a; cat $a | tar xO; done | xargs",
         "42 5a top fd 37 top 1f 9d top 28 b5 top 42 5a top\n"),
    {"cvf - t | tar xC x; cat x/t", "", "top\n", 0, "t\n"},
    {"cf a --exclude='g*' --exclude=t d/ t; names a", "", "d/ d/f d/s/\n"},
    {"cf a --anchored --exclude=f --no-anchored --exclude=s/g --no-wildcards --exclude='t*' d t; "
     "names a",
     "", "d/ d/f d/s/ t\n"},
    {"cf a --no-recursion x --recursion d; names a", "", "d/ d/f d/s/ d/s/g x/\n"},
    ours("cf a p t; echo $?; names a", "0\nt\n", 0, "p: not added", "mkfifo p"),
    {"cf a -T list; tar tf a | wc -l; tar tf a -T - | xargs", "7\n600\n", "600\n600 7\n", 0,
     nullptr, "seq 600 | sort > list; xargs touch < list"},
    {"cf d/a d; tar cf d/a d; names d/a", "", "d/ d/f d/s/ d/s/g\n", 0, "not added to itself"},
    {"cf a -C x ../t; names a", "", "t\n", 0, "Removing leading '../'"},
    {"cf a t -C d f -T list -C s g; names a; tar xf a -C x -C y; cat x/y/g", "", "f g s/g t\ntwo\n",
     0, nullptr, "echo s/g > list; mkdir x/y"},
    {"cf a --null -T list; names a | wc -l; tar cf a -T list; names a | wc -l", "", "1\n1\n", 0,
     nullptr, R"(n=$(printf 'a\nb'); touch "$n"; printf 't\0%s\0' "$n" > list)"},
    {"cf a --exclude-from list d t; tar cf b -X list t d/f; names a; names b", "",
     "d/ d/f t\nd/f t\n", 0, nullptr, "printf 's \n\n \n' > list"},
    ours("cf a --exclude-vcs d d/.git/x; names a", "d/ d/.git/x d/.git2 d/f d/s/\n", 0, nullptr,
         "mkdir d/.git d/s/.svn; touch d/.git2 d/.git/x d/s/.gitignore; rm d/s/g"),
    {"chf a d; names a; tar xf a -C x; cat x/d/l", "", "d/ d/f d/l d/lt/ d/lt/g d/s/ d/s/g\none\n",
     0, nullptr, "ln -s f d/l; ln -s s d/lt"},
    ours("cf a --dereference d; echo $?; names a", "1\nd/ d/f d/s/ d/s/g\n", 0,
         "d/s/up: Too many levels", "ln -s .. d/s/up"),
    ours("cf - gone t > a; echo $?; names a", "1\nt\n", 0, "gone: No such file"),
    ours("cf /dev/full t", "", 1, "No space left"),
    ours("--version >/dev/null; (ulimit -f 9; tar cf a b1); echo $?; names a; ls -d a*",
         "1\nt\na\n", 0, "File too large", "tar cf a t; seq 30000 > b1"),

    // Selecting
    {"tf a d/s/ t | sort | xargs", "", "d/s/ d/s/g t\n", 0, nullptr, packed},
    {"tf a t d/no", "", "t\n", 2, "d/no: Not found in archive", packed},
    {"tf a --wildcards --no-anchored 'g*' --no-recursion d | sort | xargs", "", "d/ d/s/g\n", 0,
     nullptr, packed},
    {"xf a no", "", "", 2, "no entries matched", packed},
    {"xf a -C x --exclude=s; all x", "", "d d/f t\n", 0, nullptr, packed},
    {"xvOf a t", "", "top\n", 0, "t\n", packed},

    // Extracting
    {"cf a -C d .; tar xf a -C x; tar xf a -C x; all x; cat x/l2", "", "f l1 l2 s s/g\none\n", 0,
     nullptr, "ln -s ./f d/l1; ln -s l1 d/l2"},
    ours("xkf a; cat t; tar xf a; cat t", "new\ntop\n", 0, nullptr, "tar cf a t; echo new > t"),
    {"xf a -C x --strip-components=2; all x", "", "g\n", 0, nullptr, packed},
    {"xf a; stat -c %Y t; tar xmf a; test $(stat -c %Y t) -gt 1000", "", "1000\n", 0, nullptr,
     "tar cf a --mtime=@1000 t"},
    ours("xf a -C x; echo $?; all x", "1\nt\n", 0, "up: unsafe name or link target",
         "ln -s ../t up; tar cf a up t"),
    {"xf a -C x --no-same-permissions; stat -c %a x/d x/t; tar xpf a; stat -c %a d t", "",
     "750\n640\n777\n666\n", 0, nullptr, "chmod 777 d; chmod 666 t; tar cf a d t; umask 027"},
    ours("xf t", "", 1, "t: not a tar archive"),

    // Damage
    ours("--version >/dev/null; seq 30000 > b; tar cf a t b; head -c 90000 a > cut; "
         "tar tf cut; echo $?; tar xf cut -C x; echo $?; all x",
         "t\nb\n1\n1\nt\n", 0, "cut: unexpected end of archive"),
    ours("--version >/dev/null; seq 300000 > b; tar cz t b | head -c 400000 | tar xC x; echo $?; "
         "all x",
         "1\nt\n", 0, "stdin: "),
    ours("czf a t d; printf XXXX | dd of=a bs=1 seek=$(($(wc -c < a) - 8)) conv=notrunc "
         "2>/dev/null; "
         "echo old > x/t; tar xf a -C x; echo $?; cat x/t; all x",
         "1\nold\nd d/s t\n", 0, "CRC check failed"),
};

}  // namespace

// The table goes in as an array, so a new row needs no count to be changed anywhere.
int test_tar_cli() {
  return dovrik_test_command("tar", cases, fixture);
}
