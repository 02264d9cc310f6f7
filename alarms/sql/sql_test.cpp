/*
 * Puts SQL to the query page and to sqlite_local_query on a freshly mounted drive and compares the
 * exact text that comes back. The first test walks one database through a chain of queries; the
 * second tries to get out of the SQL folder.
 */
#include "alarms/sql/sql.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/cut_disk.h"
#include "store/testing/recording.h"
#include "tests/support/cgi.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

class Sql : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(testing_store::mount_new_drive());
        std::strcpy(eeprom_boot.appdrive, "hdd0");
        sqlite_query_init();
    }
    void TearDown() override { fs_umount("/HDD0"); }
    static std::string ask(const std::string &query, const std::string &database = "till.db") {
        return ask_cgi("sqlite.cgi", {{"database", database}, {"query", query}});
    }
    // Built before SetUp mounts the drive and destroyed after TearDown unmounts it.
    const testing_fat::cut_disk disk_{8 << 20};
};

TEST_F(Sql, AnswersWithRowsOrWithTheReason) {
    // The order matters: table t from the first case serves the later ones. The final n = 2 also
    // proves that the uncommitted delete and the insert of row 3 left nothing behind.
    const struct {
        const char *query, *answer;
    } cases[] = {
        {"create table t(a, b); insert into t values (1, 'tea'), (2, null)", ""},
        {"select * from t", " a = 1\n b = tea\n\n a = 2\n b = NULL\n\n"},
        {"select * from t where a > 2", ""},
        {"select * from u", "SQL error: no such table: u\n"},
        {"begin; delete from t", "SQL error: the transaction wasn't committed\n"},
        {"attach 'TILL.DB' as o; begin; insert into t values (3, 0); insert into o.t values (4, 0)",
         "SQL error: database is locked\n"},
        {"pragma locking_mode=exclusive; pragma journal_mode=WAL", "SQL error: not authorized\n"},
        {"select count(*) as n from t", " n = 2\n\n"},
    };
    for (const auto &each : cases) EXPECT_EQ(ask(each.query), each.answer) << each.query;

    int rows = 0;
    // Zero asks for the next row; by SQLite's convention another value would abort the query.
    const auto count = [](void *sum, int, char **, char **) {
        ++*static_cast<int *>(sum);
        return 0;
    };
    in_task([&] { EXPECT_EQ(sqlite_local_query("till.db", "select * from t", count, &rows), 0); });
    EXPECT_EQ(rows, 2);
}

TEST_F(Sql, ReachesNothingButItsFolder) {
    const std::string outside = testing::TempDir() + "outside.db";
    // A file left by an earlier run would fail the check for its absence below.
    unlink(outside.c_str());
    for (const std::string &query :
         {"attach '" + outside + "' as x; create table x.t(a)",
          "attach 'file:" + outside + "?vfs=unix' as x; create table x.t(a)",
          "vacuum into '" + outside + "'", "vacuum into 'file:" + outside + "?vfs=unix'",
          std::string("attach '../outside.db' as x; create table x.t(a)"),
          std::string("select fts3_tokenizer('simple', x'4141414141414141')"),
          std::string("select load_extension('libc.so.6')")})
        EXPECT_EQ(ask(query).substr(0, 10), "SQL error:") << query;
    // An error text alone isn't enough: the file mustn't have been created either.
    EXPECT_NE(access(outside.c_str(), F_OK), 0);
    for (const char *const database : {"", "..", "../x.db", "a/b", "mdd0:x"})
        EXPECT_EQ(ask("create table t(a)", database), "") << database;
}

} // namespace
