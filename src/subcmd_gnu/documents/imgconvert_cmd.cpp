// imgconvert: a picture into another format, size or colouring.
#include <strings.h>

#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "image/image_convert.h"
#include "subcmd_gnu/command.h"

namespace {

constexpr dovrik_command_t command = {"imgconvert", 1};
constexpr dovrik_command_t misuse = {"imgconvert", 2};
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
)";

int with_usage(int code) {
  fputs(usage, stderr);
  return code;
}

int bad_value(const char* option, const char* value) {
  return misuse.fail("invalid value '%s' for %s", value, option);
}

int read_number(const char* option, const char* value, int32_t* number) {
  char* end;
  const long long read = strtoll(value, &end, 10);
  if (end == value || *end || read < INT32_MIN || read > INT32_MAX) return bad_value(option, value);
  *number = static_cast<int32_t>(read);
  return go_on;
}

int read_number(const char* option, const char* value, double* number) {
  char* end;
  *number = strtod(value, &end);
  return end == value || *end || !std::isfinite(*number) ? bad_value(option, value) : go_on;
}

// Each step returns the exit code, or go_on.
struct request_t {
  const char *input = nullptr, *output = nullptr, *format = nullptr;
  dovrik_image_convert_opts_t opts = {.resize_method = DOVRIK_IMAGE_RESIZE_BILINEAR};

  bool take_switch(std::string_view name) {
    const int channels = name == "--grayscale" ? 1 : name == "--rgb" ? 3 : name == "--rgba" ? 4 : 0;
    if (channels) opts.channels = channels;
    if (name == "--dither") opts.dither = true;
    return channels || name == "--dither";
  }

  int take_option(const char* option, const char* value) {
    const std::string_view name = value ? option : "";
    if (name == "-q") return read_number(option, value, &opts.quality);
    if (name == "-w") return read_number(option, value, &opts.width);
    if (name == "-h") return read_number(option, value, &opts.height);
    if (name == "--palette") return read_number(option, value, &opts.palette_colors);
    if (name == "--filter-param") return read_number(option, value, &opts.filter_param);
    if (name == "-o") {
      output = value;
    } else if (name == "-f") {
      format = value;
    } else if (name == "--resize") {
      opts.resize_method =
          strcasecmp(value, "nearest") ? DOVRIK_IMAGE_RESIZE_BILINEAR : DOVRIK_IMAGE_RESIZE_NEAREST;
    } else if (name == "--bg") {
      if (!dovrik_image_parse_color(value, opts.background))
        return misuse.fail("invalid --bg color");
    } else if (name == "--filter") {
      opts.filter = dovrik_image_filter_from_name(value);
      if (!opts.filter) return misuse.fail("unknown filter '%s'", value);
    } else {
      return with_usage(misuse.fail("unknown option '%s'", option));
    }
    return go_on;
  }

  int parse(int argc, char** argv, int word) {
    for (int i = word + 1; i < argc; i++) {
      const char* argument = argv[i];
      if (strcmp(argument, "--help") == 0) return command.help(usage, "dovrik");
      if (argument[0] != '-') {
        if (input) return with_usage(misuse.fail("unexpected operand '%s'", argument));
        input = argument;
      } else if (!take_switch(argument)) {
        const int code = take_option(argument, ++i < argc ? argv[i] : nullptr);
        if (code != go_on) return code;
      }
    }
    if (!input) return with_usage(misuse.fail("missing INPUT operand"));
    if (!output) return with_usage(misuse.fail("missing -o OUTPUT"));
    opts.format =
        format ? dovrik_image_format_from_name(format) : dovrik_image_format_from_ext(output);
    if (format && !dovrik_image_max_channels(opts.format))
      return misuse.fail("unknown format '%s'", format);
    if (opts.width <= 0 || opts.height <= 0) opts.resize_method = DOVRIK_IMAGE_RESIZE_NONE;
    return go_on;
  }

  int convert() const {
    const dovrik_arena_scope_t arena;
    if (!arena) return command.fail("arena create failed");
    std::string_view head;
    const int unread = dovrik_image_read_file(input, arena, &head, 256);
    const int found = dovrik_image_probe(head.data(), head.size());
    if (found == DOVRIK_IMAGE_FORMAT_UNKNOWN) {
      command.say("cannot identify input format");
      return command.fail("%s: %s", input,
                          dovrik_image_error_text(unread ? unread : DOVRIK_ERR_IMAGE_FORMAT));
    }
    if (!opts.format) return misuse.fail("cannot determine output format");
    const char* reason;
    if (const int rc = dovrik_image_convert(input, output, &opts, arena, &reason)) {
      command.say("conversion failed (rc=%d)", rc);
      return command.fail("%s", reason);
    }
    dovrik_command_stdout().format("Converted %s (%s) → %s (%s)\n", input,
                                   dovrik_image_format_name(found), output,
                                   dovrik_image_format_name(opts.format));
    return command.finish(0);
  }
};

int dovrik_cmd_imgconvert_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  request_t request;
  const int code = request.parse(argc, argv, word);
  return code == go_on ? request.convert() : code;
}

}  // namespace

DOVRIK_SUBCMD(imgconvert) = {
    .name = "imgconvert", .help = usage, .main = dovrik_cmd_imgconvert_main};
