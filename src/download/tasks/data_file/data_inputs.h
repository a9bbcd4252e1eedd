// The data inputs that a task hands out in place of its read buffer, which is replaced when the file starts
// over.
#pragma once

#include "interfaces/cache/data_input.h"
#include "interfaces/cache/data_input_events.h"
#include "interfaces/com/com_ptr.h"
#include "plugin_support/com/unknown_base.h"
#include "plugin_support/ranges/range_queue.h"

#include <vector>

namespace ferrant {

// Passes every call on to another data input, and returns E_FAIL while there is none.
class forwarding_data_input
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IDataInput> {
public:
    HRESULT Advise(IDataInputEvents* sink) override { return forward(&IDataInput::Advise, sink); }
    HRESULT Unadvise(IDataInputEvents* sink) override { return forward(&IDataInput::Unadvise, sink); }
    HRESULT IsReady(std::uint32_t* ready) override { return forward(&IDataInput::IsReady, ready); }
    HRESULT GetRanges(IRangesSetter* setter) override { return forward(&IDataInput::GetRanges, setter); }
    HRESULT GetFileSize(std::uint64_t* size) override { return forward(&IDataInput::GetFileSize, size); }
    HRESULT Read(std::uint64_t position, void* buffer, std::uint32_t length, std::int32_t speed,
                 std::uint32_t* bytes) override {
        return forward(&IDataInput::Read, position, buffer, length, speed, bytes);
    }
    HRESULT PreRead(std::uint64_t position, std::uint64_t length) override {
        return forward(&IDataInput::PreRead, position, length);
    }
    HRESULT GetPath(IStringSetter* path) override { return forward(&IDataInput::GetPath, path); }

protected:
    forwarding_data_input(const char* class_name, IDataInput* inner) : counted(class_name), inner_(inner) {}

    com_ptr<IDataInput> inner_;

private:
    template <class... Parameters, class... Arguments>
    HRESULT forward(HRESULT (IDataInput::*method)(Parameters...), Arguments... arguments) {
        return inner_ ? (inner_.get()->*method)(arguments...) : E_FAIL;
    }
};

// The data input of a task's clients. It stays the same object while the task's read buffers come and go.
class CDataInput4Rix final : public forwarding_data_input {
public:
    explicit CDataInput4Rix(IDataInput* buffer = nullptr) : forwarding_data_input("CDataInput4Rix", buffer) {}

    void set_read_buffer(IDataInput* buffer) { inner_ = buffer; }
};

// The data input of peers, which may only pass on verified bytes: its listeners are notified when the
// verified ranges change, not the readable ones. Listeners are not referenced. It listens to the inner input
// exactly while it has listeners itself.
class data_input_for_p2p final : public forwarding_data_input, private IDataInputEvents {
public:
    data_input_for_p2p(IDataInput& inner, plugin_support::range_queue verified)
        : forwarding_data_input("data_input_for_p2p", &inner), verified_(std::move(verified)) {}

    // Notifies the listeners of the new set and of what was added since their last notice.
    void update_verified(const plugin_support::range_queue& verified);

    HRESULT QueryInterface(const guid& id, void** out) override { return counted::QueryInterface(id, out); }
    std::uint32_t AddRef() override { return counted::AddRef(); }
    std::uint32_t Release() override { return counted::Release(); }

    HRESULT Advise(IDataInputEvents* sink) override;
    HRESULT Unadvise(IDataInputEvents* sink) override;

private:
    HRESULT OnRangeResult(std::int32_t code, std::uint64_t position, std::uint64_t length) override;
    HRESULT OnRangesChanged(tagRANGE_ARRAY, tagRANGE_ARRAY) override { return S_OK; }

    template <class Notice>
    void notify(const Notice& notice);

    std::vector<IDataInputEvents*> listeners_;
    plugin_support::range_queue verified_; // as the listeners last saw it
};

} // namespace ferrant
