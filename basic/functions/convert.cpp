// Functions between numbers and texts.
#include "basic/errors/errors.h"
#include "basic/functions/builtins.h"
#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

// The number's bytes, lowest first, as files of programs hold them.
template <typename Bits> bas_value packed(Bits bits) {
    // The width of the bits sets the length of the text: 4 characters for a 32-bit pattern, 8 for
    // a 64-bit one.
    std::array<char, sizeof bits> bytes{};
    // The byte order is named here and in unpacked() alike, so MKI$ and CVI undo each other
    // whatever the order of the processor.
    bytes::store(bytes.data(), bits, std::endian::little);
    // The length is given, so bytes of 0 do not end the text: MKI$(7) has the bytes 7, 0, 0, 0.
    return bas_value::of_text({bytes.data(), bytes.size()});
}

// Missing bytes are 0.
template <typename Bits> Bits unpacked(bas_arguments arguments, const char *name) {
    fnc_check_count(arguments, 1, 1, name);
    if (!arguments[0].is_text()) bas_error(BAS_TYPE_MISMATCH);
    std::array<char, sizeof(Bits)> bytes{};
    // Bytes beyond the width are ignored, and a shorter text leaves the zeros behind it:
    // CVI(CHR$(7)) reads 7, 0, 0, 0 and gives 7.
    std::copy_n(arguments[0].text.begin(), std::min(arguments[0].text.size(), bytes.size()),
                bytes.begin());
    return bytes::load<Bits>(bytes.data(), std::endian::little);
}

} // namespace

bas_value fnc_str(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "STR$");
    const bas_value &value = arguments[0];
    return bas_value::of_text(value.type == '%'
                                  ? std::to_string(value.integer)
                                  : str_printf("%.*f", prn_precision(value), bas_double(value)));
}

bas_value fnc_oct(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "OCT$");
    // Made unsigned, a negative number shows its two's complement: -1 gives 37777777777.
    return bas_value::of_text(
        str_printf("%o", static_cast<std::uint32_t>(bas_integer(arguments[0]))));
}

bas_value fnc_hex(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "HEX$");
    return bas_value::of_text(
        str_printf("%X", static_cast<std::uint32_t>(bas_integer(arguments[0]))));
}

bas_value fnc_chr(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "CHR$", fnc_refusal::both);
    // Only the lowest eight bits count: 321 is 256 + 65 and gives "A".
    const char character = static_cast<char>(bas_integer(arguments[0]));
    // Code 0 gives an empty text, not a text with a zero byte, so LEN(CHR$(0)) is 0.
    return bas_value::of_text({&character, character != '\0' ? 1U : 0U});
}

bas_value fnc_val(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "VAL", fnc_refusal::both);
    if (!arguments[0].is_text()) bas_error("Argument to function VAL() must be a string.");
    return bas_value::of_double(bas_number_in(arguments[0].text));
}

bas_value fnc_mki(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "MKI$");
    return packed(static_cast<std::uint32_t>(bas_integer(arguments[0])));
}

bas_value fnc_mks(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "MKS$");
    // The number is narrowed to a float before its bits are taken, so digits that a single cannot
    // hold are lost here.
    return packed(std::bit_cast<std::uint32_t>(static_cast<float>(bas_double(arguments[0]))));
}

bas_value fnc_mkd(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "MKD$");
    return packed(std::bit_cast<std::uint64_t>(bas_double(arguments[0])));
}

bas_value fnc_cvi(bas_arguments arguments) {
    // The cast brings back the sign: four bytes of 255 are 4294967295 unsigned and come out as -1.
    return bas_value::of_integer(
        static_cast<std::int32_t>(unpacked<std::uint32_t>(arguments, "CVI")));
}

bas_value fnc_cvs(bas_arguments arguments) {
    return bas_value::of_single(std::bit_cast<float>(unpacked<std::uint32_t>(arguments, "CVS")));
}

bas_value fnc_cvd(bas_arguments arguments) {
    return bas_value::of_double(std::bit_cast<double>(unpacked<std::uint64_t>(arguments, "CVD")));
}
