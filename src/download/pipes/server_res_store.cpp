/*
 * Holds a task's resources in one list and passes them to the dispatcher that the pipe manager
 * refers to. `add` is the single way in: it rejects a known text and attaches the resource to the
 * context for origin or mirrors. Withdrawing takes a resource from the dispatcher but leaves it
 * listed; only `drop_foreign_resources` erases. The name queries read the same list.
 */
#include "download/pipes/server_res_store.h"

#include "download/pipes/server_pipe_manager.h"
#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace ferrant {
namespace {

std::optional<name_source> describe(const server_resource* resource) {
    return resource ? std::optional(resource->describe_name()) : std::nullopt;
}

} // namespace

// Both contexts start with the same message target, which the setters can later change separately.
// They share one pipe manager, so a dispatcher set through the origin's context serves the mirrors
// as well.
server_res_store::server_res_store(resource_context context, com_ptr<server_resource> origin)
    : origin_context_(context), mirror_context_(context) {
    if (origin) add(std::move(origin));
}

server_res_store::~server_res_store() {
    for (const com_ptr<server_resource>& resource : resources_) resource->detach();
}

void server_res_store::set_dispatcher(IDispatcherBridge* dispatcher) {
    // Must come before the loop, because `redispatch` reads it. With null the loop has no effect.
    origin_context_.pipes.dispatcher_ = dispatcher;
    for (const com_ptr<server_resource>& resource : std::vector(resources_))
        origin_context_.pipes.redispatch(*resource);
}

bool server_res_store::add(com_ptr<server_resource> resource) {
    if (find_resource(resource->text())) return false;
    // An origin may only come first, since `origin_resource` looks at nothing but the front of the
    // list.
    debug_assert(resources_.empty() || !resource->is_origin());
    // Refers to the resource itself and not to its place in the vector, so it stays valid if the
    // list grows.
    server_resource& added = *resources_.emplace_back(std::move(resource));
    added.attach(added.is_origin() ? origin_context_ : mirror_context_);
    return true;
}

std::size_t server_res_store::add_and_dispatch(const std::vector<com_ptr<server_resource>>& resources) {
    std::vector<IResource*> added;
    // Everything is stored before the dispatcher hears of any. Repeats within the argument are
    // dropped too: for A, B, A with B already stored, only the first A is added and the result is
    // 1.
    for (const com_ptr<server_resource>& resource : resources)
        if (add(resource)) added.push_back(resource.get());
    if (const com_ptr<IDispatcherBridge> dispatcher = origin_context_.pipes.dispatcher_)
        dispatcher->AddResources(static_cast<std::uint32_t>(added.size()), added.data());
    return added.size();
}

void server_res_store::withdraw(IResource& resource) {
    // The dispatcher may hold the last other reference to a resource that is not in the store, and
    // `Abandon` is still to be called.
    const com_ptr<IResource> alive(&resource);
    if (const com_ptr<IDispatcherBridge> dispatcher = origin_context_.pipes.dispatcher_)
        dispatcher->AbandonResource(&resource);
    resource.Abandon(); // if the dispatcher did not know it
}

void server_res_store::withdraw(std::string_view text) {
    // An unknown text is ignored.
    if (server_resource* const resource = find_resource(text)) withdraw(*resource);
}

void server_res_store::withdraw_all_but_origin() {
    // Works on a copy, since the calls to the dispatcher could change the list.
    for (const com_ptr<server_resource>& resource : std::vector(resources_))
        if (!resource->is_origin()) withdraw(*resource);
}

void server_res_store::drop_foreign_resources() {
    // Withdrawal comes first, while the resources are still attached. They are detached before the
    // erasure because others may hold references that outlast the store's.
    withdraw_all_but_origin();
    for (const com_ptr<server_resource>& resource : resources_)
        if (!resource->is_origin()) resource->detach();
    std::erase_if(resources_,
                  [](const com_ptr<server_resource>& resource) { return !resource->is_origin(); });
}

server_resource* server_res_store::origin_resource() const {
    return !resources_.empty() && resources_.front()->is_origin() ? resources_.front().get() : nullptr;
}

server_resource* server_res_store::find_resource(std::string_view text) const {
    const auto found = std::ranges::find(resources_, text, &server_resource::text);
    return found != resources_.end() ? found->get() : nullptr;
}

bool server_res_store::all_failed() const {
    return std::ranges::none_of(resources_, &server_resource::is_active);
}

server_res_store::figures server_res_store::sum_figures() const {
    figures sum;
    for (const com_ptr<server_resource>& resource : resources_) {
        // The comparison adds 1 or 0: resources with 0, 500 and 300 bytes give 2 delivering
        // resources and 800 bytes.
        sum.delivering_resources += resource->received_bytes() != 0;
        sum.bytes += resource->received_bytes();
    }
    return sum;
}

std::optional<name_source> server_res_store::origin() const {
    return describe(origin_resource());
}

std::vector<name_source> server_res_store::others() const {
    std::vector<name_source> sources;
    // Without an origin the comparison is with null, so every stored resource is listed.
    for (const com_ptr<server_resource>& resource : resources_)
        if (resource != origin_resource()) sources.push_back(resource->describe_name());
    return sources;
}

std::optional<name_source> server_res_store::find(std::string_view url) const {
    return describe(find_resource(url));
}

} // namespace ferrant
