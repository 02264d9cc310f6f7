// "NAME REGISTER [VALUE]", both hexadecimal: the console command with which every driver shows a
// register of its chip and sets it.
#pragma once

#include "runtime/commands/commands.h"

struct register_texts {
    const char *usage;
    const char *shows; // printf formats for the register and its value
    const char *sets;
};

// Without `write` it only shows. Always 0.
int register_command(const tn_session &session, const register_texts &texts,
                     int (*read)(unsigned number), void (*write)(unsigned number, unsigned value));
