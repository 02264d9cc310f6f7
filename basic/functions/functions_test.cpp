/*
 * Checks the functions the way programs use them, by evaluating expressions written as text. A
 * result is compared as one string, the value followed by a blank and its type character, and an
 * error appears in the same place as its message. Functions of DEF FN are first defined through
 * the statement's handler and then called in expressions. Variables and definitions are shared by
 * the whole process, so the tests that depend on them begin with var_free_globals().
 */
#include "basic/functions/functions.h"
#include "basic/testing/evaluated.h"
#include "tests/support/in_task.h"

#include <cmath>

#include <gtest/gtest.h>

namespace {

TEST(Functions, GiveWhatProgramsKnow) {
    var_free_globals();
    // The array has the elements 0 to 4, as the five values of TOSTRING$ below show.
    after(bas_dim, "A(4)");
    // With true the = assigns; without it, it compares. Element 2 becomes the only one that is not
    // 0, so the search for 5 finds 2, and -1 when it starts at 3.
    evaluated("A(2)=5", true);
    // Some results follow from limits: STRING$ stops at 255 characters, and ASC reads a signed
    // byte, so 200 becomes 200 - 256 = -56. The single 1 has the bits 3F800000, and MKS$ puts the
    // highest byte last, hence 3F.
    for (const example &each : std::initializer_list<example>{
             // texts
             {"STR$(2)", "2 $"},
             {"STR$(1.5)", "1.5 $"},
             {"STR$(-51.5)", "-51.5 $"},
             {"STR$(123456789)", "123456789 $"},
             {"HEX$(255)+HEX$(-1)", "FFFFFFFFFF $"},
             {"HEX$(123456789)", "75BCD15 $"},
             {"OCT$(8)", "10 $"},
             {"INSTR(\"HELLO\",\"L\")", "3 %"},
             {"INSTR(4,\"HELLO\",\"L\")", "4 %"},
             {"INSTR(-4,\"HELLO\",\"Z\")", "0 %"},
             {"INSTR(256,STRING$(255,65),\"A\")", "0 %"}, // so that a search for all of them ends
             {"MID$(\"HELLO\",2,3)", "ELL $"},
             {"MID$(\"HELLO\",6)+MID$(\"HELLO\",0)+MID$(\"HELLO\",2,-1)", " $"},
             {"LEFT$(\"HELLO\",2)+RIGHT$(\"HELLO\",2)", "HELO $"},
             {"RIGHT$(\"HELLO\",99)+RIGHT$(\"HELLO\",-1)", "HELLO $"},
             {"STRING$(3,\"AB\")+STRING$(3,66)", "AAABBB $"},
             {"LEN(STRING$(2000000000,66))", "255 %"},
             {"RTRIM$(\"A  \")+SPACE$(2)+SPC(-1)+\"!\"", "A  ! $"},
             {"ASC(\"\")+ASC(CHR$(200))", "-56 %"},
             {"LEN(CHR$(0))", "0 %"},
             {"VAL(\" 12.5 km\")", "12.5 #"},
             {"VAL(\"inf\")", "0 #"},
             {"VAL(1)", "Argument to function VAL() must be a string."},
             {"BASERR$(13)", "Type mismatch $"},
             {"BASERR$(99)", "Error number not initialised $"},
             // bytes
             {"CVI(MKI$(123456))", "123456 %"},
             {"CVS(MKS$(1.5))", "1.5 !"},
             {"CVD(MKD$(2))+LEN(MKD$(2))", "10 #"},
             {"CVI(CHR$(7))", "7 %"},
             {"HEX$(ASC(RIGHT$(MKS$(1),1)))", "3F $"},
             // arrays
             {"INARRAY(\"A\",5)", "2 %"},
             {"INARRAY(\"A\",5,3)", "-1 %"},
             {"DIFFARRAY(\"A\",0)", "2 %"},
             {"INARRAY(\"NONE\",0)", "INARRAY() variable not an array"},
             {"TOSTRING$(\"A\")", "0,0,5,0,0  $"},
             // numbers
             {"CINT(-2.7)", "-2 !"},
             {"INT(-2.5)", "-3 !"},
             {"SGN(-0.001)", "-1 %"},
             {"ABS(-3)", "3 !"},
             // the unit
             {"DRIVEINFO(\"/nowhere\",1)", "0 %"},
             // how they are called
             {"len (\"AB\")-1", "1 %"},
             {"STATE1+LEN%", "0 %"}, // variables
             {"LEN()", "Not enough parameters (0) to function LEN()."},
             {"RTRIM$(\"\",\"\")", "Two many arguments to function RTRIM$()"},
         })
        EXPECT_EQ(evaluated(each.text), each.result) << each.text;
    // A fixed seed makes each run of the test draw the same numbers.
    std::srand(1);
    // RND stands twice in the expression, so each round checks two separate draws, one against
    // each bound.
    for (int each = 0; each < 1000; ++each) EXPECT_EQ(evaluated("RND<1 AND RND>=0"), "1 %");
}

// The last word of what the command answers.
TEST(Functions, RunMachineCommands) {
    std::string answer;
    // The answer lives outside the lambda, which fills it by reference. The command is given in
    // small letters; fnc_mci() turns it into capitals before it runs.
    in_task([&] { answer = evaluated("MCI$(\"m\\enquire\\arc_port\")"); });
    EXPECT_EQ(answer, "P\\ARC_PORT\\0 $");
}

TEST(Functions, AreDefinedByPrograms) {
    var_free_globals();
    // The last definition repeats FNA. It reports no error and changes nothing, as the first
    // result below shows. FNL1 calls itself without end.
    for (const char *each : {" FNA(X) = X*2", " FNS$(A$, A) = A$ + \"A$\" + STR$(A)",
                             " fne(x)=EXP(x)*x", " FNB(X)=XAND7", " FNL1(X)=FNL1(X)", " FNA(X)=0"})
        EXPECT_EQ(after(bas_def, each), "") << each;
    // FNB(13) is 13 AND 7, which is 5. FNA(850000001) keeps all digits of 1700000002, though
    // singles of that size lie 128 apart; the comparison after it holds because there the value is
    // rounded to 1700000000. FNL1 ends with an error once the expression stack is full.
    for (const example &each : std::initializer_list<example>{
             {"FNA(1+2)", "6 !"}, // the first definition holds
             {"FNA(FNA(1.25))", "5 !"},
             {"FNS$(\"\"\"\",3)", "in bas_exp(): incomplete expression."},
             {"FNS$(CHR$(34)+\"+\",3)", "\"+A$3 $"}, // no text of a caller becomes part of the body
             {"FNE(0)", "0 !"},
             {"FNB(13)", "5 !"},
             {"FNA(850000001)", "1700000002 !"}, // a time in seconds
             {"FNA(850000001)=1700000000*1!", "1 %"},
             {"FNA(3)/4", "1.5 !"},
             {"FNL1(1)", "in inc_esc(): Maximum expression stack exceeded <64>"},
         })
        EXPECT_EQ(evaluated(each.text), each.result) << each.text;
    for (const example &each : std::initializer_list<example>{
             {" GA(X)=1", "at line 10: User-defined function name must begin with FN."},
             {" FNC(X) 1", "at line 10: Assignment operator (=) not found."},
             {" FNC(X", "at line 10: Unexpected end of line."},
         })
        EXPECT_EQ(after(bas_def, each.text), each.result) << each.text;
    // Freeing the variables also drops the functions of DEF FN, which the next line checks.
    var_free_globals();
    EXPECT_FALSE(fnc_is_known("FNA"));
}

// Their names may have a mark, as those of variables.
TEST(Functions, GiveWayToVariablesOfTheirName) {
    var_free_globals();
    // No variable of this name exists yet, so the function answers with 1.
    EXPECT_EQ(evaluated("POS%"), "1 %");
    // The result is 4 and not 5: the POS% on the right already means the new variable, which is
    // still 0.
    EXPECT_EQ(evaluated("POS%=POS%+4", true), "4 %");
    // The variable hides the function only under its own mark: POS% is 4, while POS! still calls
    // the function and adds 1.
    EXPECT_EQ(evaluated("POS%+POS!"), "5 %");
    var_free_globals();
}

} // namespace
