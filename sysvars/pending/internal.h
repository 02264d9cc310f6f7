// What the files of this module share.
#pragma once

// BOOT_OPT, which shows and sets the boot record's options.
void add_boot_options_command();
