// Writes 100,000 journal rows in batches of 500 and reads them back: through the store, and with the same
// statements on bare SQLite, which gets its texts ready-made and keeps nothing that it reads.
//
//     bench_journal --benchmark_repetitions=9 --benchmark_enable_random_interleaving
//
// "hashed:1" also stores each file's hashes, as a first sync does. Compare the CPU times.
#include "platform/files/path.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/stores/filecache.h"

#include <benchmark/benchmark.h>
#include <random>
#include <unistd.h>

using namespace halvesta;

namespace {

// Both benchmarks use one sample built at start-up, and both time whole rounds: create an empty
// store, write all batches, read the rows back, remove the files. One goes through the store's own
// calls. The other lets the store create the database, closes it and opens the same file with
// bare_journal, so both write to the same tables. All rounds use one path, so a round's store has
// to be gone before the next begins.
constexpr std::size_t row_count = 100'000;
// Has to divide row_count, because the loops take full batches: 100,000 / 500 makes 200 of them.
// With a remainder, the last batch would read past the end of the vectors.
constexpr std::size_t batch_size = 500;

struct sample {
    struct hex_texts {
        std::string key, action_id, gcid;
    };
    std::vector<local_row> rows;
    std::vector<hash_row> hashes;
    std::vector<hex_texts> hex;

    sample() {
        // Has the default seed, so that all runs write the same rows.
        std::mt19937 random;
        const auto bytes = [&](std::size_t count) {
            std::string made(count, '\0');
            for (char& byte : made) byte = static_cast<char>(random());
            return made;
        };
        for (std::size_t i = 0; i < row_count; ++i) {
            // 200 files share a folder: number 450 becomes "/Pictures/album 2/IMG_450.jpg".
            const std::string path =
                "/Pictures/album " + std::to_string(i / 200) + "/IMG_" + std::to_string(i) + ".jpg";
            const std::string key = bytes(16), action_id = bytes(16), gcid = bytes(20);
            const std::int64_t time = 13'400'000'000'000'000 + random();
            rows.push_back({path, key, action_id, "{\n\t\"is_dir\" : \"0\",\n\t\"old_gcid\" : \"\"\n}",
                            3'000'000, dir_flag::file, time, time, 0});
            hashes.push_back({key, gcid, {{.index = 0, .hash = gcid}}});
            hex.push_back({hex_encode(key), hex_encode(action_id), hex_encode(gcid)});
        }
    }
};
const sample files;

// An empty store in the temporary folder.
struct scratch_store {
    FileCacheSqlite store;
    // The process number keeps two running benchmarks apart. The path is in Windows form;
    // on_bare_sqlite converts it for SQLite.
    const std::string path = *platform::find_folder(platform::known_folder::temporary) + "\\bench-journal-" +
                             std::to_string(getpid());

    scratch_store() {
        store.set_path(file_path::from_utf8(path), nullptr);
        vorhelm_assert(store.open());
    }
    ~scratch_store() { store.remove_files(); }
};

void through_the_store(benchmark::State& state) {
    for (auto _ : state) {
        scratch_store empty;
        FileCacheSqlite& store = empty.store;
        std::int32_t position;
        for (std::size_t first = 0; first < row_count; first += batch_size) {
            vorhelm_assert(store.put_local_entries({&files.rows[first], batch_size}, position));
            if (state.range(0))
                vorhelm_assert(store.set_local_hashes({&files.hashes[first], batch_size}, position));
        }
        std::vector<file_node> nodes;
        vorhelm_assert(store.read_journal(nodes, 0, -1) && nodes.size() == row_count);
    }
}

class bare_journal {
public:
    explicit bare_journal(const std::string& native_path) {
        sqlite3_open(native_path.c_str(), &db_);
        // Exclusive mode keeps the file locked after a transaction, so no other connection may be
        // using it. With synchronous off, SQLite doesn't wait for the disk.
        exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA cache_size = 8000; PRAGMA synchronous = OFF;"
             "PRAGMA temp_store = MEMORY");
        find_ = prepare("SELECT id, pending_details FROM file_journal WHERE path_hash=?");
        insert_ = prepare(
            "INSERT INTO file_journal (server_path, path_hash, pending_details, action_id, local_url, "
            "local_size, local_mtime, local_ctime, local_dir) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)");
        update_ = prepare("UPDATE file_journal SET local_fj_hash=?, local_blocklist=? WHERE path_hash=?");
        read_ = prepare("SELECT * FROM file_journal LIMIT 0,-1");
    }
    ~bare_journal() {
        // Statements go first: sqlite3_close refuses a connection that still has some.
        for (sqlite3_stmt* statement : {find_, insert_, update_, read_}) sqlite3_finalize(statement);
        sqlite3_close(db_);
    }

