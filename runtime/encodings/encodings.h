// Texts as they travel over the web: URL encoding, Base64 and HTML. For every context.
#pragma once

#include <string>
#include <string_view>

// "%41" and "%u00e4" become characters (in UTF-8), "+" a blank. What isn't an escape stays.
std::string http_url_decode(std::string_view text);
// For a value in a URL's parameters.
std::string http_url_encode(std::string_view text);

std::string web_base64_encode(std::string_view bytes);
// Passes over what doesn't belong to Base64, "%" with the two characters behind it too. Ends at the
// padding.
std::string web_base64_decode(std::string_view text);

// The text as a literal of a script, quotes included. It can't end the script around it.
std::string script_text(std::string_view text);

// What a page shows as this text, also inside an attribute's quotes.
std::string html_escape(std::string_view text);
