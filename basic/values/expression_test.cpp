/*
 * Checks expressions from their text to the value with its type mark, or to the text of the error.
 * Most cases are rows of a table that go through evaluated(), with a second argument of true where
 * the first '=' shall store. The others go through bas_exp_for_others, which must leave the
 * variables alone, or run inside a task to try the depth of nesting. All of them start from the
 * few variables that SetUp makes.
 */
#include "basic/testing/evaluated.h"
#include "tests/support/in_task.h"

#include <gtest/gtest.h>

namespace {

class Expressions : public testing::Test {
  protected:
    void SetUp() override {
        // Variables outlive a test, so what an earlier one stored has to go first.
        var_free_globals();
        var_set_str("A$", "HI");
        var_set_int("A", 3);
        var_set_int("DER", 2);
        // The length is given because a plain literal would end before the byte 0.
        var_set_str("KEY$", {"1\0", 2}); // as IOCTL gathers it
    }
};

TEST_F(Expressions, GiveWhatProgramsKnow) {
    // Levels explain the less obvious rows. In 1<2=1 the '=' comes first: 2=1 is 0, and 1<0 is 0.
    // In 5 ORDER the name DER holds 2, and 5 OR 2 is 7.
    for (const example &each : std::initializer_list<example>{
             // constants
             {"&H1F", "31 %"},
             {"&17", "15 %"},
             {"&O17", "15 %"},
             {"&HFFFFFFFFFF", "-1 %"},
             {"1.5", "1.5 !"},
             {"3000000000", "3000000000 #"},
             {"-2147483648", "-2147483648 %"},
             {"1E3", "1000 !"},
             {"1D-3", "0.001 #"},
             {"5#", "5 #"},
             {"\"a, b\"", "a, b $"},
             // divisions and powers
             {"7/2", "3 %"},
             {"7.0/2", "3.5 !"},
             {"7\\2.9", "3 %"},
             {"-7 MOD 3", "-1 %"},
             {"7.5 MOD 2", "1.5 !"},
             {"2^3", "8 %"},
             {"4^0.5", "2 !"},
             {"10^20", "2147483647 %"},
             {"-2147483648/-1", "-2147483648 %"},
             {"-2147483648\\-1", "-2147483648 %"},
             {"-2147483648 MOD -1", "0 %"},
             {"2147483647+1", "-2147483648 %"},
             {"5 MOD 0", "Divide by 0."},
             {"5\\0.4", "Divide by 0."},
             // order
             {"1-2+3", "2 %"},
             {"(1+2)*3", "9 %"},
             {"1<2=1", "0 %"},
             {"1<2", "1 %"},
             {"NOT 1", "-2 %"},
             {"NOT 0 AND 7", "7 %"},
             {"6 AND NOT 2", "4 %"},
             {"5 ORDER", "7 %"}, // OR DER
             // signs
             {"-5*2", "-10 %"},
             {"3-5", "-2 %"},
             {"3 - -5", "8 %"},
             {"-A^2", "9 %"},
             {"2*-(1+A)", "-8 %"},
             {"A-1", "2 %"},
             // texts
             {"A$+\"!\"", "HI! $"},
             {"A$<\"HO\"", "1 %"},
             {"A$+1", "in op_add(): Type mismatch in string addition."},
             {"A$=1", "in op_equals(): Type mismatch in string comparison."},
             {"KEY$=\"1\"", "1 %"},
             {"KEY$+KEY$", "11 $"},
             {"LEN(KEY$)", "2 %"},
             {"A$-A$", "Strings cannot be subtracted."},
             {"-A$", "Strings cannot be subtracted."},
             // where they end
             {"A THEN 10", "3 %"},
             {"A+1, 5", "4 %"},
             {"1+1:PRINT", "2 %"},
             // what is none
             {"", "in bas_exp(): incomplete expression."},
             {"1 2", "in bas_exp(): incomplete expression."},
             {"1+", "in bas_exp(): incomplete expression."},
             {"*2", "in bas_exp(): incomplete expression."},
             {"(1", "Syntax error"},
             {"\"abc", "Incomplete string constant"},
             {"1 IMP 2", "PROGRAMMING ERROR: operator <29> not (yet) supported."},
         })
        EXPECT_EQ(evaluated(each.text), each.result) << each.text;
}

// Storing has the level of '=', which comes before the other comparisons and before AND. So X = 5
// < 2 stores 5 and then compares, while the sum or quotient on the right is worked out before it
// is stored.
TEST_F(Expressions, StoreAtTheFirstEqualsSign) {
    for (const example &each : std::initializer_list<example>{
             {"X=6 AND 3", "6 %"},
             {"X = 5 < 2", "5 %"},
             {"X = A = 3", "3 %"},
             {"X = NOT A", "-4 %"},
             {"X = (A = 3)", "1 %"},
             {"X = 7.9", "7 %"},
             {"X = 1E20", "2147483647 %"},
             {"X$ = A", "3  $"},
             {"X! = 1/2.0", "0.5 !"},
         }) {
        evaluated(each.text, true);
        const std::string_view text = each.text;
        // Evaluates just the name in front of the first blank or '=', to see what the variable
        // holds and not what the whole expression was worth.
        EXPECT_EQ(evaluated(text.substr(0, text.find_first_of(" ="))), each.result) << text;
    }
    EXPECT_EQ(evaluated("X = A$", true), "Type mismatch");
    // The sum has become a single value by then, so the '=' is at place 1. The last number is that
    // of bas_operator::none.
    EXPECT_EQ(evaluated("A+1 = 5", true),
              "in op_assign(): Assignment must be to variable: level -1 <1> op <1>");
}

TEST_F(Expressions, OfOthersChangeNothing) {
    // Gives the text of an error in place of a value, so that both can be compared alike.
    const auto asked = [](const char *text) {
        try {
            return shown(bas_exp_for_others(text));
        } catch (const bas_fault &fault) {
            return fault.text;
        }
    };
    // An unknown name counts as 0 or as an empty text here, and A=4 compares 3 with 4.
    EXPECT_EQ(asked("A+GHOST"), "3 %");
    EXPECT_EQ(asked("GHOST$"), " $");
    EXPECT_EQ(asked("A=4"), "0 %");
    EXPECT_EQ(asked("TOSTRING$(\"OTHER\")"), "0  $");
    EXPECT_EQ(asked("MCI$(\"M\\RESET\")"), "MCI$() is for programs only.");
    // Reading the unknown names above must not have made them.
    EXPECT_EQ(var_known("GHOST"), nullptr);
    EXPECT_EQ(var_known("GHOST$"), nullptr);
    EXPECT_EQ(var_known("OTHER"), nullptr);
}

// However deep brackets go, the stack of a task has room for them.
TEST_F(Expressions, NestWithinTheStack) {
    const auto nested = [](const std::string &open, int depth) {
        std::string text;
        for (int each = 0; each < depth; ++each) text += open;
        return text + "1" + std::string(static_cast<std::size_t>(depth), ')');
    };
    // Shows that the task ran to its end; if it did not, the expectations inside would be missed
    // in silence.
    int evaluated_all = 0;
    in_task([&] {
        // Each of the 62 brackets holds one element while its inside is evaluated, and the 1 is
        // the 63rd, the last there is room for.
        EXPECT_EQ(evaluated(nested("(", 62)), "1 %");
        EXPECT_EQ(evaluated(nested("LEN(", 62)), "2 %");
        // These fail at the 64th element, long before the depth of 5000. Subscripts and signs in
        // front of brackets are bounded in the same way.
        for (const char *open : {"(", "LEN(", "A(", "-("})
            EXPECT_EQ(evaluated(nested(open, 5000)),
                      "in inc_esc(): Maximum expression stack exceeded <64>");
        EXPECT_EQ(evaluated(nested("(", 62)), "1 %"); // nothing is left of the others
        ++evaluated_all;
    });
    EXPECT_EQ(evaluated_all, 1);
}

} // namespace
