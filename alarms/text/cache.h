// Inside alarms/text: what was captured for a record domain and isn't stored with a recording yet.
//
// The memory holds all of it; the files are for the next start. So capturing never waits for a
// drive, and the store never for this.
#pragma once

#include "alarms/text/block.h"
#include "fs/posix/descriptor.h"
#include "runtime/sync/guarded.h"
#include "store/realms/realms.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

class text_cache {
  public:
    explicit text_cache(rec_domain own) : domain_(own) {}

    void add(captured_line line);

    // ------------------------------------------------ for the store

    // As many lines as fit, oldest first. Empty without any.
    std::vector<std::uint8_t> block(std::size_t most);
    // The last block is part of a recording.
    void stored(std::size_t length);
    std::uint32_t size() const { return size_; }

    // ------------------------------------------------ for searches

    // Goes up when lines leave for a recording.
    std::uint32_t departures();
    // Nothing when lines have left since.
    std::optional<std::vector<captured_line>> lines_since(std::uint32_t departures);

    // ------------------------------------------------ for the domain's "TEXT_TASK"

    // Brings the files up to date: false when they can't be written now.
    bool save();
    // It has so much that the recording should take it.
    bool is_filling() const;

  private:
    struct contents {
        std::deque<captured_line> lines;
        std::uint64_t first = 1ULL << 32; // the number of the first one; older ones may come
        std::size_t bytes = 0;            // with their entries
        std::array<std::size_t, text_channels> bytes_of{};
        std::size_t block_length = 0; // of the last block, and the number behind it
        std::uint64_t block_end = 0;
        std::uint32_t departures = 0;
        std::uint64_t departed = 0; // when lines left the last time
        bool is_babbling = false;
    };
    static bool is_babble(const contents &now, const captured_line &line);
    void count(contents &now, const captured_line &line, bool comes);
    void note_size(const contents &now);
    void forget(contents &now, std::uint64_t up_to);

    bool open_files();
    bool take_from_files();
    bool write_all(const posix::descriptor &file, std::size_t at, const void *data,
                   std::size_t length);
    bool write_root();
    bool write_index();
    bool append(const std::vector<captured_line> &lines);

    const rec_domain domain_;
    os_guarded<contents> contents_{"TEXT_MUTEX"};
    std::atomic<std::uint32_t> size_{0};

    // The task's own: what lies in the files.
    posix::descriptor data_, index_;
    bool was_read_ = false;
    std::deque<text_block::entry> saved_;
    std::uint64_t saved_first_ = 0;
    std::uint32_t next_position_ = 0;
};
