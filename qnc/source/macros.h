// The macros of one script. Faults are thrown without a place.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Takes the next name, number, literal or operator off the text, with the blanks before it; empty
// at the end. A literal without its end throws.
std::string_view qnc_take_token(std::string_view &text);

// A text in the making. Tokens that would grow together are kept apart: "int" "x", '-' "-1".
class qnc_joined_text {
  public:
    void add(std::string_view token);
    void paste(std::string_view token) { text_ += token; }
    const std::string &text() const { return text_; }
    std::string take() { return std::move(text_); }

  private:
    std::string text_;
};

class qnc_macros {
  public:
    qnc_macros(); // with those that every script knows

    void define(std::string_view text); // what stands behind "#define"
    void remove(std::string_view name);
    bool has(std::string_view name) const { return macros_.contains(name); }

    // With every macro replaced, and without the blanks that nobody needs.
    std::string expand(std::string_view text);

    // Counts a text that has to be worked through. A script whose includes or macros make ever
    // more of it ends here.
    void spend(std::size_t length);

  private:
    struct part { // of a macro's body
        std::string text;
        int parameter = -1;  // stands here instead of the text
        bool quoted = false; // as a string
        bool pasted = false; // to what is before it
        bool glued = false;  // has "##" beside it, where parameters stay as they were given
        bool operator==(const part &) const = default;
    };
    struct macro {
        bool has_parameters = false;
        std::size_t parameters = 0;
        std::vector<part> body;
        bool operator==(const macro &) const = default;
    };
    using named_macro = std::pair<const std::string, macro>;

    static std::vector<std::string> take_parameters(std::string_view &text);
    static std::vector<part> body_of(std::string_view text,
                                     const std::vector<std::string> &parameters);

    void expand_into(qnc_joined_text &out, std::string_view text);
    void replace(qnc_joined_text &out, const named_macro &name, std::string_view &text);
    std::string fill_in(const macro &which, const std::vector<std::string> &arguments);

    std::map<std::string, macro, std::less<>> macros_;
    std::vector<const named_macro *> replacing_; // which aren't replaced in their own text
    int depth_ = 0;
    std::size_t spent_ = 0;
};
