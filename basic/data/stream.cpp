#include "basic/data/stream.h"

#include "basic/errors/errors.h"
#include "basic/processes/interpreter.h"

namespace {

constexpr std::size_t longest_item = 1024;

bool is_space(int character) {
    return character == '\0' || character == '\t' || character == '\n' || character == '\r' ||
           character == ' ';
}

void append(std::string &item, int character) {
    if (item.size() < longest_item) item += static_cast<char>(character);
}

struct file_source {
    std::FILE &stream;
    int next() { return std::getc(&stream); }
    void put_back(int character) { std::ungetc(character, &stream); }
};

struct text_source {
    std::string_view text;
    std::size_t position = 0;
    bool is_over = false; // more was asked for than is there
    int next() {
        is_over = is_over || position == text.size();
        return is_over ? EOF : static_cast<unsigned char>(text[position++]);
    }
    void put_back(int) { --position; }
};

template <typename Source> int first_of_item(Source &source) {
    int character = 0;
    do character = source.next();
    while (is_space(character));
    return character;
}

template <typename Source> std::string text_from(Source &source) {
    std::string item;
    int character = first_of_item(source);
    if (character == EOF) return item;
    if (character != '"') bas_error("in bas_xinp(): expected quotation mark");
    while ((character = source.next()) != '"' && character != EOF) append(item, character);
    while ((character = source.next()) == ',') continue;
    if (character != EOF) source.put_back(character);
    return item;
}

template <typename Source> std::string number_from(Source &source) {
    std::string item;
    for (int character = first_of_item(source);
         character != EOF && character != ',' && !is_space(character); character = source.next())
        append(item, character);
    return item;
}

// The end of the file counts as an empty item once, for programs that read until EOF tells them.
file_source items_of(std::FILE &stream) {
    if (std::feof(&stream) != 0) bas_error(BAS_OUT_OF_DATA);
    return {stream};
}

} // namespace

std::string stream_text(std::FILE &stream) {
    const bas_pause pause;
    file_source source = items_of(stream);
    return text_from(source);
}

std::string stream_number(std::FILE &stream) {
    const bas_pause pause;
    file_source source = items_of(stream);
    return number_from(source);
}

std::optional<std::string> text_item(std::string &came, bool is_text, bool follows) {
    text_source source{came};
    std::string item = is_text ? text_from(source) : number_from(source);
    if (source.is_over && follows) return std::nullopt;
    came.erase(0, source.position);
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
