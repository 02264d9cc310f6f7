// Inside the web server: files of the drives, as answers.
#pragma once

#include "fs/posix/descriptor.h"
#include "web/server/internal.h"

// "/hdd0/webpages/a.html" for "webpages/a.html".
std::string drive_path(std::string_view path);
// A drive also finds "LONGNA~1.HTM", the second name of a file with a long one. Whoever used it
// would get past everything that asks for names.
bool uses_second_name(const std::string &path);
// The file of the drives, else one that the unit brings along.
posix::descriptor http_open_file(const std::string &path);

// Answers with a file, a page or the list of a folder.
bool execute_get_command(const web_request &request);

bool may_list(std::string_view path);
int http_list_dir(int socket, const std::string &path);

// Sends a page's text and does what stands in its "<!--#" directives.
int send_with_includes(const web_request &request, const std::string &text, int depth = 0);

// Seconds since 1970 for "Tue, 06 May 2024 10:11:12 GMT" and its older spellings.
std::optional<std::int64_t> parse_http_date(std::string_view text);
std::string format_http_date(std::int64_t seconds);

const char *content_type_of(std::string_view extension);
