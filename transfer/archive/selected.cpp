#include "transfer/archive/selected.h"

#include "pictures/images/images.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/protect/protect.h"
#include "store/records/records.h"
#include "store/search/search.h"
#include "store/writer/writer.h"

#include <vector>

namespace archives {

namespace {

class selection {
  public:
    selection(int &next, bool frees_files, const picture_selector::taker &take)
        : next_(next), frees_files_(frees_files), take_(take) {}

    bool add(const fs_record_info &info, std::span<const std::uint8_t> record) {
        if (control_ == nullptr && !open()) return false;
        int written = fs_write_pic(control_, record);
        if (written == FS_PARTITION_FULL) {
            if (!close() || !open()) return false;
            written = fs_write_pic(control_, record);
        }
        if (first_time_ == 0) first_time_ = info.seconds;
        if (written == FS_WRITTEN) return true;
        log_printf(LOG_ERROR, "DOWNLOAD: fs write pic status returned %d writing selected image\n",
                   written);
        return false;
    }

    // The file is whole, and goes where archives go.
    bool close() {
        if (control_ == nullptr) return true;
        const fs_partition_id id = fs_write_partition(control_);
        const bool is_stored = fs_flush_write(control_) == 0;
        fs_close_write(std::exchange(control_, nullptr));
        const partition_file file{.id = id,
                                  .start_time = std::exchange(first_time_, 0),
                                  .path = fs_partition_path(id),
                                  .is_made_up = true};
        if (!frees_files_) ++next_;
        return is_stored && take_(file);
    }

    ~selection() {
        if (control_ != nullptr) fs_close_write(control_);
    }

  private:
    bool open() {
        control_ = fs_open_write(false, REC_DOMAIN_PRIMARY);
        if (control_ != nullptr && fs_open_next_reserved_partition(&next_, control_) == 0)
            return true;
        log_printf(LOG_ERROR, "DOWNLOAD: no partition is kept free for selected pictures\n");
        if (control_ != nullptr) fs_close_write(std::exchange(control_, nullptr));
        return false;
    }

    int &next_;
    bool frees_files_;
    const picture_selector::taker &take_;
    fs_write_control *control_ = nullptr;
    std::uint32_t first_time_ = 0;
};

int add_record(void *context, const fs_record_info &info, std::span<std::uint8_t> record) {
    return static_cast<selection *>(context)->add(info, record) ? 0 : 1;
}

} // namespace

bool can_select_pictures() {
    return static_cast<bool>(fs_get_reserved_partition(0));
}

bool picture_selector::select(const archive_event &event, bool frees_files, const taker &take) {
    selection pictures(next_, frees_files, take);
    std::vector<std::uint8_t> buffer(pic_max_size() + pic_header_size);
    const int status = fs_find_selected_cams(event.start, event.end(), event.cameras, buffer,
                                             &pictures, add_record);
    return status == FS_READ_OK && pictures.close();
}

} // namespace archives
