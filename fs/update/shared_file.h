// Inside fs/update: what everybody who has one file open shares.
#pragma once

#include "fs/update/trailer.h"
#include "runtime/sync/sync.h"

#include <cstdint>
#include <memory>
#include <string>

struct shared_file {
    std::string path;
    std::string companion; // the path with "_upd" behind it

    os_sem writer; // one at a time, from open to close; taken before `contents`

    // Held while the file or its state is looked at, and while new contents are copied over it:
    // readers wait for that.
    os_mutex contents{"UPD_CONTENTS"};
    bool is_being_written = false; // the companion holds unfinished data, and the file is whole
    unsigned generation = 0;       // goes up with every copy

    explicit shared_file(const char *real_path);
};

// The same object for everybody who has the path, however it is written, at the same time. Null for
// a path that isn't one.
std::shared_ptr<shared_file> share_file(const char *path);

// The place of the file's only writer.
class writer_turn {
  public:
    writer_turn() = default;
    ~writer_turn();
    writer_turn(const writer_turn &) = delete;
    writer_turn &operator=(const writer_turn &) = delete;

    // Waits for the writer before; -OS_ESHARING when that one never closes.
    int take(std::shared_ptr<shared_file> file);

  private:
    std::shared_ptr<shared_file> file_;
};

// Both with `contents` held. 0 or minus an error number; a companion keeps its seal, and the next
// one to look at the file tries again, until it was copied.

// Copies a sealed companion over its file. Only a power cut or a failing drive leaves one.
int recover(const shared_file &file);
int apply_companion(const shared_file &file, int companion, const update_trailer &trailer,
                    std::uint32_t mode);
