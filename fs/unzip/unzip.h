// Archives (zip) on the unit's drives.
//
// For threads. Names in an archive can't lead out of the target, and links are left out.
#pragma once

#include <string>

// Whether every file of the archive can be read whole, and has room on the drive: 0, -OS_ENODEV
// when that is none, -OS_ENOSPC for a good archive without room, else -1.
int unzip_test(const std::string &archive, const std::string &target);

// Unpacks it in a folder of a mounted drive, over what is there: each file is the old one or the
// new one, never half. `asks`: a console's operator says whether a full drive ends it, and is told
// of the files that are left out, as enciphered ones. 0, or -1 when something is missing
// afterwards.
int unzip_run(const std::string &archive, const std::string &target, bool asks = false);
