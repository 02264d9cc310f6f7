/*
 * Runs statements and expressions as a program would, through after() and evaluated(), and
 * compares the resulting text or error message. Between these steps the tests reach into the
 * variables directly, by var_known() and bas_element, to see shapes and references that BASIC
 * can't show. All tests share the program's global variables, so the fixture empties them first,
 * and a test that sets locals must also reset them.
 */
#include "basic/testing/evaluated.h"

#include <gtest/gtest.h>

namespace {

class Variables : public testing::Test {
  protected:
    void SetUp() override { var_free_globals(); }
};

TEST_F(Variables, AreArraysOfAnyShape) {
    EXPECT_EQ(after(bas_option, "BASE 1"), "");
    EXPECT_EQ(after(bas_dim, "A(2,3), T$(2)"), "");
    EXPECT_EQ(var_known("A")->elements(), 6U);
    EXPECT_EQ(evaluated("A(2,3)=7", true), "7 %");
    // Places 1 and 2 of a 2 by 3 array under base 1: 1 + 2 * 2 is the last of six.
    EXPECT_EQ((bas_element{var_known("A"), 1 + 2 * 2}.get().integer), 7); // the first runs fastest
    for (const example &each : std::initializer_list<example>{
             {"A(0,1)",
              "in dim_check(): array subscript var <A> pos <0> val <0> out of range <1>-<2>."},
             {"A(1,4)",
              "in dim_check(): array subscript var <A> pos <1> val <4> out of range <1>-<3>."},
             {"A(1)", "in dim_check(): var <A> dimensions <2>"},
             {"A", "Unexpected end of line in dimensioned variable."},
             {"T$(A(2,3)-6)", " $"},
         })
        EXPECT_EQ(evaluated(each.text), each.result) << each.text;
    // Refused because A and T$ exist already and were indexed from 1.
    EXPECT_EQ(after(bas_option, "BASE 0"), "at line 10: OPTION BASE must be called before DIM.");

    // The same shape keeps its values.
    EXPECT_EQ(after(bas_dim, "A(2,3)"), "");
    EXPECT_EQ(evaluated("A(2,3)"), "7 %");
    EXPECT_EQ(after(bas_dim, "A(2,4)"),
              "in bas_dim(): variable <A> parameter <1> cannot be resized");
    EXPECT_EQ(after(bas_dim, "A(2)"), "in bas_dim(): variable <A> cannot be re-dimensioned");
}

TEST_F(Variables, HaveTheirMemoryAndNoMore) {
    // A size below one, and sizes whose product passes the limit or would even wrap in 32 or 64
    // bits.
    for (const char *sizes : {"A(-5)", "A(65535,65537)", "A(99999,99999,99999)", "A(2147483647)"})
        EXPECT_EQ(after(bas_dim, sizes), "Value is out of range") << sizes;
    // The refused DIM must not leave a scalar A behind.
    EXPECT_EQ(var_known("A"), nullptr);

    // Three million integers of 4 bytes take 12000000 of the 16777216 bytes, so a second array of
    // that size can't fit.
    EXPECT_EQ(after(bas_dim, "A(3000000)"), "");
    EXPECT_EQ(after(bas_dim, "B(3000000)"), "Failed to find memory");
    EXPECT_EQ(var_known("B"), nullptr);
    // What a waiting process holds stays, but others don't see it.
    const bas_element held{var_known("A"), 5};
    held.set(bas_value::of_integer(8));
    EXPECT_EQ(after(bas_erase, "A"), "");
    EXPECT_EQ(held.get().integer, 8);
    // The erased A still counts, because held refers to it.
    EXPECT_EQ(after(bas_dim, "B(3000000)"), "Failed to find memory");
}

TEST_F(Variables, CountTheirTexts) {
    EXPECT_EQ(after(bas_dim, "A$(100000)"), "");
    const bas_variable_ref texts = var_known("A$");
    std::size_t filled = 0;
    // Each text is cut to 255 bytes and takes a block of its own, so the budget runs out well
    // before the array is full.
    EXPECT_THROW(for (; filled < 100000; ++filled)(bas_element{texts, filled})
                     .set(bas_value::of_text(std::string(300, 'x'))),
                 bas_fault);
    EXPECT_GT(filled, 40000U);
    EXPECT_EQ(evaluated("LEN(A$(1))"), "255 %");
    EXPECT_EQ(after(bas_clear, ""), "");
    // CLEAR must have given the bytes back, or the next assignment, to the very element that
    // failed, would throw again.
    EXPECT_EQ(evaluated("LEN(A$(1))"), "0 %");
    (bas_element{texts, filled}).set(bas_value::of_text(std::string(300, 'x')));

    // Long and short ones by turns, for years.
    for (int times = 0; times < 100; ++times) {
        EXPECT_EQ(evaluated("B$=STRING$(99,65)", true), std::string(99, 'A') + " $");
        EXPECT_EQ(evaluated("B$=\"\"", true), " $");
    }
}

TEST_F(Variables, AreExchangedAndRedefined) {
    evaluated("A=1", true);
    evaluated("B=2", true);
    EXPECT_EQ(after(bas_swap, "A, B"), "");
    // A is 2 and B is 1 after the exchange: 2 * 10 + 1.
    EXPECT_EQ(evaluated("A*10+B"), "21 %");
    EXPECT_EQ(after(bas_swap, "A, B$"), "Type mismatch");
    EXPECT_EQ(after(bas_defstr, "A, C-D"), "");
    // A lost its number when it became a string, and D lies in the range C-D, so both are empty
    // and just the x remains.
    EXPECT_EQ(evaluated("A+D+\"x\""), "x $");
    EXPECT_EQ(after(bas_defint, "1"), "Incorrect argument for variable definition");
}

TEST_F(Variables, BelongToTheirProcess) {
    bas_locals first;
    bas_locals second;
    var_set_locals(&first);
    evaluated("N@%=3", true);
    evaluated("N=4", true);
    var_set_locals(&second);
    // The second process has no N@% yet, which reads as 0, while N is shared: 0 * 10 + 4. Back
    // with the first one it's 3 * 10 + 4.
    EXPECT_EQ(evaluated("N@%*10+N"), "4 %");
    var_set_locals(&first);
    EXPECT_EQ(evaluated("N@%*10+N"), "34 %");
    // Both locals end with this test, and the pointer to them must not outlive them.
    var_set_locals(nullptr);
}

TEST_F(Variables, ReadTheRecordOfTheirField) {
    const auto record = std::make_shared<bas_record>("abcdef");
    // Offset 2 and width 3 of "abcdef" are "cde".
    var_find("F$")->fields[0] = {record, 2, 3};
    EXPECT_EQ(evaluated("F$"), "cde $");
    record->bytes = "abx"; // a shorter one in its place
    EXPECT_EQ(evaluated("F$"), "x $");
    // Assigning ends the binding: F$ has its own text from here on, and the record keeps its
    // bytes.
    evaluated("F$=\"own\"", true);
    EXPECT_EQ(evaluated("F$"), "own $");
    EXPECT_EQ(record->bytes, "abx");
}

} // namespace
