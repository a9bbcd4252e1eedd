#pragma once

#include "download/pipes/server_resource.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"

namespace ferrant {

// The server resources of one task, the origin first; no two have the same text. Each has an entry in the
// task's resource_info_ex. Frame thread only.
class server_res_store final : public name_sources {
public:
    struct figures {
        std::uint32_t delivering_resources = 0; // those that have delivered any bytes
        std::uint64_t bytes = 0;
    };

    // `origin` may be null. The context's target receives the messages about all resources.
    server_res_store(resource_context context, com_ptr<server_resource> origin);
    server_res_store(const server_res_store&) = delete;
    server_res_store& operator=(const server_res_store&) = delete;
    ~server_res_store();

    // Gives every resource to the dispatcher, which opens pipes at once. The pipe manager keeps a reference
    // to the dispatcher until this is called with null.
    void set_dispatcher(IDispatcherBridge* dispatcher);
    // Change who receives the messages about the origin, and about all other resources; null for nobody.
    void set_origin_target(plugin_support::asyn_message_handler* target) {
        origin_context_.message_target = target;
    }
    void set_mirror_target(plugin_support::asyn_message_handler* target) {
        mirror_context_.message_target = target;
    }

    // Stores a resource, without giving it to the dispatcher. Returns false if its text is stored already.
    bool add(com_ptr<server_resource> resource);
    // Stores those that are new, and gives them to the dispatcher. Returns their number.
    std::size_t add_and_dispatch(const std::vector<com_ptr<server_resource>>& resources);

    // Each makes resources failed and takes them from the dispatcher. They stay in the store.
    void withdraw(std::string_view text);
    void withdraw(IResource& resource); // also one that only the dispatcher knows
    void withdraw_all_but_origin();
    // Does the same, and removes all but the origin from the store.
    void drop_foreign_resources();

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
    resource_context origin_context_;
    resource_context mirror_context_;
    std::vector<com_ptr<server_resource>> resources_;
};

} // namespace ferrant
