// Streams. The numbers 0, 1 and 2 are those of the thread, all others were opened by the script.
#include "qnc/library/console.h"
#include "qnc/library/families.h"
#include "qnc/library/files.h"
#include "qnc/library/handles.h"

#include "board/eeprom/eeprom.h"
#include "fs/paths/paths.h"
#include "fs/posix/posix.h"
#include "qnc/loader/loader.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace qnc {

namespace {

// Scripts hold a stream as a pointer, though it is just a number. 0 is their NULL and so means
// that opening failed.
qnc_result stream_result(std::int32_t handle) {
    return qnc_result::of_pointer(static_cast<qnc_address>(handle));
}

// Null for a number that the script has no open stream under. The callers deal with the thread's
// own three apart from this.
open_file *file_of(const qnc_call &call, std::size_t index) {
    return call.belongings.get<open_files>().find_stream(call.integer(index));
}

bool is_console(const qnc_call &call, std::size_t index) {
    return call.integer(index) >= CONSOLE_IN && call.integer(index) <= CONSOLE_ERROR;
}

// ---------------------------------------------------------------- characters

class file_source final : public character_source {
  public:
    explicit file_source(open_file &file) : file_(file) {}
    // Reads a character and puts it back. At the end, ungetc(EOF) changes nothing and gives EOF,
    // so the end is passed on as it is.
    int peek() override { return std::ungetc(std::getc(file_.stream), file_.stream); }
    // Follows a `peek` that found a character. What a script has put back is used up by this, so
    // `unget` may accept another.
    void skip() override {
        std::getc(file_.stream);
        file_.has_returned = false;
        file_.note_read();
    }

