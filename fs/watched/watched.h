// Reads a file or a device for somebody at a console. Some devices never end ("/tool/svars"), and
// reading others waits for whoever writes ("/tool/spipe/x"): a task of its own does that, while the
// console looks after its operator, who may type Ctrl-C or go.
//
// For the thread of a console.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>

struct os_task;

class watched_file {
  public:
    explicit watched_file(const std::string &path);
    // A read that still waits is given up.
    ~watched_file();
    watched_file(const watched_file &) = delete;
    watched_file &operator=(const watched_file &) = delete;

    // False when it can't be opened, with the reason in os_error().
    explicit operator bool() const { return task_ != nullptr; }

    // What comes next: the count, 0 at the end or when the operator wants no more, or -1 with the
    // reason in os_error(). What was printed before is shown while this waits.
    int read(char *buffer, std::size_t length);
    bool was_stopped() const { return was_stopped_; } // by the operator

  private:
    struct source;
    struct reader;
    static void read_task(std::intptr_t, void *argument);

    std::shared_ptr<source> from_;
    os_task *task_ = nullptr;
    bool was_stopped_ = false;
};

// As fs_read_text (fs/tree) reads it. None when it can't be read, or when the operator stopped it.
std::optional<std::string> watched_text(const std::string &path);
