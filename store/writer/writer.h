// Recording into the store. A write control appends records to one partition file after the other,
// always over the oldest video that isn't protected.
//
// Writing a record copies it and returns: the drive is written, flushed and prepared by threads of
// the store. At a power cut less than a second is lost. Whoever must know that everything is stored
// calls fs_flush_write. One thread at a time uses a control; any thread may ask.
#pragma once

#include "store/realms/realms.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

struct fs_write_control;

// ---------------------------------------------------------------- writing

// With `open_ahead` the control is the domain's writer: it goes on behind the last recording and
// changes partitions by itself. This waits until the domain has partitions. Without, partitions are
// chosen by fs_open_next_reserved_partition and a full one ends the writing. Null: fs_last_error().
fs_write_control *fs_open_write(bool open_ahead, rec_domain domain);
// Everything is stored and the partition closed when this returns.
void fs_close_write(fs_write_control *wc);

// What the write calls answer. After FS_WRITE_FAILED the record isn't stored.
enum fs_write_result : int { FS_WRITTEN = 1, FS_WRITE_FAILED = -1, FS_PARTITION_FULL = -9 };

// A record is one piece of memory, which may be longer than the record: a pic_struct with comment
// text, picture and appended blocks; an aud_header with its audio; a layout_header with its layout
// (store/records).
int fs_write_pic(fs_write_control *wc, std::span<const std::uint8_t> picture);
int fs_write_audio(fs_write_control *wc, std::span<const std::uint8_t> audio);
int fs_write_layout(fs_write_control *wc, std::span<const std::uint8_t> layout);
// Stores the domain's captured text with the present partition, and goes on in the next one.
int fs_write_text(fs_write_control *wc);

// Goes on in the next partition, if there is one, when the present one holds anything. 0 once the
// one left is closed and stored, or -1.
int fs_move_to_next_write_partition(fs_write_control *wc);
// 0 when everything written so far survives a power cut.
int fs_flush_write(fs_write_control *wc);
int fs_checkpoint_write(fs_write_control *wc);

// ---------------------------------------------------------------- questions

// Bytes that the present partition has room for. `with_text` leaves room for the captured text.
std::uint32_t fs_write_space(fs_write_control *wc, bool with_text);
std::uint32_t fs_domain_write_space(rec_domain domain);

// Where a control, or a domain's writer, is: {-1, -1} for nowhere.
fs_partition_id fs_write_partition(fs_write_control *wc);
fs_partition_id fs_domain_write_partition(rec_domain domain);
int fs_domain_write_realm(int domain); // 1 is the secondary domain's, anything else the primary's
bool fs_is_write_partition(int realm, int file, rec_domain domain);
// Records are still added to the partition, or its end isn't on the drive yet.
bool fs_is_being_written(fs_partition_id partition);
// Path, realm and file that a control is filling; nonzero when there is none.
int fs_write_partition_info(fs_write_control *wc, std::string *path, int *realm, int *file);
// When the latest picture was taken that was written.
std::uint32_t fs_last_written_time();
// Records in the partitions that the domains are writing.
std::uint32_t record_index_count();
// Records in the first realm up to the partition that the primary domain is writing.
std::uint64_t fs_count_written_entries();

// ---------------------------------------------------------------- erasing

enum fs_erase_result : int { FS_ERASED = 0, FS_ERASE_PROTECTED = 1, FS_ERASE_FAILED = -1 };
// Forgets what a partition holds. `force` does it to a protected one, too. The partition that is
// being written is left alone.
int fs_erase_partition(fs_partition_id partition, bool force);
