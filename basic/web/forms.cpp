// The program's side: which connections wait for a page, and what they are told.
#include "basic/web/web.h"

#include "basic/devices/devices.h"
#include "basic/errors/errors.h"
#include "basic/lines/program.h"
#include "basic/lines/scan.h"
#include "basic/processes/process.h"
#include "basic/values/values.h"
#include "fs/posix/descriptor.h"
#include "platform/kernel/kernel.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <vector>

namespace {

enum class form_state { asked, open, closed };

struct form {
    int connection = 0;
    bas_element variable;
    int device = -1;
    form_state state = form_state::asked;
    std::int64_t since = 0; // of this state, on the kernel's clock
    bool continues = false; // a page that RESPOND named was sent
};
std::vector<form> forms;

// A pipe that others write lines to. What has no end counts as one once nothing more comes.
class request_pipe {
  public:
    explicit request_pipe(const char *path) : path_(path) {}

    void close() {
        pipe_.close();
        text_.clear();
    }

    std::vector<std::string> lines() {
        if (!pipe_) pipe_ = posix::descriptor(path_, posix::RDONLY);
        const std::size_t before = text_.size();
        std::array<char, 1025> part;
        int count = 0;
        while (pipe_ && text_.size() < most &&
               (count = posix::read(pipe_.fd(), part.data(), part.size())) > 0)
            text_.append(part.data(), static_cast<std::size_t>(count));
        if (before > 0 && text_.size() == before) text_ += '\n';
        std::vector<std::string> found;
        for (std::size_t end; (end = text_.find('\n')) != std::string::npos;
             text_.erase(0, end + 1))
            found.emplace_back(str_trim_right(std::string_view(text_).substr(0, end)));
        if (text_.size() >= most) text_.clear(); // no line
        return found;
    }

  private:
    static constexpr std::size_t most = 4096;
    const char *const path_;
    posix::descriptor pipe_;
    std::string text_;
};
request_pipe form_requests("/tool/pipe/frm_req");
request_pipe expression_requests("/tool/pipe/exp_req");
request_pipe continuations("/tool/pipe/respond");

void answer(const char *pipe, int connection, const std::string &text) {
    const std::string path = str_printf("/tool/pipe/%s%d", pipe, connection);
    const posix::descriptor out(path, posix::WRONLY);
    if (!out) {
        log_printf(LOG_DEBUG, "BAS_FORM: failed to open form pipe for writing\n");
        return;
    }
    posix::write(out.fd(), text.data(), text.size());
}

form *find(int connection) {
    const auto found = std::ranges::find(forms, connection, &form::connection);
    return found != forms.end() ? &*found : nullptr;
}

int connection_in(const std::string &path) {
    return std::atoi(path.substr(path.rfind('/') + 1).c_str());
}

// "X 7": what is asked for, and by whom.
struct request {
    std::string what;
    int connection = 0;
};
request read_request(const std::string &line) {
    const std::size_t blank = line.rfind(' ');
    if (blank == std::string::npos) return {line, 0};
    return {line.substr(0, blank), std::atoi(line.c_str() + blank + 1)};
}

// ---------------------------------------------------------------- requests

// As a whole word, also between quotes, where functions find it.
bool names_variable(std::string_view text, std::string_view variable) {
    for (std::size_t position = 0; position < text.size();) {
        const std::string word = var_scan_ident(text, position);
        if (word == variable) return true;
        if (word.empty()) ++position;
    }
    return false;
}

// Whether the program takes requests by this variable: it waits for it, or opens its page with it.
// By any other one a stranger could open the gate.
bool is_for_pages(std::string_view variable) {
    for (const bas_line_ref &line : lines_all()) {
        const std::string_view text = line->text;
        const std::string capitals = str_upper(text); // but x and X are two variables
        for (const std::string_view sign : {"VAREVENT", "VARWAIT", "/FORM/", "\\FORM\\"}) {
            const std::size_t found = capitals.find(sign);
            if (found == std::string::npos) continue;
            const std::size_t behind = found + sign.size();
            const std::size_t end = std::min(text.find(':', behind), text.size());
            if (names_variable(text.substr(behind, end - behind), variable)) return true;
        }
    }
    return false;
}

void bas_form(const std::string &line) {
    log_printf(LOG_DEBUG, "BAS_FORM: %s\n", line.c_str());
    const request asked = read_request(line);
    if (!is_for_pages(asked.what)) {
        log_printf(LOG_DEBUG, "BAS_FORM: the program waits for no requests by this variable\n");
        answer("frm", asked.connection, "-1\n");
        return;
    }
    const bas_variable_ref variable = var_known(asked.what);
    if (variable == nullptr || variable->type != '%' || !variable->is_scalar()) {
        log_printf(LOG_DEBUG, "BAS_FORM: variable must be an integer\n");
        answer("frm", asked.connection, "-1\n");
        return;
    }
    const bas_element element{variable, 0};
    if (std::ranges::find(forms, element, &form::variable) != forms.end()) {
        log_printf(LOG_DEBUG, "BAS_FORM: variable %s in use\n", asked.what.c_str());
        answer("frm", asked.connection, "-1\n");
        return;
    }
    forms.push_back(
        {.connection = asked.connection, .variable = element, .since = kernel::now_ms()});
    element.set(bas_value::of_integer(asked.connection));
}

// A stranger's expression, which must not disturb the program.
void form_expression_reply(const std::string &line) {
    const request asked = read_request(line);
    const std::string expression = http_url_decode(asked.what);
    log_printf(LOG_DEBUG, "BAS_FORM: var=<%s>, socket=%d\n", expression.c_str(), asked.connection);
    std::string value;
    if (stmt_lookup(expression) < 0) {
        try {
            value = bas_text(bas_exp_for_others(expression));
        } catch (const bas_fault &) {
            value.clear();
        }
    }
    std::ranges::replace(value, '\n', ' ');
    answer("exp", asked.connection, value + "\n");
}

// What a form is told, if its time has come.
const char *form_answer(const form &each, std::int64_t now) {
    constexpr std::int64_t patience_to_open = 30'000, patience_to_close = 120'000;
    if (each.state == form_state::closed) {
        log_printf(LOG_DEBUG, "BAS_FORM: form terminated\n");
        return "1\n";
    }
    if (each.state == form_state::asked && now - each.since > patience_to_open) {
        log_printf(LOG_DEBUG, "BAS_FORM: form timeout (not generated)\n");
        return "-1\n";
    }
    if (each.state == form_state::open && now - each.since > patience_to_close) {
        log_printf(LOG_DEBUG, "BAS_FORM: form timeout (open, not terminated)\n");
        return "-1\n";
    }
    return nullptr;
}

void form_check_timeouts() {
    const std::int64_t now = kernel::now_ms();
    std::erase_if(forms, [now](const form &each) {
        const char *const text = form_answer(each, now);
        if (text != nullptr) answer("frm", each.connection, text);
        return text != nullptr;
    });
}

} // namespace

