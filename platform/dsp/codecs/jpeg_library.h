// The JPEG library with its errors as values.
#pragma once

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

namespace dsp {

class jpeg_errors {
  public:
    jpeg_error_mgr *handlers() {
        jpeg_std_error(&base_);
        base_.error_exit = [](j_common_ptr info) { std::longjmp(of(info).place_, 1); };
        base_.output_message = [](j_common_ptr) {};
        base_.emit_message = [](j_common_ptr info, int level) {
            const int code = info->err->msg_code;
            if (level < 0 && (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE ||
                              code == JWRN_MUST_RESYNC || code == JWRN_JPEG_EOF))
                of(info).damaged_ = true;
        };
        return &base_;
    }

    // False when the library gave up in between. `work` owns nothing that a destructor frees.
    template <typename Work> bool guard(Work &&work) {
        damaged_ = false;
        if (setjmp(place_) != 0) return false;
        work();
        return true;
    }

    // Pixels are missing or guessed.
    bool damaged() const { return damaged_; }

  private:
    static jpeg_errors &of(j_common_ptr info) {
        return *reinterpret_cast<jpeg_errors *>(info->err); // its first member
    }

    jpeg_error_mgr base_;
    std::jmp_buf place_;
    bool damaged_ = false;
};

} // namespace dsp
