// pdf/pdf_testing.h — small PDF files written by hand, for tests and fuzz targets of the reader.
#pragma once

#include <cstdio>
#include <map>
#include <string>

#include "pdf/text/pdf_text.h"

inline std::string dovrik_pdf_test_stream(std::string_view data, const std::string& entries = "") {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" +
         std::string(data) + "\nendstream";
}

// Objects 1 to 5 are the catalog, the page tree, one page, its content and Helvetica as /F1.
struct dovrik_pdf_test_file_t {
  std::map<int, std::string> objects;  // "" frees a number
  std::string trailer;                 // further entries

  explicit dovrik_pdf_test_file_t(std::string_view content = "BT (Hello) Tj ET",
                                  const std::string& resources = "/Font<</F1 5 0 R>>") {
    objects = {{1, "<</Type/Catalog/Pages 2 0 R>>"},
               {2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 612 792]>>"},
               {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>>>"},
               {4, dovrik_pdf_test_stream(content)},
               {5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}};
  }

  // Adds entries to the dictionary of an object.
  void add(int object, const std::string& entries) { objects[object].insert(2, entries + " "); }

  // The file; or, given an older one, that with these objects as an update.
  std::string bytes(std::string file = "") const {
    std::string entries = trailer, table = "xref\n";
    if (file.empty()) {
      file = "%PDF-1.7\n";
      table += "0 1\n0000000000 65535 f \n";
    } else {
      entries += "/Prev " + std::to_string(atol(&file[file.rfind("startxref") + 9]));
    }
    for (const auto& [number, text] : objects) {
      char row[64];
      snprintf(row, sizeof row, "%d 1\n%010zu 00000 %c \r", number, file.size(),
               text.empty() ? 'f' : 'n');
      table += row;
      file += std::to_string(number) + " 0 obj\n" + text + "\nendobj\n";
    }
    return file + table + "trailer\n<</Size 99/Root 1 0 R" + entries + ">>\nstartxref\n" +
           std::to_string(file.size()) + "\n%%EOF\n";
  }
};

// The text of all pages, joined by form feeds; after a failure, "!CODE: reason".
inline std::string dovrik_pdf_test_text(std::string_view bytes, const char* format = "text",
                                        const char* password = nullptr) {
  const dovrik_arena_scope_t arena;
  dovrik_pdf_doc_t* doc;
  int rc = dovrik_pdf_open_memory(bytes, password, &doc);
  const dovrik_pdf_doc_ptr_t owner(doc);
  if (rc == 0) rc = dovrik_pdf_check_unlocked(doc);
  std::string text;
  for (size_t page = 0; rc == 0 && page < dovrik_pdf_page_count(doc); page++)
    if (char* own; (rc = dovrik_pdf_page_text(doc, page, format, arena, &own)) == 0)
      text += (page ? "\f" : "") + std::string(own);
  return rc ? "!" + std::to_string(rc) + ": " + dovrik_pdf_reason(rc) : text;
}

// Whether that gave what is expected; of a failure, the start is enough. Shows what it gave if not.
inline bool dovrik_pdf_test_is(const std::string& got, std::string_view expected) {
  if (expected.starts_with('!') ? got.starts_with(expected) : got == expected) return true;
  fprintf(stderr, "got: %s\n", got.c_str());
  return false;
}
