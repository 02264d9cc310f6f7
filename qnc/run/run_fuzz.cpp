// Scripts that are put together from pieces are wrong in more interesting ways than random text.
#include "qnc/source/source.h"
#include "qnc/testing/harmless.h"

#include <string>

namespace {

// Keywords bring their own blank, or "int " and "a" would melt into one name. Some pieces hold
// half a construct, such as "){" or ";}", so that blocks open and close in odd places.
constexpr const char *pieces[] = {
    "a",         "b",          "p",           "q",          "s",         "f",
    "g",         "t",          "node",        "(",          ")",         "[",
    "]",         "{",          "}",           ";",          ",",         ".x",
    "->x",       "->next",     "=",           "+=",         "<<=",       "+",
    "-",         "*",          "/",           "%",          "&",         "|",
    "^",         "~",          "!",           "<",          ">",         "==",
    "<=",        "<<",         ">>",          "&&",         "||",        "?",
    ":",         "++",         "--",          "0",          "1",         "2",
    "-1",        "2147483647", "0x80000000U", "1.5",        "1e30",      "'c'",
    "\"text\"",  "3L",         "int ",        "char ",      "short ",    "long ",
    "unsigned ", "double ",    "void ",       "struct ",    "union ",    "enum ",
    "static ",   "extern ",    "register ",   "const ",     "typedef ",  "if(",
    "else ",     "while(",     "do ",         "for(",       "switch(",   "case ",
    "default:",  "break;",     "continue;",   "return ",    "goto l;",   "l:",
    "sizeof ",   "sizeof(",    "f(",          "g(",         "setjmp(j)", "longjmp(j,1)",
    "malloc(",   "free(",      "strcpy(",     "sprintf(s,", "exit(",     ";}",
    "){",        "for(;;)",    "(int)",       "(char*)",    "\n",        "a=",
    "*p",        "s[1]",
};

// What they play with.
constexpr std::string_view before = "struct node{int x;double d;struct node*next;}node,t[3];\n"
                                    "int j[37],a,b,*p=&a;char s[20],**q;\n"
                                    "int f(int n){return n<1?0:f(n-1)+1;}\n"
                                    "double g(double n,char*m){*m=n;return n;}\n"
                                    "int main(int argc,char**argv){\n";

} // namespace

// Builds one script from the input and runs it if it can be scanned. A byte picks a piece, and
// numbers past the last one wrap round: 0, 20, 46 and 15 give "a=1;".
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    begin_fuzzing();
    // The text opens inside "main", with variables of several types declared, so pieces can form
    // statements that reach execution.
    std::string text(before);
    for (std::size_t i = 0; i < size; ++i) text += pieces[data[i] % std::size(pieces)];
    qnc_program program;
    try {
        // The ending closes an open statement and "main", so that an input without stray brackets
        // is a whole script.
        qnc_scan_script(program, "fuzz.c", text + "\n;return 0;}\n");
    } catch (const qnc_fault &) {
        // Being refused by the scanner is a normal end for such a text.
        return 0;
    }
    run_if_harmless(program);
    return 0;
}
