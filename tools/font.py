#!/usr/bin/env python3
"""font.py FONT.pcf.gz OUTPUT.cpp: the glyphs of an X11 bitmap font as a C++ table.

Glyphs are at most eight pixels wide and eight lines high; bit n of a row is its pixel n."""
import gzip
import struct
import sys

METRICS, BITMAPS, ENCODINGS, ACCELERATORS = 4, 8, 32, 2
BIG_ENDIAN, HIGH_BIT_FIRST, COMPRESSED_METRICS = 4, 8, 0x100
LINES = 8

data = gzip.open(sys.argv[1]).read()
tables = {kind: offset for kind, _, _, offset in struct.iter_unpack("<IIII", data[8 : 8 + 16 * data[4]])}


def table(kind):
    """Its format word, and a reader of what follows in the byte order that the word names."""
    begin = tables[kind]
    (form,) = struct.unpack_from("<I", data, begin)
    order = ">" if form & BIG_ENDIAN else "<"
    return form, lambda offset, layout: struct.unpack_from(order + layout, data, begin + 4 + offset)


form, metric = table(METRICS)
assert form & COMPRESSED_METRICS
form, bitmap = table(BITMAPS)
assert form & HIGH_BIT_FIRST
row_bytes = 1 << (form & 3)
(count,) = bitmap(0, "I")
bitmaps = 4 + 4 * count + 16
_, encoding = table(ENCODINGS)
first_column, last_column, first_row, last_row, _ = encoding(0, "5H")
_, accelerator = table(ACCELERATORS)
(font_ascent,) = accelerator(8, "I")


def rows(glyph):
    left, right, _, ascent, descent = (each - 0x80 for each in metric(2 + 5 * glyph, "5B"))
    (begin,) = bitmap(4 + 4 * glyph, "I")
    lines = [0] * LINES
    for n in range(ascent + descent):
        (bits,) = bitmap(bitmaps + begin + n * row_bytes, "B")
        line = font_ascent - ascent + n
        if 0 <= line < LINES:
            lines[line] = sum(1 << (x + left) for x in range(right - left) if bits & 0x80 >> x and x + left >= 0)
    return lines


with open(sys.argv[2], "w") as output:
    output.write('#include "vout/osd/font.h"\n\nstatic constexpr osd_glyph glyphs[] = {\n')
    for row in range(first_row, last_row + 1):
        for column in range(first_column, last_column + 1):
            place = (row - first_row) * (last_column - first_column + 1) + column - first_column
            (glyph,) = encoding(10 + 2 * place, "H")
            if glyph != 0xFFFF:
                output.write(f"    {{{row << 8 | column}, {{{', '.join(map(str, rows(glyph)))}}}}},\n")
    output.write("};\nconst std::span<const osd_glyph> osd_glyphs = glyphs;\n")
