// The tool that converts pictures.
#include <strings.h>

#include <cerrno>
#include <string>

#include "image/image_convert.h"
#include "packs/pack_call.h"
#include "tools/files/file_access.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// 2 GiB, the most that convert loads. The size_t comes before the shift because 2 << 30 is one
// more than a 32-bit int can hold.
constexpr size_t max_input = size_t{2} << 30;

// One call's work, passed from step to step. The steps must run as read_paths, read_options,
// find_formats, then show_plan or convert, since each relies on fields filled before it. A step
// returns 0 to go on, and otherwise the code of an answer already given.
struct conversion_t {
  const dovrik_pack_call_t& call;
  // The resolved paths, empty until read_paths. File access goes through these, while messages and
  // the extension lookup use the path as the caller wrote it.
  char input[DOVRIK_PATH_CAP] = "", output[DOVRIK_PATH_CAP] = "";
  // A zero in format, channels, filter, resize_method or palette_colors means that nothing was
  // asked for; show_plan and find_formats test for that.
  dovrik_image_convert_opts_t opts = {};
  int input_format = 0;

  int invalid(const char* what) const {
    return call.answer(-EINVAL, "image_convert: invalid %s", what);
  }
  int failed(int rc, const char* reason) const {
    return call.answer(rc, "image_convert: conversion failed (rc=%d)\n%s", rc, reason);
  }
  int64_t number(const char* key, int64_t fallback) const {
    return dovrik_tools_arg_int64(call.args, key, fallback);
  }

  // The path policy comes first and has its own message. The check then decides what the path may
  // be used for, so the input and the output must each be given the right one.
  int resolve(const char* key, dovrik_tools_path_check_fn* check, char* path) const {
    if (dovrik_tools_path_normalize(call.str(key), path) != 0)
      return call.answer(-EINVAL, "image_convert: %s resolve failed (path policy)", key);
    return call.resolve("image_convert", key, check, path);
  }

  int read_paths() {
    // Both keys are looked at before either is resolved, so a missing output_path is reported even
    // when the input path would be refused.
    for (const char* key : {"input_path", "output_path"})
      if (!*call.str(key)) return call.answer(-EINVAL, "image_convert: %s is required", key);
    if (const int rc = resolve("input_path", dovrik_tools_path_check_proc, input)) return rc;
    return resolve("output_path", dovrik_tools_path_check_write, output);
  }

  // Resizing needs both sides: a width of 800 without a height leaves opts untouched and the
  // picture keeps its size.
  int read_size() {
    const int64_t width = number("width", 0), height = number("height", 0);
    // This has to precede the multiplication and the narrowing. Two values up to INT32_MAX have a
    // product below 2^62, which fits int64_t, and 4294967301 is refused here instead of becoming 5
    // in 32 bits.
    if (width > INT32_MAX || height > INT32_MAX)
      return invalid(width > INT32_MAX ? "width" : "height");
    if (width <= 0 || height <= 0) return 0;
    // Both sides are positive by now, so the cast can't turn a negative product into a huge one.
    // With the limit of 2^28, 16384 x 16384 still passes and 16384 x 16385 doesn't.
    if (static_cast<uint64_t>(width * height) > dovrik_image_max_pixels)
      return invalid("width and height (more than 2^28 pixels)");
    opts.width = width;
    opts.height = height;
    // Any word but nearest, or none at all, selects bilinear. The field is set only along with a
    // size, which lets show_plan use it as the sign that a resize was asked for.
    opts.resize_method = strcasecmp(call.str("resize"), "nearest") ? DOVRIK_IMAGE_RESIZE_BILINEAR
                                                                   : DOVRIK_IMAGE_RESIZE_NEAREST;
    return 0;
  }

