// Inside web/seclog: the file.
#pragma once

#include "fs/posix/descriptor.h"
#include "web/seclog/seclog.h"

#include <array>
#include <optional>
#include <string>

class seclog_ring {
  public:
    static constexpr int record_length = 128;

    // Takes up the file of that name, or makes a new one of so many bytes. False when there is no
    // room for it.
    bool open(const std::string &path, std::uint32_t bytes);
    bool is_open() const { return static_cast<bool>(file_); }
    void close() { file_.close(); }
    int records() const { return records_; }

    // These are false when the drive has gone; the file is closed then. Records are safe from a
    // power cut once `flush` has returned.
    bool append(std::uint32_t time, std::string_view text);
    bool replace(int place, std::uint32_t time, std::string_view text);
    bool flush();
    int newest() const { return next_ > 1 ? next_ - 1 : records_ - 1; }
    // `back` 1 is the newest, 0 the place of the next one. Nothing where no record is.
    std::optional<sec_log_record> read(int back);

  private:
    using record = std::array<char, record_length>;

    bool create(const std::string &path);
    bool take_up();
    int behind_newest();
    bool put_header();
    bool close_unless(bool is_done);
    bool get(int place, record &data);
    bool put(int place, std::uint32_t time, std::string_view text);
    int behind(int place) const { return place + 1 < records_ ? place + 1 : 1; }

    posix::descriptor file_;
    int records_ = 0;
    int next_ = 1; // 0 is the header
    std::uint32_t last_time_ = 0;
    bool is_flushed_ = true;
};
