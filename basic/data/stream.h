// Items from a device's stream. The interpreter goes on while they are read, so the caller holds
// the stream.
#pragma once

#include <cstdio>
#include <optional>
#include <string>

// Between quotes, after white space: "in bas_xinp(): expected quotation mark".
std::string stream_text(std::FILE &stream);
// Up to the next comma or white space.
std::string stream_number(std::FILE &stream);
// Up to the end of the line.
std::string stream_line(std::FILE &stream);

// The first item of what has come, which it leaves. Nothing when the text ends before the item
// does, unless nothing `follows`.
std::optional<std::string> text_item(std::string &came, bool is_text, bool follows);
