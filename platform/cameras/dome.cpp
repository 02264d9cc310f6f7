/*
 * Plays cameras that turn and zoom on commands from a serial line. A dome picks its seven-byte
 * frames out of the line's bytes and keeps where a movement began, when and how fast; its place is
 * calculated only when somebody asks. A view in front of the real one asks once for each picture,
 * then shifts and enlarges the lines accordingly. The line's listener and the view share one dome,
 * whose lock guards its movement and presets, and each change goes to a file from which a later
 * dome goes on.
 */
#include "platform/cameras/dome.h"

#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <map>
#include <mutex>
#include <numeric>
#include <sstream>
#include <vector>

namespace cameras {

namespace {

// In pictures from where it looked first, to the right and down; the zoom as a power of two.
struct place {
    // Pan 0.25 is a quarter of a picture's width to the right; zoom 1 enlarges twice, zoom 3 eight
    // times.
    double pan = 0, tilt = 0, zoom = 0;
};

class dome {
  public:
    explicit dome(int camera)
        : address_(static_cast<std::uint8_t>(camera)),
          path_(machine::home() + "/dome" + std::to_string(camera)) {
        load();
    }

    void hear(std::span<const std::uint8_t> bytes) {
        for (const std::uint8_t byte : bytes) {
            // The last seven bytes slide through the frame, so after noise or a lost byte the next
            // whole frame is still found.
            std::copy(frame_.begin() + 1, frame_.end(), frame_.begin());
            frame_.back() = byte;
            // Adds the five bytes between the first and the last, modulo 256: FF 01 00 02 20 00 23
            // is valid, as 01 + 02 + 20 is 23 in hexadecimal.
            const auto sum = std::accumulate(frame_.begin() + 1, frame_.end() - 1, std::uint8_t{0});
            if (frame_[0] != 0xff || frame_[1] != address_ || frame_[6] != sum) continue;
            obey();
            // Cleared so that bytes of a frame already obeyed can't become part of another.
            frame_ = {};
        }
    }

    place where() {
        const std::lock_guard hold(lock_);
        return now();
    }

  private:
    enum command : std::uint8_t { store_preset = 3, clear_preset = 5, goto_preset = 7 };

    void obey() {
        const std::lock_guard hold(lock_);
        // Taken before anything changes, as it depends on the old speed.
        const place here = now();
        place speed{};
        const auto [sync, address, first, second, pan, tilt, sum] = frame_;
        // The lowest bit tells a preset command from a movement.
        if ((second & 1) == 0) {
            constexpr double full = 0x3f;
            constexpr double pictures_a_second = 0.5;
            const auto way = [second](int more, int less) {
                return ((second & more) != 0 ? 1 : 0) - ((second & less) != 0 ? 1 : 0);
            };
            // Pan byte 0x20 with the bit for right gives 0.5 * 32 / 63, about 0.25 pictures a
            // second. Without direction bits all speeds are 0, which stops the dome where it is.
            speed = {way(0x02, 0x04) * pictures_a_second * pan / full,
                     way(0x10, 0x08) * pictures_a_second * tilt / full, way(0x20, 0x40) * 1.0};
            // A repeated command would only start the same movement anew and write the file again.
            if (std::memcmp(&speed, &speed_, sizeof speed) == 0) return;
            turn(here, speed);
        } else if (second == goto_preset) {
            // For presets the tilt byte is the number. An unknown one leaves a running movement
            // alone.
            const auto found = presets_.find(tilt);
            if (found == presets_.end()) return;
            // Jumps there at once and stands still.
            turn(found->second, {});
        } else if (second == store_preset) {
            presets_[tilt] = here;
        } else if (second == clear_preset) {
            presets_.erase(tilt);
        } else {
            return;
        }
        store();
    }

    // Every change of course starts from a new place and time, since `now` knows only one speed
    // since `begin_ms_`. The caller holds the lock.
    void turn(const place &from, const place &speed) {
        begin_ = from;
        begin_ms_ = kernel::now_ms();
        speed_ = speed;
    }

    // What fills the picture moves at the same speed, however near it looks.
    place now() const {
        constexpr double nearest = 3;
        const double seconds = static_cast<double>(kernel::now_ms() - begin_ms_) / 1000;
        const double zoom = std::clamp(begin_.zoom + speed_.zoom * seconds, 0.0, nearest);
        const double enlarged = std::exp2(zoom);
        const auto round = [](double way) { return way - std::floor(way); };
        // Pan and tilt wrap around within 0 to 1: a quarter to the left of 0 is 0.75. At zoom 1,
        // one second at speed 0.5 moves by 0.25 only.
        return {round(begin_.pan + speed_.pan * seconds / enlarged),
                round(begin_.tilt + speed_.tilt * seconds / enlarged), zoom};
    }

    // Lines of what it does since when, and of each preset.
    void load() {
        // Runs in the constructor, before anybody else can have the dome, and so without the lock.
        // A missing file leaves it at rest in its first place.
        std::ifstream file(path_);
        std::string word;
        begin_ms_ = kernel::now_ms();
        for (std::string line; std::getline(file, line);) {
            std::istringstream words(line);
            place at;
            if (!(words >> word >> at.pan >> at.tilt >> at.zoom)) continue;
            std::int64_t since_ms = 0;
            if (word != "turns")
                presets_[std::atoi(word.c_str())] = at;
            else if (words >> speed_.pan >> speed_.tilt >> speed_.zoom >> since_ms) {
                begin_ = at;
                // The file holds wall time, because the kernel's clock can't be compared between
                // runs. Setting the start back by the time gone by lets a movement go on as if the
                // program had never stopped. A wall clock that was set back counts as no time.
                begin_ms_ -= std::max<std::int64_t>(kernel::wall_ms() - since_ms, 0);
            }
        }
    }

