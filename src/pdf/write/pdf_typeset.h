// pdf/write/pdf_typeset.h — sets plain text on the pages of a writer.
//
// The text is UTF-8; a byte that isn't counts as Latin-1. It starts on a new page and takes as many
// as it needs, at least one. LF and CRLF end lines; lines that are too wide wrap at a space where
// there is one. A tab is a space, a form feed nothing, any other control character "?".
// Errors as pdf_writer.h says, and -22 when the margins leave no room.
#pragma once

#include "pdf/pdf_font.h"
#include "pdf/write/pdf_writer.h"

// In Helvetica, with "?" for characters beyond WinAnsi.
int dovrik_pdf_writer_add_page_text(dovrik_pdf_writer_t* writer, std::string_view text);

// In a TrueType font, of which the file gets the glyphs that it uses; with NULL as above. A file
// has one such font, which must outlive the writer. Also fails as pdf_font.h says.
int dovrik_pdf_writer_add_page_text_font(dovrik_pdf_writer_t* writer, std::string_view text,
                                         const dovrik_ttf_font_t* font);
