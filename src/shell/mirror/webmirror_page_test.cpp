// The page in a real browser, driven through WebDriver.
// needs: chromium chromium-driver curl
#include <algorithm>
#include <chrono>
#include <csignal>
#include <thread>

#include "selftest/shell.h"
#include "selftest/tap.h"
#include "shell/mirror/webmirror.h"

namespace {

using namespace std::literals;

// What an editor and a footer do to a terminal, and text that must not become markup.
constexpr char output[] =
    "first\r\n\x1b[1;32m日本語\x1b[0m <b>x</b>\r\nwrong\r\x1b[Kright\r\n"
    "\x1b[A\x1b[5C!\x1b[B\rspinner\r\n\x1b[A\x1b[Jlast";
// The "!" is set behind "right" by going up a row and five columns along. "spinner" is wiped by
// going back up and clearing from there, so "last" takes its row.
constexpr char shown[] = "first~日本語 <b>x</b>~right!~last~~";

// The exit code is ignored; callers judge by what was printed.
std::string run(const std::string& command) {
  int code;
  return dovrik_test_shell(command, &code);
}

template <class Condition>
bool eventually(Condition holds) {
  // Looks at the condition before the clock, so one that already holds costs no wait, and a slow
  // one is tried at least once.
  for (const auto end = std::chrono::steady_clock::now() + 30s; !holds();) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(50ms);
  }
  return true;
}

// What stands between the first `before` and the next `after`, or up to the end when there is no
// `after`. Empty when `before` is missing.
std::string between(const std::string& text, std::string_view before, char after) {
  const size_t at = text.find(before);
  if (at == text.npos) return "";
  const size_t start = at + before.size();
  return text.substr(start, text.find(after, start) - start);
}

class browser_t {
 public:
  // Its processes go on writing while they end, so they get a home and a group of their own.
  browser_t() {
    if (dovrik_test_mkdtemp(home_, sizeof home_, "browser") != 0) return;
    // The log is opened before the change of folder, so the next command finds it in the folder
    // where the test runs. setsid makes the driver the leader of a new group, so its process
    // number can later stand for the whole group.
    driver_ = atoi(run("exec 3>log; cd '"s + home_ +
                       "'; HOME=$PWD TMPDIR=$PWD setsid chromedriver --port=0 >&3 2>&3 & echo $!")
                       .c_str());
    // The driver picks a free port itself and names it in its log, which may take a moment.
    eventually([&] { return !(port_ = between(run("cat log"), "fully on port ", '.')).empty(); });
    const std::string made = ask("", R"({"capabilities":{"alwaysMatch":{"goog:chromeOptions":
        {"args":["--headless","--no-sandbox","--disable-component-update"]}}}})");
    // Until here `session_` is empty, so the request above went to "/session" itself and made one.
    // From now on every request goes to the session by its id.
    session_ = "/" + between(made, R"("sessionId":")", '"');
  }
  ~browser_t() {
    ask("", "{}", "DELETE");
    if (driver_ <= 0) return;
    // The negative number reaches the whole group, so the browser ends with its driver.
    kill(-driver_, SIGKILL);
    // Removing the folder can fail or be undone while a dying process still writes there, so it is
    // repeated until the folder is gone.
    eventually([&] {
      dovrik_test_rm_rf(home_);
      return access(home_, F_OK) != 0;
    });
  }

  // The JSON stands in single quotes for the shell, so it must not contain one.
  std::string ask(const char* path, const std::string& json, const char* method = "POST") const {
    return run("curl -s -m 60 -X "s + method + " -d '" + json + "' 127.0.0.1:" + port_ +
               "/session" + session_ + path);
  }

  // Whether the body of a function returns true in the page. It can hold no quotes.
  bool holds(std::string script, const char* kind = "sync") const {
    // A JSON string can't hold a raw line break.
    std::replace(script.begin(), script.end(), '\n', ' ');
    const std::string json = R"({"args":[],"script":")" + script + "\"}";
    // Only a plain true counts: an error in the script, or no answer at all, is false as well.
    return ask(("/execute/"s + kind).c_str(), json) == R"({"value":true})";
  }

  // The rows, with "~" between them.
  std::string screen() const {
    // encodeURI() turns quotes and everything beyond ASCII into %XX, so the first quote after the
    // value really ends it. The "~" stays as it is.
    const std::string answer =
        ask("/execute/sync", R"js({"args":["screen","~"],"script":
        "return encodeURI([...document.getElementById(arguments[0]).children])js"
                             R"js(.map(row => row.textContent.trimEnd()).join(arguments[1]))"})js");
    const std::string encoded = between(answer, R"("value":")", '"');
    std::string rows;
    // Three characters make one byte again: "%E6%97%A5" becomes the three bytes of 日.
    for (size_t i = 0; i < encoded.size(); i += encoded[i] == '%' ? 3 : 1)
      rows += encoded[i] == '%' ? char(stoi(encoded.substr(i + 1, 2), nullptr, 16)) : encoded[i];
    return rows;
  }

 private:
  char home_[4096];
  pid_t driver_ = 0;
  std::string port_, session_;
};

}  // namespace

