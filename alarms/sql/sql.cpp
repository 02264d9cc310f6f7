/*
 * Runs SQL texts on databases in one folder, either for the page, which writes the rows to a
 * socket as plain text, or for services through sqlite_local_query(), which pass their own row
 * handler. Both take the single turn, check the file name and hand a query to run(), which opens a
 * connection, restricts it, executes the text and closes it again. Nothing is kept open between
 * queries. sqlite_query_init() has to come first: without it no turn can be had, and both ways
 * refuse.
 */
#include "alarms/sql/sql.h"

#include "alarms/sql/vfs.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/forms/forms.h"
#include "web/http/http.h"
#include "web/server/target.h"

#include <functional>
#include <memory>

#include <sqlite3.h>

namespace sql {

namespace {

os_sem turn;
bool is_started = false;

// Holds the turn as long as it lives. It doesn't wait: a second query is refused at once rather
// than queued. It can't be copied, as two owners would give the turn back twice.
class query_turn {
  public:
    // is_started is tested first, because the semaphore doesn't exist before sqlite_query_init()
    // has created it.
    query_turn() : has_it_(is_started && os_sem_trywait(&turn) == 0) {}
    ~query_turn() {
        if (has_it_) os_sem_post(&turn);
    }
    query_turn(const query_turn &) = delete;
    query_turn &operator=(const query_turn &) = delete;
    explicit operator bool() const { return has_it_; }

