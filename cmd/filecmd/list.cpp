// LIST.
#include "cmd/filecmd/commands.h"

#include "fs/watched/watched.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <array>
#include <string>

namespace {

constexpr std::size_t longest_line = 1023;

// Whatever ends its lines, and wherever zeros stand, the console gets lines.
class line_printer {
  public:
    // A last line without a line end is still waiting here; this prints it.
    ~line_printer() {
        if (!line_.empty()) end_line();
    }
    void take(char c) {
        // A full line is printed before the next character is added, so a line of 1500 letters
        // comes out as 1023 and 477. This also bounds the memory for a file without any line ends.
        if (c == '\n' || line_.size() == longest_line) end_line();
        if (c != '\n' && c != '\r' && c != '\0') line_ += c;
    }

  private:
    void end_line() {
        tn_printf("%s\r\n", line_.c_str());
        line_.clear();
    }
    std::string line_;
};

} // namespace

void file_list(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: LIST PATH\r\n");
        return;
    }
    watched_file file(words[0]);
    if (!file) {
        tn_printf("Can't open input file %s\r\n", words[0].c_str());
        return;
    }
    std::array<char, 4096> part{};
    int count = 0;
    {
        // The braces end the printer's life before the error message below, so that text read
        // before a failure appears ahead of it.
        line_printer lines;
        while ((count = file.read(part.data(), part.size())) > 0)
            for (int i = 0; i < count; ++i) lines.take(part[static_cast<std::size_t>(i)]);
    }
    if (count < 0) tn_printf("Error reading input file, %s\r\n", os_error_text(os_error()));
}
