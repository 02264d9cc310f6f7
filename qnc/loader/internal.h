// Inside the loader: from a path to a program.
#pragma once

#include "qnc/program/program.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace qnc {

struct script {
    std::string path; // of the file, or without its extension when it comes from the cache
    std::string text; // source, or a token image
    bool is_image = false;
    std::shared_ptr<const qnc_program> program; // from the cache; else null
};

// On the drive that the path names, else on the application drive or the web drive.
std::optional<script> find_script(const std::string &path);

// The path without the extension of its file.
std::string cache_name(const std::string &path);

// The four programs that ran last. A program lives on while somebody runs it.
std::shared_ptr<const qnc_program> cache_search(const std::string &name);
void cache_write(const std::string &name, std::shared_ptr<const qnc_program> program);
void cache_clear();

// The content of a ".t" file. Every number in it is checked: what comes out is as sound as what the
// scanner makes. Throws qnc_fault.
void read_image(qnc_program &program, std::string_view image);

void add_commands(); // of the console

} // namespace qnc
