// Pages that list captured text: which lines their arguments ask for, and whether the user may see
// them. The arguments are those of "display_text.cgi".
#pragma once

#include "alarms/text/text.h"
#include "runtime/timers/timers.h"
#include "web/http/http.h"
#include "web/realms/realms.h"

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

class text_listing : private text_visitor {
  public:
    // At most `most` lines; below 0: so many of the newest.
    text_listing(const http_request &request, int most);
    // Shows what was captured between two times. How many partitions were searched.
    int list(std::uint32_t from, std::uint32_t to);
    int count() const { return count_; } // of the lines shown, with the present one

  protected:
    // False when nobody reads it any more.
    virtual bool show(const captured_line &line) = 0;

  private:
    struct condition {
        std::string word;
        std::uint32_t comparison;
        double value;
        bool is_alternative; // to what stands before it
    };
    static std::vector<condition> asked_conditions(const http_request &request);
    bool meets_conditions(const std::string &line) const;
    mask64 channels() const;
    bool go_on() override;
    bool found(const captured_line &line) override;
    bool take(const captured_line &line);

    const http_request &request_;
    const realm_visit visit_;
    const std::vector<condition> conditions_;
    const int most_;
    int count_ = 0;
    bool is_gone_ = false;
    std::uint32_t looked_ = timer_get_ticks();
    std::uint32_t sent_ = timer_get_ticks();
    mask64 channels_ = channels(); // they may change during a long search
    std::deque<captured_line> newest_;
};
