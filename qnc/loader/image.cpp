// ".t" files, as docs/formats/scripts.md describes them.
#include "qnc/loader/internal.h"

#include "qnc/errors/errors.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <vector>

namespace qnc {

namespace {

constexpr std::uint32_t enciphered = 0xff000001;
constexpr std::size_t record_size = 84;

// Never returns, so the code after a failed check can rely on what was checked. The reason goes
// only to the log.
[[noreturn]] void fail(const char *what) {
    log_printf(LOG_DEBUG, "QNCSTUB: not a token image: %s\n", what);
    throw qnc_fault{QNC_FILE, {}};
}

// Reads the image from front to back, each call taking its bytes off the rest. The views it
// returns point into the image, which has to outlive them.
class image_reader {
  public:
    explicit image_reader(std::string_view rest) : rest_(rest) {}

    std::uint32_t word() { return bytes::load_le32(take(4).data()); }
    std::string_view section(std::size_t most, const char *name) {
        const std::size_t length = word();
        // The limit is checked here, and take checks that the image really has that many bytes.
        if (length > most) fail(name);
        return take(length);
    }
    std::string_view text() {
        const std::string_view found = rest_.substr(0, rest_.find('\0'));
        // Without a NUL, found is the whole rest, and one byte more than that makes take fail.
        take(found.size() + 1);
        return found;
    }

  private:
    std::string_view take(std::size_t length) {
        if (length > rest_.size()) fail("it ends too early");
        const std::string_view taken = rest_.substr(0, length);
        rest_.remove_prefix(length);
        return taken;
    }

    std::string_view rest_;
};

// Checks no bounds: callers have to make sure that four bytes are there. The tables do so by being
// whole records of 84 bytes.
std::uint32_t word_at(std::string_view record, std::size_t offset) {
    return bytes::load_le32(record.data() + offset);
}

qnc_function function_from(std::string_view record) {
    constexpr std::size_t name_at = 32, name_size = 32;
    qnc_function found;
    found.symbol = word_at(record, 0);
    found.is_main = word_at(record, 8) != 0;
    found.code = word_at(record, 12);
    found.file = static_cast<std::uint8_t>(word_at(record, 24));
    found.line = static_cast<int>(word_at(record, 28));
    // At most 31 characters, bytes 32 to 62 of the record, so that a name without a NUL ends there
    // too.
    const std::string_view name = record.substr(name_at, name_size - 1);
    found.name = name.substr(0, name.find('\0'));
    return found;
}

void read_names(qnc_names &names, image_reader &from) {
    constexpr std::uint32_t most = 1024;
    const std::uint32_t count = from.word();
    if (count > most) fail("too many names");
    // The file may list the names in any order. They are sorted by number first, then entered from
    // 1 upwards so that each gets the number it has in the file. A number given twice leaves a
    // gap: 1, 3, 3 leaves the second place empty, and the image is refused.
    std::vector<std::string_view> by_number(count);
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint32_t number = from.word();
        if (number < 1 || number > count) fail("the number of a name");
        by_number[number - 1] = from.text();
    }
    for (std::uint32_t i = 0; i < count; ++i)
        if (by_number[i].empty() || names.number(by_number[i]) != i + 1) fail("a name");
}

} // namespace

// Fills the program from the sections in their fixed order: code, prototypes, functions,
// variables, names. It expects a program with a file name and no names yet. A bad image throws,
// perhaps with the program half filled, so the caller shouldn't use it then.
void read_image(qnc_program &program, std::string_view image) {
    constexpr std::size_t most_code = 0x3ffff, most_prototypes = 4000;
    constexpr std::size_t most_functions = 400, most_variables = 1024;
    image_reader from(image);
    // This mark stands where the length of the code would be. It is far above most_code, so
    // section would refuse it as well, but with a less telling message.
    if (image.size() >= 4 && word_at(image, 0) == enciphered) {
        log_printf(LOG_ERROR, "QNCSTUB: %s is encrypted, which this unit can't read\n",
                   program.files.front().c_str());
        throw qnc_fault{QNC_FILE, {}};
    }
    const std::string_view code = from.section(most_code, "token code");
    program.code.assign(code.begin(), code.end());
    // Read only to get past it to the functions.
    from.section(most_prototypes, "prototypes"); // each run makes them anew
    const std::string_view functions = from.section(most_functions * record_size, "functions");
    const std::string_view variables = from.section(most_variables * record_size, "variables");
    if (functions.size() % record_size != 0 || variables.size() % record_size != 0)
        fail("the size of a table");
    read_names(program.names, from);

    for (std::size_t i = 0; i < functions.size(); i += record_size)
        program.functions.push_back(function_from(functions.substr(i)));
    constexpr std::uint32_t label_flag = 8;
    for (std::size_t i = 0; i < variables.size(); i += record_size) {
        const std::string_view record = variables.substr(i);
        if ((word_at(record, 8) & label_flag) == 0) continue; // each run declares it anew
        const qnc_label label{word_at(record, 0), word_at(record, 68), word_at(record, 48)};
        // The functions are already in place, so the label's index can be checked against them:
        // with 3 functions, 0 to 2 are valid.
        if (label.function >= program.functions.size()) fail("a label");
        program.labels.push_back(label);
    }
}

} // namespace qnc