int test_webmirror_page() {
  // Prints the path of curl only if the driver was found too, so empty output means that one of
  // them is missing.
  if (run("command -v chromedriver >/dev/null && command -v curl").empty())
    return dovrik_test_skip_all("chromedriver or curl is missing");
  dovrik_test_plan(7);
  dovrik_webmirror_t* mirror = dovrik_webmirror_alloc();
  dovrik_webmirror_set_credentials(mirror, "user", "secret");
  dovrik_webmirror_start(mirror, nullptr, 0);
  const browser_t browser;
  // The second visit has the credentials from the browser's memory, as after its question.
  for (const char* login : {"user:secret@", ""})
    browser.ask("/url", R"({"url":"http://)"s + login +
                            "127.0.0.1:" + std::to_string(dovrik_webmirror_port(mirror)) + "/\"}");

  dovrik_webmirror_feed(mirror, output);
  dovrik_test_ok(eventually([&] { return browser.screen().starts_with(shown); }),
                 "the page shows what a terminal shows");

  // What comes for a narrower terminal finds the lines as that has wrapped them.
  dovrik_webmirror_feed(mirror, "\x1b[H\x1b[2Jabcdefghij klmno\r\npq");
  // Narrows only the page. The mirror's own size stays the same, so no size event comes to undo
  // it.
  browser.ask("/execute/sync", R"js({"args":[],"script":"resize(8, 24, 0)"})js");
  // At 8 columns the first line fills two rows and "pq" stands in the third. Two rows up from
  // there is the "a", which the star replaces; without the new wrapping the cursor would land
  // elsewhere.
  dovrik_webmirror_feed(mirror, "r\x1b[2A\r*");
  bool right = eventually([&] { return browser.screen().starts_with("*bcdefgh~ij klmno~pqr~~"); });
  if (!right) printf("# %s\n", browser.screen().c_str());
  // Wide again, the two rows must join into one line, with the star still in it.
  browser.ask("/execute/sync", R"js({"args":[],"script":"resize(80, 24, 0)"})js");
  right &= eventually([&] { return browser.screen().starts_with("*bcdefghij klmno~pqr~~"); });
  dovrik_test_ok(right, "a resize wraps the lines anew");

  // Presses the keys one after another without letting go, so that a first key such as Ctrl is
  // still held for the next.
  const auto press = [&](std::initializer_list<const char*> names) {
    std::string strokes;
    for (const char* key : names)
      strokes += (strokes.empty() ? "" : ",") + R"({"type":"keyDown","value":")"s + key + "\"}";
    browser.ask("/actions", R"({"actions":[{"type":"key","id":"k","actions":[)" + strokes + "]}]}");
    browser.ask("/actions", "", "DELETE");  // lets them go
  };
  std::string keys;
  // Collects until the pipe has delivered exactly this, since the keys may come in several
  // requests. A key too many makes it fail as surely as a missing one.
  const auto arrive = [&](const char* expected) {
    keys.clear();
    return eventually([&] {
      for (char c; read(dovrik_webmirror_input_fd(mirror), &c, 1) == 1;) keys += c;
      return keys == expected;
    });
  };
  press({"a", "é", "\\ue012", "\\ue007"});  // the last two: left and Enter
  dovrik_test_ok(arrive("aé\x1b[D\r"), "keys arrive as a terminal sends them");

  // Takes the focus away and selects the whole page, as a user does who wants to copy. The keys
  // after it must find their way to the terminal all the same.
  browser.holds("document.activeElement.blur(); getSelection().selectAllChildren(document.body)");
  press({"\\ue009", "c"});  // with Ctrl
  const bool selected = browser.holds("return getSelection().toString().length > 0");
  // Only "y" and Enter may arrive, so this also shows that the "c" was not typed as a letter.
  press({"y"});
  press({"\\ue007"});
  dovrik_test_ok(selected && arrive("y\r"), "text stays selected for copying, and typing goes on");

  // The strings are passed as arguments because the script itself can't hold quotes.
  browser.ask(
      "/execute/sync",
      R"js({"args":["text","a\nb","paste"],"script":)js"
      R"js("const clipboardData = new DataTransfer(); clipboardData.setData(arguments[0], arguments[1]);)js"
      R"js(document.activeElement.dispatchEvent(new ClipboardEvent(arguments[2], {clipboardData, bubbles: true}))"})js");
  // The marks of a bracketed paste let the reader take the line break as text and not as Enter.
  dovrik_test_ok(arrive("\x1b[200~a\nb\x1b[201~"), "and so does a paste");

  for (int i = 0; i < 300; i++) dovrik_webmirror_feed(mirror, "line\r\n");
  eventually([&] { return browser.holds("return seen === shown && last() > 100"); });
  // Scrolled to the top, the page has the question out of view when it comes.
  browser.holds("view.scrollTop = 0");
  dovrik_webmirror_feed(mirror, "question");
  dovrik_webmirror_ask(mirror);
  // Time for the question to reach the page, so that the key is pressed after it came but before
  // it was shown.
  usleep(500'000);
  press({"y"});
  // The inner call runs first and yields the timer's id, which the outer one clears after 600 ms.
  // That makes about a dozen further keys, 50 ms apart.
  browser.holds("setTimeout(clearInterval, 600, setInterval(send, 50, `y`))");  // as if held
  const bool lost =
      eventually([&] { return browser.holds("return document.title.includes(`lost`)"); });
  eventually([&] { return browser.holds("return seen === shown"); });
  // By now the page has shown the question, so this key counts. That exactly "n" arrives proves
  // that every "y" before it was dropped.
  press({"n"});
  dovrik_test_ok(lost && arrive("n"),
                 "a key answers only the question that the page shows, and leads there");

  // First the window changes, then the font.
  dovrik_webmirror_feed(mirror, "\x1b[2J\x1b[H");
  for (int i = 0; i < 300; i++) dovrik_webmirror_feed(mirror, "line\r\n");
  dovrik_webmirror_feed(mirror, "question");
  right = true;
  // Portrait, landscape and portrait again. The width comes first in each text, and its three
  // digits are also what the script below waits for.
  for (const std::string size :
       {"390,\"height\":844", "844,\"height\":390", "390,\"height\":844"}) {
    browser.ask("/goog/cdp/execute", R"({"cmd":"Emulation.setDeviceMetricsOverride","params":
        {"deviceScaleFactor":1,"mobile":true,"width":)" +
                                         size + "}}");
    // Asks until the new width is in force, the question is there and the view is within 4 pixels
    // of its end. The answer is given two frames later, when the layout has followed the change;
    // with no arguments passed, `arguments[0]` is the callback of the asynchronous call.
    right &= eventually([&] {
      return browser.holds(
          "const view = document.querySelector(`main`), isShown = () => innerWidth === " +
              size.substr(0, 3) + R"js( && view.textContent.includes(`question`) &&
          view.scrollTop > 100 && view.scrollHeight - view.scrollTop - view.clientHeight <= 4;
          requestAnimationFrame(() => requestAnimationFrame(() => arguments[0](isShown()))))js",
          "async");
    });
  }
  dovrik_test_ok(right, "a phone that is turned still shows the end");
  dovrik_webmirror_stop(mirror);
  dovrik_webmirror_free(mirror);
  return dovrik_test_done();
}
