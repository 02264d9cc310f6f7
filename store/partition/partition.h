// One partition file of the image store: records from the front, their index at the end, and blocks
// of text and metadata in between. Readers see a record as soon as its data is on the drive, also
// while the file is being written.
//
// For threads. The store decides which files are written and read (store/realms).
#pragma once

#include "fs/posix/descriptor.h"
#include "runtime/sync/guarded.h"
#include "store/drive/drive.h"
#include "store/index/index.h"
#include "store/partition/format.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

// ---------------------------------------------------------------- the file

// A file of fixed length. One that lies in one piece is read and flushed past the file system, so
// that nobody waits for the drive's lock. Errors are minus an error number.
class partition_file {
  public:
    // Null with the reason in `status`.
    static std::unique_ptr<partition_file> open(const std::string &path, int flags, int *status);

    std::uint32_t length() const { return length_; }

    // All of it, or an error. A drive that fails is asked a few times.
    int read(std::uint32_t offset, std::span<std::uint8_t> into) const;
    // Whole sectors, from the border of one on.
    int write(std::uint32_t offset, std::span<const std::uint8_t> sectors);
    // What was written before is on the medium when this returns.
    int flush() const { return drive_.flush(); }
    int close() { return file_.close(); }

  private:
    int read_once(std::uint32_t offset, std::span<std::uint8_t> into) const;

    posix::descriptor file_;
    store_drive drive_;
    std::uint64_t address_ = 0; // on the drive; 0: not in one piece
    std::uint32_t length_ = 0;
};

// ---------------------------------------------------------------- its index

struct partition_index {
    std::vector<idx_entry> entries; // by time
    std::uint32_t readable = 0;     // entries that end behind it have no data on the drive yet
    bool is_growing = false;

    bool can_read(const idx_entry &entry) const {
        return entry.length <= readable && entry.offset <= readable - entry.length;
    }
};
// A file's writer and all its readers share one.
using shared_index = std::shared_ptr<os_guarded<partition_index>>;

inline constexpr std::size_t partition_most_entries = 100'000;

// ---------------------------------------------------------------- reading

struct partition_contents {
    par_header header;
    par_data_header data;
    shared_index index;
};
// Of a closed file. False when it isn't one, or is damaged. An entry that can't be right is left
// out.
bool partition_read(const partition_file &file, partition_contents *contents);
// The data of a block section, empty without one.
std::vector<std::uint8_t> partition_read_block(const partition_file &file, par_section_type type);

// For whoever sends an open file to somebody: when its recording begins. That has changed at the
// end where another one was written over it meanwhile. 0 for files of other kinds.
std::uint32_t partition_start_time(const std::string &path, int fd);

// ---------------------------------------------------------------- writing

struct partition_blocks {
    std::span<const std::uint8_t> text;
    std::span<const std::uint8_t> xml;
};

class partition_writer {
  public:
    // An empty file, whatever lies in it.
    explicit partition_writer(std::unique_ptr<partition_file> file);

    // Goes on behind the last record of a file that was closed, or that a power cut left open. Null
    // with the file in place when it holds none.
    //
    // What was recorded up to the stored size is there. Files from before the size was stored say
    // 512 throughout: with `beyond_size` their records are followed as long as they make sense.
    static std::unique_ptr<partition_writer> resume(std::unique_ptr<partition_file> &file,
                                                    bool beyond_size);

    // ------------------------------------------------ in memory, never waiting for the drive

    bool has_room(std::uint32_t length, std::uint32_t reserved) const;
    std::uint32_t free_space() const;
    void add(const record_info &info, std::span<const std::uint8_t> record);

    const shared_index &index() const { return index_; }
    std::uint32_t start_time() const;
    std::uint32_t end_time() const;
    std::uint32_t entries() const;
    mask64 cameras() const;            // of the pictures
    std::size_t waiting_bytes() const; // for hand_over

    // ------------------------------------------------ on the drive, by one thread at a time
    //
    // 0 or minus an error number. After an error the same call may be repeated.

    // A file that has begun, with the time of its first record.
    int write_beginning();
    // The header as of now: the size of what is on the drive, and no index.
    int write_header();
    // The records that wait. They survive a power cut after `flush` and then `write_header`.
    int hand_over();
    int flush() { return file_->flush(); }
    // All that is needed to read the file, with blocks as far as they fit. The last try leaves out
    // records that can't be written any more, and closes the file, whatever happens.
    int close(const partition_blocks &blocks, bool is_last_try = true);

    const partition_file &file() const { return *file_; }

  private:
    struct growing {
        par_data_header data;
        std::uint32_t size = par_first_record; // of the data section with what waits
        std::uint32_t stored = par_first_record;
        std::vector<std::uint8_t> waiting; // from the last sector border before `stored` on
    };
    std::uint32_t room_for_data(std::size_t entries) const;
    void note(const record_info &info);
    void forget_waiting();
    int write_blocks(const partition_blocks &blocks, par_header &header);
    int write_end(const partition_blocks &blocks);

    std::unique_ptr<partition_file> file_;
    mutable os_guarded<growing> growing_{"par_data"};
    std::vector<std::uint8_t> moving_; // what is being handed over
    shared_index index_;
};
