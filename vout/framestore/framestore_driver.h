// The framestore driver of this board: decodes pictures or takes them from the cameras, scales them
// into their segments and gives them to the display driver.
#pragma once

#include "vout/framestore/framestore.h"

// For fsto_channel_register.
extern const fsto_ops fsto_cw_ops;
