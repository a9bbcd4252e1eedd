#pragma once

#include "framework/devices/asyn_io_operation.h"
#include "framework/devices/operation_registry.h"
#include "interfaces/frame/asyn_io_operation.h"
#include "platform/com/com_object.h"

#include <span>

namespace framework {

class CAsynIoOperation;

// A private interface that identifies this library's operations.
struct IAsynIoOperationObject : IUnknown {
    static constexpr guid iid = "{F98E898C-9A9F-4D7E-AE1D-F767C35BF618}"_guid;

    virtual HRESULT GetOperationObject(CAsynIoOperation** object) = 0; // adds no reference
};

// The operation's COM object: one record, the buffer window for the next request, and the listeners. A
// request holds a reference to it from its start until its delivery.
class CAsynIoOperation final : public platform::com_object<IAsynFileScatterOperation, IAsynIoOperationObject>,
                               private asyn_io_handler_base {
public:
    CAsynIoOperation(asyn_io_manager& manager, std::shared_ptr<CAsynIoOperationObjects> registry,
                     IAsynIoOperationEvents* sink);

    // Returns the implementation, or null if the operation is null or was not created by this library.
    static CAsynIoOperation* from(IAsynIoOperation* operation);

    // Devices check these before they start a request.
    bool is_busy() const { return record_.is_pending() || param_ == not_set; }
    bool has_buffer_window() const;
    bool has_segments() const { return current_segment_ < record_.segments.size(); }
    std::span<void* const> remaining_segments() const {
        return std::span(record_.segments).subspan(current_segment_);
    }
    std::uint32_t window_offset() const { return window_offset_; }
    std::uint32_t window_length() const { return window_length_; }

    // Returns the record and adds the reference for a request, which its completion releases.
    asyn_io_operation& take_record() {
        AddRef();
        return record_;
    }
    asyn_io_operation& record() { return record_; } // for layers, during OnLayerComplete

    void push_layer(CAsynIoOperationLayer* layer, const layer_context& context);
    void pop_layer(); // if the inner request could not be started

    // Passes the completion to the next listener.
    void deliver();

    HRESULT SetOpParam(std::intptr_t param) override;
    HRESULT GetOpParam(std::intptr_t* param) override;
    HRESULT SetIoResult(std::int32_t error, std::uint32_t bytes) override;
    HRESULT GetIoResult(std::int32_t* error, std::uint32_t* bytes) override;
    HRESULT SetOpObject(IUnknown* object) override;
    HRESULT GetOpObject(IUnknown** object) override;
    HRESULT NewOpBuffer(std::uint32_t size) override;
    HRESULT GetOpBuffer(char** data, std::uint32_t* size) override;
    HRESULT FreeOpBuffer() override;
    HRESULT SetOpBufferRange(std::uint32_t offset, std::uint32_t length) override;
    HRESULT GetOpBufferRange(std::uint32_t* offset, std::uint32_t* length) override;
    HRESULT SetOpPosition(std::uint32_t low, std::uint32_t high) override;
    HRESULT GetOpPosition(std::uint64_t* position) override;
    HRESULT SetPeerAddress(std::uint32_t address, std::uint16_t port) override;
    HRESULT GetPeerAddress(std::uint32_t* address, std::uint16_t* port) override;
    HRESULT Detach() override;

    HRESULT SetSegmentCount(std::uint32_t count) override;
    HRESULT GetSegments(std::uint32_t* count, void*** segments) override;
    HRESULT SetCurrentSegment(std::uint32_t index) override;
    HRESULT GetCurrentSegment(std::uint32_t* index) override;

private:
    friend class CAsynIoOperationObjects;

    static constexpr std::intptr_t not_set = -1;

    ~CAsynIoOperation() override { Detach(); }

    void* find_other_interface(const guid& id) override;
    HRESULT GetOperationObject(CAsynIoOperation** object) override;

    void on_io_complete(asyn_io_operation&) override;
    void on_io_abandoned(asyn_io_operation&) override { Release(); }
    IAsynIoOperation* client_operation() override { return this; }

    asyn_io_operation record_;
    const std::shared_ptr<CAsynIoOperationObjects> registry_;
    operation_listeners listeners_; // cleared under the registry's lock
    std::intptr_t param_ = not_set;
    std::uint32_t window_offset_ = 0;
    std::uint32_t window_length_ = 0;
    std::uint32_t current_segment_ = 0;
    com_ptr<IUnknown> object_; // passed to the client with the result
};

} // namespace framework
