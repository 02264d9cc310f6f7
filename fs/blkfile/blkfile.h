// A file of 512-byte blocks whose changes survive a power cut together, or not at all: a flush
// stores them in a journal beside the file ("NAME_JNL") and then puts them into place. The next
// opening ends what was interrupted. docs/formats/block-journal.md describes the journal.
//
// For threads, one at a time. Errors are minus an error number. After a flush that failed the file
// has to be opened again: that shows what is stored.
#pragma once

#include "fs/blkfile/journal.h"
#include "fs/posix/descriptor.h"

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>

class blkfile {
  public:
    // A file that is missing is made of so many blocks of zeros. Null with the reason in `status`.
    static std::unique_ptr<blkfile> open(const std::string &path, std::uint32_t blocks,
                                         bool *is_new, int *status);
    ~blkfile();
    blkfile(const blkfile &) = delete;
    blkfile &operator=(const blkfile &) = delete;

    std::uint32_t blocks() const { return blocks_; }
    // False once the drive has gone, or a flush has failed.
    bool is_alive() const;

    // A block as it will be after the next flush, until the next call. Null when the drive can't
    // read it.
    const file_block *read(std::uint32_t number);
    // The same, to be changed. Nothing reaches the drive before the flush.
    file_block *change(std::uint32_t number);
    // 0 once all changes survive a power cut.
    [[nodiscard]] int flush();
    // More blocks, of zeros. They survive a power cut once this has returned.
    [[nodiscard]] int grow(std::uint32_t blocks);

  private:
    blkfile() = default;
    struct cached {
        file_block data;
        bool is_changed = false;
    };
    cached *find(std::uint32_t number);
    int read_blocks(std::uint32_t first, std::uint32_t count);
    int finish_interrupted(bool is_new);
    bool owns(std::span<const block_journal::written_block> written, std::uint32_t first_sum);
    int put_in_place(std::span<const block_change> changes);
    int begin_journal();

    posix::descriptor file_;
    block_journal journal_;
    std::uint32_t blocks_ = 0;
    std::unordered_map<std::uint32_t, cached> cache_;
    bool has_changes_ = false;
    bool has_failed_ = false;
};