    // Runs put or set_hash on batch_size rows from first on, in a single transaction.
    void write_batch(std::size_t first, void (bare_journal::*write)(std::size_t)) {
        exec("BEGIN IMMEDIATE");
        for (std::size_t i = first; i < first + batch_size; ++i) (this->*write)(i);
        exec("COMMIT");
    }
    void put(std::size_t i) {
        const local_row& row = files.rows[i];
        // Has to find nothing: run() accepts only SQLITE_DONE, and a row with this key would give
        // SQLITE_ROW. The table starts empty and the keys are 16 random bytes, so each one is new.
        run(find_, {files.hex[i].key});
        run(insert_, {row.server_path, files.hex[i].key, row.pending_details, files.hex[i].action_id},
            {row.url_index, row.size, row.mtime, row.ctime, 0});
    }
    void set_hash(std::size_t i) { run(update_, {files.hex[i].gcid, files.hex[i].gcid, files.hex[i].key}); }

    // Fetches the columns that a node is made of. Returns the number of rows.
    std::size_t read() {
        std::size_t count = 0;
        for (; sqlite3_step(read_) == SQLITE_ROW; ++count) {
            // The indexes follow the column order of the table that the store has created. Asking
            // for the text first makes the length that of the UTF-8 form.
            for (const int column : {1, 3, 4, 5, 6, 13, 14})
                if (sqlite3_column_text(read_, column)) sqlite3_column_bytes(read_, column);
            for (const int column : {7, 8, 9, 10, 11, 15, 16, 17}) sqlite3_column_int64(read_, column);
        }
        return count;
    }

private:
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
        // With SQLITE_STATIC, SQLite keeps the pointer and makes no copy, so each text has to live
        // until the step below. Parameters count from 1: in put, the texts are 1 to 4 and the
        // numbers 5 to 9.
        for (const std::string_view text : texts)
            sqlite3_bind_text(statement, ++index, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
        for (const std::int64_t number : numbers) sqlite3_bind_int64(statement, ++index, number);
        vorhelm_assert(sqlite3_step(statement) == SQLITE_DONE);
        // Until it is reset, the statement refuses new bindings.
        sqlite3_reset(statement);
    }

    sqlite3* db_;
    sqlite3_stmt *find_, *insert_, *update_, *read_;
};

void on_bare_sqlite(benchmark::State& state) {
    for (auto _ : state) {
        scratch_store empty;
        // Leaves the file with its tables and frees it for the second connection. The journal is
        // declared later and so destroyed first, which closes its connection before the files are
        // removed.
        empty.store.close();
        bare_journal journal(*platform::native_path(empty.path));
        for (std::size_t first = 0; first < row_count; first += batch_size) {
            journal.write_batch(first, &bare_journal::put);
            // Comes after the rows of the same batch, because the update finds them by path_hash.
            if (state.range(0)) journal.write_batch(first, &bare_journal::set_hash);
        }
        vorhelm_assert(journal.read() == row_count);
    }
}

BENCHMARK(through_the_store)
    ->ArgName("hashed")
    ->DenseRange(0, 1)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(on_bare_sqlite)->ArgName("hashed")->DenseRange(0, 1)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
