// pdfinfo: what a PDF says about itself.
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "pdf/file/pdf_metadata.h"
#include "pdf/file/pdf_page.h"
#include "subcmd_gnu/documents/pdf_command.h"

namespace {

constexpr dovrik_command_t command = {"pdfinfo", 1};

constexpr char usage[] =
    R"(usage: dovrik pdfinfo [-box] [-isodates] [-rawdates] [-dests]
                      [-pwd PASSWORD] FILE
  Print PDF metadata (pages, title, author, producer, links,
  outlines/bookmarks, and interactive form fields) to stdout.
  -box        print per-page MediaBox/size information.
  -isodates   print dates in ISO-8601 format.
  -rawdates   print raw PDF date strings without formatting.
  -dests      print named destinations.
  -pwd PASSWORD password for encrypted PDF (empty for no password).

)";

// `stored` is "D:YYYYMMDDHHmmSS+HH'mm'", where all after the year may be missing.
std::string format_date(const char* stored, bool iso) {
  // strncmp gives 0 on a match, so two characters are skipped only when the prefix is there.
  const char* digits = stored + (strncmp(stored, "D:", 2) ? 0 : 2);
  tm fields = {};
  // Month and day start at 1 and the time at 0, so "D:2023" becomes 2023-01-01 00:00:00. The year
  // needs no default, because without one the function returns early.
  int year, month = 1;
  fields.tm_mday = 1;
  // Room for the 14 digits from year to second and the closing null.
  char number[15];
  // Copies only the leading run of digits, and copy returns the length at which to put the null.
  // Scanning the stored text directly would let %2d take a zone sign for part of a number: in
  // "2023+05" the month would be read from "+0".
  number[std::string_view(digits, strspn(digits, "0123456789")).copy(number, 14)] = 0;
  // sscanf stops at the first missing field and leaves the later ones at their defaults. Text
  // without a leading number is handed back unchanged.
  if (sscanf(number, "%4d%2d%2d%2d%2d%2d", &year, &month, &fields.tm_mday, &fields.tm_hour,
             &fields.tm_min, &fields.tm_sec) < 1)
    return stored;
  // Without a zone this lands on the closing null, which matches none of the tests below.
  const char* mark = digits + strcspn(digits, "+-Z");
  int hours = 0, minutes = 0;
  // For "+05'30'" this reads 5 and 30; the sign itself stays in *mark. Missing minutes remain 0.
  if (*mark == '+' || *mark == '-') sscanf(mark + 1, "%2d'%2d", &hours, &minutes);
  char zone[32] = "", text[128];
  // The same offset prints as "+05:30" in ISO form and as " +0530" otherwise. An offset of zero
  // leaves zone empty, as if none had been given.
  if (hours || minutes)
    snprintf(zone, sizeof zone, iso ? "%c%02d:%02d" : " %c%02d%02d", *mark, hours, minutes);
  if (*mark == 'Z') strcpy(zone, iso ? "Z" : " UTC");
  if (iso) {
    snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d%s", year, month, fields.tm_mday,
             fields.tm_hour, fields.tm_min, fields.tm_sec, zone);
    return text;
  }
  // tm counts years from 1900 and months from 0.
  fields.tm_year = year - 1900;
  fields.tm_mon = month - 1;
  const time_t moment = timegm(&fields);  // also finds the weekday
  // With a zone, the clock time stays as written and only gains its weekday. Without one it is
  // taken as UTC and turned into local time, which gives %Z a zone name to print. If either
  // conversion fails, the stored text is returned.
  if (moment == -1 || (!*zone && !localtime_r(&moment, &fields))) return stored;
  strftime(text, sizeof text, *zone ? "%a %b %d %H:%M:%S %Y" : "%a %b %d %H:%M:%S %Y %Z", &fields);
  return std::string(text) + zone;
}

