// Long names: their pieces stand in front of the file's own entry, the last one first, and must fit
// each other and the entry. What doesn't is deleted, so that no other system trips over it.
#include "fs/chkdsk/check.h"

#include <string>

namespace chkdsk {

namespace {

using fat::directory;
using fat::slot;

// Goes through a directory's slots once, in order, and collects the pieces of a long name until
// the entry they belong to turns up. look_at_piece checks each piece against the one before it,
// and look_at_own checks the finished name against the short name's checksum. Whatever breaks the
// sequence makes drop delete the pieces collected so far. Short names are corrected last, so that
// the checksum is still compared with the name it was made from.
constexpr std::string_view not_in_short_names = ",;=+[]*?<>|\":/\\";

// While pieces_ is above 0, the name being collected occupies the slots from first_ to first_ +
// pieces_ - 1 without a gap.
class name_check {
  public:
    name_check(check &run, directory &scanned) : run_(run), scanned_(scanned) {}

    int look_at_all(bool is_root) {
        std::uint32_t number = 0;
        for (; number < scanned_.slots() && !scanned_.at(number).is_end(); ++number) {
            const slot here = scanned_.at(number);
            if (here.is_deleted()) {
                drop("Incomplete long file name, deleting partial entries for '%s'\r\n");
            } else if (here.is_long_name()) {
                look_at_piece(number);
            } else {
                look_at_own(number, is_root);
            }
        }
        // Pieces at the very end have no entry behind them that could claim them.
        drop("Incomplete long file name, deleting partial entries for '%s'\r\n");
        return status_;
    }

  private:
    void store(std::uint32_t number) {
        if (scanned_.store(number) < 0) status_ = CHKDSK_SCAN_FAILED;
    }
    void erase(std::uint32_t number) {
        scanned_.at(number).mark_deleted();
        store(number);
    }

    // Deletes the pieces collected so far.
    void drop(const char *message) {
        // Called on mere suspicion, so having nothing collected is normal and stays silent.
        if (pieces_ == 0) return;
        run_.say(message, name_.c_str());
        for (; pieces_ > 0; --pieces_) erase(first_++);
        name_.clear();
    }
    void begin(std::uint32_t number, slot piece) {
        first_ = number;
        pieces_ = 0;
        name_.clear();
        sum_ = piece.checksum();
    }

    // The ordinal carries a flag beside the number: 0x43 is piece 3 and the last of its name.
    static unsigned sequence_of(slot piece) {
        return piece.ordinal() & static_cast<unsigned>(~fat::last_piece);
    }
    static std::string text_of(slot piece) {
        std::string text;
        fat::read_piece(piece, text);
        return text;
    }

    void look_at_piece(std::uint32_t number) {
        // 20 pieces of 13 characters cover the longest name of 255.
        constexpr unsigned most_pieces = 20;
        const slot piece = scanned_.at(number);
        const unsigned sequence = sequence_of(piece);
        const std::string text = text_of(piece);
        if (sequence == 0 || sequence > most_pieces) {
            run_.say("Invalid entry for long file name '%s', ID = 0x%X, deleting entry\r\n",
                     text.c_str(), piece.ordinal());
            drop(" - also deleting incomplete entries for long file name '%s'\r\n");
            return erase(number);
        }
        const bool starts = (piece.ordinal() & fat::last_piece) != 0;
        // After the drop pieces_ is 0, so this piece goes on below as the beginning of a new name.
        if (starts && pieces_ > 0) {
            drop("LFN restart, deleting partial entries for '%s'\r\n");
            run_.say(" - name restarts with '%s'\r\n", text.c_str());
        }
        // Numbers must fall by one and the checksum must stay the same. Once piece 1 has been
        // taken next_ is 0, which no further piece can match.
        if (pieces_ > 0 && (sequence != next_ || piece.checksum() != sum_)) {
            drop("Invalid segment in LFN, deleting partial entries for '%s'\r\n");
            return erase(number);
        }
        if (pieces_ == 0) begin(number, piece);
        // begin() leaves pieces_ at 0, so this still means the first piece.
        if (pieces_ == 0 && !starts) {
            run_.say("LFNSTART flag bit not set for first LFN segment '%s', ID = 0x%X, correcting "
                     "entry\r\n",
                     text.c_str(), piece.ordinal());
            *piece.bytes() |= fat::last_piece;
            store(number);
        }
        ++pieces_;
        // For the pieces 0x43, 2 and 1 this becomes 2, 1 and 0, and 0 says that the name is
        // complete.
        next_ = sequence - 1;
        // The end of the name comes first, so each further piece goes in front.
        name_.insert(0, text);
        correct_reserved(number, piece);
    }

