// What the files of this module share.
#pragma once

#include "vout/osd/osd.h"

// Draws into a plane in memory.
extern const osd_ops bosd_soft;

osd_display osd_get_display();

// Lines have to be drawn anew: the plane was cleared, or is another one.
void osd_lines_lost();
