/*
 * Feeds key bytes to the line editor and checks the text, the cursor and the screen that come of
 * them. The editing, reading and drawing tests work on an editor in memory and replay its output
 * into a screen model, while the resize tests run the whole read loop behind a test terminal. The
 * history tests write to data/history below the working directory. test_readline announces the
 * number of checks before it runs them, so a new check has to be counted there.
 */
#include "term/editor/readline.h"

#include <sys/stat.h>

#include <random>

#include "platform/fileio.h"
#include "selftest/pty.h"
#include "selftest/screen_model.h"
#include "selftest/tap.h"
#include "term/editor/readline_keys.h"
#include "term/screen.h"
#include "term/terminal.h"

namespace {

// The keys are put behind whatever an earlier feed left in the input, so an empty string still
// lets the editor read what is waiting. With `quiet` an unfinished paste ends with this call;
// false keeps it open for the next bytes.
dovrik_readline_result_t type(dovrik_readline_t* editor, std::string_view keys, bool quiet = true) {
  editor->inputs[0].bytes += keys;
  return dovrik_readline_feed(editor, &editor->inputs[0], quiet);
}

std::vector<std::string> some_words(std::string_view, std::string_view word) {
  // The first two words share the bytes ED 95 of their first letters but no whole character.
  std::vector<std::string> words = {"한글", "할", "alpha", "ax"};
  for (int i = 0; i < 200; i++) words.push_back("many" + std::to_string(i));
  // Stands behind 200 words that begin with "many": a common start taken from the first matches
  // alone would be "many" and not the "ma" that the table expects.
  words.push_back("mash");
  std::erase_if(words, [word](const std::string& w) { return !w.starts_with(word); });
  return words;
}

dovrik_readline_t fresh_editor() {
  dovrik_readline_t editor;
  // The newest entry comes last: one Up shows "git status", three reach "make 한글".
  editor.history.entries = {"make 한글", "git log", "git status"};
  editor.complete = some_words;
  editor.suggestion = "/help";
  dovrik_readline_reset(&editor, "> ");
  return editor;
}

// The keys are the raw bytes a terminal sends. In the second row, Alt-B and Ctrl-Left go back to
// the start of "two", Alt-D kills that word, Ctrl-E goes to the end and Ctrl-Y puts it back there,
// which leaves two blanks after "one".
constexpr struct {
  const char *what, *keys, *text;  // "|" marks the cursor
} edits[] = {
    {"arrows go by characters", "a한b\33[D\33[D\x7f", "|한b"},
    {"words", "one two three\33b\33[1;5D\33d\5\x19", "one  threetwo|"},
    {"Ctrl-U and Ctrl-A stay in their line", "ab\33\rcd\2\x15x\1", "ab\n|xd"},
    {"Ctrl-K at a line's end joins", "ab\33\rcd\33[A\5\v", "ab|cd"},
    {"a backslash continues", "ab\\\rc", "ab\nc|"},
    {"Up keeps the column of the text", "abc\33\rdef\2\2\33[A", "a|bc\ndef"},
    {"Down without browsing keeps the text", "typed\33[B\16", "typed|"},
    {"browsing comes back to the text", "typed\33[A\x10\33[B\33[B", "typed|"},
    {"there is nothing older than the oldest", "\x10\x10\x10\x10", "make 한글|"},
    {"search goes on to older lines", "\x12git\x12\r!", "git log!|"},
    {"search goes by characters", "\x12한힣\x7f글\r", "make 한글|"},
    {"Esc ends a search with the old text", "old\x12git\33", "old|"},
    {"Esc empties the line", "abc\33[27u", "|"},
    {"and ends browsing: what is typed next stays", "\33[A\33[27unew\33[B", "new|"},
    {"with the text from before", "typed\33[A\33[27u", "typed|"},
    {"a changed entry is still there", "\33[A!\33[A\33[B", "git status!|"},
    {"the text from before a search too", "typed\x12git\5\33[B", "typed|"},
    {"a suggestion is taken", "\t", "/help|"},
    {"but not behind text", "x\33[C", "x|"},
    {"a paste is text", "\33[200~a\tb\r\nc\rd\1\33[A\33[201~", "a\tb\nc\nd\1\33[A|"},
    {"bytes that are no text", "\33[200~a\xff\33[201~", "a\uFFFD|"},
    {"completion leaves what follows", "x al tail\33b\2\t", "x alpha| tail"},
    {"the common start is of all matches", "m\t", "ma|"},
    {"and ends between characters", "x 한\t \t", "x 한글 |"},
};

void test_edits() {
  for (const auto& c : edits) {
    // A new editor for each row, so that neither killed text nor a changed history entry reaches
    // the next one.
    dovrik_readline_t editor = fresh_editor();
    const bool goes_on = type(&editor, c.keys) == DOVRIK_READLINE_GOES_ON;
    // The cursor is a byte offset into the text. The insertion changes the editor's own text, so
    // nothing can be typed after it.
    dovrik_test_ok(goes_on && editor.text.insert(editor.cursor, "|") == c.text, c.what);
  }
}

void test_reads() {
  dovrik_readline_t editor = fresh_editor();
  const std::string big(100000, 'x');
  // Single bytes cut the paste marks, the CR LF and the wide letter apart. After the paste, two
  // steps back pass the letter and the line feed, Ctrl-U kills the 100000 letters before the
  // cursor, and Ctrl-Y has to bring all of them back.
  for (const char byte : "\33[200~" + big + "\r\n한\33[201~\2\2\x15\x19")
    type(&editor, {&byte, 1}, false);
  dovrik_test_ok(editor.text == big + "\n한",
                 "a paste may come in bytes; all that is killed returns");

  dovrik_readline_reset(&editor, "> ");
  // The mark that ends the paste is missing. The Ctrl-C that follows, in its CSI u form, must be
  // obeyed as a key and not be added to the text.
  type(&editor, "\33[200~cut");
  const bool way_out =
      editor.text == "cut" && type(&editor, "\33[99;5u") == DOVRIK_READLINE_INTERRUPTED;
  dovrik_readline_reset(&editor, "> ");
  const bool first =
      type(&editor, "one\rtwo\r") == DOVRIK_READLINE_ACCEPTED && editor.text == "one";
  // The reset empties the line but not the input: "two\r" still waits there, and the feed without
  // new keys accepts it.
  dovrik_readline_reset(&editor, "> ");
  dovrik_test_ok(
      way_out && first && type(&editor, "") == DOVRIK_READLINE_ACCEPTED && editor.text == "two",
      "a cut paste ends with its read; lines come one a read");

  dovrik_readline_reset(&editor, "> ");
  // The two matches, "alpha" and "ax", share no more than the "a" that is typed already, so Tab
  // has nothing to add and lists them.
  type(&editor, "a\t");
  dovrik_readline_draw(&editor, false);
  dovrik_test_ok(dovrik_test_screen(editor.out, 9, 80) == "> a\n  alpha\n  ax\n> a\n",
                 "matches are listed in order");
}

// Whatever way led to a text, the screen looks as if it had been drawn at once.
void test_pictures() {
  static constexpr const char* keys[] = {
      "a",      "bcd",  " ",     "한",    "\33\r",
      "\x7f",   "\x7f", "\33[A", "\33[B", "\33[D",
      "\33[3~", "\x17", "\v",    "\1",    "\33[200~\t\2\33[201~"};
  // The fixed seed gives the same keys in each run, so a difference can be reproduced.
  std::mt19937 random(1);
  bool same = true;
  for (int round = 0; round < 60 && same; round++) {
    dovrik_readline_t editor = fresh_editor();
    // Widths go from 7 to 10 columns. The prompt takes two of them, so a few letters are enough to
    // wrap.
    editor.columns = 7 + round % 4;
    editor.rows = 4;
    for (int i = 0; i < 60 && same; i++) {
      type(&editor, keys[random() % std::size(keys)]);
      dovrik_readline_draw(&editor, false);
      if (i % 5 == 0) {
        // Erases the screen behind the cursor, as other output might, and puts the cursor back.
        // Once the picture is told, the next drawing has to restore what is gone.
        editor.out.append("\0337").append(dovrik_term_erase_rest).append("\0338");
        editor.picture.forget_rest();
        dovrik_readline_draw(&editor, false);
      }
      // The copy forgets what is on the screen and draws everything, while the editor goes on from
      // its own picture.
      dovrik_readline_t whole = editor;
      whole.out.clear();
      whole.picture.forget();
      dovrik_readline_draw(&whole, false);
      // Equal text doesn't prove an equal cursor. The second pass erases from the cursor to the
      // end of the row, so a cursor in the wrong place leaves other text behind.
      for (const char* cursor : {"", "\33[K"})
        same &= dovrik_test_screen(editor.out + cursor, 4, editor.columns) ==
                dovrik_test_screen(whole.out + cursor, 4, editor.columns);
    }
  }
  dovrik_test_ok(same, "drawing the difference gives the same screen");

  dovrik_readline_t tall = fresh_editor();
  tall.columns = 5;
  tall.rows = 3;
  // With the prompt this makes five rows at five columns: "> one", an empty one, "wrapp", "ed" and
  // "last". Three fit on the screen, and unrolling has to bring out the other two.
  type(&tall, "\33[200~one\n\nwrapped\nlast\33[201~");
  dovrik_readline_draw(&tall, true);
  const std::string shown = dovrik_test_screen(tall.out, 3, 5);
  dovrik_readline_unroll(&tall);
  dovrik_test_ok(shown == "wrapp\ned\nlast\n" &&
                     dovrik_test_screen(tall.out + "\r\n", 3, 5) == "> one\n\nwrapp\ned\nlast\n",
                 "the scrollback gets a line that was taller than the screen");

  dovrik_readline_t editor = fresh_editor();
  type(&editor, "\33[200~\ta\33\33[201~");
  dovrik_readline_draw(&editor, false);
  // The tab takes four columns behind the two of the prompt, and the ESC shows as "^[".
  const bool tame = dovrik_test_screen(editor.out, 9, 80) == ">     a^[\n";
  editor.out.clear();
  type(&editor, "z");
  // The first drawing writes the new letter, and the second finds nothing changed and writes
  // nothing.
  for (int i = 0; i < 2; i++) dovrik_readline_draw(&editor, false);
  dovrik_test_ok(tame && editor.out == "z", "control bytes are shown; a key writes only itself");
}

int read_below_text() {
  dovrik_screen_init();
  dovrik_readline_t editor;
  std::string line;
  // A row above the prompt that redrawing must leave alone; the expected screens begin with it.
  printf("above\r\n");
  return dovrik_readline_read(&editor, "> ", &line) ? 0 : 1;
}

// The window's width changes while a line is typed.
void test_resize() {
  const std::string letters(60, 'x');
  std::string wide;
  for (int i = 0; i < 30; i++) wide += "한";
  // The prompt is two columns wide and each wide letter too, so at odd widths one column stays
  // free at the edge. The "x" in front turns that round and leaves it free at even widths. In the
  // last case "!" goes before the last letter, whose three bytes substr(3) takes from the count.
  const struct {
    const char* what;
    std::string keys, text;
  } cases[] = {
      {"a line follows the window's width", letters + "!", letters + "!"},
      {"also one with wide letters at the edge", wide + "!", wide + "!"},
      {"or at every other edge", "x" + wide + "!", "x" + wide + "!"},
      {"and a cursor before one of them", wide + "\33[D!", wide.substr(3) + "!한"},
  };
  for (const auto& c : cases) {
    dovrik_test_pty terminal(24, 40, read_below_text);
    bool right = terminal.reads_keys();
    terminal.type(c.keys.c_str());
    // The "!" is the last key in all cases, so once it shows, the whole line has been read before
    // the first resize.
    right &= terminal.expect("!");
    // Where only the height changes, some terminals erase the line all the same.
    for (const auto& [rows, columns] :
         (const int[][2]){{24, 31}, {24, 24}, {20, 24}, {20, 39}, {24, 13}, {24, 60}, {24, 25}}) {
      terminal.resize(rows, columns);
      // Waiting for the erase after each resize keeps several sizes from running together into one
      // redraw.
      right &= terminal.expect("\33[J");
    }
    terminal.type("\r");
    right &= terminal.finish() == 0;
    // The last size is 24 by 25, so the screen must equal the line drawn afresh at that width.
    const std::string expected = dovrik_test_screen("above\r\n> " + c.text, 24, 25);
    dovrik_test_ok(right && terminal.screen() == expected, c.what);
  }

  // Prompt and letters take 62 columns: at width 40 the cursor is in the second row, one below the
  // start, at column 23. At width 30 they would take three rows, two up. So "\33[2A" is the way up
  // by the new width and "\33[1A" the one by the old.
  const struct {
    const char *what, *cursor_report, *way_up;
    bool goes_up;
  } moved[] = {
      {"from a cursor that has strayed nothing above is touched", "\33[9;23R", "\33[2A", false},
      {"one that stayed in its row as the line was erased goes up by the old rows", "\33[9;1R",
       "\33[1A", true},
  };
  for (const auto& c : moved) {
    dovrik_test_pty terminal(24, 40, read_below_text);
    terminal.cursor_report = c.cursor_report;
    bool right = terminal.reads_keys();
    terminal.type(letters.c_str());
    right &= terminal.expect("xxxxx\33[K");
    // Moves from before the resize don't count, so the searches start here.
    const size_t drawn = terminal.output.size();
    terminal.resize(24, 30);
    right &= terminal.expect("\33[J");
    terminal.type("\r");
    right &= terminal.finish() == 0;
    // Rows are made free in any case; the way up comes before that.
    const size_t up = terminal.output.find(c.way_up, drawn);
    dovrik_test_ok(right && (up < terminal.output.find("\33D", drawn)) == c.goes_up, c.what);
  }
}

void test_history() {
  // Three histories share one file but no memory. The check wants exactly three entries, so the
  // file must hold none beforehand.
  dovrik_readline_history_t one = {"data/history", {}}, other = one, later = one;
  // A backslash with an "n" and a real line feed in one entry: both must come back as they were,
  // though the file has one entry a line.
  dovrik_readline_history_add(&one, "a\\n\nb");
  dovrik_readline_history_add(&other, "other");
  dovrik_readline_history_add(&one, "last");
  dovrik_readline_history_add(&one, "last");
  dovrik_readline_history_load(&later);
  struct stat info;
  dovrik_test_ok(later.entries == std::deque<std::string>{"a\\n\nb", "other", "last"} &&
                     stat("data/history", &info) == 0 && (info.st_mode & 0777) == 0600,
                 "two runs keep each other's lines, in private");

  std::string content;
  // Of the 1200 numbered lines, 0 to 199 go and 1000 stay. The malformed line goes as well and
  // takes no place from the sound ones.
  for (int i = 0; i < 1200; i++) content += std::to_string(i) + "\n";
  dovrik_test_write_file("data/history", content + "bad \xff\n");
  dovrik_readline_history_save(&one);
  dovrik_fileio_read_text("data/history", 1 << 20, &content);
  dovrik_test_ok(content.starts_with("200\n") && content.ends_with("\n1199\n"),
                 "the file is cut to its newest sound lines");
}

}  // namespace

int test_readline() {
  // Beside the table there are 3 checks of reads, 3 of pictures, 4 and 2 of resizing, and 2 of the
  // history.
  dovrik_test_plan(std::size(edits) + 14);
  test_edits();
  test_reads();
  test_pictures();
  test_resize();
  test_history();
  return dovrik_test_done();
}
