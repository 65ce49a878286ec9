// Every format through the three tools, and what they refuse.
// needs: p7zip-full
#include <linux/capability.h>
#include <sys/syscall.h>

#include "packs/pack_testing.h"
#include "tools/tool_output.h"

namespace {

constexpr char create[] = "archive_create", list[] = "archive_list", extract[] = "archive_extract";

constexpr dovrik_pack_case_t cases[] = {
    {"an explicit format", "", create, R"({"archive_path":"bare","source":"a","format":"tar.gz"})",
     "(format=tar.gz, 1 source)", "gzip -t < bare"},
    {"no format", "", create, R"({"archive_path":"x.7z","source":"a"})", "!cannot infer format"},
    {"an existing target", "", create, R"({"archive_path":"r.zip","source":"a"})",
     "!exists (pass overwrite=true"},
    {"one that is no archive", "", create,
     R"({"archive_path":"a","source":"d","format":"tar","overwrite":true})",
     "!does not look like an archive", "is a 'A\\n'"},
    {"a dry run", "", create, R"({"archive_path":"n.tgz","source":["a","d"],"dry_run":true})",
     "(format=tar.gz) from 2 sources", "test ! -e n.tgz"},
    {"two sources of one name", "echo B > d/a", create,
     R"({"archive_path":"n.zip","source":["a","d/a"]})", "!two sources are named 'a'"},
    {"a pipe as a source", "", create, R"({"archive_path":"n.zip","source":"d/pipe"})",
     "!is not a regular file or directory"},
    {"a link as a source", "", create, R"({"archive_path":"l.tar","source":"d/link"})", "wrote",
     "test \"$(tar xOf l.tar link)\" = F"},
    {"the archive in its own source", "", create, R"({"archive_path":"d/in.tar","source":"d"})",
     "wrote", "! tar tf d/in.tar | grep in.tar && rm d/in.tar"},
    {"the old archive as a source", "cp r.zip was.zip; ln -s was.zip way.zip", create,
     R"({"archive_path":"was.zip","source":["a","way.zip"],"overwrite":true})",
     "!was.zip is the archive itself", "cmp r.zip was.zip && rm was.zip way.zip"},
    {"a failure keeps the old target", "cp r.zip was", create,
     R"({"archive_path":"r.zip","source":["a","/proc/self/clear_refs"],"overwrite":true})",
     "!archive_create: ", "cmp r.zip was && test ! -e r.zip.*tmp*"},

    {"a folder that shows names alone", "mkdir shut; echo x > shut/x; chmod 600 shut", create,
     R"({"archive_path":"n.tar","source":"shut"})", "!shut/x to TAR",
     "chmod 700 shut; test ! -e n.tar"},

    {"a secret as a source",
     "mkdir -p k/.ssh; echo key > k/.ssh/id_rsa; echo x | tee k/ok > k/denied", create,
     R"({"archive_path":"k.tar","source":"k/.ssh/id_rsa"})", "!", "test ! -e k.tar"},
    {"secrets and denied files in a tree", "", create, R"({"archive_path":"k.tar","source":"k"})",
     "\nk/denied", "tar tf k.tar | grep k/ok && ! tar tf k.tar | grep -e id_rsa -e denied"},
    {"a denied archive", "cp k.tar denied.tar", list, R"({"archive_path":"denied.tar"})", "!"},
    {"members that may not be written",
     "mkdir -p k/.git/hooks; echo x > k/.git/hooks/pre-commit; tar cf evil.tar -C k .", extract,
     R"({"archive_path":"evil.tar","dest_dir":"e"})", "\n.ssh/id_rsa",
     "test -f e/ok -a ! -e e/.ssh/id_rsa -a ! -e e/denied -a ! -e e/.git/hooks/pre-commit"},
    {"a hard link to a secret",
     "ln k/.ssh/id_rsa k/alias; tar cf h.tar -C k .ssh/id_rsa alias; rm k/alias", extract,
     R"({"archive_path":"h.tar","dest_dir":"k"})", "\nalias", "test ! -e k/alias"},

    {"ZIP leaves out links and pipes", "", list, R"({"archive_path":"r.zip"})",
     "format=zip count=4 "},
    {"and says so", "", create, R"({"archive_path":"s.zip","source":"d"})",
     "no links, pipes, sockets or devices:\nd/"},
    {"so does tar of a pipe", "", create, R"({"archive_path":"s.tar","source":"d"})",
     "\nLeft out 1, as pipes, sockets and devices are not supported:\nd/pipe"},
    {"an empty tar", "head -c 1024 /dev/zero > E.TAR", list, R"({"archive_path":"E.TAR"})",
     "count=0"},
    {"an unknown suffix", "", list, R"({"archive_path":"a"})", "!unrecognised archive format"},
    {"a damaged archive", "echo junk > j.zip", list, R"({"archive_path":"j.zip"})",
     "!(error -1001)"},
    {"a name is one line", "n=$(printf 'x\\ny\\033'); touch \"$n\"; tar cf odd.tar \"$n\"", list,
     R"({"archive_path":"odd.tar"})", "\nx\\ny\\033\n"},
    {"a long listing", "n=$(printf %0200d 0); touch $n; yes $n | head -400 | tar cf many.tar -T -",
     list, R"({"archive_path":"many.tar"})", "count=326+ "},

    {"a dry extraction", "", extract, R"({"archive_path":"r.zip","dest_dir":"n","dry_run":true})",
     "(would create dest_dir)", "test ! -e n"},
    {"existing files are kept", "echo mine > out.tar/a", extract,
     R"({"archive_path":"r.tar","dest_dir":"out.tar"})", "(3 of them existed and were kept",
     "is out.tar/a 'mine\\n'"},
    {"or replaced", "", extract,
     R"({"archive_path":"r.tar","dest_dir":"out.tar","overwrite":true})", "Extracted 5 members",
     "is out.tar/a 'A\\n'"},
    {"the last version of a file, and the folders' modes",
     "mkdir -p v/s/t; echo 1 >v/s/f; chmod 2707 v/s; chmod 555 v; chmod 700 v/s/t; tar cf v.tar v;"
     "echo 2 >v/s/f; tar rf v.tar v/s/f",
     extract, R"({"archive_path":"v.tar","dest_dir":"w"})", "Extracted 5 members",
     "is w/v/s/f '2\\n' && test \"$(stat -c %a w/v w/v/s w/v/s/t | xargs)\" = '555 705 700'"},
    {"but not of those that were there", "mkdir -pm 711 w2/v; chmod 711 w2/v", extract,
     R"({"archive_path":"v.tar","dest_dir":"w2"})", "Extracted",
     "test $(stat -c %a w2/v) = 711 && chmod u+w v w/v"},
    {"a failure names its member", "mkdir -p blocked/a", extract,
     R"({"archive_path":"r.zip","dest_dir":"blocked","overwrite":true})",
     "!(error -1006): a: Is a directory"},
    {"too many members", "", extract, R"({"archive_path":"r.zip","dest_dir":"n","max_files":3})",
     "!exceeds 3 limit"},
    {"too many bytes", "", extract,
     R"({"archive_path":"r.zip","dest_dir":"n","max_total_bytes":3})", "!size 4 exceeds 3 limit"},
    {"also while decoding", "", extract,
     R"({"archive_path":"r.tgz","dest_dir":"n","max_total_bytes":1})", "!exceeds 1 limit"},
    {"a file as the destination", "", extract, R"({"archive_path":"r.zip","dest_dir":"a"})",
     "!not a directory"},
    {"a name that climbs", "tar cPf slip.tar a ../project/a", extract,
     R"({"archive_path":"slip.tar","dest_dir":"n"})", "!unsafe member path", "test ! -e n/a"},
    {"a link that leads out", "ln -s /etc out; tar cf link.tar a out", extract,
     R"({"archive_path":"link.tar","dest_dir":"n"})", "!unsafe TAR link target: out -> /etc",
     "test ! -e n/a"},
    {"a pipe as a member", "tar cf pipe.tar d/pipe", extract,
     R"({"archive_path":"pipe.tar","dest_dir":"n"})", "!d/pipe not extracted"},
};

// Root can look at everything, unless it does without these two.
void obey_modes(bool obey) {
  // A pid of 0 means the calling thread. Version 3 of the interface spreads 64 capabilities over
  // two 32-bit halves, which is why the kernel needs an array of two here; one element would be
  // written past its end.
  __user_cap_header_struct self = {_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct own[2] = {};
  syscall(SYS_capget, &self, own);
  // Starting from the permitted set makes the function work both ways: what an earlier call took
  // out of the effective set is still permitted and comes back here. A process without privileges
  // has nothing permitted, and nothing changes for it.
  own->effective = own->permitted;
  // Both bits have numbers below 32, so the first half holds them. The shift binds tighter than
  // the '|', which gives the mask 1 << 1 | 1 << 2 = 6. The permitted set keeps the two, or
  // obey_modes(false) could not restore them.
  if (obey) own->effective &= ~(1U << CAP_DAC_OVERRIDE | 1U << CAP_DAC_READ_SEARCH);
  syscall(SYS_capset, &self, own);
}

}  // namespace

// The round trips come first, as they leave behind the archives that the table of cases reads. The
// session rules and the 7z test also have to be settled before the table runs.
int test_archive_tools() {
  constexpr const char* suffixes[] = {".zip", ".tar", ".tgz", ".tar.bz2", ".Z", ".txz", ".tar.zst"};
  // The numbers in the cases follow from this tree. A ZIP of "a" and "d" holds a, d, d/f and
  // d/hollow, hence count=4 and a refusal at max_files 3. A tar also holds d/link, hence 5
  // members, of which a, d/f and d/link can be found existing. The files a and d/f have 2 bytes
  // each, hence "size 4 exceeds 3". The pipe goes into neither.
  dovrik_pack_project_t project(
      "mkdir -p d/hollow; echo A > a; echo F > d/f; ln -s f d/link; mkfifo d/pipe");
  // The context keeps a pointer to this table, so it has to live until the last call of the
  // project.
  dovrik_perm_table_t rules = {};
  // The archive tools are held to the rules of the plain file tools: the cases expect k/denied to
  // be left out of a new archive as unreadable, and e/denied to be left unwritten on extraction.
  for (const char* tool : {"read_file", "write_file"})
    dovrik_tools_perm_rule_add(&rules, tool, "*/denied*", DOVRIK_PERM_DECISION_DENY);
  project.ctx.perm.session_rules = &rules;
  // One test per suffix, one per case, and one for 7z, which is either run or skipped, so that the
  // plan is right on both kinds of machine.
  dovrik_test_plan(std::size(suffixes) + std::size(cases) + 1);

  // The order of the three parts counts: the extraction creates the folder that the shell line
  // then enters. For ".zip" it lists r.zip, extracts it to out.zip and looks there for both files
  // and the empty folder. An answer that begins with 'E' is the "Extracted" of a success.
  const auto comes_back = [&](const std::string& suffix) {
    const std::string archive = R"({"archive_path":"r)" + suffix + '"';
    return project.call(list, archive + "}").find("\nd/f\n") != std::string::npos &&
           project.call(extract, archive + R"(,"dest_dir":"out)" + suffix + "\"}")[0] == 'E' &&
           project.shell("cd out" + suffix +
                         " && is a 'A\\n' && is d/f 'F\\n' && test -d d/hollow");
  };
  for (const std::string suffix : suffixes) {
    // The result is not looked at here, because comes_back() fails anyway if there is no archive.
    // The slash behind "d/" is there on purpose: the members must still be named d/f and not f.
    project.call(create, R"({"source":["a","d/"],"archive_path":"r)" + suffix + "\"}");
    dovrik_test_ok(comes_back(suffix), suffix.c_str());
  }
  const bool has_7z = dovrik_tools_command_on_path("7z");
  // Where links are extracted as small files, the answer has to say so. Two archives go to the
  // same folder, so the second one finds d/link in place and needs overwrite.
  const auto tells_of_link = [&](const std::string& archive) {
    const std::string said = project.call(
        extract, R"({"dest_dir":"links","overwrite":true,"archive_path":")" + archive + "\"}");
    return said.find("Made no link of 1, but a file that holds its target:\nd/link") != said.npos;
  };
  // These archives are written by 7z and not by archive_create, so the shell line must run before
  // comes_back(".7z") can find r.7z. The switch -snl makes 7z store d/link as a link instead of
  // the file behind it.
  if (has_7z)
    dovrik_test_ok(project.shell("7z a r.7z a d/f d/hollow && 7z a -snl l.7z d/link d/f && "
                                 "7z a -snl l.zip d/link d/f") &&
                       comes_back(".7z") && tells_of_link("l.7z") && tells_of_link("l.zip"),
                   ".7z");
  else
    dovrik_test_skip(".7z", "7z(1) not available");
  // The case with the folder of mode 600 needs this: with those capabilities root could read
  // shut/x, and the expected refusal would not come.
  obey_modes(true);
  project.run(cases);
  obey_modes(false);
  return dovrik_test_done();
}
