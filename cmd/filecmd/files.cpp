// COPY, DEL, DIFF, RENAME and attributes.
#include "cmd/filecmd/commands.h"

#include "board/eeprom/eeprom.h"
#include "cmd/services/services.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "fs/tree/new_file.h"
#include "fs/unzip/unzip.h"
#include "fs/watched/watched.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <string_view>

namespace {

// COPY takes its buffer from the heap; DIFF holds two of the smaller size on the stack of the
// calling thread.
constexpr std::size_t copy_size = 32768;
constexpr std::size_t compare_size = 4096;

// Compares names, not contents: both are normalised first and then matched without regard to case.
// A path that can't be normalised counts as different, and opening it is left to tell the trouble.
bool is_same_file(const std::string &a, const std::string &b) {
    std::array<char, fs_path_size> first{};
    std::array<char, fs_path_size> second{};
    return fs_normalise_path(first.data(), a.c_str()) == 0 &&
           fs_normalise_path(second.data(), b.c_str()) == 0 &&
           stricmp(first.data(), second.data()) == 0;
}

// After `failed` the caller prints the error that the write left behind; `stopped` means that the
// console was lost or the operator interrupted, which is no error.
enum class copied_part { whole, failed, stopped };

// A serial port or a pipe takes what its buffer has room for, and the rest once that has left. A
// pipe takes a piece as a whole or not at all, so they get smaller.
copied_part write_part(fs_new_file &file, std::string_view part) {
    // The first try offers the whole part. Once nothing was taken, the piece stays at 4096 for the
    // rest of this part, so 32768 bytes go out as eight pieces. The next part starts large again.
    std::size_t piece = part.size();
    while (!part.empty()) {
        const int count = file.write(part.data(), std::min(part.size(), piece));
        if (count < 0) return copied_part::failed;
        part.remove_prefix(static_cast<std::size_t>(count));
        if (count > 0) continue;
        // Looked at only when a write took nothing, the one case in which this loop could
        // otherwise go on for ever.
        if (tn_output_lost() || tn_interrupted()) return copied_part::stopped;
        piece = 4096;
        // Gives the other side time to empty its buffer; without the pause the loop would spin and
        // keep the processor from it.
        OS_SLEEP(1);
    }
    return copied_part::whole;
}

} // namespace

// Returns a finished list with the directory closed again, so callers can delete or change the
// files without disturbing an open listing. Wildcards count in the last part of the path. A bad
// path, a directory that can't be opened and a pattern without a match all give an empty list, so
// callers can't tell them apart.
std::vector<found_file> find_files(const std::string &pattern) {
    std::vector<found_file> found;
    std::array<char, fs_path_size> directory{};
    std::array<char, 64> name{};
    if (fs_split_path(directory.data(), name.data(), pattern.c_str()) != 0) return found;
    // An empty directory part means the root, and an empty name part means everything in the
    // directory.
    const std::string folder = directory[0] != '\0' ? directory.data() : "/";
    const std::string wanted = name[0] != '\0' ? name.data() : "*";
    posix::dir *listing = posix::opendir(folder.c_str());
    if (listing == nullptr) return found;
    while (const posix::dir_entry *entry = posix::readdir(listing)) {
        const std::string each = entry->name;
        // "*" would match the directory itself and its parent as well, and these must not reach
        // commands that work on what was found.
        if (each == "." || each == ".." || !fs_wildcard_match(wanted, each)) continue;
        std::array<char, fs_path_size> path{};
        fs_join_path(path.data(), folder, each);
        found.push_back({each, path.data(), (entry->mode & posix::MODE_DIR) != 0, entry->size,
                         entry->mode, entry->modify_time});
    }
    posix::closedir(listing);
    return found;
}

