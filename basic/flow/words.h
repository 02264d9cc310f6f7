// The words of a line, parted by blanks. What stands in quotes is none.
#pragma once

#include "basic/lines/scan.h"

class bas_words {
  public:
    bas_words(std::string_view text, std::size_t from) : text_(text), end_(from) {}

    bool next() {
        skip_blanks(text_, end_);
        begin_ = end_;
        is_plain_ = true;
        for (bool is_quoted = false; !bas_ends_line(bas_at(text_, end_)); ++end_) {
            const char character = text_[end_];
            if (character == '"') {
                is_quoted = !is_quoted;
                is_plain_ = false;
            } else if (!is_quoted && (character == ' ' || character == '\t')) {
                break;
            }
        }
        return end_ > begin_;
    }
    bool is(std::string_view keyword) const {
        return is_plain_ && end_ - begin_ == keyword.size() &&
               str_upper(text_.substr(begin_, end_ - begin_)) == keyword;
    }
    std::size_t begin() const { return begin_; }
    std::size_t end() const { return end_; }

  private:
    std::string_view text_;
    std::size_t begin_ = 0, end_;
    bool is_plain_ = true;
};
