#pragma once

#include "download/pipes/server_resource.h"
#include "interfaces/dispatcher_bridge.h"

namespace ferrant {

// The server resources of one task, the origin first; no two have the same text. Each has an entry in the
// task's resource_info_ex. Frame thread only.
class server_res_store final : public name_sources {
public:
    struct figures {
        std::uint32_t delivering_resources = 0; // those that have delivered any bytes
        std::uint64_t bytes = 0;
    };

    // `origin` may be null.
    server_res_store(resource_context context, com_ptr<server_resource> origin);
    server_res_store(const server_res_store&) = delete;
    server_res_store& operator=(const server_res_store&) = delete;
    ~server_res_store();

    // Gives every resource to the dispatcher, which opens pipes at once. The pipe manager keeps a reference
    // to the dispatcher until this is called with null.
    void set_dispatcher(IDispatcherBridge* dispatcher);

    // Stores a resource, without giving it to the dispatcher. Returns false if its text is stored already.
    bool add(com_ptr<server_resource> resource);

    // Each returns null if there is none.
    server_resource* origin_resource() const;
    server_resource* find_resource(std::string_view text) const;

    const std::vector<com_ptr<server_resource>>& resources() const { return resources_; }
    // Returns true if no resource is active, so also for an empty store.
    bool all_failed() const;
    figures sum_figures() const;

    std::optional<name_source> origin() const override;
    std::vector<name_source> others() const override;
    std::optional<name_source> find(std::string_view url) const override;

private:
    const resource_context context_;
    std::vector<com_ptr<server_resource>> resources_;
};

} // namespace ferrant