// Reads a part, has write_part() pass it on completely and repeats until the input ends, fails or
// is stopped. The output counts as done only after finish(), which is called on the successful way
// alone.
void file_copy(const file_words &words) {
    if (words.size() < 2) {
        tn_printf("Usage: COPY PATH PATH\r\n");
        return;
    }
    // Must come before the output is opened, as the copy would otherwise replace the very file
    // that it reads.
    if (is_same_file(words[0], words[1])) {
        tn_printf("Can't create output file %s\r\n", words[1].c_str());
        return;
    }
    // Reading through watched_file lets Control-C end the wait for a device that sends nothing.
    watched_file from(words[0]);
    if (!from) {
        tn_printf("Can't open input file %s\r\n", words[0].c_str());
        return;
    }
    // True only for a regular file. A device, a pipe or a source that stat() can't describe makes
    // it false.
    posix::stat_record source;
    const bool is_whole =
        posix::stat(words[0].c_str(), &source) == 0 && // not what a device has now
        (source.mode & posix::MODE_REG) != 0;
    fs_new_file to(words[1], is_whole);
    if (!to) {
        tn_printf("Can't create output file %s\r\n", words[1].c_str());
        return;
    }
    const auto buffer = std::make_unique<char[]>(copy_size);
    const std::uint32_t start = timer_get_ticks();
    unsigned long long copied = 0;
    int count = 0;
    auto written = copied_part::whole;
    while ((count = from.read(buffer.get(), copy_size)) > 0) {
        written = write_part(to, {buffer.get(), static_cast<std::size_t>(count)});
        if (written != copied_part::whole) break;
        // Counts only parts that were written in full. If the third part of 32768 bytes is stopped
        // halfway, the message says 65536.
        copied += static_cast<unsigned>(count);
    }
    // The order matters. A stopped read can end the loop with 0 just like the end of the file, so
    // was_stopped() is asked before finish() could complete half a copy. A read error goes first,
    // and a write error outranks a stop.
    if (count < 0) {
        tn_printf("Error reading input file, %s\r\n", os_error_text(os_error()));
    } else if (written != copied_part::failed &&
               (from.was_stopped() || written == copied_part::stopped)) {
        tn_printf("Stopped after %llu bytes\r\n", copied);
    } else if (written == copied_part::failed || to.finish() != 0) {
        tn_printf("Error writing output file, %s\r\n", os_error_text(os_error()));
    } else {
        // Told only once the file is complete under its new name.
        cmd_calls.file_copied(words[1]);
        // A thousand ticks make a second and the rest is dropped, so 2500 ticks print as 2
        // seconds.
        tn_printf("%llu bytes copied in %u seconds\r\n", copied, timer_ticks_since(start) / 1000);
    }
}

// Deletes the files that match and passes over directories, even those whose names match. A
// failure is told and the next file is tried.
void file_delete(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: DEL /PATH/NAME.TYPE\r\n"
                  "Wildcards * and ? are allowed within NAME.TYPE\r\n");
        return;
    }
    bool any = false;
    for (const found_file &each : find_files(words[0])) {
        if (each.is_directory) continue;
        // Set before the attempt, so a file that couldn't be deleted is told once in the loop and
        // not again below, where the message is for a pattern that matched no file.
        any = true;
        const bool gone = posix::unlink(each.path.c_str()) == 0;
        tn_printf(gone ? "deleting  --> %s\r\n" : "Can not delete:%s\r\n", each.path.c_str());
    }
    if (!any) tn_printf("Can not delete:%s\r\n", words[0].c_str());
}

// Compares the sizes first and reads only when they are equal. That settles most differences
// without reading and lets the loop expect equal counts from both files.
void file_diff(const file_words &words) {
    if (words.size() < 2) {
        tn_printf("Usage: DIFF PATH PATH\r\n");
        return;
    }
    posix::stat_record first;
    posix::stat_record second;
    for (const auto &[path, record] :
         {std::pair{&words[0], &first}, std::pair{&words[1], &second}}) {
        if (posix::stat(path->c_str(), record) == 0) continue;
        tn_printf("Can't open input file %s\r\n", path->c_str());
        return;
    }
    if (first.size != second.size) {
        tn_printf("File %s is %s than file %s\r\n", words[0].c_str(),
                  first.size > second.size ? "larger" : "smaller", words[1].c_str());
        return;
    }
    posix::descriptor a(words[0], posix::RDONLY);
    posix::descriptor b(words[1], posix::RDONLY);
    std::array<char, compare_size> left{};
    std::array<char, compare_size> right{};
    for (;;) {
        const int count = posix::read(a.fd(), left.data(), left.size());
        // memcmp() below needs both buffers filled to the same length, so a second count that
        // differs from the first ends the comparison. Both reads giving 0 together is the end of
        // both files.
        if (count < 0 || posix::read(b.fd(), right.data(), right.size()) != count) {
            tn_printf("Error reading input file, %s\r\n", os_error_text(os_error()));
            return;
        }
        if (count == 0) break;
        if (std::memcmp(left.data(), right.data(), static_cast<std::size_t>(count)) != 0) {
            tn_printf("Files are different\r\n");
            return;
        }
    }
    tn_printf("(%s) (%s) Files are the same\r\n", words[0].c_str(), words[1].c_str());
}

