#include "qnc/loader/loader.h"

#include "platform/kernel/kernel.h"
#include "qnc/library/connection.h"
#include "qnc/loader/internal.h"
#include "qnc/run/run.h"
#include "qnc/source/source.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/threads/threads.h"
#include "runtime/turn/turn.h"

#include <cstdio>
#include <map>
#include <mutex>
#include <utility>

namespace qnc {

namespace {

struct failure {
    qnc_fault fault;
    std::vector<std::string> files;
};

void flush_output() {
    if (std::FILE *const output = OS_THREAD_STDOUT_GET()) std::fflush(output);
}

void tell(const failure &failed) {
    const auto &[fault, files] = failed;
    // Whoever has stopped a script knows it, and nobody has to see to it.
    if (fault.number != QNC_INTERRUPTED) qnc_report(fault, files);
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    if (output == nullptr) return;
    const std::string file = fault.place.file < files.size() ? files[fault.place.file] : "";
    if (!fault.text.empty()) std::fprintf(output, "%s: ", fault.text.c_str());
    std::fprintf(output, "%s %s Line %d: \r\n", qnc_error_text(fault.number), file.c_str(),
                 fault.place.line);
}

std::shared_ptr<const qnc_program> make_program(const script &from,
                                                std::optional<failure> &failed) {
    auto made = std::make_shared<qnc_program>();
    try {
        made->files = {from.path};
        if (from.is_image)
            read_image(*made, from.text);
        else
            qnc_scan_script(*made, from.path, from.text);
    } catch (const qnc_fault &fault) {
        failed = {fault, made->files};
        return nullptr;
    }
    cache_write(cache_name(from.path), made);
    return made;
}

thread_local bool runs_script = false;

void run(const script &which, const std::vector<std::string> &arguments) {
    const bool ran_before = std::exchange(runs_script, true);
    std::optional<failure> failed;
    std::shared_ptr<const qnc_program> program = which.program;
    if (program == nullptr) {
        const program_turn turn;
        program = make_program(which, failed);
    }
    if (program != nullptr) {
        const qnc_outcome outcome = qnc_execute(*program, arguments, qnc_operator::has_stopped);
        if (outcome.fault) failed = {*outcome.fault, program->files};
    }
    runs_script = ran_before;
    if (failed) tell(*failed);
    flush_output();
}

// ---------------------------------------------------------------- in the background

using words = std::vector<std::string>;
struct {
    std::mutex lock;
    int all = 0;
    std::map<words, int> count; // of each script, with its arguments
} background;

// One of the places for background scripts. The last ones are for those that an alarm, a setting or
// an operator starts: a script that starts itself again and again doesn't take them. When one that
// hangs and is started anew with every alarm of its zone has, there are more for others.
class place {
  public:
    place(const std::string &path, const words &arguments) : own_{path} {
        constexpr int most = 64, most_by_scripts = 32, more_for_others = 16;
        own_.insert(own_.end(), arguments.begin(), arguments.end());
        const std::lock_guard hold(background.lock);
        const bool runs_already = background.count.contains(own_);
        const int limit = runs_script    ? most_by_scripts
                          : runs_already ? most
                                         : most + more_for_others;
        is_taken_ = background.all < limit;
        if (!is_taken_) return;
        ++background.all;
        ++background.count[own_];
    }
    ~place() {
        if (!is_taken_) return;
        const std::lock_guard hold(background.lock);
        --background.all;
        if (--background.count[own_] == 0) background.count.erase(own_);
    }
    place(place &&other) noexcept
        : own_(std::move(other.own_)), is_taken_(std::exchange(other.is_taken_, false)) {}
    place &operator=(place &&) = delete;
    explicit operator bool() const { return is_taken_; }

  private:
    words own_;
    bool is_taken_ = false;
};

struct background_run {
    place own;
    script which;
    std::vector<std::string> arguments;
};

void run_in_background(std::intptr_t, void *argument) {
    const std::unique_ptr<background_run> own(static_cast<background_run *>(argument));
    run(own->which, own->arguments);
}

// "QNC:startup"
std::string task_name(const std::string &path) {
    if (path.find('/') == std::string::npos) return "QNC";
    const std::string file = path.substr(path.rfind('/') + 1);
    return ("QNC:" + file.substr(0, file.find('.'))).substr(0, os_name_size - 1);
}

} // namespace

} // namespace qnc

int qnc_run(const std::string &path, const std::vector<std::string> &arguments) {
    log_printf(LOG_DEBUG, "QNCSTUB: qnc_run(%s)\n", path.c_str());
    const std::optional<qnc::script> found = qnc::find_script(path);
    if (!found) return -1;
    qnc::run(*found, arguments);
    return 0;
}

int qnc_exec_file(const std::string &path, const std::vector<std::string> &arguments,
                  std::size_t stack_size) {
    constexpr int priority = 10;
    qnc::place own(path, arguments);
    if (!own) {
        log_printf(LOG_ERROR, "QNCSTUB: %s isn't started, too many scripts are running\n",
                   path.c_str());
        // Scripts that start each other without end would leave nothing else in the log.
        if (qnc::runs_script) kernel::thread_sleep(1000);
        return -1;
    }
    std::optional<qnc::script> found = qnc::find_script(path);
    if (!found) {
        log_printf(LOG_DEBUG, "QNCSTUB: Failed to open source file %s\r\n", path.c_str());
        return -1;
    }
    std::unique_ptr<qnc::background_run> run(
        new qnc::background_run{std::move(own), std::move(*found), arguments});
    if (create_task(qnc::task_name(path).c_str(), qnc::run_in_background, 0, run.get(), stack_size,
                    priority) == nullptr)
        return -1;
    static_cast<void>(run.release()); // the task's own from now on
    return 0;
}
