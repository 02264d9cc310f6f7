// A TFTP server for slave units, which load their programs from here: it gives files "*.elf" out of
// the folder "slave-bin" of the application drive, and takes nothing.
#pragma once

// The setting that starts it.
void tftp_settings_init();
