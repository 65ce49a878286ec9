// imgconvert: a picture into another format, size or colouring.
#include <strings.h>

#include <cerrno>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "base/io_interrupt.h"
#include "image/image_convert.h"
#include "platform/output_file.h"
#include "platform/signals.h"
#include "subcmd_gnu/command.h"

namespace {

// Both objects report under the same name and differ in the exit code: 1 when the conversion
// fails, 2 when the command line is wrong.
constexpr dovrik_command_t command = {"imgconvert", 1};
constexpr dovrik_command_t misuse = {"imgconvert", 2};
// Lies outside the exit codes, because 0 is a real answer too: --help ends the run with it, so a
// step can't use 0 for "carry on".
constexpr int go_on = -1;

constexpr char usage[] = R"(Usage: dovrik imgconvert INPUT -o OUTPUT [options]
Convert an image file between formats (PNG, JPEG, BMP, GIF, WebP).

Options:
  -o OUTPUT       Output file path (required)
  -f FORMAT       Output format: png, jpeg, bmp, gif, webp
                  (default: inferred from output extension)
  -q QUALITY      JPEG quality 1-100 (default: 85)
  -w WIDTH        Target width for resize
  -h HEIGHT       Target height for resize
  --resize METHOD Resize algorithm: nearest or bilinear (default: bilinear)
  --grayscale      Convert to grayscale (1 channel)
  --rgb          Convert to RGB (3 channels)
  --rgba          Convert to RGBA (4 channels)
  --bg #rrggbb    Background color for alpha compositing (default: #ffffff)
  --filter NAME    Color filter: invert, grayscale, sepia, gamma,
                  brightness, contrast, threshold
  --filter-param V  Filter parameter (gamma: 0.1-10.0, brightness: -255-255,
                  contrast: -255-255, threshold: 0-255, grayscale: 0-2)
  --palette N      Quantize to N palette colors (2-256)
  --dither          Enable Floyd-Steinberg dithering for palette quantization
  --help          Show this help

-w and -h go together. --dither changes nothing without --palette, --filter-param nothing without
--filter, and any --resize but nearest is bilinear.
)";

// These ids share the switch in take() with the letters of the short options, so they must start
// above any character code.
enum {
  id_resize = DOVRIK_OPTION_FIRST_ID,
  id_gray,
  id_rgb,
  id_rgba,
  id_background,
  id_filter,
  id_parameter,
  id_palette,
  id_dither,
  id_help,
};

constexpr auto valued = DOVRIK_OPTION_REQUIRED;
// Short options carry no id here and reach take() as their letter. -h is the height and needs a
// value, so help has only its long name.
constexpr dovrik_option_t options[] = {
    {"", 'o', valued},
    {"", 'f', valued},
    {"", 'q', valued},
    {"", 'w', valued},
    {"", 'h', valued},
    {"resize", 0, valued, id_resize},
    {.name = "grayscale", .id = id_gray},
    {.name = "rgb", .id = id_rgb},
    {.name = "rgba", .id = id_rgba},
    {"bg", 0, valued, id_background},
    {"filter", 0, valued, id_filter},
    {"filter-param", 0, valued, id_parameter},
    {"palette", 0, valued, id_palette},
    {.name = "dither", .id = id_dither},
    {.name = "help", .id = id_help},
};

int with_usage(int code) {
  fputs(usage, stderr);
  return code;
}

int bad_value(const dovrik_option_item_t& item) {
  return misuse.fail("invalid value '%s' for %s", item.value, item.spelling().c_str());
}

int read_number(const dovrik_option_item_t& item, int32_t* number) {
  char* end;
  const long long read = strtoll(item.value, &end, 10);
  // Refuses text without digits, trailing characters and numbers outside int32_t. Without the
  // range test the cast would turn 4294967301 into 5. strtoll() clamps still larger numbers to the
  // limits of long long, so they fail the same test and errno need not be read.
  if (end == item.value || *end || read < INT32_MIN || read > INT32_MAX) return bad_value(item);
  *number = static_cast<int32_t>(read);
  return go_on;
}

int read_number(const dovrik_option_item_t& item, double* number) {
  char* end;
  *number = strtod(item.value, &end);
  // strtod() also accepts "nan" and "inf", hence the test for a finite number. The target is
  // already overwritten when the value is refused, which does no harm because parse() then stops.
  return end == item.value || *end || !std::isfinite(*number) ? bad_value(item) : go_on;
}

// Each step returns the exit code, or go_on.
struct request_t {
  const char *input = nullptr, *output = nullptr, *format = nullptr;
  dovrik_image_convert_opts_t opts = {.resize_method = DOVRIK_IMAGE_RESIZE_BILINEAR};