    // In a piece, the type byte at 12 and the start cluster at 26 have to be 0.
    void correct_reserved(std::uint32_t number, slot piece) {
        std::uint8_t *const type = piece.bytes() + 12;
        if (*type == 0 && bytes::load_le16(piece.bytes() + 26) == 0) return;
        run_.say("Errors in LFN check/reserved bytes for '%s', correcting entries\r\n",
                 name_.c_str());
        *type = 0;
        bytes::store_le16(piece.bytes() + 26, 0);
        store(number);
    }

    void look_at_own(std::uint32_t number, bool is_root) {
        const slot own = scanned_.at(number);
        if (pieces_ > 0 && next_ != 0) {
            drop("Incomplete entries for long file name '%s', deleting entries\r\n");
        } else if (pieces_ > 0 && sum_ != fat::checksum(own.name())) {
            run_.say("Incorrect long file name '%s' for short name '%s', deleting LFN entries\r\n",
                     name_.c_str(), fat::shown(own.name()).c_str());
            // Leaves pieces_ at 0, so correct_short_name finds no pieces to update.
            for (; pieces_ > 0; --pieces_) erase(first_++);
        }
        if (own.is_dots()) {
            if (is_root) {
                run_.say("Entry for '%8.8s' found in root directory, deleting entry\r\n",
                         own.name().data());
                erase(number);
            }
        } else if (!own.is_label()) {
            correct_short_name(number);
        }
        pieces_ = 0;
        name_.clear();
    }

    void correct_short_name(std::uint32_t number) {
        const slot own = scanned_.at(number);
        const fat::short_name before = own.name();
        fat::short_name name = before;
        for (char &c : name) {
            // 0x05 is allowed because it stands for a first character of 0xE5, which would
            // otherwise mark the entry as deleted.
            const bool is_control = static_cast<unsigned char>(c) < ' ' && c != 0x05;
            if (is_control || not_in_short_names.find(c) != not_in_short_names.npos) c = '_';
        }
        if (name == before) return;
        run_.say("Invalid short file name '%-8.8s.%-3.3s', corrected to '%s'\r\n", before.data(),
                 before.data() + 8, fat::shown(name).c_str());
        own.set_name(name);
        store(number);
        // The long name goes on belonging to it.
        for (std::uint32_t piece = first_; piece < first_ + pieces_; ++piece) {
            // Byte 13 is the checksum. With the old one left in place, the next check would delete
            // the long name as not matching.
            scanned_.at(piece).bytes()[13] = fat::checksum(name);
            store(piece);
        }
    }

    check &run_;
    directory &scanned_;
    // Keeps a failed store until the end, as the remaining slots are still looked at.
    int status_ = 0;

    // The long name that is being collected.
    std::uint32_t first_ = 0;
    std::uint32_t pieces_ = 0;
    unsigned next_ = 0;
    std::uint8_t sum_ = 0;
    std::string name_;
};

} // namespace

// A fresh name_check for each directory, so no pieces carry over from one to the next.
int check_names(check &run, directory &scanned, bool is_root) {
    return name_check(run, scanned).look_at_all(is_root);
}

} // namespace chkdsk