  private:
    bool has_it_;
};

// The folder for what doesn't fit the memory, with a file that says where it is.
bool make_folders() {
    // Needs no lock, since run() is called only with the turn held. The file is looked for each
    // time, so the folders come back after delete_databases() has removed them.
    static bool are_made = false;
    const std::string path = folder() + "tmp/null.dat";
    if (!are_made || fs_is_missing(path.c_str()))
        are_made = fs_mkdir_parents(path.c_str()) == 0 && fs_store_text(path, path) == 0;
    return are_made;
}

struct connection_end {
    void operator()(sqlite3 *connection) const { sqlite3_close(connection); }
};
using connection = std::unique_ptr<sqlite3, connection_end>;

// With a write-ahead log nobody could open the database the next time.
int check_action(void *, int action, const char *name, const char *value, const char *,
                 const char *) {
    const bool is_for_good = action == SQLITE_PRAGMA && value != nullptr &&
                             str_lower_copy(name) == "journal_mode" &&
                             str_lower_copy(value) == "wal";
    return is_for_good ? SQLITE_DENY : SQLITE_OK;
}

// A query is somebody else's text: it gets no way out of its files, and no more than its share.
// Texts are compared in one go, which nothing ends: their lengths keep that short.
void restrict(sqlite3 *opened) {
    // These settings belong to the connection, so they are made anew for each query, before any of
    // its text is executed.
    sqlite3_db_config(opened, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr);
    sqlite3_db_config(opened, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 0, nullptr);
    sqlite3_db_config(opened, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
    sqlite3_set_authorizer(opened, check_action, nullptr);
    sqlite3_limit(opened, SQLITE_LIMIT_LENGTH, 1 << 20);
    sqlite3_limit(opened, SQLITE_LIMIT_LIKE_PATTERN_LENGTH, 1000);
    sqlite3_limit(opened, SQLITE_LIMIT_EXPR_DEPTH, 200);
    sqlite3_limit(opened, SQLITE_LIMIT_COMPOUND_SELECT, 100);
}

// The handler and is_over share one argument. Without is_over the query may run as long as it
// likes.
struct query {
    std::string database, text;
    sql_row_handler handler;
    void *argument;
    int (*is_over)(void *argument); // asked now and then
};

// Empty when it succeeded, else why it didn't.
std::string run(const query &wanted) {
    if (!make_folders()) return "the application drive can't be written";
    sqlite3 *opened = nullptr;
    const int status = sqlite3_open(wanted.database.c_str(), &opened);
    // Owned before the status is looked at: SQLite mostly gives a connection even when opening
    // fails, which holds the message and has to be closed.
    const connection database(opened);
    if (status != SQLITE_OK) {
        const std::string why = sqlite3_errmsg(opened);
        log_printf(LOG_DEBUG, "SQLITE_CGI: Can't open database: %s\n", why.c_str());
        return "Can't open database: " + why;
    }
    restrict(opened);
    // A query can work for long without yielding a row, when take_row() has no chance to end it.
    // So is_over is asked about every 100,000 steps of SQLite's machine, and nonzero ends the
    // query.
    constexpr int steps = 100'000;
    if (wanted.is_over != nullptr)
        sqlite3_progress_handler(opened, steps, wanted.is_over, wanted.argument);
    char *message = nullptr;
    // A query that runs through but leaves its transaction open counts as failed, too, because
    // closing the connection rolls its changes back.
    std::string error;
    if (sqlite3_exec(opened, wanted.text.c_str(), wanted.handler, wanted.argument, &message) !=
        SQLITE_OK)
        error = message != nullptr ? message : sqlite3_errmsg(opened);
    else if (sqlite3_get_autocommit(opened) == 0)
        error = "the transaction wasn't committed";
    sqlite3_free(message);
    if (!error.empty()) log_printf(LOG_DEBUG, "SQLITE_CGI: SQL error: %s\n", error.c_str());
    return error;
}

// ---------------------------------------------------------------- the page

// The beginning of an answer waits: most failures show before there is much of it.
class answer {
  public:
    explicit answer(int socket) : socket_(socket) {}

    static int take_row(void *argument, int columns, char **values, char **names) {
        // A row with id 5 and no name becomes " id = 5", " name = NULL" and an empty line. Text is
        // gathered up to 64 KiB before it is sent; when sending fails, the 1 returned makes SQLite
        // end the query.
        answer &own = *static_cast<answer *>(argument);
        for (int i = 0; i < columns; ++i)
            own.text_ +=
                str_printf(" %s = %s\n", names[i], values[i] != nullptr ? values[i] : "NULL");
        own.text_ += "\n";
        return own.text_.size() < piece || own.send() ? 0 : 1;
    }
    static int has_left(void *argument) {
        const answer &own = *static_cast<answer *>(argument);
        // Measured from the last piece sent, not from the beginning of the query, so a long answer
        // that keeps moving isn't cut off for its length.
        return sock_has_left(own.socket_, timer_ticks_since(own.sent_)) ? 1 : 0;
    }

    void finish(const std::string &error) {
        // Before anything is sent the failure can still be the status of the answer. After that
        // the header is gone, and the error can only follow the rows as text.
        if (!error.empty() && !has_begun_) {
            http_send_header(socket_, {.status = HTTP_BAD_REQUEST,
                                       .content_type = http_text_type("text/plain")});
            http_put_line(socket_, "SQL error: " + error + "\n");
            return;
        }
        if (!error.empty()) text_ += "SQL error: " + error + "\n";
        send();
    }

  private:
    static constexpr std::size_t piece = 64 * 1024;

    bool send() {
        // The exchange lets the header go out once, with the first piece, or from finish() when
        // the result is short or empty.
        if (!std::exchange(has_begun_, true) &&
            http_send_header(socket_, {.content_type = http_text_type("text/plain")}) < 0)
            return false;
        const bool is_sent = text_.empty() || http_put_line(socket_, text_) == 0;
        text_.clear();
        sent_ = timer_get_ticks();
        return is_sent;
    }

    int socket_;
    std::string text_;
    bool has_begun_ = false;
    std::uint32_t sent_ = timer_get_ticks();
};

void page(const http_request &request) {
    const std::string &database = request.value("database");
    const std::string &text = request.value("query");
    // Kept until the answer is finished, so a slow reader holds up other queries as well.
    const query_turn mine;
    if (!mine || !is_file_name(database)) {
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
        return;
    }
    log_printf(LOG_DEBUG, "SQLITE_CGI: database: [%s], query [%s]\n", loggable(database).c_str(),
               loggable(text).c_str());
    const std::uint32_t begin = timer_get_ticks();
    answer rows(request.socket);
    rows.finish(run({database, text, answer::take_row, &rows, answer::has_left}));
    log_printf(LOG_DEBUG, "SQLITE_CGI: completed in %u ms\n", timer_ticks_since(begin));
}

constexpr cgi_argument arguments[] = {{"database", ""}, {"query", "0"}};

void delete_databases() {
    log_printf(LOG_DEBUG, "SQLITE_CGI: Deleting folder\n");
    constexpr std::int64_t patience_ticks = 1000; // for a query that runs
    // A query that outlasts the wait doesn't stop the deletion. The turn is given back only if it
    // was had; otherwise the count would rise to two and two queries could run together.
    const bool is_mine = os_sem_timedwait(&turn, patience_ticks) == 0;
    std::string path = folder();
    // folder() ends with a slash, as make_folders() relies on; it is taken off for the deletion.
    path.pop_back();
    fs_deltree(path.c_str());
    if (is_mine) os_sem_post(&turn);
}

} // namespace

} // namespace sql

using namespace sql;

void sqlite_query_init() {
    if (is_started) return;
    // If this fails is_started stays false, so the page isn't added and local queries get -1.
    if (const int status = install_vfs(); status != SQLITE_OK) {
        log_printf(LOG_ERROR, "SQLITE_CGI: no databases, %s\n", sqlite3_errstr(status));
        return;
    }
    OS_SEM_CREATE(&turn, "sqlite_sem", 1);
    // Set only after the semaphore exists, as query_turn goes by it.
    is_started = true;
    factory_restore_hook_add(delete_databases);
    cgi_add("sqlite.cgi", camera_kind::neither, page, arguments);
}

int sqlite_local_query(const std::string &database, const std::string &text,
                       sql_row_handler handler, void *argument) {
    const query_turn mine;
    if (!mine || !is_file_name(database)) return -1;
    log_printf(LOG_DEBUG, "SQLITE_CGI: local database: [%s], query [%s]\n", database.c_str(),
               loggable(text).c_str());
    return run({database, text, handler, argument, nullptr}).empty() ? 0 : -1;
}
