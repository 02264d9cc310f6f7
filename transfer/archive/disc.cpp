// A disc as the place that archives go to: it is laid out first, and burnt when all of it is known.
#include "transfer/archive/disc.h"

#include "fs/cdrw/cdrw.h"
#include "fs/isoimage/isoimage.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/release/release.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "transfer/archive/manager.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/target.h"

#include <algorithm>
#include <memory>
#include <set>

namespace archives {

namespace {

using writer = std::unique_ptr<dte, released_by<cdrw_close>>;

writer open_writer() {
    const std::string drive = text_of(settings.disc_drive);
    writer found(cdrw_open(drive));
    if (found == nullptr) log_printf(LOG_ERROR, "DOWNLOAD: Invalid CD drive %s\n", drive.c_str());
    return found;
}

// What is being burnt, for those who ask how far it is.
struct burn {
    // Borrowed from the disc object, which clears it before the image ends. Null means that
    // nothing is burnt or compared, and disc_percent() then answers 0.
    const iso_image *image = nullptr;
    std::uint32_t size = 0; // KiB
    bool is_verified = false;
};
os_guarded<burn> &present() {
    static os_guarded<burn> the_burn("archive_burn");
    return the_burn;
}

// Calls come in this order: open(), then put() for the files, then finish(), where the disc itself
// gets written. put(), can_hold() and finish() use image_ unchecked, so they need an open() that
// returned true.
class disc : public archive_target {
  public:
    explicit disc(std::uint32_t options)
        : options_(options), drive_(text_of(settings.disc_drive)) {}
    ~disc() override;

    bool open();

    std::string name() const override { return drive_; }
    std::string identity() const override { return "disc"; }
    std::string log_header() const override { return "CD Archive, " + drive_ + "\r\n"; }

    put_result put(const std::string &local, const std::string &place) override;
    // The disc holds nothing before the burn, so this goes by what put() took: unknown_size for a
    // place in the layout, -1 for others.
    std::int64_t size_of(const std::string &place) override {
        return places_.contains(place) ? unknown_size : -1;
    }
    void remove(const std::string &) override {} // what can't be there isn't marked

    bool can_hold(std::uint64_t bytes) const override;
    bool is_burnt_later() const override { return true; }
    result finish() override;

