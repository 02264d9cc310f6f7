// Scripts as installers write them, in the older C of their books. What they print is what other
// compilers make of them.
#include "qnc/testing/shown.h"

#include <gtest/gtest.h>

namespace {

// Leaves a recursive parser by "longjmp" from several calls deep, with the error's number as the
// second result of "setjmp". For "2*(3" parse_atom reads 3 through parse_sum, finds the end of the
// text instead of ')' and jumps with 2. The next test then sets the jump anew, so leftovers of the
// abandoned calls would show in later lines. The "goto" leaves two loops at i = 1, j = 2, the
// first pair whose product is 2.
constexpr char calculator[] = R"~(/* setjmp error handling, goto cleanup, unions, recursion */
#include <stdio.h>
#include <setjmp.h>
#include <string.h>

jmp_buf problem;
union value { int i; unsigned char b[4]; short s[2]; };

char *expr;
int parse_sum(void);

int parse_atom(void)
{
    int v = 0;
    while (*expr == ' ') expr++;
    if (*expr == '(') {
        expr++;
        v = parse_sum();
        if (*expr != ')') longjmp(problem, 2);
        expr++;
        return v;
    }
    if (*expr < '0' || *expr > '9') longjmp(problem, 1);
    for (; *expr >= '0' && *expr <= '9'; ++expr) v = v * 10 + *expr - '0';
    return v;
}

int parse_product(void)
{
    int v = parse_atom();
    for (;;) {
        if (*expr == '*') { expr++; v *= parse_atom(); }
        else if (*expr == '/') {
            int d;
            expr++;
            d = parse_atom();
            if (!d) longjmp(problem, 3);
            v /= d;
        } else return v;
    }
}

int parse_sum(void)
{
    int v = parse_product();
    while (*expr == '+' || *expr == '-') {
        char op = *expr++;
        int w = parse_product();
        v = op == '+' ? v + w : v - w;
    }
    return v;
}

int main(void)
{
    char *tests[] = { "1+2*3", "(1+2)*3-4/2", "2*(3", "7/0", "x", "((((5))))" };
    volatile int i;
    union value u;
    int r;

    for (i = 0; i < 6; i++) {
        expr = tests[i];
        switch (r = setjmp(problem)) {
        case 0: printf("%s = %d\n", tests[i], parse_sum()); break;
        case 1: printf("%s: number expected\n", tests[i]); break;
        case 2: printf("%s: ) expected\n", tests[i]); break;
        default: printf("%s: error %d\n", tests[i], r);
        }
    }
    u.i = 0x01020304;
    printf("%d %d %x\n", u.b[0], u.b[3], u.s[1]);
    for (i = 0; i < 3; i++) {
        int j;
        for (j = 0; j < 3; j++)
            if (i * j == 2) goto found;
    }
found:
    printf("found %d\n", i);
    return 0;
}
)~";

// "(1+2)*3-4/2" is 9 - 2. Division by zero jumps with 3, which has no case of its own and prints
// as "error 3". The line "4 1 102" rests on the low byte coming first: 0x01020304 has 4 in b[0], 1
// in b[3] and 0x0102 in s[1].
constexpr char calculator_shown[] = R"~(1+2*3 = 7
(1+2)*3-4/2 = 7
2*(3: ) expected
7/0: error 3
x: number expected
((((5)))) = 5
4 1 102
found 1
)~";

// Looks up a command in a constant table of structs, with sizes worked out by sizeof in macros:
// ARRAY(table) is 3, and MIN keeps the copied word to 9 characters so that the cleared array still
// ends in a NUL. "OPEN 9" fails on the range 1 to 4 and "OPEN x" in number, yet both give the same
// answer. Both branches of the #ifdef define the same word, so the output doesn't depend on which
// one is taken. WHERE ":" needs neighbouring strings to be joined.
constexpr char protocol[] =
    R"~(/* a small protocol with a dispatcher by table, headers in the older style */
#include <stdio.h>
#include <string.h>

#ifdef QNC_INTERPRETER
#define WHERE "unit"
#else
#define WHERE "unit"
#endif
#define OK       0
#define ERR_ARG  (-1)
#define MIN(a,b) ((a) < (b) ? (a) : (b))
#define ARRAY(x) (sizeof(x) / sizeof((x)[0]))

