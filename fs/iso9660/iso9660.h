// The file system of CDs and DVDs, "ISO9660", to be read only. A disc may be changed while it is
// mounted: the next call finds the new one, and files of the old one can't be read any more.
//
// For threads.
#pragma once

#include <string_view>

void iso9660_register();

// Whether `wanted`, as somebody writes it, is the name on the disc: "readme.txt" means
// "README.TXT;1".
bool iso_name_matches(std::string_view on_disc, std::string_view wanted);
