#include "sync_engine/session/web/http_data_handler.h"

#include "plugin_support/com/module_frame.h"
#include "sync_engine/session/web/http_header_wrapper.h"

namespace halvesta {
namespace {

using plugin_support::reply_reader;
using plugin_support::server_route;

// Returns one connection's share of the limiter.
com_ptr<ISpeedLimit> make_child_limit(ISpeedLimit* limiter) {
    com_ptr<ISpeedLimit> child;
    if (!limiter) return child;
    if (failed(plugin_support::module_frame->CreateSpeedLimit(child.out()))) throw std::bad_alloc();
    child->SetParent(limiter);
    return child;
}

} // namespace

http_data_handler::http_data_handler(server_address server, const http_context& context)
    : request_transport(make_child_limit(context.upload_limiter)), server_(std::move(server)),
      proxy_(context.proxy) {}

void http_data_handler::start_get(std::string_view path) {
    const server_route next = choose_route();
    head_ = http_header_wrapper(next).build_get(path);
    start_request(next, {}, reply_reader::for_http());
}

void http_data_handler::start_post(std::string_view path, std::string body,
                                   std::vector<std::string> cookies) {
    const server_route next = choose_route();
    http_header_wrapper header(next);
    header.set_cookies(std::move(cookies));
    head_ = header.build_post(path, body.size());
    start_request(next, std::move(body), reply_reader::for_http());
}

} // namespace halvesta
