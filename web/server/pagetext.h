// Texts that aren't pages but may hold a page's directives, such as the templates of mails.
#pragma once

#include "web/http/http.h"

#include <string>

// The text with its directives done, as the unit itself may see them. Waits for what they call.
std::string web_page_text(const std::string &text);
// The same as whoever asked may see them.
std::string web_page_text(const std::string &text, const http_request &viewer);
