#include "basic/data/stream.h"

#include "basic/errors/errors.h"
#include "basic/processes/interpreter.h"

namespace {

constexpr std::size_t longest_item = 1024;

bool is_space(int character) {
    return character == '\0' || character == '\t' || character == '\n' || character == '\r' ||
           character == ' ';
}

// The first character of the next item. The end of the file counts as an empty item once, for
// programs that read until EOF tells them.
int first_of_item(std::FILE &stream) {
    if (std::feof(&stream) != 0) bas_error(BAS_OUT_OF_DATA);
    int character = 0;
    do character = std::getc(&stream);
    while (is_space(character));
    return character;
}

void append(std::string &item, int character) {
    if (item.size() < longest_item) item += static_cast<char>(character);
}

} // namespace

std::string stream_text(std::FILE &stream) {
    const bas_pause pause;
    std::string item;
    int character = first_of_item(stream);
    if (character == EOF) return item;
    if (character != '"') bas_error("in bas_xinp(): expected quotation mark");
    while ((character = std::getc(&stream)) != '"' && character != EOF) append(item, character);
    while ((character = std::getc(&stream)) == ',') continue;
    if (character != EOF) std::ungetc(character, &stream);
    return item;
}

std::string stream_number(std::FILE &stream) {
    const bas_pause pause;
    std::string item;
    for (int character = first_of_item(stream);
         character != EOF && character != ',' && !is_space(character);
         character = std::getc(&stream))
        append(item, character);
    return item;
}

std::string stream_line(std::FILE &stream) {
    const bas_pause pause;
    std::string line;
    for (int character = std::getc(&stream); character != EOF && character != '\n';
         character = std::getc(&stream)) {
        append(line, character);
        if (line.size() == longest_item) break;
    }
    if (line.ends_with('\r')) line.pop_back();
    return line;
}
