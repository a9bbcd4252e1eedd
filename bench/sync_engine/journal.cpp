// Writes 100,000 journal rows in batches of 500 and reads them back: through the store, and with the same
// statements on bare SQLite, which gets its texts ready-made and keeps nothing that it reads.
//
//     bench_journal --benchmark_repetitions=9 --benchmark_enable_random_interleaving
//
// "hashed:1" writes each row again with the file's hashes, as a first sync does. Compare the CPU times.
#include "platform/files/path.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/stores/filecache.h"

#include <benchmark/benchmark.h>
#include <random>
#include <unistd.h>

using namespace halvesta;

namespace {

constexpr std::size_t row_count = 100'000;
// Has to divide row_count, as write_batch takes full batches without a check: 100,000 rows make
// 200 of them.
constexpr std::size_t batch_size = 500;

struct sample {
    // What a row holds, as text.
    struct row_texts {
        std::string path, key, details, action_id, gcid;
    };
    std::vector<file_node> nodes;
    std::vector<file_node> hashed; // the same with their hashes
    std::vector<row_texts> texts;

    sample() {
        // Seeded by default, so each run gets the same rows.
        std::mt19937 random;
        const auto bytes = [&](std::size_t count) {
            std::string made(count, '\0');
            for (char& byte : made) byte = static_cast<char>(random());
            return made;
        };
        for (std::size_t i = 0; i < row_count; ++i) {
            // An album has 200 files: number 450 becomes "/Pictures/album 2/IMG_450.jpg".
            const std::string path =
                "/Pictures/album " + std::to_string(i / 200) + "/IMG_" + std::to_string(i) + ".jpg";
            const std::int64_t time = 13'400'000'000'000'000 + random();
            nodes.push_back({.path = platform::to_utf16(path),
                             .local = {.state = local_state::pending,
                                       .dir = dir_flag::file,
                                       .url_index = 0,
                                       .size = 3'000'000,
                                       .mtime = time,
                                       .ctime = time,
                                       .action_id = bytes(16),
                                       .details = pending_details()}});
            file_node& node = nodes.back();
            node.key = make_path_key(node.path);
            // The hash goes into texts and hashed but not into nodes, so the first write of a row
            // lacks it.
            const std::string gcid = bytes(20);
            texts.push_back({path, hex_encode(node.key.bytes()), make_pending_details(*node.local.details),
                             hex_encode(node.local.action_id), hex_encode(gcid)});
            hashed.push_back(node);
            hashed.back().local.gcid = gcid;
            // The one block has the file's own hash. In the same way bare_journal binds one text
            // to both hash columns.
            hashed.back().local.block_list = {{.index = 0, .hash = gcid}};
        }
    }
};
// Built before main runs, so making the rows is not timed. Both benchmarks read it.
const sample files;

// An empty store in the temporary folder.
struct scratch_store {
    FileCacheSqlite store;
    const std::string path = *platform::find_folder(platform::known_folder::temporary) + "\\bench-journal-" +
                             std::to_string(getpid());

    scratch_store() {
        store.set_path(file_path::from_utf8(path), nullptr);
        vorhelm_assert(store.open());
    }
    ~scratch_store() { store.remove_files(); }
};

void write_batch(FileCacheSqlite& store, const std::vector<file_node>& nodes, std::size_t first) {
    std::vector<const file_node*> batch;
    // The batch points into the caller's nodes, which must stay in place during the call.
    for (std::size_t i = first; i < first + batch_size; ++i) batch.push_back(&nodes[i]);
    vorhelm_assert(store.write_nodes(batch, store_error_code::put_local_entries));
}

void through_the_store(benchmark::State& state) {
    for (auto _ : state) {
        // Made anew for each iteration, so the plain rows meet no older ones. Opening and removing
        // the store count in the time, as they do in on_bare_sqlite.
        scratch_store empty;
        for (std::size_t first = 0; first < row_count; first += batch_size) {
            write_batch(empty.store, files.nodes, first);
            // Follows the plain batch at once, so these rows exist already when their hashes come.
            if (state.range(0)) write_batch(empty.store, files.hashed, first);
        }
        std::vector<file_node> nodes;
        std::int64_t last_id = 0;
        vorhelm_assert(empty.store.read_journal(nodes, last_id, -1) && nodes.size() == row_count);
    }
}

class bare_journal {
public:
    explicit bare_journal(const std::string& native_path) {
        sqlite3_open(native_path.c_str(), &db_);
        exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA cache_size = 8000; PRAGMA synchronous = OFF;"
             "PRAGMA temp_store = MEMORY");
        // A second put of a row meets its path_hash again and updates just the two hash columns;
        // the other nine values are bound but not stored. The conflict clause needs a unique
        // path_hash in the table, which has to exist before this is prepared.
        put_ =
            prepare("INSERT INTO file_journal (server_path, path_hash, pending_details, action_id, "
                    "local_fj_hash, local_blocklist, local_url, local_size, local_mtime, local_ctime, "
                    "local_dir) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (path_hash) DO UPDATE "
                    "SET local_fj_hash=excluded.local_fj_hash, local_blocklist=excluded.local_blocklist");
        // A negative limit means none in SQLite, so this selects the whole table.
        read_ = prepare("SELECT * FROM file_journal LIMIT 0,-1");
    }
    ~bare_journal() {
        // sqlite3_close refuses while statements are left, so they are finalized first.
        for (sqlite3_stmt* statement : {put_, read_}) sqlite3_finalize(statement);
        sqlite3_close(db_);
    }

