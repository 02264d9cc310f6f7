// The modem's commands: "AT" and what follows in one line.
#pragma once

#include <string>
#include <string_view>

namespace modem {

struct settings {
    bool echoes = true;
    int answers_after = 0; // so many rings; 0: never by itself
};

struct order {
    enum { nothing, refuse, done, tell, dial, answer, hang_up } what = nothing;
    int number = 0;
    std::string text{};
};
order understand(std::string_view line, settings &settings);

} // namespace modem