    void store() const {
        // Written beside the old file and renamed over it, so a reader finds either the old state
        // or the new one. The inner block closes the stream before the renaming.
        const std::string fresh = path_ + ".new";
        {
            std::ofstream file(fresh);
            file << "turns " << begin_.pan << ' ' << begin_.tilt << ' ' << begin_.zoom << ' '
                 << speed_.pan << ' ' << speed_.tilt << ' ' << speed_.zoom << ' '
                 << kernel::wall_ms() - (kernel::now_ms() - begin_ms_) << '\n';
            for (const auto &[number, at] : presets_)
                file << number << ' ' << at.pan << ' ' << at.tilt << ' ' << at.zoom << '\n';
        }
        std::rename(fresh.c_str(), path_.c_str());
    }

    const std::uint8_t address_;
    const std::string path_;
    std::array<std::uint8_t, 7> frame_{}; // the last bytes; the line's alone

    std::mutex lock_; // guards the rest
    place begin_, speed_;
    std::int64_t begin_ms_ = 0;
    std::map<int, place> presets_;
};

std::string line_of(int camera) {
    return machine::text("cameras.dome" + std::to_string(camera));
}

// The line and the camera have the same one.
std::shared_ptr<dome> dome_of(int camera) {
    static std::mutex lock;
    // Weak, so a dome lives only while a view or a listener holds it; after that, the next call
    // makes it again from its file. The home folder is part of the key, because the file lies
    // there.
    static std::map<std::string, std::weak_ptr<dome>> domes;
    const std::lock_guard hold(lock);
    std::weak_ptr<dome> &known = domes[machine::home() + std::to_string(camera)];
    std::shared_ptr<dome> found = known.lock();
    if (!found) known = found = std::make_shared<dome>(camera);
    return found;
}

// ---------------------------------------------------------------- what is seen

class turned_view : public view {
  public:
    turned_view(std::unique_ptr<view> seen, std::shared_ptr<dome> turner)
        : seen_(std::move(seen)), dome_(std::move(turner)) {}

    bool has_signal() override { return seen_->has_signal(); }

    bool look(frame_size size, std::int64_t ms) override {
        // Fixed once for the whole picture: if each line asked, a moving dome would tear it.
        at_ = dome_->where();
        size_ = size;
        is_home_ = at_.pan == 0 && at_.tilt == 0 && at_.zoom == 0;
        if (!is_home_) {
            line_.resize(std::size_t{2} * size.width);
            columns_.resize(size.width);
            // The columns are the same for every line, so they are worked out once here.
            for (unsigned x = 0; x < size.width; ++x) columns_[x] = source(x, size.width, at_.pan);
        }
        return seen_->look(size, ms);
    }

    void paint(unsigned line, std::span<std::byte> pixels) override {
        if (is_home_) return seen_->paint(line, pixels);
        // The hidden view paints a whole line into the buffer, since pixels may come from anywhere
        // in it.
        seen_->paint(source(line, size_.height, at_.tilt), line_);
        const std::size_t width = std::min<std::size_t>(columns_.size(), pixels.size() / 2);
        for (std::size_t x = 0; x + 1 < width; x += 2) {
            const std::size_t left = columns_[x];
            // For column 5 the pair begins at 4: brightness comes from byte 11, the colours from
            // bytes 8 and 10. Both output pixels take the colours of the left one's pair.
            const std::size_t pair = left & ~std::size_t{1}; // two pixels share their colour
            pixels[2 * x] = line_[2 * pair];
            pixels[2 * x + 1] = line_[2 * left + 1];
            pixels[2 * x + 2] = line_[2 * pair + 2];
            pixels[2 * x + 3] = line_[2 * columns_[x + 1] + 1];
        }
    }

  private:
    // Behind the edge it goes on at the other one.
    unsigned source(unsigned at, unsigned size, double shift) const {
        const double middle = size / 2.0;
        // Enlarges around the middle, then shifts. Of 640 columns at zoom 1, column 0 shows 160;
        // with a pan of 0.75 it would be 640, which wraps to 0.
        const double from = (at - middle) / std::exp2(at_.zoom) + middle + shift * size;
        const auto place = static_cast<std::int64_t>(std::floor(from)) % std::int64_t{size};
        return static_cast<unsigned>(place < 0 ? place + size : place);
    }

    std::unique_ptr<view> seen_;
    std::shared_ptr<dome> dome_;
    place at_;
    frame_size size_;
    bool is_home_ = true;
    std::vector<std::byte> line_;
    std::vector<unsigned> columns_;
};

} // namespace

std::unique_ptr<view> through_dome(int camera, std::unique_ptr<view> seen) {
    const std::string line = line_of(camera);
    // Without a dome the view is handed back as it is and costs nothing extra.
    if (line.empty() || line == "none") return seen;
    return std::make_unique<turned_view>(std::move(seen), dome_of(camera));
}

line_listener domes_on(const std::string &line) {
    constexpr int most_cameras = 4;
    std::vector<std::shared_ptr<dome>> there;
    // Several cameras may share a line: each dome hears all the bytes and obeys only its own
    // address.
    for (int camera = 1; camera <= most_cameras; ++camera)
        if (line_of(camera) == line) there.push_back(dome_of(camera));
    if (there.empty()) return {};
    // The copied pointers keep the domes alive for as long as the listener exists, even with no
    // view open.
    return [there](std::span<const std::uint8_t> bytes) {
        for (const auto &each : there) each->hear(bytes);
    };
}

} // namespace cameras
