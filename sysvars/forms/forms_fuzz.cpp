// Any text is taken as a form without harm, and what was taken reads back as it was written.
#include "platform/kernel/kernel.h"
#include "sysvars/forms/files.h"
#include "sysvars/registry/sysvars.h"

#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

namespace {

// The variables of the table below live in here, so it has to last as long as they are registered.
struct storage {
    std::int32_t number;
    std::uint32_t words[3];
    std::int16_t half;
    std::uint8_t byte;
    char letters[4];
    std::uint8_t address[4];
    std::uint8_t addresses[2][4];
} values;

// Returns a value only so that a static can be initialised with it, which registers everything
// once for the whole run.
bool create_variables() {
    kernel::start();
    kernel::thread_adopt("fuzz", 21);
    static const sv_definition table[] = {
        {"n", SV_SIGNED, &values.number, 4},
        {"w", SV_UNSIGNED | SV_INDEXED, values.words, 4, 3},
        {"h", SV_SHORT, &values.half, 2},
        {"b", SV_UINT8, &values.byte, 1},
        {"c", SV_CHAR | SV_INDEXED, values.letters, 1, 4},
        {"a", SV_IP, values.address, 4},
        {"d", SV_IP_STRING | SV_INDEXED, values.addresses, 4, 2},
    };
    sv_register(SV_SYSTEM, table);
    sv_create_numeric(SV_SYSTEM, "frm_write_time", 1, 1);
    sv_create_string(SV_SYSTEM, "s", 12, 0);
    sv_create_string_array(SV_SYSTEM, "t", 3, 8, 0, nullptr, nullptr);
    sv_create_hexstr(SV_SYSTEM, "x", 2, 5, 0, nullptr, nullptr);
    return true;
}

} // namespace

// Takes the input, writes a form, takes that form and writes again: both texts must be equal.
// Values stay from one input to the next, so the first form may also hold what earlier inputs have
// set.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const bool created = create_variables();
    std::vector<forms::kept_line> kept;
    if (created) forms::apply({reinterpret_cast<const char *>(data), size}, "fuzz", {}, &kept);
    const std::string written = forms::build_master(1, kept);
    // The second form may only get its kept lines from the first one's text, not from the input.
    kept.clear();
    forms::apply(written, "fuzz", {}, &kept);
    if (forms::build_master(1, kept) != written) std::abort();
    return 0;
}
