/*
 * Runs short scripts and compares what they show with what C, or this interpreter's own rules,
 * would give. Most tests are tables of `script` pairs that expect() passes through run() and
 * shown(). The shown text is the output, then the result in brackets unless it is 0, or the
 * error's number and line. Limits that end a script from outside call qnc_execute() directly,
 * since they need a thread or a callback.
 */
#include "qnc/testing/shown.h"

#include "platform/kernel/kernel.h"

#include <string>

#include <gtest/gtest.h>

namespace {

// A text without a function is the inside of "main".
std::string run(const std::string &text) {
    // "main" is searched as plain text, so "remains" counts too: that script goes in unwrapped and
    // fails for lack of a "main". The line break before the return keeps the script's own lines
    // numbered from 1.
    return shown(text.find("main") != text.npos ? text
                                                : "int main(void) {" + text + "\nreturn 0; }");
}

struct script {
    const char *text, *shown;
};

void expect(const auto &scripts) {
    // The script is printed with a failure, as the line in the table would not be known otherwise.
    for (const script &each : scripts) EXPECT_EQ(run(each.text), each.shown) << each.text;
}

// Rank, side effects, conversions and the errors of single expressions. Some results are fixed
// here where C leaves them open: arguments are evaluated from left to right, so i = 5 gives 5, 7,
// 7, 5, -5 for i++, ++i, i--, --i, -i.
TEST(Expressions, AreThoseOfC) {
    // Some of these worked out: in a += b <<= 1 the right side makes b 14 first, so a is 7 + 14 =
    // 21. ~5 & 0xff is 250, 1 << 8 ^ 3 is 259, and both together are 507. u > -1 is false because
    // -1 becomes 4294967295. 0x80000000 is unsigned, so shifting it right by 31 gives 1 and not
    // -1.
    constexpr script scripts[] = {
        {"int x; x = 3 > 2 && 0 || 5; printf(\"%d\", x);", "1"},
        {"printf(\"%d %d %d\", 2 + 3 * 4 - 1, (2 + 3) * 4, 20 / 3 % 4);", "13 20 2"},
        {"int a, b; a = b = 7; a += b <<= 1; printf(\"%d %d\", a, b);", "21 14"},
        {"int i = 5; printf(\"%d %d %d %d %d\", i++, ++i, i--, --i, -i);", "5 7 7 5 -5"},
        {"int i = 3; printf(\"%d\", i == 1 ? 10 : i == 2 ? 20 : i == 3 ? 30 : 40);", "30"},
        {"int i = 0; 0 && i++; 1 || i++; 1 ? 0 : i++; printf(\"%d\", i);", "0"},
        {"int i = 1; i = (i++, i + 1, i * 5); printf(\"%d\", i);", "10"},
        {"printf(\"%d %d\", !0 + !7, ~5 & 0xff | 1 << 8 ^ 3);", "1 507"},
        {"printf(\"%.1f %.1f\", (unsigned char)200 + 0.0, (char)200 + 0.0);", "200.0 -56.0"},
        {"printf(\"%.2f %d %d\", 7 / 2.0, (int)2.9, (int)-2.9);", "3.50 2 -2"},
        {"double d = 1e12; int i = d; unsigned u = d; printf(\"%d %u %d\", i, u, (int)-d);",
         "2147483647 4294967295 -2147483648"},
        {"unsigned u = 1, v = 0x80000000; printf(\"%d %d %u %u\", u > -1, v / 2 > 0, v >> 4, "
         "v % 7);",
         "0 1 134217728 2"},
        {"int f = 0x80000000; printf(\"%d %d\", (f & 0x80000000) >> 31, -2147483648 / -1);",
         "1 -2147483648"},
        {"unsigned char c = 250; unsigned short s = 65535; c += 10; s++; "
         "printf(\"%d %d %d\", c, s, (unsigned char)1 > -1);",
         "4 0 1"},
        {"int m = 0x80000000, n = -1, k = 40; printf(\"%d %d %d %d %d\", m / n, m % n, m - 1, 1 << "
         "k, n >> k);",
         "-2147483648 0 2147483647 0 -1"},
        {"printf(\"%d\", 1 / 0);", "error 27 in 1"},
        {"int a = 0; a %= a;", "error 27 in 1"},
        {"1.5 % 2;", "error 88 in 1"},
        {"3 = 4;", "error 12 in 1"},
        {"int a; \n\n a + b;", "error 7 in 3"},
        {"(1 + 2;", "error 16 in 1"},
        {"int a; a = ;", "error 17 in 1"},
        {"1 ? 2;", "error 38 in 1"},
        {"printf(,1);", "error 41 in 1"},
    };
    expect(scripts);
}

// Addresses, elements and what may be done with which pointer. Reading a char at NULL gives 0 and
// an empty text, but writing there is error 3.
TEST(Pointers, AreCheckedAndCountInElements) {
    // q - p counts ints and gives 2, the same distance in chars is 8. In the table of two rows,
    // p[3] is a[1][0] and p[5] is a[1][2], since rows lie one behind the other; a row of three
    // ints takes 12 bytes. Texts in quotes can be written to, hence "axc".
    constexpr script scripts[] = {
        {"int a[4], *p, *q; p = a; q = p + 2; *q = 9; printf(\"%d %d %d\", q - p, a[2], "
         "(char *)q - (char *)p);",
         "2 9 8"},
        {"char *p = \"gate\"; while (*p) printf(\"%c.\", *p++);", "g.a.t.e."},
        {"int a[2][3], i, *p = a; for (i = 0; i < 6; i++) p[i] = i; printf(\"%d %d %d\", a[1][0], "
         "*(*(a + 1) + 2), sizeof a[0]);",
         "3 5 12"},
        {"char *s = \"abc\"; s[1] = 'x'; printf(s);", "axc"},
        {"char *p = 0; printf(\"[%s]%d\", p, *p);", "[]0"}, // stored programs do so
        {"int *p = 0; *p = 1;", "error 3 in 1"},
        {"int *p = (int *)0x7fffffff; return *p;", "error 3 in 1"},
        {"int a[2]; a[100000000] = 1;", "error 3 in 1"},
        {"int i; *i = 1;", "error 2 in 1"},
        {"int i; i[0] = 1;", "error 4 in 1"},
        {"int i; i->x = 1;", "error 5 in 1"},
        {"int i; i.x = 1;", "error 24 in 1"},
        {"void *p = 0; p + 1;", "error 50 in 1"},
        {"void *p = 0; *p;", "error 50 in 1"},
        {"int *p; char *q; p + p;", "error 21 in 1"},
        {"int *p; char *q; p = q;", "error 47 in 1"},
        {"int *p; char *q; p == q;", "error 87 in 1"},
        {"register int i; &i;", "error 90 in 1"},
    };
    expect(scripts);
}

// Sizes, initializers, scopes and the errors of declarations. In a block they must stand before
// the first statement, so one that follows i = 1; is error 40.
TEST(Declarations, AreThoseOfC) {
    // The struct takes 8 bytes for a char and an int, the union 8 for its double: 8 * 100 + 8 =
    // 808. In t[], "bc", 3, 4 without braces fill the second element, and what {"d"} leaves out is
    // 0. C is 6 after B = 5, so m[1][1] * 10 + C is 56. t[3] = "xyz" has no room for an end and
    // keeps size 3. The static i reaches 13 in the third call while j starts anew, which gives 14.
    constexpr script scripts[] = {
        {"struct s { char c; int i; }; union u { char c; double d; };"
         "int main() { return sizeof(struct s) * 100 + sizeof(union u); }",
         "[808]"},
        {"printf(\"%d %d %d %d\", sizeof(char), sizeof(short *), sizeof \"abc\", sizeof(int[3]));",
         "1 4 4 12"},
        {"typedef struct node { int v; struct node *next; } node; node c = {3}, b = {2, &c}, *p = "
         "&b;"
         "int main(void) { int sum = 0; for (; p; p = p->next) sum += p->v; return sum; }",
         "[5]"},
        {"char *names[] = {\"door\", \"gate\",}; int n = sizeof(names) / sizeof(names[0]);"
         "int main(void) { printf(\"%s %s\", names[0], names[1]); return n; }",
         "door gate[2]"},
        {"struct p { char name[8]; int at[2]; } t[] = {{\"a\", {1, 2}}, \"bc\", 3, 4, {\"d\"}};"
         "int main(void) { printf(\"%s%s%s%d%d%d\", t[0].name, t[1].name, t[2].name, t[0].at[1], "
         "t[1].at[1], t[2].at[0]); return sizeof t / sizeof t[0]; }",
         "abcd240[3]"},
        {"enum { A, B = 5, C }; int m[2][C] = {{1}, {2, B}}; int main(void) { return m[1][1] * 10 "
         "+ "
         "C; }",
         "[56]"},
        {"char s[] = \"abc\", t[3] = \"xyz\"; int main(void) { return sizeof(s) * 10 + sizeof t; }",
         "[43]"},
        {"extern int later; int get(void) { return later; } int later = 6;"
         "int main(void) { return get(); }",
         "[6]"},
        {"struct a { int x; } one = {4}; struct a copy(struct a v) { v.x++; return v; }"
         "int main(void) { struct a two = copy(one); return copy(two).x * 10 + one.x; }",
         "[64]"},
        {"int n(void) { static int i = 10; int j = 0; return ++i + ++j; }"
         "int main(void) { n(); n(); return n(); }",
         "[14]"},
        {"int i = 1; { int i = 2; { int i = 3; } printf(\"%d\", i); } printf(\"%d\", i);", "21"},
        {"int i; int i;", "error 13 in 1"},
        {"int a[-1];", "error 35 in 1"},
        {"int a[1][1][1][1][1];", "error 20 in 1"},
        {"int n = 2; int a[n];", "error 76 in 1"},
        {"int a[2] = {1, 2, 3};", "error 93 in 1"},
        {"int ;\n int 5;", "error 49 in 2"},
        {"enum { 5 };", "error 42 in 1"},
        {"struct s { int a; } v; v.b;", "error 25 in 1"},
        {"struct s { int a; } v; int i; i = v;", "error 51 in 1"},
        {"i = 1; int i;", "error 7 in 1"},
        {"int i; i = 1; int j;", "error 40 in 1"},
        {"char a[131073];", "error 57 in 1"},
        {"extern int i;\n int main(void) { return i; }", "error 91 in 1"},
    };
    expect(scripts);
}

// Loops, switches, jumps and what is skipped. A statement that is not taken still has to be passed
// over as a whole, with its own else and while, before the outer else is found.
TEST(Statements, AreThoseOfC) {
    // In the do loop, continue goes to ++i < 9, so 2 is left out and 5 ends it: 0134. The switch
    // falls from case 0 into case 1, and its default stands before case 3 without catching it: ab,
    // b, d, c, d. A case of an inner switch does not belong to the outer one, so i = 2 shows just
    // "end". A missing semicolon is noticed when execution gets there, after "a" was printed.
    constexpr script scripts[] = {
        {"int i = 0; for (;;) { if (i++ == 3) break; } printf(\"%d\", i);", "4"},
        {"int i, j; for (i = 0; i < 3; i++) for (j = 0; j < 3; j++) { if (j == 1) continue; "
         "printf(\"%d%d \", i, j); }",
         "00 02 10 12 20 22 "},
        {"int i = 0; do { if (i == 2) continue; if (i == 5) break; printf(\"%d\", i); } while (++i "
         "< 9); printf(\"!\");",
         "0134!"},
        {"int i = 3; while (i--) if (i == 1) printf(\"one\"); else if (i) printf(\"two\"); else "
         "printf(\"none\");",
         "twoonenone"},
        {"int i; for (i = 0; i < 5; i++) switch (i) { case 0: printf(\"a\"); case 1: "
         "printf(\"b\"); "
         "break; default: printf(\"d\"); break; case 1 + 2: { printf(\"c\"); break; } }",
         "abbdcd"},
        {"int i = 2; switch (i) { case 1: switch (i) { case 2: printf(\"inner\"); } } "
         "printf(\"end\");",
         "end"},
        {"int i; for (i = 0; i < 9; i++) { { int k = i; if (k == 4) goto out; } } "
         "out: printf(\"%d\", i);",
         "4"},
        {"int i = 0; again: i++; if (i < 5) goto again; printf(\"%d\", i);", "5"},
        {"if (1) { if (0) printf(\"a\"); } else printf(\"b\"); if (0) ; else printf(\"c\");", "c"},
        {"if (0) do if (1) ; else ; while (0); else printf(\"x\");", "x"},
        {"for (int i = 0; i < 3; i++) ;", "error 40 in 1"},
        {"break;", "error 29 in 1"},
        {"continue;", "error 30 in 1"},
        {"goto nowhere;", "error 77 in 1"},
        {"if 1;", "error 36 in 1"},
        {"if (1 ;", "error 16 in 1"},
        {"do ; printf(\"\");", "error 39 in 1"},
        {"printf(\"a\")\n printf(\"b\");", "aerror 23 in 2"},
        {"switch (1) { case 1 printf(\"b\"); }", "error 38 in 1"},
        {"int main(void) { if (1) {", "error 6 in 1"},
    };
    expect(scripts);
}

// Calls, conversions by declaration and the errors around them. Unknown names are reported even in
// a function that is not called, with the line where they stand.
TEST(Functions, GetAndReturnWhatTheyDeclare) {
    // half(3) gets 3.0, as its declaration says, and shows 1.5. get() sees the outer n, not the
    // one of its caller. In fill() the rows have three ints, so m[1][1] is the fifth element of
    // the caller's own array.
    constexpr script scripts[] = {
        {"int fib(int n) { return n < 2 ? n : fib(n - 1) + fib(n - 2); } int main(void) { return "
         "fib(15); }",
         "[610]"},
        {"double half(double); int main(void) { printf(\"%.1f\", half(3)); return 0; }"
         "double half(double x) { return x / 2; }",
         "1.5"},
        {"void fill(int m[][3], int n) { m[n][1] = 7; } int main(void) { int m[2][3]; fill(m, 1); "
         "return m[1][1]; }",
         "[7]"},
        {"int n = 1; int get(void) { return n; } int main(void) { int n = 2; return get(); }",
         "[1]"},
        {"void main(void) { printf(\"void\"); }", "void"},
        {"main() { printf(\"old\"); }", "old"},
        {"int f(void); int main(void) { return f(1); } int f(void) { return 0; }", "error 44 in 1"},
        {"int f(int a) { return a; } int main(void) { return f(\"text\"); }", "error 44 in 1"},
        {"void f(char *s) {} int main(void) { const char *s; f(s); return 0; }", "error 94 in 1"},
        {"void f(void) { return 1; } int main(void) { f(); return 0; }", "error 43 in 1"},
        {"int f(void) { } int main(void) { f(); return 0; }", "error 45 in 1"},
        {"int f(int);\nint main(void) { return 0; }", "error 92 in 1"},
        {"int main(void) { return 0; }\nint f(void) { return unknown(); }", "error 48 in 2"},
        {"int main(void) { return 0; }\nint f(void) {\nreturn unknown; }", "error 7 in 3"},
        {"int remains(void) { return 0; }", "error 74 in 1"},
        {"int main(void) { exit(5); return 1; }", "[5]"},
    };
    expect(scripts);
    // Shows its arguments and returns 1 if argv is NULL. No program name is put in front, so three
    // arguments give argc 3, and none give argc 0 and the shown [1].
    const char *const echo =
        "int main(int argc, char **argv) { int i; for (i = 0; i < argc; i++) printf(\"%s,\", "
        "argv[i]); return argv == 0; }";
    EXPECT_EQ(shown(echo, {"one", "", "three"}), "one,,three,");
    EXPECT_EQ(run(echo), "[1]");
}

TEST(Jumps, LeadBackIntoRunningFunctionsOnly) {
    // deep(5) calls itself down to 0 and jumps from there to setjmp() in "main", which then gives
    // 3; that works in both rounds, hence 03 and 13. Once f() has returned, its setjmp() is no
    // place to go to, and an env that was not set is none either: both are error 58.
    constexpr script scripts[] = {
        {"int env[37]; void deep(int n) { if (n) deep(n - 1); else longjmp(env, 3); }"
         "int main(void) { int i; for (i = 0; i < 2; i++) { int r = setjmp(env); if (r == 0) "
         "deep(5); else printf(\"%d%d \", i, r); } return 0; }",
         "03 13 "},
        {"int env[37]; void f(void) { setjmp(env); } int main(void) { f(); longjmp(env, 1); return "
         "0; }",
         "error 58 in 1"},
        {"int env[37]; longjmp(env, 1);", "error 58 in 1"},
    };
    expect(scripts);
}

TEST(Limits, EndlessLoopsEndWithTheirThread) {
    // The second loop has no loop statement: longjmp() leads back to setjmp() without end, so
    // stopping must work on that way too.
    for (const char *loop : {"for (;;) ;", "int j[37]; setjmp(j), longjmp(j, 1);"}) {
        // The thread's function is a lambda without captures, as a plain function pointer is
        // needed, so it can reach the program only if that is static. It is emptied for the second
        // round.
        static qnc_program program;
        program = {};
        qnc_scan_script(program, "test.c", "int main(void) {" + std::string(loop) + "}\n");
        kernel::thread *const endless = kernel::thread_create(
            "endless", [](void *) { qnc_execute(program, {}); }, nullptr, 0, 10);
        kernel::thread_cancel(endless);
        // Joining comes back at all only if the script let go of its thread.
        EXPECT_TRUE(kernel::thread_join(endless)) << loop;
    }
}

TEST(Limits, EndlessLoopsEndWhenTheirOperatorWants) {
    qnc_program program;
    qnc_scan_script(program, "test.c", "int main(void) { for (;;) ; }\n");
    // The callback says yes from the start, so the endless loop ends when it is first asked.
    // Without a fault, value_or() supplies an empty one and the comparison fails instead of
    // reading nothing.
    const qnc_outcome outcome = qnc_execute(program, {}, [] { return true; });
    EXPECT_EQ(outcome.fault.value_or(qnc_fault{}).number, QNC_INTERRUPTED);
}

// Scripts that nest too deeply or use up memory must end with an error of their own while the test
// program goes on. The counts are large so that handling them by plain recursion would need a very
// deep host stack.
TEST(Limits, EndTheScriptAndNothingElse) {
    const auto many = [](const char *text, int count) {
        std::string all;
        for (int i = 0; i < count; ++i) all += text;
        return all;
    };
    EXPECT_EQ(run("int f(int n) { return f(n + 1) + 1; } int main(void) { return f(0); }"),
              "error 15 in 1");
    EXPECT_EQ(run(many("(", 50'000) + "1;"), "error 19 in 1");
    EXPECT_EQ(run("int a = " + many("-", 50'001) + "1;"), "error 19 in 1");
    EXPECT_EQ(run(many("{", 9'000) + many("}", 9'000)), "error 19 in 1");
    EXPECT_EQ(run(many("if (1) ", 9'000) + ";"), "error 19 in 1");
    // The same nesting as before, but behind if (0): it is skipped, not executed, and meets no
    // limit.
    EXPECT_EQ(run("if (0) " + many("if (1) ", 9'000) + ";"), "");
    EXPECT_EQ(run(many("struct {", 9'000) + many("int a;} b;", 9'000)), "error 19 in 1");
    EXPECT_EQ(run("int a[" + many("sizeof(int[", 9'000) + "1]"), "error 19 in 1");
    // A long text without nesting: the declaration ends after its name, so the first plus is
    // reported as a missing semicolon and not as depth.
    EXPECT_EQ(run("int a" + many("+1", 30'000) + ";"), "error 23 in 1");
    // malloc() answers NULL when the heap is full, which ends the loop without an error. q still
    // holds the last block, and writing to it must work.
    EXPECT_EQ(run("char *p, *q; while (p = malloc(100000)) q = p; *q = 1; printf(\"full\");"),
              "full");
}

} // namespace