void file_rename(const file_words &words) {
    if (words.size() < 2) {
        tn_printf("Usage: RENAME OLDNAME NEWNAME\r\n");
    } else if (posix::rename(words[0].c_str(), words[1].c_str()) != 0) {
        tn_printf("Unable to rename %s, %s\r\n", words[0].c_str(), os_error_text(os_error()));
    } else {
        // A renamed file is announced like a copied one, by its new name; the old name isn't
        // passed on.
        cmd_calls.file_copied(words[1]);
    }
}

// ---------------------------------------------------------------- attributes

namespace {

struct attribute {
    char letter;
    std::uint8_t bit;
};
// The order here is the order of the letters that GETATTR prints: bits 0x01 and 0x04 together show
// as "R-S".
constexpr std::array attributes{attribute{'R', 0x01}, attribute{'H', 0x02}, attribute{'S', 0x04}};

// Lets the calling thread see hidden and system files: what was hidden must come back somehow.
class protected_files {
  public:
    // The flag belongs to the thread, so other threads see no more files than before.
    protected_files() { flag_ = 1; }
    // Puts back the earlier value rather than 0, so one guard inside another doesn't end the outer
    // one's effect. It runs on every way out of the scope.
    ~protected_files() { flag_ = before_; }
    protected_files(const protected_files &) = delete;
    protected_files &operator=(const protected_files &) = delete;

  private:
    // Must stay above `before_`: members are initialised in the order of their declaration, and
    // `before_` reads the flag through this reference before the constructor's body changes it.
    std::uint32_t &flag_ = OS_THREAD_CURRENT_POINTER()->access_flag;
    const std::uint32_t before_ = flag_;
};

} // namespace

void file_get_attributes(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: GETATTR FILE\r\n");
        return;
    }
    tn_printf("(R = readonly, H = hidden, S = system, --- = normal file)\r\n");
    tn_printf("Attributes for %s\r\n", words[0].c_str());
    // Must exist before find_files() runs, or hidden and system files would be left out of the
    // list.
    const protected_files seen;
    for (const found_file &each : find_files(words[0])) {
        if (each.is_directory) continue;
        std::string letters;
        for (const attribute &known : attributes)
            letters += (fs_mode_to_attrib(each.mode) & known.bit) != 0 ? known.letter : '-';
        tn_printf("%s   %s\r\n", letters.c_str(), each.name.c_str());
    }
}

// Starts from the attributes that each file has and changes only the letters named. With "r-h", a
// file that is hidden and system, 0x06, gains 0x01 and loses 0x02, which leaves 0x05. Several
// changes must stand in one word, since only the second word is read.
void file_set_attributes(const file_words &words) {
    if (words.size() < 2) {
        tn_printf("Usage: SETATTR PATH R|H|S|-R|-H|-S\r\n");
        return;
    }
    const std::string wanted = str_upper_copy(words[1]);
    tn_printf("Setting attribute(s) %s for %s\r\n", wanted.c_str(), words[0].c_str());
    const protected_files seen;
    for (const found_file &each : find_files(words[0])) {
        if (each.is_directory) continue;
        std::uint8_t bits = fs_mode_to_attrib(each.mode);
        for (const attribute &known : attributes) {
            // The form with the minus is looked for first, because "-R" contains "R" too and would
            // otherwise set the bit that it should clear.
            if (wanted.find(std::string("-") + known.letter) != std::string::npos)
                bits = static_cast<std::uint8_t>(bits & ~known.bit);
            else if (wanted.find(known.letter) != std::string::npos)
                bits = static_cast<std::uint8_t>(bits | known.bit);
        }
        if (posix::chmod(each.path.c_str(), fs_attrib_to_mode(bits)) != 0)
            tn_printf("Unable to set attributes of %s, %s\r\n", each.path.c_str(),
                      os_error_text(os_error()));
    }
}

