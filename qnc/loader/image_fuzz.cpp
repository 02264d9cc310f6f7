// A ".t" file is refused, or runs as safely as any other script.
#include "qnc/loader/internal.h"

#include "qnc/errors/errors.h"
#include "qnc/testing/harmless.h"

#include <cstdint>

namespace {

// Token code as it may come out of a sound frame, which few random bytes make.
qnc_program framed(std::string_view code) {
    qnc_program program;
    program.files = {"fuzz.t"};
    program.code.assign(code.begin(), code.end());
    program.code.insert(program.code.end(), {'Z', 0});
    for (const char *name : {"main", "f", "a", "b", "c"}) program.names.number(name);
    program.functions = {{1, true, 5, 0, 1, "main"}, {2, false, 5, 0, 1, "f"}};
    program.labels = {{3, 0, 5}};
    return program;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    begin_fuzzing();
    const std::string_view input(reinterpret_cast<const char *>(data), size);
    if (input.starts_with('!')) {
        run_if_harmless(framed(input.substr(1)));
        return 0;
    }
    qnc_program program;
    program.files = {"fuzz.t"};
    try {
        qnc::read_image(program, input);
    } catch (const qnc_fault &) {
        return 0;
    }
    run_if_harmless(program);
    return 0;
}
