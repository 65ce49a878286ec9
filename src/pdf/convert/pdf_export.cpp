/*
 * Turns a format name into a plain function pointer that runs one exporter with its default
 * options. The lambdas capture nothing, or they wouldn't convert to that pointer type. Names must
 * match exactly, case included; test the result for NULL.
 */
#include "pdf/convert/pdf_export.h"

dovrik_pdf_export_fn dovrik_pdf_converter_exporter(std::string_view format) {
  using document_t = const dovrik_pdf_converter_document_t&;
  if (format == "markdown")
    return [](document_t document, bool paginate) {
      return dovrik_pdf_converter_export_markdown(document, {.paginate = paginate});
    };
  // The others always tell the pages apart.
  if (format == "html")
    return [](document_t document, bool) { return dovrik_pdf_converter_export_html(document); };
  if (format == "json")
    return [](document_t document, bool) { return dovrik_pdf_converter_export_json(document); };
  if (format == "chunks")
    return [](document_t document, bool) { return dovrik_pdf_converter_export_chunks(document); };
  return nullptr;
}
