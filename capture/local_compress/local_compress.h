// Compression by the unit's own coprocessor: connects the codecs' channels with the front end of
// compression, and starts both with the cameras.
#pragma once

// 0 or -1. Needs the request scheduler and the grab engines.
int local_compress_init(bool ntsc);