typedef enum { CMD_NONE, CMD_OPEN, CMD_CLOSE, CMD_STATUS } command;
struct entry { const char *word; command cmd; int args; };
static const struct entry table[] = {
    { "OPEN", CMD_OPEN, 1 }, { "CLOSE", CMD_CLOSE, 1 }, { "STATUS", CMD_STATUS, 0 },
};
static unsigned char doors[4];

static int number(const char *s, int *out)
{
    int n = 0;
    if (!*s) return ERR_ARG;
    for (; *s; s++) {
        if (*s < '0' || *s > '9') return ERR_ARG;
        n = n * 10 + (*s - '0');
    }
    *out = n;
    return OK;
}

static int run(const char *line, char *answer)
{
    char word[10], arg[10];
    int i, n = 0;
    const char *space = strchr(line, ' ');
    int len = space ? space - line : strlen(line);

    memset(word, 0, sizeof(word));
    memcpy(word, line, MIN(len, sizeof(word) - 1));
    arg[0] = 0;
    if (space) strcpy(arg, space + 1);
    for (i = 0; i < ARRAY(table); i++)
        if (!strcmp(table[i].word, word)) break;
    if (i == ARRAY(table)) { sprintf(answer, "? %s", word); return ERR_ARG; }
    if (table[i].args && (number(arg, &n) != OK || n < 1 || n > 4)) {
        sprintf(answer, "%s needs a door", word);
        return ERR_ARG;
    }
    switch (table[i].cmd) {
    case CMD_OPEN:
    case CMD_CLOSE:
        doors[n - 1] = table[i].cmd == CMD_OPEN;
        sprintf(answer, "door %d %s", n, doors[n - 1] ? "open" : "closed");
        break;
    case CMD_STATUS:
        strcpy(answer, WHERE ":");
        for (i = 0; i < 4; i++) strcat(answer, doors[i] ? " 1" : " 0");
        break;
    default: return ERR_ARG;
    }
    return OK;
}

int main(void)
{
    char answer[80];
    char *lines[] = { "OPEN 2", "OPEN 9", "OPEN x", "HELLO 1", "OPEN 4", "STATUS", "CLOSE 2", "STATUS" };
    int i, result;
    for (i = 0; i < ARRAY(lines); i++) {
        result = run(lines[i], answer);
        printf("%2d %s\n", result, answer);
    }
    return 0;
}
)~";

// The first space belongs to the output, since "%2d" pads 0 to two places while -1 fills them.
// Doors count from 1 but the array from 0: after "OPEN 2" and "OPEN 4" the second and fourth are
// 1, and "CLOSE 2" clears the second.
constexpr char protocol_shown[] = R"~( 0 door 2 open
-1 OPEN needs a door
-1 OPEN needs a door
-1 ? HELLO
 0 door 4 open
 0 unit: 0 1 0 1
 0 door 2 closed
 0 unit: 0 0 0 1
)~";

// Feeds made-up noise through a filter that switches on above the threshold and off below the
// threshold less one. The noise depends on '&' binding more weakly than '+' and ">>": the first
// step gives 12345 * 1103 + 12345 = 13628880, cut to 30160, whose bit 4 is 1. Enabled inputs draw
// from one seed in turn, so one wrong step changes the rows after it. Flag 2 inverts the noise,
// which concerns "pump" alone; "spare" has flags 0 and is passed over.
constexpr char inputs[] =
    R"~(/* watches inputs: a simulated loop with hysteresis, counters, text output with widths */
#include <stdio.h>
#include <string.h>
#define INPUTS 4
struct input {
    unsigned int flags;
    short threshold;
    unsigned char history[8];
    struct { int on, off; } count;
    char label[12];
};
static struct input in[INPUTS] = {
    { 1, 5, { 0 }, { 0, 0 }, "door" }, { 3, 2, { 0 }, { 0, 0 }, "pump" },
    { 0, 1, { 0 }, { 0, 0 }, "spare" }, { 1 | 4, 3, { 0 }, { 0, 0 }, "gate" } };
