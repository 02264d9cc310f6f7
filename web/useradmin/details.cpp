// Lists of realms and users, as lines or as the script of a page.
#include "web/server/target.h"
#include "web/useradmin/internal.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cstdlib>
#include <vector>

namespace {

constexpr std::size_t longest_name = 32;

constexpr const char *realm_script = "realms = new realm_array()\n"
                                     "function realm(name, auth_type, connection_type, "
                                     "camera_protection )\n{\n"
                                     " this.name = name;\n"
                                     " this.auth_type = auth_type;\n"
                                     " this.connection_type = connection_type;\n"
                                     " this.camera_protection = camera_protection;\n"
                                     " return this;\n}\n"
                                     "function realm_array()\n{\n\tthis.length = 0;\n";
constexpr const char *user_script = "users = new user_array()\n"
                                    "function user(name, livecams, replaycams )\n{\n"
                                    " this.name = name;\n"
                                    " this.livecams = livecams;\n"
                                    " this.replaycams = replaycams;\n"
                                    " return this;\n}\n"
                                    "function user_array()\n{\n\tthis.length = 0;\n";

// A list's lines, each with what follows its number.
class listing {
  public:
    listing(const http_request &request, const char *kind, const char *script)
        : kind_(kind), is_script_(argument(request, "format") != "csv"),
          most_(std::atoi(argument(request, "listlength").c_str())),
          text_(is_script_ ? script : "") {}

    bool is_full() const { return most_ > 0 && count_ >= most_; }
    void add(const std::string &name, const std::string &details) {
        const std::string number = std::to_string(++count_);
        const std::string shown = name.substr(0, longest_name);
        if (is_script_)
            text_ += "\tthis[" + number + "] = new " + kind_ + "(" + script_text(shown) + "," +
                     details + ")\n";
        else
            text_ += number + "," + shown + "," + details + "\n";
    }
    void send(int socket, const std::string &format, const std::string &nobody) {
        if (count_ == 0) {
            count_ = -1;
            add("-", nobody);
        }
        if (is_script_)
            text_ += "\tthis.length = " + std::to_string(count_) + "\n\treturn this\n}\n";
        static_cast<void>(http_respond(socket, answer_type(format), text_));
    }

  private:
    std::string kind_;
    bool is_script_;
    int most_;
    int count_ = 0;
    std::string text_;
};

std::string mask_of(const std::string &list) {
    if (list_string_max(list) > 64)
        log_printf(LOG_DEBUG, "USERACC: WARNING, CGI requested bitmask format but user has camera "
                              "numbers above 64\n");
    return str_printf("%016llx", static_cast<unsigned long long>(list_string_to_mask64(list)));
}

} // namespace

void realmdetails_page(const http_request &request) {
    listing list(request, "realm", realm_script);
    {
        const accounts held;
        for (const auto &realm : held.realms()) {
            if (realm->auth == auth_type::none || realm->auth == auth_type::forbidden) continue;
            if (list.is_full()) break;
            list.add(realm->name, std::to_string(static_cast<int>(realm->auth)) + "," +
                                      std::to_string(realm->connection_type) + "," +
                                      std::to_string(realm->camera_protection));
        }
    }
    list.send(request.socket, argument(request, "format"), "0,0,0");
}

void userdetails_page(const http_request &request) {
    const std::string name = argument(request, "realm");
    const std::string format = argument(request, "format");
    std::vector<user_record> users;
    bool is_known = false;
    {
        const accounts held;
        const user_realm *realm = user_realm_find(held, name, false);
        is_known = realm != nullptr;
        if (is_known) users = realm->users;
    }
    if (!is_known) {
        log_printf(LOG_DEBUG, "USERACC: Realm unknown - >%s<\n", loggable(name).c_str());
        if (format != "csv") {
            static_cast<void>(
                send_message_page(request.socket, "User Details", false, "Invalid realm."));
            return;
        }
    }
    const bool as_range = argument(request, "rangeformat") == "range";
    const auto cameras = [&](const std::string &each) {
        if (as_range) return script_text(each);
        return format == "csv" ? mask_of(each) : script_text(mask_of(each));
    };
    listing list(request, "user", user_script);
    for (const user_record &user : users) {
        if (list.is_full()) break;
        list.add(user.name, cameras(user.live_cameras) + "," + cameras(user.replay_cameras));
    }
    list.send(request.socket, format, cameras("") + "," + cameras(""));
}