  // Applies one scanned item to the request. Items come in command line order and overwrite the
  // same fields, so the last of a repeated option wins, as it does among --grayscale, --rgb and
  // --rgba. A second INPUT is refused instead.
  int take(const dovrik_option_item_t& item) {
    const char* value = item.value;
    switch (item.id) {
      case DOVRIK_OPTION_OPERAND:
        return input ? with_usage(misuse.fail("unexpected operand '%s'", value))
                     : (input = value, go_on);
      case 'o':
        return output = value, go_on;
      case 'f':
        return format = value, go_on;
      case 'q':
        return read_number(item, &opts.quality);
      case 'w':
        return read_number(item, &opts.width);
      case 'h':
        return read_number(item, &opts.height);
      case id_resize:
        // strcasecmp() gives 0 for equal words, so the first branch is the one for every word
        // other than "nearest"; "cubic" ends up as bilinear.
        opts.resize_method = strcasecmp(value, "nearest") ? DOVRIK_IMAGE_RESIZE_BILINEAR
                                                          : DOVRIK_IMAGE_RESIZE_NEAREST;
        return go_on;
      case id_gray:
        return opts.channels = 1, go_on;
      case id_rgb:
        return opts.channels = 3, go_on;
      case id_rgba:
        return opts.channels = 4, go_on;
      case id_background:
        return dovrik_image_parse_color(value, opts.background) ? go_on
                                                                : misuse.fail("invalid --bg color");
      case id_filter:
        opts.filter = dovrik_image_filter_from_name(value);
        return opts.filter ? go_on : misuse.fail("unknown filter '%s'", value);
      case id_parameter:
        return read_number(item, &opts.filter_param);
      case id_palette:
        return read_number(item, &opts.palette_colors);
      case id_dither:
        return opts.dither = true, go_on;
      // The help's exit code differs from go_on, so parse() stops here and later arguments are not
      // looked at. A mistake earlier on the line is reported first.
      case id_help:
        return command.help(usage, "dovrik");
    }
    return with_usage(misuse.fail("unknown option '%s'", item.word));
  }

  int parse(int argc, char** argv, int word) {
    dovrik_option_scan_t scan(options, argc, argv, word + 1);
    for (dovrik_option_item_t item; scan.next(&item);)
      if (const int code = take(item); code != go_on) return code;
    if (!input) return with_usage(misuse.fail("missing INPUT operand"));
    if (!output) return with_usage(misuse.fail("missing -o OUTPUT"));
    // Settled after the scan, so -f beats the extension wherever it stands on the line.
    opts.format =
        format ? dovrik_image_format_from_name(format) : dovrik_image_format_from_ext(output);
    // A format that can hold no channels is an unknown one. Only a name given with -f is refused
    // here; an extension that says nothing is left to convert(), which first reports an input it
    // can't identify.
    if (format && !dovrik_image_max_channels(opts.format))
      return misuse.fail("unknown format '%s'", format);
    // Zero and negative sizes count as not given: "-w 9" alone compares true with false and is
    // refused, while "-w 0 -h 0" passes and leaves the size alone.
    if ((opts.width > 0) != (opts.height > 0))
      return misuse.fail("-w and -h are only taken together");
    // After the test above, the width speaks for the height as well. This also overrides any
    // --resize, which has no effect without a target size.
    if (opts.width <= 0) opts.resize_method = DOVRIK_IMAGE_RESIZE_NONE;
    return go_on;
  }

  int convert() const {
    const dovrik_arena_scope_t arena;
    if (!arena) return command.fail("arena create failed");
    std::string_view head;
    const int unread = dovrik_image_read_file(input, arena, &head, 256);
    const int found = dovrik_image_probe(head.data(), head.size());
    // A read error is not fatal by itself. It matters only when the bytes at hand identify no
    // format, and is then given as the reason in place of the general format error.
    if (found == DOVRIK_IMAGE_FORMAT_UNKNOWN) {
      command.say("cannot identify input format");
      return command.fail("%s: %s", input,
                          dovrik_image_error_text(unread ? unread : DOVRIK_ERR_IMAGE_FORMAT));
    }
    if (!opts.format) return misuse.fail("cannot determine output format");
    const bool carries_picture = dovrik_output_is_stdout(output);
    const char* reason;
    if (const int rc = dovrik_image_convert(input, output, &opts, arena, &reason)) {
      // Stays silent about the failure, since the caller is about to end the process by the
      // signal.
      if (dovrik_is_interrupted()) return command.trouble;
      command.say("conversion failed (rc=%d)", rc);
      return command.fail("%s", reason);
    }
    // The line below goes to standard output and would be appended to the picture when that is
    // where the picture went.
    if (carries_picture) return 0;
    dovrik_command_stdout().format("Converted %s (%s) → %s (%s)\n", input,
                                   dovrik_image_format_name(found), output,
                                   dovrik_image_format_name(opts.format));
    return command.finish(0);
  }
};

int dovrik_cmd_imgconvert_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  request_t request;
  if (const int code = request.parse(argc, argv, word); code != go_on) return code;
  // A signal ends the process only after the half-written file is gone.
  dovrik_signals_install();
  dovrik_interrupt_register(&dovrik_interrupted);
  const int code = request.convert();
  // Checked even when the conversion succeeded. Dying by the signal itself, and not by an exit
  // code, lets a calling shell see the interruption. By now convert() has returned and released
  // its arena.
  if (dovrik_is_interrupted()) {
    const int caught = dovrik_flag_get(&g_sigterm) ? SIGTERM : SIGINT;
    // The default action must be back before raise(), or the installed handler would merely catch
    // the signal again.
    signal(caught, SIG_DFL);
    raise(caught);
  }
  return code;
}

}  // namespace

DOVRIK_SUBCMD(imgconvert) = {
    .name = "imgconvert", .help = usage, .main = dovrik_cmd_imgconvert_main};
