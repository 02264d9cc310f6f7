// What code under test prints to a stream.
#pragma once

#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <string>

template <typename Print> std::string printed(Print print) {
    char *text = nullptr;
    std::size_t length = 0;
    std::FILE *const stream = open_memstream(&text, &length);
    print(stream);
    std::fclose(stream);
    std::string copy(text, length);
    std::free(text);
    return copy;
}
