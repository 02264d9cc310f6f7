// Reads a viewer's pictures from the image store, in the order in which he gets them.
#pragma once

#include "delivery/replay/replay.h"
#include "delivery/replay/request.h"
#include "runtime/release/release.h"
#include "store/search/search.h"

#include <atomic>
#include <memory>
#include <vector>

struct replay_picture {
    std::vector<std::uint8_t> record; // as it was stored, with its header
    replay_place place;
    // The viewer has seen it, or didn't ask for it: it is sent so that his decoder can begin, or so
    // that he sees where he stands.
    bool is_known = false;
};

// Each picture that is read gets a line in the log.
extern std::atomic<bool> replay_debug;

class replay_reader {
  public:
    // `from` is the last picture that the viewer got, if he did. The request must outlive this.
    replay_reader(const replay_request &wanted, const replay_place &from);

    // FS_READ_OK; FS_READ_END, behind which more may be recorded; FS_READ_LIMIT: nothing so far;
    // FS_READ_NOTHING: never.
    int read(replay_picture &into);

  private:
    using handle = std::unique_ptr<fs_read_control, released_by<fs_close_read>>;

    int camera_to_find() const; // 0: any
    bool place_at(std::uint32_t seconds);
    bool return_to(const replay_place &place);
    bool find_text();
    void find_lead();
    int fetch(int direction);
    bool is_wanted(const replay_place &place, bool &is_known);
    bool take_record(std::vector<std::uint8_t> &into) const;

    const replay_request &wanted_;
    rec_domain domain_; // of several cameras: the one that they are read from
    const handle ctl_;
    std::vector<std::uint8_t> buffer_;
    std::size_t length_ = 0; // of the record in the buffer
    bool has_begun_ = false; // the handle stands somewhere
    int direction_ = 1;
    bool takes_first_ = false; // the record on which the handle stands

    // Where the viewer's pictures begin, until they have been reached, and the cameras of which
    // earlier ones are needed.
    replay_place target_;
    bool includes_target_ = false;
    mask64 led_ = 0;
    mask64 has_key_ = 0; // cameras whose frames can be decoded from here on
};
