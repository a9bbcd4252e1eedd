/*
 * Builds HTTP/1.1 answers as raw bytes and plays them to clients. For each connection a loop reads
 * a request head, records it, asks the test's script for an answer, writes its bytes and then
 * follows the ending that came with them. The recorded requests are shared by all connections
 * under one lock, while a second lock lets the script see one request at a time. Nothing reads a
 * request's body, so requests are expected to consist of a head alone.
 */
#include "peers/scripted_http_server.h"

#include <sstream>

namespace {

constexpr std::string_view head_end = "\r\n\r\n";

} // namespace

std::string received_request::target() const {
    // For "GET /a HTTP/1.1" the first space is at 3, so the target begins at 4 and ends before the
    // space at 6.
    const std::size_t begin = head.find(' ') + 1;
    return head.substr(begin, head.find(' ', begin) - begin);
}

std::string received_request::field(const std::string& name) const {
    // The line end before the name keeps it from matching inside a value or a longer name. Case
    // matters. The 4 below counts CR, LF, colon and space.
    const std::size_t line = head.find("\r\n" + name + ": ");
    if (line == head.npos) return {};
    const std::size_t begin = line + name.size() + 4;
    return head.substr(begin, head.find('\r', begin) - begin);
}

scripted_answer scripted_answer::with_body_of(std::size_t length, ending how) const {
    // The head keeps its Content-Length, so a client can tell that the body is short. A length
    // beyond the body changes nothing.
    return {bytes.substr(0, bytes.find(head_end) + head_end.size() + length), how};
}

scripted_answer status_answer(int status, const std::string& fields, std::string_view body) {
    return {"HTTP/1.1 " + std::to_string(status) + " Scripted\r\nContent-Length: " +
            std::to_string(body.size()) + "\r\n" + fields + "\r\n" + std::string(body)};
}

scripted_answer part_answer(std::string_view file, std::size_t first, std::size_t end,
                            const std::string& fields) {
    // Content-Range names the last byte itself: `first` 0 and `end` 4 of 10 bytes give "bytes
    // 0-3/10".
    return status_answer(206,
                         "Content-Range: bytes " + std::to_string(first) + '-' + std::to_string(end - 1) +
                             '/' + std::to_string(file.size()) + "\r\n" + fields,
                         file.substr(first, end - first));
}

scripted_answer range_answer(std::string_view file, const received_request& request,
                             const std::string& fields) {
    std::size_t first = 0;
    // These defaults stand for whatever the request leaves out: "bytes=5-" sets just `first`, and
    // without the field the 206 holds the whole file. The cap below also absorbs the one added to
    // `last`.
    std::size_t last = file.size();
    std::sscanf(request.field("Range").c_str(), "bytes=%zu-%zu", &first, &last);
    if (first >= file.size())
        return status_answer(416, "Content-Range: bytes */" + std::to_string(file.size()) + "\r\n");
    return part_answer(file, first, std::min(last + 1, file.size()), fields);
}

scripted_answer chunked_answer(std::string_view file, std::size_t chunk_size, const std::string& fields) {
    std::ostringstream bytes;
    bytes << "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n" << fields << "\r\n" << std::hex;
    for (std::size_t at = 0; at < file.size(); at += chunk_size) {
        // The last chunk may be shorter: 10 bytes by 4 give 4, 4 and 2. Sizes are written in
        // hexadecimal, as the chunked coding demands.
        const std::string_view chunk = file.substr(at, chunk_size);
        bytes << chunk.size() << "\r\n" << chunk << "\r\n";
    }
    return {bytes.str() + "0\r\n\r\n"};
}

scripted_answer lengthless_answer(std::string_view file, scripted_answer::ending how) {
    return {"HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(file), how};
}

std::string scripted_http_server::url(const std::string& path) const {
    return (tls_ ? "https://127.0.0.1:" : "http://127.0.0.1:") + std::to_string(port()) + path;
}

std::vector<received_request> scripted_http_server::requests() const {
    const std::scoped_lock guard(lock_);
    return requests_;
}

connection_threads::ending scripted_http_server::serve(int socket, std::size_t number) {
    server_stream stream(socket, tls_.get());
    scripted_answer::ending ending = scripted_answer::keep;
    for (std::string head; ending == scripted_answer::keep && !(head = stream.read_to(head_end)).empty();) {
        const scripted_answer given = answer(head, number);
        stream.write(given.bytes);
        ending = given.then;
    }
    if (ending == scripted_answer::close) stream.send_closing_alert();
    return ending == scripted_answer::reset ? connection_threads::ending::reset
                                            : connection_threads::ending::close;
}

scripted_answer scripted_http_server::answer(std::string head, std::size_t connection_number) {
    const std::scoped_lock one_at_a_time(script_lock_);
    // The script lock is taken first, so requests are numbered in the order in which the script
    // sees them. This lock is released before the script runs, so the script may call requests()
    // itself.
    std::unique_lock guard(lock_);
    const received_request request{std::move(head), requests_.size(), connection_number};
    requests_.push_back(request);
    guard.unlock();
    return script_(request);
}
