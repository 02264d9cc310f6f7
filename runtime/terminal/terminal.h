// Console routines on the calling thread's streams: VT100 sequences, a prompt that reads an edited
// line, and the ten last lines of the shells that keep a history.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

enum vt_attribute : unsigned {
    VT_BOLD = 0x1,
    VT_DIM = 0x2,
    VT_UNDERLINE = 0x4,
    VT_BLINK = 0x8,
    VT_REVERSE = 0x10,
    VT_HIDDEN = 0x20,
    VT_DOUBLE_HEIGHT = 0x40, // vt_printf writes the text twice, its upper and its lower half
    VT_SECOND_HALVES = 0x100,
    VT_SINGLE_WIDTH = 0x400,
    VT_DOUBLE_WIDTH = 0x800,
};

void vt_set_attributes(unsigned attributes);
void vt_goto(std::uint16_t column, std::uint16_t row);
int vt_printf(unsigned attributes, const char *format, ...) __attribute__((format(printf, 2, 3)));
int tn_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));
void vt_clear_line();
void vt_clear_screen();
void vt_newline();
void vt_puts(const char *text);
// The peer has gone: a command that prints much ends early.
bool tn_output_lost();

// One character of the thread's input, tn_nothing when none is there, or tn_gone when the peer is.
inline constexpr int tn_nothing = -1;
inline constexpr int tn_gone = -2;
int tn_getc();

// While it exists, the calling thread's operator counts as gone once he has lost his rights,
// whatever he types.
class tn_operator {
  public:
    explicit tn_operator(std::function<bool()> is_over);
    ~tn_operator();
    tn_operator(const tn_operator &) = delete;
    tn_operator &operator=(const tn_operator &) = delete;
};

// For commands that may go on for ever: tn_stop when the operator typed Ctrl-C, tn_gone when he is
// gone, else tn_nothing. Whatever else he typed waits for tn_getc.
inline constexpr int tn_stop = 3;
int tn_look();
inline bool tn_interrupted() {
    return tn_look() != tn_nothing;
}

// Waits for input, but no longer than `ms`. A network peer's next character ends the wait at once.
void tn_wait_input(int socket, int ms);

// Ends with Enter on a line that isn't empty (0), with the console keys 249 (1) and 248 (2), or
// when the peer is gone (-1). When `line` is `prompt` itself, its text is the starting value.
int tn_prompt_line(const char *prompt, char *line, std::size_t size);
// The same for a command: the arrow keys bring back what `history_add` was given.
int tn_prompt_command(const char *prompt, char *line, std::size_t size);
// The same for a password: nobody reads over the operator's shoulder.
int tn_prompt_secret(const char *prompt, char *line, std::size_t size);
// An answer that begins with "y" is a yes. Nobody answers when the peer is gone or silent.
enum class tn_answer { no, yes, nobody };
tn_answer tn_ask(const char *question);
inline bool tn_confirm(const char *question) {
    return tn_ask(question) == tn_answer::yes;
}

// ---------------------------------------------------------------- history

// The last ten lines of this console. Secrets don't belong here.
void history_add(const char *line);
// Null when there is none further back, or forth.
const char *history_previous();
const char *history_next();