static int seed = 12345;
static int noise(void) { seed = seed * 1103 + 12345 & 0x7fff; return seed >> 4 & 1; }
static void shift(struct input *i, int v)
{
    int k;
    for (k = 7; k > 0; k--) i->history[k] = i->history[k - 1];
    i->history[0] = v;
}
static int sum(const struct input *i) { int k, s = 0; for (k = 0; k < 8; ++k) s += i->history[k]; return s; }
int main(void)
{
    int t, k, was[INPUTS], now;
    struct input *i, copy;
    char bar[9];
    memset(was, 0, sizeof(was));
    for (t = 0; t < 200; t++) {
        for (k = 0, i = in; k < INPUTS; k++, i++) {
            if (!(i->flags & 1)) continue;
            shift(i, noise() ^ (i->flags >> 1 & 1));
            now = was[k] ? sum(i) >= i->threshold - 1 : sum(i) > i->threshold;
            if (now != was[k]) { if (now) i->count.on++; else i->count.off++; was[k] = now; }
        }
    }
    for (k = 0; k < INPUTS; k++) {
        copy = in[k];
        for (t = 0; t < 8; t++) bar[t] = copy.history[t] ? '#' : '.';
        bar[t] = 0;
        printf("%-6s|%s|%3d/%-3d|%05d\n", copy.label, bar, copy.count.on, copy.count.off, copy.threshold * 11);
    }
    return 0;
}
)~";

// The newest sample stands first. "door" never gets above 5 of 8 and so never switches; "spare"
// keeps its empty history. The last column is the threshold times 11 with leading zeros, 5 giving
// 00055.
constexpr char inputs_shown[] = R"~(door  |..##..##|  0/0  |00055
pump  |#..##..#|  1/0  |00022
spare |........|  0/0  |00011
gate  |##..##..|  1/0  |00033
)~";