// Everything needed for one report. print runs the steps in order, and the strings and lists they
// fetch are requested with the arena held here.
struct report_t {
  // Borrowed: the main function owns the document and keeps it open until print returns.
  dovrik_pdf_doc_t* doc = nullptr;
  dovrik_arena_scope_t arena{};
  dovrik_fd_writer_t& out = dovrik_command_stdout();
  bool boxes = false, iso_dates = false, raw_dates = false, dests = false;
  // Set by print_file and used by print_boxes as a fallback, so print_file has to run first.
  double width = 0, height = 0;  // of the first page

  // Values start in column 18. The format strings that carry their label inside pad it by hand to
  // the same width.
  void line(const char* label, const char* value) { out.format("%-17s%s\n", label, value); }
  void flag(const char* label, bool value) { line(label, value ? "yes" : "no"); }
  // A missing date prints no line at all. The temporary string from format_date lives until the
  // call to line is over, so its c_str() stays valid.
  void date(const char* label, const char* stored) {
    if (*stored) line(label, raw_dates ? stored : format_date(stored, iso_dates).c_str());
  }

  // Returns nonzero before printing anything, so a failure leaves no half-written block. Subject
  // and keywords are dropped when empty, while title, author, creator and producer keep their
  // line.
  int print_strings() {
    char *title, *author, *producer, *creator, *keywords, *subject;
    size_t pages;
    if (const int rc = dovrik_pdf_metadata(doc, arena, &title, &author, &producer, &creator,
                                           &keywords, &subject, &pages))
      return rc;
    out.format("Pages:           %zu\n", pages);
    line("Title:", title);
    line("Author:", author);
    if (*subject) line("Subject:", subject);
    line("Creator:", creator);
    line("Producer:", producer);
    if (*keywords) line("Keywords:", keywords);
    return 0;
  }

  // If the flags cannot be read, these lines are left out without a message and the report goes
  // on.
  void print_flags() {
    dovrik_pdf_doc_flags_t flags;
    if (dovrik_pdf_doc_flags(doc, &flags)) return;
    flag("Tagged:", flags.tagged);
    line("Form:", flags.has_form ? "AcroForm" : "none");
    flag("JavaScript:", flags.has_javascript);
    out.format("Page rot:        %d\n", flags.page_rot);
    flag("Optimized:", flags.linearized);
    flag("Custom Metadata:", flags.has_custom_metadata);
    flag("Metadata Stream:", flags.has_metadata_stream);
    flag("UserProperties:", flags.user_properties);
    flag("Suspects:", flags.suspects);
  }

  // Also runs for a document that is still locked, so it must not count on print_strings having
  // worked. A failure ends it silently, leaving width and height to whatever the call stored.
  void print_file() {
    char *version, *created, *modified;
    bool encrypted;
    int64_t size;
    if (dovrik_pdf_doc_info(doc, arena, &version, &encrypted, &width, &height, &size, &created,
                            &modified))
      return;
    line("PDF version:", version);
    if (width > 0 && height > 0)
      out.format("Page size:       %.0f x %.0f pts%s\n", width, height,
                 dovrik_pdf_page_size_name(width, height));
    flag("Encrypted:", encrypted);
    out.format("File size:       %jd bytes\n", intmax_t{size});
    print_flags();
    date("CreationDate:", created);
    date("ModDate:", modified);
  }

  // Turns a result code into a yes or no for the conditions below, naming the list that is left
  // out on failure. That does not change the exit status.
  static bool listed(const char* what, int rc) {
    if (rc) command.say("the %s are left out: %s", what, dovrik_pdf_reason(rc));
    return rc == 0;
  }