// ---------------------------------------------------------------- the registry of files

void file_check_registry(const file_words &words) {
    // Entries in the registry are relative to the application drive, so this prefix serves both
    // the registry's own path and each file named in it.
    const std::string drive = path_join(eeprom_boot.appdrive, "/");
    const std::string registry = drive + (words.empty() ? "registry" : words[0]);
    tn_printf("Checking registry file %s ...\r\n", registry.c_str());
    std::FILE *file = posix::fopen(registry.c_str(), "r");
    if (file == nullptr) {
        tn_printf("No registry found\r\n");
        return;
    }
    int missing = 0;
    int entries = 0;
    // Holds 244 characters and the closing zero. A longer line would come in pieces, each taken
    // for an entry.
    std::array<char, 245> line{};
    while (std::fgets(line.data(), line.size(), file) != nullptr) {
        std::string name(line.data());
        // Cuts the name at the first character outside printable ASCII, which takes off CR and LF:
        // "bin/a\r\n" becomes "bin/a". A line that begins with such a character becomes empty and
        // is skipped.
        name.resize(static_cast<std::size_t>(
            std::find_if(name.begin(), name.end(), [](char c) { return c < ' ' || c > '~'; }) -
            name.begin()));
        if (name.empty() || name[0] == '#') continue;
        ++entries;
        posix::stat_record record;
        if (posix::stat((drive + name).c_str(), &record) == 0) continue;
        tn_printf("Registry entry %s not found\r\n", name.c_str());
        ++missing;
    }
    std::fclose(file);
    tn_printf("Registry check finished, %d files missing out of %d in registry\r\n", missing,
              entries);
}

void file_unpack(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: UNZIP ZIPFILE TOPATH\r\n");
        return;
    }
    // A name without an extension gets "zip", so "/hdd0/new" means /hdd0/new.zip.
    const std::string archive =
        path_get_extension(words[0]).empty() ? path_set_extension(words[0], "zip") : words[0];
    std::array<char, fs_path_size> whole{};
    fs_normalise_path(whole.data(), archive.c_str());
    // Without a second word the files go to the application drive.
    const std::string target =
        words.size() > 1 ? words[1] : "/" + std::string(eeprom_boot.appdrive);
    std::array<char, fs_path_size> folder{};
    fs_normalise_path(folder.data(), target.c_str());
    // A plain name is kept without a look whether it exists, so unzip_run() has to find that out.
    // A name with wildcards is replaced by the files that match it.
    std::vector<std::string> archives{whole.data()};
    if (archives[0].find_first_of("*?") != std::string::npos) {
        archives.clear();
        for (const found_file &each : find_files(whole.data()))
            if (!each.is_directory) archives.push_back(each.path);
    }
    // Wildcards that match nothing leave the list empty, which must end in the error message and
    // not in "Done".
    bool is_complete = !archives.empty();
    for (const std::string &each : archives) {
        tn_printf("Unzipping %s onto path %s\r\n", each.c_str(), folder.data());
        // `&=` doesn't cut short, so the remaining archives are still unpacked after one has
        // failed, and one failure is enough to spoil the result.
        is_complete &= unzip_run(each, folder.data(), true) == 0;
    }
    if (!is_complete) {
        tn_printf("!!!!!!!!!!!!!!!!!! There were errors during UNZIP !!!!!!!!!!!!!\r\n");
        return;
    }
    tn_printf("..Done\r\n");
    // With no words this checks the default registry on the application drive, whatever path the
    // archives went to.
    file_check_registry({});
}
