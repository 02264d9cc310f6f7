#include "qnc/source/internal.h"

std::string qnc_preprocess(std::vector<std::string> &, std::string_view text, qnc_place &at) {
    std::string out;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        out += "\n/*0:" + std::to_string(++at.line) + "*/";
        out += text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return out;
}
