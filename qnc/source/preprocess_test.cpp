/*
 * Runs small scripts through qnc_preprocess() and compares what is left, or the fault, with an
 * expected text. preprocessed() turns the place before each line into "FILE:LINE" and a fault into
 * its number and place, so expect_each() can check both as plain strings. The include test puts
 * its files into a file system in memory.
 */
#include "qnc/source/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"

#include <cstring>
#include <regex>

#include <gtest/gtest.h>

namespace {

std::string error(const qnc_fault &fault) {
    return "error " + std::to_string(fault.number) + " in " + std::to_string(fault.place.file) +
           ":" + std::to_string(fault.place.line);
}

// One line for each of the source that is left, "FILE:LINE TEXT"; or the error.
std::string preprocessed(const std::string &text) {
    std::vector<std::string> files{"/hdd0/qnc/test.c"};
    try {
        const std::string result = qnc_preprocess(files, text);
        // The result begins with '\n', which substr(1) drops. A case has to leave at least one
        // line, as substr(1) of an empty string throws.
        return std::regex_replace(result, std::regex(R"(\n/\*(\d+:\d+)\*/)"), "\n$1 ").substr(1);
    } catch (const qnc_fault &fault) {
        return error(fault);
    }
}

void expect_each(std::initializer_list<std::pair<const char *, const char *>> cases) {
    for (const auto &[text, result] : cases) EXPECT_EQ(preprocessed(text), result) << text;
}

TEST(Preprocessor, LeavesOutWhatNobodyNeeds) {
    expect_each({
        {"int  x = a - -1; // why\n\n\ty();\n", "0:1 int x=a- -1;\n0:3 y();"},
        {"a/* one\ntwo */b\n/* \n\n */ c\n", "0:1 a b\n0:5 c"},
        {"\"/* 1  2 */ \\\"//\" '\"' x\n", "0:1 \"/* 1  2 */ \\\"//\"'\"'x"},
        {"a / *b\r\n", "0:1 a/*b"},
    });
}

TEST(Preprocessor, ReplacesMacros) {
    // JOIN(x, y) makes xy, which is then replaced by 7, while x1 is no macro and stays. The
    // definitions of N that differ only in blanks pass; 1 and then 2 is a fault in the line of the
    // second.
    expect_each({
        {"#define SQ(x) ((x)*(x))\nSQ(a+1) SQ(SQ(2))\n",
         "0:2 ((a+1)*(a+1))((((2)*(2)))*(((2)*(2))))"},
        {"#define STR(x) #x\nSTR( a  b ) STR(\"q\")\n", "0:2 \"a  b\"\"\\\"q\\\"\""},
        {"#define JOIN(a, b) a ## b\n#define xy 7\nJOIN(x, y) JOIN(x,1)\n", "0:3 7 x1"},
        {"#define LOW -1\na-LOW a+LOW\n", "0:2 a- -1 a+-1"},
        {"#define BOTH(a, b) a;b\nBOTH(f(1, 2), \"),\")\n", "0:2 f(1,2);\"),\""},
        {"#define TEXT \"\xc3\x89 \xe2\x82\xac\"\n#define SAY(x) say(x, "
         "\"\xe2\x82\xac\")\nSAY(TEXT)\n",
         "0:3 say(\"\xc3\x89 \xe2\x82\xac\",\"\xe2\x82\xac\")"},
        {"#define LONG a \\\n  b\nLONG\n#undef LONG\nLONG\n", "0:3 a b\n0:5 LONG"},
        {"#define A B\n#define B A\nA\n", "0:3 A"},
        {"#define N 1\n#define N  1\nN QNC_VERSION METADATA_ZONES\n", "0:3 1\"4.1\"(16)"},
        {"#define NONE() 3\n#define ONE(x) <x>\nNONE() ONE()\n", "0:3 3<>"},
        {"#define N 1\n\n#define N 2\n", "error 62 in 0:3"},
        {"#define A A\n", "error 33 in 0:1"},
        {"#define F(1) 2\n", "error 33 in 0:1"},
        {"#define F(a,b,c,d,e,f,g,h,i,j,k) 2\n", "error 33 in 0:1"},
        {"#define A \"x\n", "error 33 in 0:1"},
        {"#define F(x) x\nF(1,2)\n", "error 71 in 0:2"},
        {"#define F(x) x\nF(1\n", "error 18 in 0:2"},
        {"#define F(x) x\nF;\n", "error 18 in 0:2"},
    });
}

TEST(Preprocessor, ChoosesBranches) {
    // SUM becomes 3 + 4 without brackets and still equals 7, as + binds tighter than ==. (6 ^ 3 |
    // 8) is 5 | 8, which is 13. In the last case the words behind the 0 are no fault.
    const std::pair<const char *, bool> conditions[] = {
        {"defined(X) && X > 2", false},
        {"(7 & 3) == 3 && 1 + 2 * 3 == 7", true},
        {"defined QNC_VERSION && !defined(X)", true},
        {"'A' == 0x41 && -7 / 2 == -3 && -7 % 2 == -1", true},
        {"SUM == 7 && METADATA_ZONES == 16", true},
        {"(0 || 2) == 1 && (6 ^ 3 | 8) == 13", true},
        {"-2147483647 - 1 == (-2147483647 - 1) / -1", true},
        {"0 an old version", false},
    };
    for (const auto &[condition, is_true] : conditions)
        EXPECT_EQ(preprocessed("#define SUM 3 + 4\n#if " + std::string(condition) +
                               "\nyes\n#else\nno\n#endif\n"),
                  is_true ? "0:3 yes" : "0:5 no")
            << condition;
    // Skipped text may hold a lone quote or an open comment. Of two true #elif only the first
    // counts, and an #if 1 in a skipped branch opens none of its own.
    expect_each({
        {"#if 0\ndon't /* \n#elif 1\na\n#elif 1\nb\n#else\nc\n#endif\nd\n", "0:4 a\n0:10 d"},
        {"#ifdef X\n#if 1\na\n#else\nb\n#endif\n#else\n#ifndef X\nc\n#endif\n#endif\n", "0:9 c"},
        {"#if 1 / 0\n#endif\n", "error 27 in 0:1"},
        {"#if (1\n#endif\n", "error 70 in 0:1"},
        {"#if 1.5\n#endif\n", "error 70 in 0:1"},
        {"#if 1\n\n", "error 67 in 0:2"},
        {"\n#else\n", "error 64 in 0:2"},
        {"\n#elif 1\n", "error 65 in 0:2"},
        {"\n#endif\n", "error 63 in 0:2"},
    });
    std::string levels;
    // 25 levels may be open, so the 26th #if fails, in its own line.
    for (int i = 0; i < 26; ++i) levels += "#if 1\n";
    EXPECT_EQ(preprocessed(levels), "error 96 in 0:26");
}

TEST(Preprocessor, NamesThePlaceOfAFault) {
    expect_each({
        {"a\nb", "error 60 in 0:2"},
        {"\n/* a\n\n", "error 53 in 0:2"},
        {"\n\"a\n", "error 68 in 0:2"},
        {"\n'a\n", "error 69 in 0:2"},
        {"\n#pragma x\n", "error 61 in 0:2"},
        {"#\n#include x.h\n", "error 61 in 0:2"},
        {"#include <missing.h>\n", "error 66 in 0:1"},
    });
    // Caught here because preprocessed() leaves out the text of a fault.
    std::vector<std::string> files{"a.c"};
    try {
        qnc_preprocess(files, "#error Not for this site \n");
        ADD_FAILURE();
    } catch (const qnc_fault &fault) {
        EXPECT_EQ(fault.number, QNC_ERROR_DIRECTIVE);
        EXPECT_EQ(fault.text, "Not for this site");
    }
}

// However its text multiplies, a script has its error at once and takes no stack.
TEST(Preprocessor, BoundsWhatMacrosMake) {
    std::string empty = "#define a0\n", full = "#define a0 x;\n", nested, brackets = "#if ";
    // Each macro names the one before it twice, so a39 stands for 2^39 times a0, at a depth that
    // is still allowed. With an empty a0 the output never grows, and only the sum in spend() ends
    // it.
    for (int i = 1; i < 40; ++i) {
        const std::string before = "a" + std::to_string(i - 1);
        const std::string line =
            "#define a" + std::to_string(i) + " " + before + " " + before + "\n";
        empty += line;
        full += line;
    }
    // Each names just one other, so here the depth ends it and not the amount.
    for (int i = 0; i < 1000; ++i)
        nested += "#define n" + std::to_string(i + 1) + " n" + std::to_string(i) + "\n";
    // These stay below the limits of the macros, so it is qnc_condition() that has to stop at
    // them.
    brackets += std::string(100'000, '(') + "\n";
    EXPECT_EQ(preprocessed(empty + "a39\n"), "error 98 in 0:41");
    EXPECT_EQ(preprocessed(full + "a39\n"), "error 98 in 0:41");
    EXPECT_EQ(preprocessed(nested + "n1000\n"), "error 32 in 0:1001");
    EXPECT_EQ(preprocessed(brackets), "error 19 in 0:1");
}

TEST(Preprocessor, FindsIncludeFiles) {
    // qnc_folder() is made from this, so names in angle brackets are looked for in
    // /hdd0/qnc/include/.
    std::strcpy(eeprom_boot.appdrive, "hdd0");
    ASSERT_EQ(memfs::mount("/hdd0"), 0);
    // Paths in the volume lack the "/hdd0" under which it is mounted.
    const auto put = [](const char *path, const char *text) {
        memfs::the_volume().nodes[path] =
            std::make_shared<memfs::node>(memfs::node{text, false, 0});
    };
    memfs::the_volume().nodes["/qnc"] = memfs::the_volume().nodes["/qnc/include"] =
        std::make_shared<memfs::node>(memfs::node{"", true, 0});
    put("/qnc/gate.h", "#define GATE 4\ngate\n");
    put("/qnc/include/till.h", "\n#include \"shop.h\"\ntill\n");
    put("/qnc/include/shop.h", "shop\n");
    put("/qnc/include/time.h", "ours\n");
    put("/qnc/include/self.h", "#include <self.h>\n");
    put("/qnc/include/bad.h", "\n\n#define\n");
    // Numbers go by first inclusion: gate.h is 1 both times, till.h 2 and shop.h 3. The second
    // gate.h may define GATE again, as the body is the same. self.h keeps the number 1 at every
    // depth, hence 1:1.
    expect_each({
        {"#include \"gate.h\" // ours\nGATE\n#include <till.h>\n#include \"gate.h\"\nend\n",
         "1:2 gate\n0:2 4\n3:1 shop\n2:3 till\n1:2 gate\n0:5 end"},
        {"#include <time.h>\n", "1:1 ours"},
        {"#include <self.h>\n", "error 95 in 1:1"},
        {"\n#include \"bad.h\"\n", "error 33 in 1:3"},
    });
}

} // namespace
