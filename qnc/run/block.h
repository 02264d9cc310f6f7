// The memory of one run, in one block: an address is an offset in it. The interpreter uses this
// class itself, so that its own accesses are a comparison and a copy.
#pragma once

#include "qnc/errors/errors.h"
#include "qnc/run/memory.h"

#include <cstring>
#include <map>
#include <set>
#include <vector>

inline constexpr qnc_address data_begin = 0x1000;
inline constexpr std::size_t data_size = 0x20000;
inline constexpr qnc_address literals_begin = data_begin + data_size;
inline constexpr qnc_address settings_begin = 0x80000000;

class memory_block final : public qnc_memory {
  public:
    // `code` holds the script's literals: what stands at its offset n has the address
    // literals_begin + n.
    explicit memory_block(std::span<const std::uint8_t> code = {});
    ~memory_block() override;
    memory_block(const memory_block &) = delete;
    memory_block &operator=(const memory_block &) = delete;

    std::span<const std::uint8_t> read(qnc_address address, std::size_t length) const override;
    std::span<std::uint8_t> write(qnc_address address, std::size_t length) override;
    std::span<const std::uint8_t> view(qnc_address address, std::size_t length) const override;
    std::span<std::uint8_t> touch(qnc_address address, std::size_t length) override;
    qnc_address allocate(std::size_t size) override;
    void release(qnc_address address) override;
    void settle() override {
        if (!copies_.empty()) store_copies();
    }

    template <typename Value> Value load(qnc_address address) const {
        Value value;
        if (std::size_t{address} + sizeof value <= bytes_.size()) [[likely]]
            std::memcpy(&value, bytes_.data() + address, sizeof value);
        else
            load_setting(address, &value, sizeof value);
        return value;
    }

    template <typename Value> void store(qnc_address address, Value value) {
        if (address >= data_begin && std::size_t{address} + sizeof value <= bytes_.size())
            [[likely]]
            std::memcpy(bytes_.data() + address, &value, sizeof value);
        else
            store_setting(address, &value, sizeof value);
    }

    void copy(qnc_address to, qnc_address from, std::size_t length); // they may overlap
    void clear(qnc_address address, std::size_t length);

  private:
    struct extent {
        std::uint32_t size = 0;
        bool is_used = false;
    };
    using extents = std::map<qnc_address, extent>;

    // What one of the unit's functions sees of a setting.
    struct setting_copy {
        std::span<std::uint8_t> storage;
        std::vector<std::uint8_t> before, now;
    };

    bool grow(std::size_t size);
    extents::iterator make_free(extents::iterator place);
    std::span<std::uint8_t> copy_of_setting(qnc_address address, std::size_t length) const;
    void load_setting(qnc_address address, void *value, std::size_t size) const;
    void store_setting(qnc_address address, const void *value, std::size_t size);
    void store_copies();

    std::vector<std::uint8_t> bytes_;
    extents heap_;                                         // without gaps
    std::set<std::pair<std::uint32_t, qnc_address>> free_; // by size
    std::size_t heap_size_ = 0;
    mutable std::map<qnc_address, setting_copy> copies_;
};
