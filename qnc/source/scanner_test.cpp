/*
 * Scans short scripts and compares what comes out. shown() decodes token code into a readable
 * list, so that the first two tests can state whole results as strings; the second also looks into
 * the tables of functions, labels and names. The last test feeds scripts that must fail and checks
 * the number and line of the thrown fault. All of them go through qnc_scan_script(), so the
 * preprocessor runs as well.
 */
#include "qnc/source/source.h"

#include "qnc/errors/errors.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

// As a list: "Y1 L= I2", with '=' for an assigning operator and "@0:12" for a line.
std::string shown(const qnc_program &program) {
    const std::vector<std::uint8_t> &code = program.code;
    std::string text;
    // Lowest byte first, as put_word() stores it, and signed, so that 0xFFFFFFFF shows as -1.
    const auto word = [&](std::size_t at) {
        return std::to_string(static_cast<std::int32_t>(code[at] | code[at + 1] << 8 |
                                                        code[at + 2] << 16 | code[at + 3] << 24));
    };
    for (std::size_t i = 0; i < code.size();) {
        const char token = static_cast<char>(code[i] & 0x7f);
        if (!text.empty()) text += ' ';
        // A blank token shows as a space of its own, which makes three between "I31" and "I15".
        text += token;
        if ((code[i] & 0x80) != 0) text += '=';
        const bool has_operand = (code[i++] & 0x80) == 0;
        if (!has_operand) continue;
        switch (token) {
        case '#':
            text.back() = '@';
            text += std::to_string(code[i]) + ":" + word(i + 1);
            i += 5;
            break;
        case 'I':
        case 'J':
        case 'Y':
        case 'A':
        case 'H':
            text += word(i);
            i += 4;
            break;
        case 'F': {
            double value;
            std::memcpy(&value, &code[i], sizeof value);
            // The first six characters: 1000.000000 becomes "1000.0".
            text += std::to_string(value).substr(0, 6);
            i += 8;
            break;
        }
        case 'C': text += std::to_string(static_cast<signed char>(code[i++])); break;
        case 'S': {
            // The length covers itself and the zero, so for "abcd" it is 9 and the characters lie
            // from i + 4 to i + 7.
            const std::size_t length = static_cast<std::size_t>(std::stoi(word(i)));
            text += std::string(code.begin() + static_cast<std::ptrdiff_t>(i + 4),
                                code.begin() + static_cast<std::ptrdiff_t>(i + length - 1));
            i += length;
            break;
        }
        // Drops the 'Z' and the space in front of it.
        case 'Z': return text.substr(0, text.size() - 2);
        default: break;
        }
    }
    // No case expects this, so code that lacks its end token fails the comparison.
    return text + " without end";
}

// In "a-->b->c" the first "--" is taken as a pair, which leaves the '>' alone. Strings that are
// joined lose the line mark between them, so of the later lines only @0:3 is shown.
TEST(Scanner, TurnsTextIntoTokens) {
    const struct {
        const char *text, *tokens;
    } cases[] = {
        {"a<<=2", "Y1 L= I2"},
        {"a+=1", "Y1 += I1"},
        {"a=b", "Y1 = Y2"},
        {"a-->b->c", "Y1 m > Y2 _ Y3"},
        {"0x1F 017 10L 10U 4294967295 08", "I31   I15   J10   I10   I-1   I8"},
        {"1e3,.5,1.5e-1f,2.", "F1000.0 , F0.5000 , F0.1500 , F2.0000"},
        {"\"ab\"\n\"cd\"\n;", "Sabcd @0:3 ;"},
        {R"("\"\x41\101\n\q")", "S\"AA\nq"},
        {R"('\'' '\0' '\xff')", "C39 C0 C-1"},
        {"while(a)a.b;", "w ( Y1 ) Y1 . Y2 ;"},
        {"int f(char*s,...);", "2   A1 ( 1 * Y2 , s ) ;"},
    };
    // The mark of the first line comes in front of every result.
    for (const auto &each : cases) {
        qnc_program program;
        qnc_scan_script(program, "a.c", std::string(each.text) + "\n");
        EXPECT_EQ(shown(program), std::string("@0:1 ") + each.tokens) << each.text;
    }
}

// Symbols are numbered as names first appear: later 1, main 2, x 3, again 4, y 5, z 6. "case
// later:" and "x?x:y" keep the names before their ':', while "again:" becomes a label and leaves
// no token.
TEST(Scanner, KnowsFunctionsAndLabels) {
    qnc_program program;
    qnc_scan_script(program, "/hdd0/qnc/a.c",
                    "int later(int);\n"
                    "int main()\n"
                    "{\n"
                    "switch(x){case later:;}\n"
                    "again:y=x?x:y;\n"
                    "if(later(y))goto again;}\n"
                    "int later(int z){return z;}\n");
    EXPECT_EQ(shown(program), "@0:1 2   A1 ( 2 ) ; "
                              "@0:2 2   A2 ( ) "
                              "@0:3 { "
                              "@0:4 h ( Y3 ) { c   H0 : ; } "
                              "@0:5 Y5 = Y3 ? Y3 : Y5 ; "
                              "@0:6 i ( H0 ( Y5 ) ) G   Y4 ; } "
                              "@0:7 2   H0 ( 2   Y6 ) { r   Y6 ; }");
    ASSERT_EQ(program.functions.size(), 2);
    EXPECT_EQ(program.code[program.functions[0].code], '(');
    // later() is declared before main() but has its body behind it; the position of the
    // declaration would be the smaller one.
    EXPECT_GT(program.functions[0].code, program.functions[1].code) << "where its body is";
    EXPECT_TRUE(program.functions[1].is_main);
    EXPECT_EQ(program.functions[1].line, 2);
    ASSERT_EQ(program.labels.size(), 1);
    EXPECT_EQ(program.names.name(program.labels[0].symbol), "again");
    EXPECT_EQ(program.labels[0].function, 1);
    // The label leads to the y behind "again:".
    EXPECT_EQ(program.code[program.labels[0].code], 'Y');
}

// Every script fails in its second line, so a place that stayed at the first would show.
TEST(Scanner, NamesThePlaceOfAFault) {
    std::string names;
    for (int i = 0; i < 1025; ++i) names += "a" + std::to_string(i) + ";";
    std::string functions;
    // One more than the 400 that add_function() lets in.
    for (int i = 0; i < 401; ++i) functions += "a" + std::to_string(i) + "();";
    std::string numbers;
    // Each "1;" takes 6 bytes, 5 for the constant and 1 for the ';', which makes 393216 without a
    // single name.
    for (int i = 0; i < 0x10000; ++i) numbers += "1;";
    const struct {
        std::string text;
        int error;
    } cases[] = {
        {"a\n$", QNC_LEXICAL},
        {"a\n\x80", QNC_LEXICAL},
        {"a\n''", QNC_UNTERMINATED_CHARACTER},
        {"a(){}\na(){}", QNC_FUNCTION_REDEFINED},
        {"\n" + names, QNC_SYMBOLS_FULL},
        {"\n" + functions, QNC_FUNCTIONS_FULL},
        {"\n" + numbers, QNC_CODE_FULL},
    };
    for (const auto &each : cases) {
        qnc_program program;
        try {
            qnc_scan_script(program, "a.c", each.text + "\n");
            // Reached only when nothing was thrown.
            ADD_FAILURE() << each.text.substr(0, 20);
        } catch (const qnc_fault &fault) {
            EXPECT_EQ(fault.number, each.error) << each.text.substr(0, 20);
            EXPECT_EQ(fault.place.line, 2) << each.text.substr(0, 20);
        }
    }
}

} // namespace