  int read_options() {
    // A format without any channels is how an unknown name shows. With no name given the format
    // stays 0, and find_formats goes by the extension.
    if (const char* format = call.str("format"); *format) {
      opts.format = dovrik_image_format_from_name(format);
      if (!dovrik_image_max_channels(opts.format)) return invalid("format");
    }
    // Out of range values are pulled in, not refused: 500 becomes 100 and -3 becomes 1. Without
    // the key the default already in opts stays.
    opts.quality = std::clamp<int64_t>(number("quality", opts.quality), 1, 100);
    if (const int rc = read_size()) return rc;
    // "auto" is the same as leaving the key out: channels stays 0.
    if (const char* mode = call.str("channel_mode"); *mode && strcasecmp(mode, "auto")) {
      opts.channels = dovrik_image_cs_from_channels(dovrik_image_cs_from_name(mode));
      if (!opts.channels) return invalid("channel_mode");
    }
    if (const char* colour = call.str("bg_color");
        *colour && !dovrik_image_parse_color(colour, opts.background))
      return invalid("bg_color (expected #rrggbb)");
    // filter_param is read only together with a filter, and is 0 when missing; on its own it is
    // ignored.
    if (const char* filter = call.str("filter"); *filter) {
      opts.filter = dovrik_image_filter_from_name(filter);
      if (!opts.filter) return invalid("filter");
      opts.filter_param = dovrik_json_num(dovrik_json_object_get(call.args, "filter_param"), 0);
    }
    // Clamped as 64 bits before it is stored, so a huge number can't wrap to a small palette. A
    // negative one becomes 0, which means no reduction.
    opts.palette_colors = std::clamp<int64_t>(number("palette_colors", 0), 0, INT32_MAX);
    opts.dither = call.flag("dither");
    return 0;
  }

  // The input's format comes from its leading bytes, not from its name. This also runs for a dry
  // run, so a plan needs an input that can be read and recognised.
  int find_formats() {
    const dovrik_tools_held_t file(input);
    std::string_view head;
    // errno is taken at once if the file couldn't be held. The failure isn't answered here: when
    // the probe then finds no format, its reason is used in place of the general one.
    const int unread = file ? dovrik_image_read_file(file.path(), call.arena, &head, 256) : -errno;
    input_format = dovrik_image_probe(head.data(), head.size());
    if (!input_format)
      return call.answer(DOVRIK_ERR_IMAGE_FORMAT,
                         "image_convert: could not identify input image format\n%s",
                         dovrik_image_error_text(unread ? unread : DOVRIK_ERR_IMAGE_FORMAT));
    // An explicit format wins over the extension. An output called "b" with no format given ends
    // in the error below.
    if (!opts.format) opts.format = dovrik_image_format_from_ext(call.str("output_path"));
    if (opts.format) return 0;
    return call.answer(DOVRIK_ERR_IMAGE_FORMAT,
                       "image_convert: could not determine output format (specify format or use a "
                       "recognized extension)");
  }

  // "a.png (png) → b.jpg (jpeg", for the caller to close.
  std::string route() const {
    // Needs find_formats to have run, as both format names are looked up from its results.
    return std::string(call.str("input_path")) + " (" + dovrik_image_format_name(input_format) +
           ") → " + call.str("output_path") + " (" + dovrik_image_format_name(opts.format);
  }

  // Built from opts alone, after clamping, so it shows the values that convert would use: a
  // quality of 500 is listed as 100. Parts that weren't asked for are left out.
  int show_plan() const {
    using std::to_string;
    std::string plan = route() + ", quality=" + to_string(opts.quality);
    if (opts.resize_method)
      plan += ", resize=" + to_string(opts.width) + "x" + to_string(opts.height);
    if (opts.channels) plan += ", channels=" + to_string(opts.channels);
    if (opts.filter) plan += std::string(", filter=") + dovrik_image_filter_name(opts.filter);
    if (opts.palette_colors)
      plan += ", palette=" + to_string(opts.palette_colors) + (opts.dither ? "+dither" : "");
    return call.answer(0, "[dry_run] image_convert: %s)", plan.c_str());
  }