  private:
    open_file &file_;
};

// From wherever the argument says; EOF for a stream that isn't open.
int get(const qnc_call &call, std::size_t index) {
    // Of the thread's streams only the input can be read. For the other two no file is found, and
    // the answer is EOF.
    if (call.integer(index) == CONSOLE_IN) return console_get(call);
    open_file *const file = file_of(call, index);
    if (file == nullptr) return EOF;
    file->has_returned = false;
    const int character = std::getc(file->stream);
    if (character != EOF) file->note_read();
    return character;
}

// Whoever loses a line opens his log anew. Where the stream writes a whole line to its file, the C
// library tells of a failure by the stream's mark alone.
bool write(open_file &file, std::string_view text) {
    // An old failure would spoil the check below, so the mark is cleared, but kept in `has_failed`
    // for a later ferror. This way the answer tells of this write alone.
    if (std::ferror(file.stream) != 0) {
        file.has_failed = true;
        std::clearerr(file.stream);
    }
    return std::fwrite(text.data(), 1, text.size(), file.stream) == text.size() &&
           std::ferror(file.stream) == 0;
}

// Doesn't show the console's text yet. Whoever writes in several pieces, as `print_text` does,
// shows it once at the end.
bool put_piece(const qnc_call &call, std::size_t index, std::string_view text) {
    if (call.integer(index) == CONSOLE_IN) return false; // or NULL: a file that couldn't be opened
    if (is_console(call, index)) return console_put(call, text, call.integer(index));
    open_file *const file = file_of(call, index);
    return file != nullptr && write(*file, text);
}

bool put(const qnc_call &call, std::size_t index, std::string_view text) {
    const bool is_out = put_piece(call, index, text);
    if (is_console(call, index)) console_show();
    return is_out;
}

// ---------------------------------------------------------------- opening and closing

std::int32_t open_path(const qnc_call &call, const std::string &path, const std::string &mode,
                       bool is_temporary) {
    const int flags = flags_of_mode(mode);
    // A mode that gives no flags opens nothing and ends like a file that can't be opened.
    const int fd = flags != 0 ? posix::open(path.c_str(), flags) : -1;
    if (fd < 0) return 0;
    const std::int32_t stream =
        call.belongings.get<open_files>().add_stream(fd, mode.c_str(), path, is_temporary);
    // The table takes over the descriptor only if it has room for the stream. Otherwise it must be
    // closed here, and a temporary file deleted, since nobody else knows of it.
    if (stream == 0) posix::close(fd);
    if (stream == 0 && is_temporary) posix::unlink(path.c_str());
    return stream;
}

std::string temporary_path() {
    std::array<char, fs_path_size> path{};
    fs_make_unique_name(("/" + std::string(eeprom_boot.tempdrive) + "/").c_str(), "qnc",
                        path.data());
    return path.data();
}

// The thread's own streams aren't in the table, so closing one of them gives EOF and does nothing.
qnc_result close_stream(const qnc_call &call) {
    open_file *const file = file_of(call, 0);
    return file != nullptr ? call.belongings.get<open_files>().close(*file) : EOF;
}

// The script's one buffer for tmpnam(NULL), allocated on first use. Each such call overwrites the
// name from the one before.
struct temporary_name {
    qnc_address place = 0;
};

struct named_file {
    std::string path;
    // Weak, so that the list doesn't keep a run alive. Once it has expired, the file may be
    // deleted to make room.
    std::weak_ptr<void> owner; // the run
};
os_guarded<std::vector<named_file>> &named_files() {
    static os_guarded<std::vector<named_file>> all("qnc_names");
    return all;
}

// Scripts that leave a file behind with every alarm would fill the drive, where alarms have their
// pictures, too. When there are many, the oldest one goes, of those whose scripts have ended or of
// the script that has half of them.
void note_name(const std::string &path, const std::weak_ptr<void> &owner) {
    constexpr std::size_t most = 100; // its root folder has room for 160
    const auto names = named_files().lock();
    // Names whose files are gone are dropped first. The disk is asked only when the list is full,
    // not with each new name.
    if (names->size() >= most)
        std::erase_if(*names, [](const named_file &each) {
            return posix::access(each.path.c_str(), 0) != 0;
        });
    if (names->size() >= most) {
        const auto is_own = [&owner](const named_file &each) {
            // Compares who owns, not what is pointed to. This works for runs that have ended as
            // well, where locking would give null for every one of them.
            return !each.owner.owner_before(owner) && !owner.owner_before(each.owner);
        };
        const auto has_ended = [](const named_file &each) { return each.owner.expired(); };
        // New names go to the back, so the first match is the oldest.
        auto oldest = std::ranges::find_if(*names, has_ended);
        if (oldest == names->end() &&
            2 * std::ranges::count_if(*names, is_own) >= std::ssize(*names))
            oldest = std::ranges::find_if(*names, is_own);
        // With 100 names and no ended script, one that owns 50 loses its oldest, as 2 * 50 reaches
        // 100. One that owns 49 loses nothing, and the list grows to 101.
        if (oldest != names->end()) {
            posix::unlink(oldest->path.c_str());
            names->erase(oldest);
        }
    }
    names->push_back({path, owner});
}

qnc_result make_temporary_name(const qnc_call &call) {
    const std::string path = temporary_path();
    note_name(path, call.belongings.get<run_owner>().alive);
    qnc_address target = call.address(0);
    qnc_address &own = call.belongings.get<temporary_name>().place;
    // Only for a script that passes NULL. If there is no memory left, the target stays 0 and the
    // script gets NULL back.
    if (target == 0 && own == 0) own = call.memory.allocate(fs_path_size);
    if (target == 0) target = own;
    if (target != 0) call.memory.set_text(target, path);
    return qnc_result::of_pointer(target, QNC_CHAR);
}

// ---------------------------------------------------------------- reading and writing

qnc_result put_character(const qnc_call &call) {
    const char character = static_cast<char>(call.integer(0));
    // The cast keeps the byte 0xFF apart from a failure: it comes back as 255, not as -1.
    return put(call, 1, {&character, 1}) ? static_cast<unsigned char>(character) : EOF;
}

qnc_result put_text(const qnc_call &call) {
    return put(call, 1, call.text(0)) ? 0 : EOF;
}

qnc_result print_text(const qnc_call &call) {
    bool is_out = true;
    const int count =
        print(call, 1, [&](std::string_view text) { is_out = put_piece(call, 0, text) && is_out; });
    if (is_console(call, 0)) console_show();
    return is_out ? count : EOF;
}

// What counts is how long the line is, not what the script says of its buffer.
qnc_result get_line(const qnc_call &call) {
    const int room = call.integer(1);
    const auto nothing = qnc_result::of_pointer(0, QNC_CHAR);
    if (room < 1) return nothing;
    qnc_address target = call.address(0);
    // `count` starts at 1 to leave room for the NUL: with room for 5, "abcdef" gives "abcd" and
    // the rest waits for the next call. With room for 1 nothing is read, and the text is empty.
    for (int count = 1, character = 0; count < room && character != '\n'; ++count) {
        character = get(call, 2);
        // NULL only if the end comes before any character; the buffer is then left as it was. An
        // end after some characters closes the line instead.
        if (character == EOF && count == 1) return nothing;
        if (character == EOF) break;
        call.memory.write(target++, 1)[0] = static_cast<std::uint8_t>(character);
    }
    call.memory.write(target, 1)[0] = 0;
    return qnc_result::of_pointer(call.address(0), QNC_CHAR);
}

qnc_result unget(const qnc_call &call) {
    const int character = call.integer(0);
    if (character == EOF) return EOF;
    if (call.integer(1) == CONSOLE_IN) return console_unget(call, character);
    open_file *const file = file_of(call, 1);
    // One character at a time. The mark stays until something is read, so a second call without a
    // read between gets EOF.
    if (file == nullptr || std::exchange(file->has_returned, true)) return EOF;
    return std::ungetc(character, file->stream);
}

// The stream is argument 0 and the format 1, so the targets begin at 2.
qnc_result scan_stream(const qnc_call &call) {
    if (call.integer(0) == CONSOLE_IN) {
        console_source input(call);
        return scan(call, 1, input);
    }
    open_file *const file = file_of(call, 0);
    if (file == nullptr) return EOF;
    file_source input(*file);
    return scan(call, 1, input);
}

// Multiplied in 64 bits: 65536 items of 65536 bytes are 4294967296, which would be 0 in 32 bits. A
// negative argument counts as a large number.
struct items {
    std::uint64_t size = 0, all = 0;
    explicit items(const qnc_call &call)
        : size(static_cast<std::uint32_t>(call.integer(1))),
          all(size * static_cast<std::uint32_t>(call.integer(2))) {}
};

qnc_result read_items(const qnc_call &call) {
    const items wanted(call);
    // Also keeps a size of 0 from the division at the end.
    if (wanted.all == 0) return 0;
    std::uint64_t count = 0;
    if (open_file *const file = file_of(call, 3)) {
        // Scripts often name a larger size than their buffer has and rely on the file being short.
        // So reading goes as far as there is room, and the full range is asked for only when the
        // file turns out to have more.
        const auto room = call.memory.touch(call.address(0), wanted.all);
        count = std::fread(room.data(), 1, room.size(), file->stream);
        if (count > 0) file->has_returned = false;
        if (count > 0) file->note_read(room.first(count));
        if (count == room.size() && count < wanted.all &&
            std::ungetc(std::getc(file->stream), file->stream) != EOF)
            call.memory.write(call.address(0), wanted.all); // there is more than room for it
    } else {
        for (; count < wanted.all; ++count) {
            const int character = get(call, 3);
            if (character == EOF) break;
            // Memory is asked for byte by byte, after the character has arrived, so a short input
            // needs no more room than it fills.
            call.memory.write(call.address(0) + static_cast<qnc_address>(count), 1)[0] =
                static_cast<std::uint8_t>(character);
        }
    }
    // Whole items only: 10 bytes read with a size of 4 give 2. The odd bytes are in the buffer and
    // gone from the stream all the same.
    return static_cast<std::int32_t>(count / wanted.size);
}

qnc_result write_items(const qnc_call &call) {
    const items given(call);
    if (given.all == 0) return 0;
    const auto data = call.memory.read(call.address(0), given.all);
    const std::string_view text(reinterpret_cast<const char *>(data.data()), data.size());
    // All or nothing: if just a part could be written, the script is told 0 and not how many items
    // went out.
    return put(call, 3, text) ? call.integer(2) : 0;
}

// ---------------------------------------------------------------- the rest

// `otherwise` is what the thread's own streams answer.
template <typename Work>
qnc_result with_file(const qnc_call &call, int otherwise, const Work &work) {
    // The script's files come first. A number that is neither one of them nor one of the thread's
    // gives EOF, whatever `otherwise` is.
    const open_file *const file = file_of(call, 0);
    if (file != nullptr) return work(file->stream);
    return is_console(call, 0) ? otherwise : EOF;
}

qnc_result flush(const qnc_call &call) {
    // Goes to the thread's own output. Its input and its error stream have nothing to flush here
    // and answer 0, and so does NULL, which is the same number as the input.
    if (call.integer(0) == CONSOLE_OUT) {
        std::FILE *const output = OS_THREAD_STDOUT_GET();
        return output != nullptr ? std::fflush(output) : EOF;
    }
    return with_file(call, 0, [](std::FILE *stream) { return std::fflush(stream); });
}

qnc_result seek(const qnc_call &call) {
    return with_file(call, EOF, [&](std::FILE *stream) {
        return std::fseek(stream, call.integer(1), call.integer(2)) == 0 ? 0 : -1;
    });
}

qnc_result tell(const qnc_call &call) {
    // `with_file` answers with an int, so its number is taken out and wrapped again as the "long"
    // that scripts expect. Positions are cut to 32 bits.
    return qnc_result::of_long(with_file(call, -1, [](std::FILE *stream) {
                                   return static_cast<std::int32_t>(std::ftell(stream));
                               }).integer);
}

// Goes with each call that clears the C library's mark. Otherwise ferror would go on telling of a
// failure that `write` has kept.
void forget_failure(const qnc_call &call) {
    if (open_file *const file = file_of(call, 0)) file->has_failed = false;
}

qnc_result rewind(const qnc_call &call) {
    forget_failure(call);
    return with_file(call, 0, [](std::FILE *stream) {
        std::rewind(stream);
        return 0;
    });
}

qnc_result has_ended(const qnc_call &call) {
    if (call.integer(0) == CONSOLE_IN) return console_has_ended(call);
    return with_file(call, 0, [](std::FILE *stream) { return std::feof(stream) != 0 ? 1 : 0; });
}

qnc_result has_failed(const qnc_call &call) {
    const open_file *const file = file_of(call, 0);
    // The kept failure is asked first, as `write` may have cleared the stream's own mark since.
    if (file != nullptr && file->has_failed) return 1;
    return with_file(call, 0, [](std::FILE *stream) { return std::ferror(stream) != 0 ? 1 : 0; });
}

qnc_result clear_errors(const qnc_call &call) {
    forget_failure(call);
    // The thread's input has no file in the table, so its end is taken back by the console.
    if (call.integer(0) == CONSOLE_IN) console_begin_anew(call);
    return with_file(call, 0, [](std::FILE *stream) {
        std::clearerr(stream);
        return 0;
    });
}

// Never into the script's own buffer, which may go before the stream.
qnc_result set_buffer(const qnc_call &call) {
    const int mode = call.integer(2);
    if (mode != _IOFBF && mode != _IOLBF && mode != _IONBF) return -1;
    // The script's buffer and its size are left out. With nullptr the C library uses memory of its
    // own, which lasts as long as the stream.
    return with_file(call, 0, [mode](std::FILE *stream) {
        return std::setvbuf(stream, nullptr, mode, BUFSIZ) == 0 ? 0 : -1;
    });
}

qnc_result descriptor(const qnc_call &call) {
    const open_file *const file = file_of(call, 0);
    if (file != nullptr) return call.belongings.get<open_files>().descriptor_of(*file);
    // The thread's streams have the same numbers as descriptors, so theirs is handed back
    // unchanged.
    return is_console(call, 0) ? call.integer(0) : -1;
}

qnc_result control_stream(const qnc_call &call) {
    const open_file *const file = file_of(call, 0);
    // Takes the script's own files alone; for the console's streams the answer is -1.
    if (file == nullptr) return -1;
    return control(call.memory, file->fd, static_cast<std::uint32_t>(call.integer(1)),
                   call.address(2));
}

int remove(const std::string &path) {
    return posix::unlink(path.c_str());
}

int rename(const std::string &from, const std::string &to) {
    const int result = posix::rename(from.c_str(), to.c_str());
    // Told only after a success, and with the new name, since that is where the file is now.
    if (result == 0) qnc_file_arrived("", to.c_str());
    return result;
}

constexpr qnc_builtin rows[] = {
    {"fopen", 63, "pp",
     [](const qnc_call &call) {
         return stream_result(
             open_path(call, std::string(call.text(0)), std::string(call.text(1)), false));
     },
     true},
    {"fclose", 64, "i", close_stream, true},
    {"tmpfile", 78, "",
     [](const qnc_call &call) {
         // The last argument makes it a temporary file, which `open_path` deletes again if the
         // stream can't be added.
         return stream_result(open_path(call, temporary_path(), "w+", true));
     },
     true},
    {"tmpnam", 79, "p", make_temporary_name, true},

    {"fgetc", 65, "i", [](const qnc_call &call) -> qnc_result { return get(call, 0); }, true},
    {"fputc", 66, "ii", put_character, true},
    {"fgets", 67, "pii", get_line, true},
    {"fputs", 68, "pi", put_text, true},
    {"fread", 69, "piii", read_items, true},
    {"fwrite", 70, "piii", write_items, true},
    {"ungetc", 73, "ii", unget},
    {"fprintf", 5, "ip*", print_text, true},
    {"fscanf", 4, "ip*", scan_stream, true},

    {"ftell", 71, "i", tell, true},
    {"fseek", 72, "iii", seek, true},
    {"rewind", 75, "i", rewind, true},
    {"fflush", 76, "i", flush, true},
    {"ferror", 80, "i", has_failed},
    {"feof", 81, "i", has_ended},
    {"clearerr", 82, "i", clear_errors},
    {"setvbuf", 84, "ipii", set_buffer},
    {"fileno", 178, "i", descriptor},
    {"fioctl", 83, "ii*", control_stream, true},

    {"rename", 74, "pp", pass<rename>, true},
    {"remove", 77, "p", pass<remove>, true},
};

} // namespace

constinit const functions stream_functions = rows;

} // namespace qnc