    // Calls the given member, put or put_hashed, for one batch inside one transaction, so 500 rows
    // share a single commit.
    void write_batch(std::size_t first, void (bare_journal::*write)(std::size_t)) {
        exec("BEGIN IMMEDIATE");
        for (std::size_t i = first; i < first + batch_size; ++i) (this->*write)(i);
        exec("COMMIT");
    }
    // The empty view has a null pointer, which SQLite binds as NULL. The hash columns thus hold no
    // value until put_hashed fills them.
    void put(std::size_t i) { put(i, {}); }
    void put_hashed(std::size_t i) { put(i, files.texts[i].gcid); }

    // Fetches the columns that a node is made of. Returns the number of rows.
    std::size_t read() {
        std::size_t count = 0;
        for (; sqlite3_step(read_) == SQLITE_ROW; ++count) {
            // The numbers are positions in the table, counted from 0, because the query selects *.
            // A column that is NULL gives no text, and its length is not asked for.
            for (const int column : {1, 3, 4, 5, 6, 13, 14})
                if (sqlite3_column_text(read_, column)) sqlite3_column_bytes(read_, column);
            for (const int column : {7, 8, 9, 10, 11, 15, 16, 17}) sqlite3_column_int64(read_, column);
        }
        return count;
    }

private:
    void put(std::size_t i, std::string_view hash) {
        const auto& [path, key, details, action_id, gcid] = files.texts[i];
        const local_record& local = files.nodes[i].local;
        // The order follows the column list of the INSERT: six texts, then five numbers.
        run(put_, {path, key, details, action_id, hash, hash},
            {local.url_index, local.size, local.mtime, local.ctime, 0});
    }
    void exec(const char* sql) {
        vorhelm_assert(sqlite3_exec(db_, sql, nullptr, nullptr, nullptr) == SQLITE_OK);
    }
    sqlite3_stmt* prepare(const char* sql) {
        sqlite3_stmt* statement;
        vorhelm_assert(sqlite3_prepare_v2(db_, sql, -1, &statement, nullptr) == SQLITE_OK);
        return statement;
    }
    static void run(sqlite3_stmt* statement, std::initializer_list<std::string_view> texts,
                    std::initializer_list<std::int64_t> numbers = {}) {
        int index = 0;
        // SQLite numbers parameters from 1, hence the increment before use. SQLITE_STATIC makes it
        // keep the pointer without a copy, so a text must live until the step is done; those in
        // files do.
        for (const std::string_view text : texts)
            sqlite3_bind_text(statement, ++index, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
        for (const std::int64_t number : numbers) sqlite3_bind_int64(statement, ++index, number);
        vorhelm_assert(sqlite3_step(statement) == SQLITE_DONE);
        // A statement that has been stepped must be reset before it can be bound again.
        sqlite3_reset(statement);
    }

    sqlite3* db_;
    sqlite3_stmt *put_, *read_;
};

void on_bare_sqlite(benchmark::State& state) {
    for (auto _ : state) {
        scratch_store empty;
        // bare_journal creates no table and relies on the one that the store leaves. The store is
        // closed first, since the new connection locks the file for itself.
        empty.store.close();
        // Declared after the store, so the connection is closed before the files are removed.
        bare_journal journal(*platform::native_path(empty.path));
        for (std::size_t first = 0; first < row_count; first += batch_size) {
            journal.write_batch(first, &bare_journal::put);
            if (state.range(0)) journal.write_batch(first, &bare_journal::put_hashed);
        }
        vorhelm_assert(journal.read() == row_count);
    }
}

// The argument, 0 or 1, arrives as state.range(0). One iteration is already a full write and read
// of the rows.
BENCHMARK(through_the_store)
    ->ArgName("hashed")
    ->DenseRange(0, 1)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(on_bare_sqlite)->ArgName("hashed")->DenseRange(0, 1)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
