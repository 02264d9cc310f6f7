// The engine's part of the console's "FILESYS_DEBUG".
#include "fs/fatdrive/drives.h"

#include <cstdarg>
#include <ctime>

namespace fat {

namespace {

// Seconds from `then` until now.
int age(std::int64_t then) {
    return static_cast<int>(std::time(nullptr) - then);
}

// Collects the lines, since the records are locked meanwhile and a console may be slow.
class text {
  public:
    // A line is cut at 255 characters, before its line end is added, so a long path can't overrun
    // the buffer. The format is argument 2 in the attribute because the object itself counts as
    // the first.
    void line(const char *format, ...) __attribute__((format(printf, 2, 3))) {
        std::array<char, 256> buffer;
        std::va_list values;
        va_start(values, format);
        std::vsnprintf(buffer.data(), buffer.size(), format, values);
        va_end(values);
        all_.append(buffer.data()).append("\r\n");
    }
    // Both numbers come from one pool and add up to its size: with 3 files open, "3 used 509
    // available".
    template <typename pool> void use_of(const char *name, const pool &records) {
        const auto used = static_cast<int>(records.used());
        line("%s TABLE (%d used %d available):", name, used,
             static_cast<int>(records.count()) - used);
    }
    const std::string &all() const { return all_; }

  private:
    std::string all_;
};

// The caller holds the records' lock, which also keeps each volume alive, as give_back_drive()
// needs the same lock. Names are padded and cut to 32 characters to keep the columns under their
// headings.
void list_drives(text &out, const engine_records &held) {
    out.use_of("DDRIVE", held.drives);
    out.line("num   devname                           thread                            age   last "
             "ref  bytes");
    // The test is for the volume rather than for `taken`, since the line reads the volume's
    // fields.
    for (const drive_record &each : held.drives)
        if (each.drive != nullptr)
            out.line("%-4d  %-32.32s  %-32.32s  %-6d  %-6d  %lld", each.drive->number,
                     each.drive->disk.device()->name, each.thread.data(), age(each.since),
                     age(each.last_used), static_cast<long long>(each.drive->disk.bytes_moved()));
}

void list_files(text &out, const engine_records &held) {
    // The line break in front of the name sets this table apart from the one above.
    out.use_of("\r\nPC_FILE", held.files);
    out.line("num   filename                          flag  thread                            age  "
             "  last ref  bytes");
    // The number is the record's place in the pool, so gaps show free records. Flags have at least
    // four hexadecimal digits; a sharing bit such as 0x40000000 makes them eight and moves the
    // rest of that line to the right.
    for (const open_file &each : held.files)
        if (each.taken)
            out.line("%-4d  %-32.32s  %4.4X  %-32.32s  %-6d  %-6d  %d",
                     static_cast<int>(held.files.index_of(each)), each.path.c_str(),
                     static_cast<unsigned>(each.flags), each.thread.data(), age(each.since),
                     age(each.last_used), static_cast<int>(each.bytes));
}

void list_streams(text &out, const engine_records &held) {
    out.use_of("\r\nPC_DSTAT", held.streams);
    out.line("num   path                              pattern           thread                    "
             "        age    last ref");
    for (const directory_stream &each : held.streams)
        if (each.taken)
            out.line("%-4d  %-32.32s  %-16.16s  %-32.32s  %-6d  %-6d",
                     static_cast<int>(held.streams.index_of(each)), each.path.c_str(),
                     each.pattern.c_str(), each.thread.data(), age(each.since),
                     age(each.last_used));
}

} // namespace

void rtfs_resources_dump(std::FILE *stream) {
    text out;
    out.line("\r\nERTFS RESOURCES =>");
    {
        // One lock spans all three lists, so they show the same moment. No drive's gate is taken,
        // so a long operation on a drive doesn't keep the dump waiting. The block ends before the
        // output, which releases the lock first.
        const auto held = records().lock();
        list_drives(out, *held);
        list_files(out, *held);
        list_streams(out, *held);
    }
    std::fputs(out.all().c_str(), stream);
}

} // namespace fat