  // The whole conversion happens in memory, and the output is replaced only after it succeeded. A
  // picture that can't be converted therefore leaves an existing output as it was.
  int convert() const {
    // Taken before the input is read: when both paths are the same file, the reading and the
    // replacing then fall under one lock.
    const dovrik_tools_file_hold_t hold(call.ctx, output);
    if (!hold) return failed(-EBUSY, "failed to acquire lock");
    dovrik_buffer_t source, result;
    struct stat seen;
    if (const int rc = dovrik_tools_load_file(input, max_input, &source, &seen))
      return failed(rc, dovrik_image_error_text(rc));
    // Only a view, so source has to outlive the conversion. On failure the reason is found in this
    // struct.
    dovrik_image_input_t in = {source.view()};
    if (const int rc = dovrik_image_convert_memory(&in, opts, &result))
      return failed(rc, in.reason);
    char* error = nullptr;
    // In place, the stat from loading goes along so that a change made since then is noticed. For
    // a different output there is nothing to compare with, hence null.
    const int rc =
        dovrik_tools_replace_file(output, result.view(), strcmp(input, output) ? nullptr : &seen,
                                  call.arena, call.ctx, &error);
    // Every failure to replace is answered as -EIO; only the text tells them apart. error may
    // still be null, and then the system's text for EIO stands in.
    if (rc)
      return failed(-EIO, rc == DOVRIK_FILE_CHANGED ? "another program changed the file meanwhile"
                          : error                   ? error
                                                    : strerror(EIO));
    return call.answer(0, "image_convert: converted %s)", route().c_str());
  }
};

// The options come before the formats because an explicit format decides whether the extension is
// looked at. Nothing is written before the dry run branches off.
int dovrik_tool_image_convert(const dovrik_pack_call_t& call) {
  conversion_t conversion = {call};
  if (const int rc = conversion.read_paths()) return rc;
  if (const int rc = conversion.read_options()) return rc;
  if (const int rc = conversion.find_formats()) return rc;
  return call.dry_run() ? conversion.show_plan() : conversion.convert();
}

// The names in touches are argument keys and must match those that read_paths resolves: permission
// rules for reading are applied to the input, even though the tool itself is in the edit group.
constexpr dovrik_tool_def_t image_convert = {
    .name = "image_convert",
    .description =
        "Convert an image file from one format to another.  Supports PNG, JPEG, BMP, GIF, and "
        "WebP.  Optional channel conversion (gray, rgb, rgba) and resize (nearest or bilinear).  "
        "JPEG quality is configurable.  The output format is inferred from the output_path "
        "extension if not explicitly specified.",
    .parameters_schema = R"json({"type":"object","properties":{
"input_path":{"type":"string","description":"Source image; its format is found from its first bytes."},
"output_path":{"type":"string","description":"Destination file; may be the source."},
"format":{"type":"string","enum":["png","jpeg","jpg","bmp","gif","webp"],"description":"Output format; default from output_path's extension."},
"quality":{"type":"integer","description":"JPEG quality, 1-100; default 85."},
"width":{"type":"integer","description":"Target width; resizing needs both width and height."},
"height":{"type":"integer","description":"Target height."},
"resize":{"type":"string","description":"nearest or bilinear (default)."},
"channel_mode":{"type":"string","description":"auto (default), gray, gray_alpha, rgb or rgba."},
"bg_color":{"type":"string","description":"#rrggbb that shows through where alpha is dropped; default white."},
"filter":{"type":"string","description":"invert, grayscale, sepia, gamma, brightness, contrast or threshold."},
"filter_param":{"type":"number","description":"gamma: 0.1 to 10 (1 no change); grayscale: 0 BT.601, 1 BT.709, 2 average; brightness, contrast: -255 to 255; threshold: 0 to 255."},
"palette_colors":{"type":"integer","description":"Reduce to at most this many colors, 2-256; default 0, no reduction."},
"dither":{"type":"boolean","description":"Floyd-Steinberg dithering for the palette."},
"dry_run":{"type":"boolean","description":"Report the plan without writing."}
},"required":["input_path","output_path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_image_convert>,
    .state = FS_WRITE,
    .place = DOVRIK_PLACE_RARE,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "edit",
    .touches = {.reads = "input_path", .writes = "output_path"},
};

}  // namespace

int dovrik_tools_register_image_convert() {
  return dovrik_tools_register_all(&image_convert, 1);
}