void forms_look() {
    for (const std::string &line : form_requests.lines()) bas_form(line);
    for (const std::string &line : expression_requests.lines()) form_expression_reply(line);
    for (const std::string &line : continuations.lines()) {
        log_printf(LOG_DEBUG, "BAS_CMD: input from respond pipe (%s)\n", line.c_str());
        if (form *const sent = find(std::atoi(line.c_str()))) sent->continues = true;
    }
    form_check_timeouts();
}

void forms_end() {
    for (const std::string &line : form_requests.lines())
        answer("frm", read_request(line).connection, "-1\n");
    for (const std::string &line : expression_requests.lines())
        answer("exp", read_request(line).connection, "\n");
    for (const form &each : forms) answer("frm", each.connection, "-1\n");
    forms.clear();
    for (request_pipe *each : {&form_requests, &expression_requests, &continuations}) each->close();
}

// ---------------------------------------------------------------- devices

bool form_is_pending(const std::string &path) {
    return find(connection_in(path)) != nullptr;
}

void form_opened(const std::string &path, int device) {
    form *const opened = find(connection_in(path));
    if (opened == nullptr) return;
    opened->device = device;
    opened->state = form_state::open;
    opened->since = kernel::now_ms();
}

void form_terminate(const std::string &path) {
    if (form *const done = find(connection_in(path))) done->state = form_state::closed;
}

// RESPOND #1, "webpages/rest.htm": the page goes on with a file. What is printed then comes behind
// it.
bas_flow bas_respond(bas_statement_run &run) {
    const std::optional<int> number = bas_device_argument(run, "bas_respond");
    if (!number) bas_error(BAS_SYNTAX);
    const std::string page =
        bas_text_argument(run, "in bas_respond(): number where string was expected for filename");
    const auto found = std::ranges::find(forms, *number, &form::device);
    if (found == forms.end()) {
        const bas_device *const device = bas_device_find(*number);
        if (device == nullptr || !device->is_open())
            bas_error("in bas_respond(): Requested device number is not open.");
        var_set_int("DEVERR", *number); // the browser has waited for too long
        return bas_flow::next;
    }
    found->continues = false;
    const int connection = found->connection;
    answer("frm", connection, "2 " + page.substr(0, page.find_first_of("\r\n")) + "\n");
    bas_process_wait(run.process,
                     {.state = BAS_WAITS_RESPOND, .channel = connection, .is_over = [=] {
                          const form *const own = find(connection);
                          return own == nullptr || own->continues;
                      }});
    return bas_flow::next;
}
