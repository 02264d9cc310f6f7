// What the engine reports under a number, beside the error that its caller gets.
#pragma once

namespace fat {

enum class minor_error : int {
    table_write = 0, // or the sector with the free-space hints
    bad_boot_sector = 1,
    boot_read = 5,
    entry_delete = 8,
    table_read = 9,
};

// "MINIEXEC: Error %d: \n"
void miniexec(minor_error error);

} // namespace fat
