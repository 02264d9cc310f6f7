/*
 * Tests one disk in two stages. First it writes small files through the file system, finds where
 * they lie and transfers to that place directly from unaligned buffers. Then it writes and reads
 * back one test file in rounds, each going through all block sizes. Trouble in the first stage is
 * only logged, while a fault or a halt in the second ends the run.
 */
#include "fs/disktest/internal.h"

#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

namespace {

constexpr std::size_t sector = 512;
// 127 sectors, or 65024 bytes, so a round has 127 block sizes and the file grows to at most 325120
// bytes.
constexpr std::size_t largest_block = 0xFE00;
constexpr std::size_t blocks_in_file = 5;
constexpr int most_rounds = 100'000;
constexpr int most_reported = 4; // differences in one block

using buffer = std::vector<std::uint8_t>;

// ---------------------------------------------------------------- through the file system

int count_differences(const std::string &name, const buffer &written, const buffer &read,
                      std::size_t size) {
    int differences = 0;
    for (std::size_t i = 0; i < size; ++i) {
        // The increment runs for every difference, the message only for the first four: ten bad
        // bytes give four lines and a result of 10.
        if (written[i] == read[i] || ++differences > most_reported) continue;
        // The offset counts from the start of the block, not of the file.
        log_printf(LOG_DEBUG, "verify error, file %s, offset 0x%X, expected 0x%X, actual 0x%X\n",
                   name.c_str(), static_cast<unsigned>(i), written[i], read[i]);
    }
    if (differences > 0)
        log_printf(LOG_DEBUG, "file %s, %d verify errors in current block\n", name.c_str(),
                   differences);
    return differences;
}

bool report_transfer(const char *what, const std::string &name, std::size_t position,
                     std::size_t wanted, int moved) {
    // A short transfer is a failure just like an error, which arrives as a negative count.
    if (moved == static_cast<int>(wanted)) return true;
    log_printf(LOG_DEBUG,
               "%s failed, file %s, position %d, req_bytes %d => act_bytes %d, status %d\n", what,
               name.c_str(), static_cast<int>(position), static_cast<int>(wanted), moved,
               os_error());
    return false;
}

// One pass over the file with one block size. True when everything came back as it was written.
bool run_pass(const std::string &name, std::size_t block, std::uint32_t &next_word,
              const std::function<bool()> &is_halted) {
    // Not truncated: each pass writes over what earlier ones left, and the file grows as the
    // blocks do.
    const posix::descriptor file(name, posix::RDWR | posix::CREAT);
    if (!file) {
        log_printf(LOG_DEBUG, "DISK_TEST: open failed for file %s, status %d\n", name.c_str(),
                   os_error());
        return false;
    }
    buffer written(block);
    buffer read(block);
    int differences = 0;
    for (std::size_t position = 0; position < blocks_in_file * block; position += block) {
        // Asked before each block, so a halt takes effect within a pass. It returns the same false
        // as a fault, since both end the run.
        if (is_halted()) return false;
        // The words keep counting from block to block and pass to pass, so data left by an earlier
        // pass doesn't look like the new data. A block must be a multiple of 4 bytes. The counter
        // wraps round in the 826th round, which merely repeats old numbers.
        for (std::size_t i = 0; i < block; i += sizeof next_word, ++next_word)
            std::memcpy(&written[i], &next_word, sizeof next_word);
        if (!report_transfer("write", name, position, block,
                             posix::write(file.fd(), written.data(), block)))
            return false;
        // Goes back to the block just written. Reading it moves the position to its end, where the
        // next write belongs, so no second seek is needed.
        posix::lseek(file.fd(), static_cast<std::int64_t>(position), 0);
        if (!report_transfer("read", name, position, block,
                             posix::read(file.fd(), read.data(), block)))
            return false;
        // Wrong bytes don't stop the pass: all five blocks are compared before the total is
        // logged. Only a failed transfer ends it at once.
        differences += count_differences(name, written, read, block);
    }
    if (differences > 0) {
        log_printf(LOG_DEBUG, "File %s, total of %d verify errors using block size %d\n",
                   name.c_str(), differences, static_cast<int>(block));
    } else {
        log_printf(LOG_DEBUG, "File %s, verify okay using block size %d\n", name.c_str(),
                   static_cast<int>(block));
    }
    return differences == 0;
}

// ---------------------------------------------------------------- straight on the device

// Transfers to and from addresses that aren't aligned, with bytes around them that must stay.
void check_buffer_offsets(const fs_file_location &location, std::size_t write_offset,
                          std::size_t size) {
    const auto address = static_cast<std::int64_t>(location.address);
    // The extra sector leaves room for the offset and for filler behind the data.
    buffer written(size + sector, 0xAA);
    // The pattern starts at the offset and wraps at 256, so the four writes differ: with offset 2
    // the first byte is 2 and byte 254 is 0.
    for (std::size_t i = 0; i < size; ++i)
        written[write_offset + i] = static_cast<std::uint8_t>(i + write_offset);
    log_printf(LOG_DEBUG, "DISK_TEST: checking write alignment %d, writing %u bytes\n",
               static_cast<int>(write_offset), static_cast<unsigned>(size));
    // The result isn't looked at. If nothing was written, the comparisons below show it.
    fs_device_write(location.device, address, size, &written[write_offset]);

    // Each of the four read offsets meets the write offset of this call, which makes 16 pairs over
    // the four calls for one size.
    for (std::size_t read_offset = 0; read_offset < 4; ++read_offset) {
        buffer read(size + sector, 0x55);
        log_printf(LOG_DEBUG, "DISK_TEST: checking read alignment %d, reading %u bytes\n",
                   static_cast<int>(read_offset), static_cast<unsigned>(size));
        fs_device_read(location.device, address, size, &read[read_offset]);
        // Has the same filler as the read buffer, so comparing the whole length also finds bytes
        // changed before or behind the data. A read that brought nothing leaves 0x55 and shows up
        // as differences.
        buffer expected(size + sector, 0x55);
        std::copy_n(&written[write_offset], size, &expected[read_offset]);
        for (std::size_t i = 0; i < read.size(); ++i)
            if (read[i] != expected[i])
                log_printf(LOG_DEBUG,
                           "DISK_TEST: wr_align %d rd_align %d, verify error at %d, expected "
                           "0x%X found 0x%X\n",
                           static_cast<int>(write_offset), static_cast<int>(read_offset),
                           static_cast<int>(i), expected[i], read[i]);
    }
}

void check_alignment(const std::string &name, std::size_t sectors) {
    const std::size_t size = sectors * sector;
    for (std::size_t offset = 0; offset < 4; ++offset) {
        // Each write offset has a file of its own, such as testfile.dat0 to testfile.dat3, apart
        // from the test file of the rounds.
        const std::string own = name + std::to_string(offset);
        const posix::descriptor file(own, posix::RDWR | posix::CREAT | posix::TRUNC);
        if (!file) {
            log_printf(LOG_DEBUG, "DISK_TEST: failed to create file %s\n", own.c_str());
            return;
        }
        const buffer zeros(size);
        fs_file_location location;
        fs_region first;
        // Room for a single region is enough, as only the first piece is used.
        fs_free_list pieces{.regions = &first, .capacity = 1};
        // The order matters: the file needs its space before it can be located, and its zeros must
        // be on the disk before the raw write, or a later flush could overwrite that. The first
        // step that fails skips the rest.
        const bool found =
            posix::write(file.fd(), zeros.data(), size) == static_cast<int>(size) &&
            posix::fsync(file.fd()) == 0 &&
            posix::fcntl(file.fd(), FS_FILE_LOCATION, reinterpret_cast<std::intptr_t>(&location)) >=
                0 &&
            posix::fcntl(file.fd(), FS_FILE_EXTENTS, reinterpret_cast<std::intptr_t>(&pieces)) >= 1;
        if (!found || location.device == nullptr) {
            log_printf(LOG_DEBUG, "DISK_TEST: failed to get raw access to file %s\n", own.c_str());
            // Gives up on the remaining offsets of this size too; the rounds through the file
            // system still take place.
            return;
        }
        log_printf(LOG_DEBUG, "DISK_TEST: file %s, raw access start pos %lld\n", own.c_str(),
                   static_cast<long long>(location.address));
        // What lies behind its first piece belongs to other files.
        check_buffer_offsets(location, offset, std::min<std::size_t>(size, first.length));
    }
}

} // namespace

void disk_test_run(const std::string &mount_point, const std::function<bool()> &is_halted) {
    const std::string name = mount_point + "/testfile.dat";
    log_printf(LOG_DEBUG, "\n\nStarting i/o test using file %s\n", name.c_str());
    // Files of 512 and 4096 bytes. These checks run even when the test has already been halted.
    for (const std::size_t sectors : {1, 8}) check_alignment(name, sectors);
    // Lives outside the rounds, so that the numbers go on from one round to the next.
    std::uint32_t next_word = 0;
    for (int round = 0; round < most_rounds && !is_halted(); ++round) {
        log_printf(LOG_DEBUG, "File %s loops %d\n", name.c_str(), round);
        // From 512 to 65024 bytes in steps of one sector. The first pass that fails or is halted
        // ends the whole test, not just its round.
        for (std::size_t block = sector; block <= largest_block; block += sector)
            if (!run_pass(name, block, next_word, is_halted)) return;
    }
}