  private:
    std::uint32_t options_;
    std::string drive_;
    std::string folder_ = own_folder(); // also when the unit gets another name meanwhile
    writer writer_;
    iso_image *image_ = nullptr;
    std::set<std::string> places_;
};

// The lock comes last, once the image exists. The destructor goes by image_ to tell whether there
// is something to undo, so a failure on the way must leave it null.
bool disc::open() {
    writer_ = open_writer();
    if (writer_ == nullptr) return false;
    constexpr int patience = 30;
    const disc_state state = look_at_disc(patience);
    // All three are needed: a disc that is loaded and writable but already used gives 3 & 7 = 3,
    // which isn't 7, and is refused.
    constexpr std::uint32_t usable = DISC_LOADED | DISC_WRITABLE | DISC_BLANK;
    if ((state.flags & usable) != usable) {
        log_printf(LOG_ERROR, "DOWNLOAD: Not Connected\n");
        return false;
    }
    log_printf(LOG_DEBUG, "DOWNLOAD: Connected - blank media is %u KB\n", state.capacity);
    const std::string volume = str_printf("%.24s(%.8d)", own_folder().c_str(), random15());
    image_ = iso_image_start(volume, state.capacity, "/datadrive");
    if (image_ == nullptr) return false;
    cdrw_lock(writer_.get(), true);
    return true;
}

// The shared pointer goes first and iso_image_end last: disc_percent() uses the image under the
// same lock and must not meet one that has ended. The writer closes after this body, when the
// members are destroyed.
disc::~disc() {
    if (image_ == nullptr) return;
    present().lock()->image = nullptr;
    cdrw_lock(writer_.get(), false);
    // A blank one stays for the next events.
    if ((options_ & OPTION_EJECT) != 0 && !places_.empty()) cdrw_eject(writer_.get());
    iso_image_end(image_);
}

// The viewer application begins at the disc's root, where people look for it.
put_result disc::put(const std::string &local, const std::string &place) {
    const std::string events =
        path_fix_slashes(text_of(settings.disc_directory)) + "/" + folder_ + "/";
    const std::string to = place.starts_with(viewer_folder) ? place.substr(viewer_folder.size())
                                                            : "/" + events + place;
    const bool is_partition = path_get_extension(local) == "PAR";
    const int status = iso_image_add_file(image_, local, to, is_partition ? ISO_KEEP : ISO_COPY);
    if (status == ISO_OK) {
        places_.insert(place);
        return put_result::done;
    }
    log_printf(LOG_ERROR, "DOWNLOAD: CD %d error adding file %s (%s)\n", status, local.c_str(),
               iso_strerror(status));
    return put_result::failed;
}

// Compared in KiB: 10 MiB need 10240 + 64 = 10304 free. The division drops up to 1023 bytes, which
// the room for logs makes up for. An image that can't tell its room counts as full.
bool disc::can_hold(std::uint64_t bytes) const {
    constexpr std::uint64_t for_logs = 64; // KiB
    iso_image_info info;
    return iso_image_get_info(image_, &info) == ISO_OK && bytes / 1024 + for_logs <= info.free;
}

// The image and its size are published before the phase is told, so that a page asking at once
// gets this burn's progress. A failed comparison has a result of its own, as the disc is written
// by then.
result disc::finish() {
    iso_image_info info;
    iso_image_get_info(image_, &info);
    *present().lock() = {image_, info.used, false};
    tell_phase(PHASE_BURN);
    if (const int status = iso_image_burn(image_, drive_); status != ISO_OK) {
        log_printf(LOG_ERROR, "DOWNLOAD: End of iso burn, error - status %d (%s)\n", status,
                   iso_strerror(status));
        return RUN_NOT_BURNT;
    }
    if ((options_ & OPTION_VERIFY) == 0) return RUN_DONE;
    present().lock()->is_verified = true;
    tell_phase(PHASE_VERIFY);
    const int status = iso_image_verify(image_, drive_);
    if (status == ISO_OK) return RUN_DONE;
    log_printf(LOG_ERROR, "DOWNLOAD: Error %d verifying (%s)\n", status, iso_strerror(status));
    return RUN_NOT_VERIFIED;
}

} // namespace

// A failure returns the state without flags or capacity, which open() takes for no usable disc.
// With patience 0 the drive is asked once, with 30 at most 31 times, a second apart.
disc_state look_at_disc(int patience) {
    disc_state state;
    const writer drive = open_writer();
    cd_media_info media;
    if (drive == nullptr) return state;
    int status = cdrw_get_media_info(drive.get(), &media);
    for (; patience > 0 && (status == CD_GETTING_READY || status == CD_NOW_LOADED); --patience) {
        OS_SLEEP(os_ticks_per_second());
        status = cdrw_get_media_info(drive.get(), &media);
    }
    if (status != CD_OK) {
        log_printf(LOG_ERROR, "DOWNLOAD: Check media error %d\n", status);
        return state;
    }
    if (media.loaded) state.flags |= DISC_LOADED;
    if (media.writable) state.flags |= DISC_WRITABLE;
    if (media.blank) state.flags |= DISC_BLANK;
    if (media.is_dvd) state.flags |= DISC_IS_DVD;
    // Widened before the product: 2,295,104 blocks of 2048 bytes are 4,700,372,992 bytes, more
    // than 32 bits hold, but as KiB just 4,590,208.
    state.capacity =
        static_cast<std::uint32_t>(std::uint64_t{media.blocks} * media.block_size / 1024);
    return state;
}

// The lock is held over the progress call, so the destructor can't end the image meanwhile.
// 350,000 done out of 700,000 gives 50; a negative count is taken as 0, and a size of 0 is caught
// before the division.
std::uint32_t disc_percent() {
    const auto now = present().lock();
    std::int32_t done = 0;
    if (now->image == nullptr || now->size == 0) return 0;
    if (now->is_verified)
        iso_image_verify_progress(now->image, &done);
    else
        iso_image_burn_progress(now->image, &done);
    return static_cast<std::uint32_t>(std::max<std::int64_t>(done, 0) * 100 / now->size);
}

bool eject_disc() {
    const writer drive = open_writer();
    const int status = drive == nullptr ? CD_ERROR : cdrw_eject(drive.get());
    log_printf(LOG_DEBUG, "DOWNLOAD: Ejected - status %d\n", status);
    return status == CD_OK;
}

// Whatever made open() fail, the caller gets RUN_NO_DRIVE; on success why stays untouched.
std::unique_ptr<archive_target> open_disc(std::uint32_t options, result *why) {
    auto made = std::make_unique<disc>(options);
    if (made->open()) return made;
    *why = RUN_NO_DRIVE;
    return nullptr;
}

} // namespace archives