// Packs many small habits of older C into one script: declarations with empty brackets, several
// functions in one declaration, nested initial values, structs passed and returned by value,
// pointers into arrays, and "continue" inside a "switch". odd calls even before anything has
// declared it, which works because link numbers all functions first. strange and other are
// declared at the top and defined at the end, so the later body has to join the earlier
// declaration.
constexpr char idioms[] = R"~(#include <stdio.h>
#include <stdlib.h>
#include <string.h>
extern char *strchr();
int strange(), other(int, char *);
char buf[16] = "0123456789";
char *mid = buf + 2, *end = &buf[9];
static const char *const words[] = { "zero", "one", "two" };
const int limit = 5;
enum { RED = 'r', GREEN = 'g', LAST = RED + 2, NEG = -3 };
int grid[LAST - RED + 1][sizeof(int) * 2], *cell = &grid[1][3];
typedef struct { int x, y; } point, *ppoint;
struct line { point a, b; char name[5]; struct { short w; unsigned char r, g; } pen; } lines[2] = { { { 1, 2 }, { 3, 4 }, "abcd", { 7, 255, 1 } } };
union num { double d; int i[2]; char c; };
typedef unsigned long ulong_t;
typedef char text[8];
text labels[3] = { "a", "bb", "ccc" };
ppoint corner(struct line *l, int which) { return which ? &l->b : &l->a; }
point add(point a, point b) { a.x += b.x; a.y += b.y; return a; }
char *copy(char *d, const char *s) { char *r = d; while (*d++ = *s++) ; return r; }
int count(char s[], char c) { int n; for (n = 0; *s; s++) n += *s == c; return n; }
void swap(int *a, int *b) { int t = *a; *a = *b; *b = t; }
int odd(int n) { return n == 0 ? 0 : even(n - 1); }
int even(int n) { if (n == 0) return 1; else return odd(n - 1); }
void nothing(void) { return; }
int classify(int c)
{
    switch (c) {
    case NEG: return -1;
    case '0': case '1': case '2': return 1;
    case 'a':
        { int k = 4; return k; }
    default: ;
    }
    return 0;
}
int main(int argc, char **argv)
{
    int i = 0, j, *p, a = 3, b = 4; char line[40], *s, c; point q, *r; struct line l2, *lp = &lines[1];
    double d = .5; void *raw; unsigned char u8 = 200; ulong_t big = 4000000000UL; short sh = -2;
    nothing(); (void)argc;
    printf("%c%c %d %s %d\n", *mid, *end, (int)(end - mid), words[2], limit * 2);
    *cell = 42; printf("%d %d\n", grid[1][3], (int)(sizeof(grid) / sizeof(grid[0])));
    q = add(lines[0].a, *corner(lines, 1)); printf("%d %d %d\n", q.x, q.y, add(q, q).y);
    l2 = lines[0]; l2.a.x = 9; *lp = l2; lp->pen.r++; printf("%d %d %d %s %d %d\n", lines[0].a.x, lines[1].a.x, lp->b.y, (*lp).name, lp->pen.r, lines->pen.w);
    s = copy(line, "gate "); strcat(s, labels[2]); printf("%s %d\n", line, count(line, 'c'));
    swap(&a, &b); printf("%d %d %d %d\n", a, b, odd(7), even(10));
    for (i = 0, s = line; (c = s[i]) != '\0'; i++) if (c == 'e') s[i] = 'E'; printf("%s\n", s);
    raw = malloc(16); memset(raw, 0, 16); ((char *)raw)[1] = 1; *(short *)((char *)raw + 2) = 2; printf("%d\n", *(int *)raw);
    p = (int *)raw; p[1] = -5; printf("%d %u %d\n", p[1] / 2, (unsigned)p[1] >> 28, p[1] >> 1); free(raw);
    r = &q; r->x = r->y = 7; printf("%d\n", r->x == 7 && r->y == 7 ? r->x * r->y : 0);
    if (d) printf("d%.1f %d %d %d\n", d += 1, !d, u8 + 100, (char)u8);
    printf("%u %d %d\n", (unsigned)big, big > 5, sh < (int)sizeof(int));
    printf("%d %d %d %d %d\n", classify(-3), classify('1'), classify('a'), classify(99), classify('a' - 1 + 1));
    for (i = 0; i < 10; i++) { if (i % 2) continue; if (i > 6) break; for (j = 0; ; j++) { if (j == i) break; else continue; } printf("%d", i + j); } printf("\n");
    i = 10; while (i --> 0) { switch (i % 4) { case 3: continue; case 1: if (i < 4) goto out; break; default: printf("%d ", i); } } out: printf("| %d\n", i);
    { static int calls[2] = { 5, 6 }; int calls2[2][2] = { { 1 }, { 2, 3 } }; calls[1] += calls2[1][1]; printf("%d %d\n", calls[1], calls2[0][1]); }
    do { if (i) { i = 0; continue; } i = 5; } while (i != 5); printf("%d\n", i);
    j = (i = 3, i + 1); j <<= 2; j |= 1; j ^= 3; j %= 7; printf("%d %d\n", j, 5 - - 3);
    printf("%s %s\n", argc > 100 ? "many" : "few", (argc >= 0 ? words : words + 1)[0]);
    printf("%d %d %d\n", 'a', '\n', "xyz"[1]); printf("%s\n", &"hello"[2]); printf("%5.2f|%-5d|%05d|%x|%c|%%\n", 3.14159, 42, 42, 255, 65);
    end = buf; *end++ = 'X'; (*end)++; ++*end; printf("%s %d\n", buf, end - buf == 1);
    return 0;
}
int strange() { return 1; }
int other(int a, char *b) { return a; }
)~";

// Some lines worked out: 131328 is a byte 1 at offset 1 (256) plus a short 2 at offset 2 (131072).
// In "-2 15 -3" the division of -5 rounds towards zero and the shift downwards. 200 as a signed
// char is -56, and pen.r wraps from 255 to 0. "04812" is 0, 4, 8 and 12 printed without spaces.
// The 4 in "4 8" comes from 4, 16, 17, 18 and 18 % 7. In the last line '1' is raised twice, to
// '3'.
constexpr char idioms_shown[] = R"~(29 7 two 10
42 3
4 6 12
1 9 4 abcd 0 7
gate ccc 3
4 3 1 1
gatE ccc
131328
-2 15 -3
49
d1.5 0 300 -56
4000000000 1 1
-1 1 4 0 4
04812
8 6 4 2 | 1
9 0
5
4 8
few zero
97 10 121
llo
 3.14|42   |00042|ff|A|%
X323456789 1
)~";

// Compares the whole output, spaces and final newline included. EXPECT_EQ goes on after a
// mismatch, so one script that fails doesn't hide the results of the others.
TEST(Installers, FindTheirScriptsUnderstood) {
    EXPECT_EQ(shown(calculator), calculator_shown);
    EXPECT_EQ(shown(protocol), protocol_shown);
    EXPECT_EQ(shown(inputs), inputs_shown);
    EXPECT_EQ(shown(idioms), idioms_shown);
}

} // namespace