  // Each list is fetched and printed by itself, so one that cannot be read does not hide the
  // others. count is shared, but it is tested only after the call that fills it has succeeded; an
  // empty list prints no heading.
  void print_lists() {
    size_t count;
    if (dovrik_pdf_link_t * links;
        listed("links", dovrik_pdf_links(doc, arena, &links, &count)) && count) {
      out.format("Links:    %zu\n", count);
      for (size_t i = 0; i < count; i++)
        out.format("  [%zu] page %zu: %s\n", i, links[i].page, links[i].uri);
    }
    if (dovrik_pdf_outline_t * marks;
        listed("bookmarks", dovrik_pdf_outlines(doc, arena, &marks, &count)) && count) {
      out.format("Outlines: %zu\n", count);
      // The empty string padded to 2 * level makes the indent, so level 1 adds two spaces. The cap
      // at 64 limits it to 128 and keeps a huge level from overflowing the product. The page is
      // signed because it can be -1.
      for (size_t i = 0; i < count; i++)
        out.format("  %*s[%zu] (page %d) %s\n", 2 * std::min(marks[i].level, 64), "", i,
                   marks[i].page_index, marks[i].title);
    }
    if (dovrik_pdf_form_field_t * fields;
        listed("form fields", dovrik_pdf_form_fields(doc, arena, &fields, &count)) && count) {
      out.format("Form:     %zu field(s)\n", count);
      for (size_t i = 0; i < count; i++)
        out.format("  [%zu] name=%s type=%s value=%s\n", i, fields[i].name, fields[i].type,
                   fields[i].value);
    }
  }

  // Goes through the whole document, counting from 1 for display and passing page - 1 to the
  // lookup.
  void print_boxes() {
    out.write("Page boxes:\n");
    for (size_t page = 1; page <= dovrik_pdf_page_count(doc); page++) {
      double x0 = 0, y0 = 0, x1 = 0, y1 = 0;
      const bool known = dovrik_pdf_page_mediabox(doc, page - 1, &x0, &y0, &x1, &y1) == 0;
      // A page whose MediaBox cannot be read is given the size of the first page.
      const double w = known ? x1 - x0 : width, h = known ? y1 - y0 : height;
      out.format("Page %zu size:      %.0f x %.0f pts%s\n", page, w, h,
                 dovrik_pdf_page_size_name(w, h));
      out.format("Page %zu MediaBox:  [%.0f %.0f %.0f %.0f]\n", page, x0, y0, x1, y1);
    }
  }

  // Returns the exit status. Metadata that cannot be read ends the report as a failure, while gaps
  // in the later parts only shorten it.
  int print() {
    // A locked document still gets the facts that print_file can obtain, then the reason why the
    // rest is absent. This ends through finish(0), not as a failure.
    if (const int rc = dovrik_pdf_check_unlocked(doc)) {
      print_file();
      dovrik_pdf_command_explain(command, rc);
      return command.finish(0);
    }
    if (const int rc = print_strings())
      return dovrik_pdf_command_fail(command, rc, "metadata failed (rc=%d)", rc);
    print_file();
    print_lists();
    if (boxes) print_boxes();
    // dests is tested first, so the destinations are counted only on request.
    if (size_t count; dests && listed("destinations", dovrik_pdf_dest_count(doc, &count)))
      out.format("Named destinations: %zu\n", count);
    return command.finish(0);
  }
};

int dovrik_cmd_pdfinfo_main(const dovrik_cli_options_t*, int argc, char** argv, int word) {
  report_t report;
  const char* password = nullptr;
  std::vector<const char*> operands;
  const int code = dovrik_pdf_command_parse(command, usage, argc, argv, word,
                                            {{"-box", &report.boxes},
                                             {"-isodates", &report.iso_dates},
                                             {"-rawdates", &report.raw_dates},
                                             {"-dests", &report.dests},
                                             {"-pwd", &password}},
                                            &operands);
  if (code >= 0) return code;
  dovrik_pdf_command_ignore(command, operands, 1);
  // Tested after parsing, so a call that ends in the parser does not depend on the arena.
  if (!report.arena) return command.fail("out of memory");
  // Has to stay in scope until print returns, since report holds only the bare pointer.
  const dovrik_pdf_doc_ptr_t doc = dovrik_pdf_command_open(command, operands[0], password);
  report.doc = doc.get();
  return doc ? report.print() : 1;
}

}  // namespace

DOVRIK_SUBCMD(pdfinfo) = {.name = "pdfinfo", .help = usage, .main = dovrik_cmd_pdfinfo_main};
