// Reference counting for objects that their owner may also keep on the stack or delete directly.
#pragma once

#include "platform/com/com_object.h"
#include "plugin_support/com/lock.h"

#include <atomic>
#include <cstdint>
#include <type_traits>

namespace plugin_support {

// Aborts the process because an object of this class is destroyed while it is still referenced.
[[noreturn]] void fail_still_referenced(const char* class_name, bool shared_by_threads);

// A reference count that starts at 1, for the creator. The object may be destroyed directly only while the
// count is 1. It keeps its library loaded.
template <class Count>
class reference_counted {
public:
    std::uint32_t add_ref() { return static_cast<std::uint32_t>(++m_dwRef); }
    std::uint32_t release() {
        const std::int32_t left = --m_dwRef;
        if (left == 0) {
            m_dwRef = 1; // the count that the destructor checks for
            destroy();
        }
        return static_cast<std::uint32_t>(left);
    }

protected:
    explicit reference_counted(const char* class_name) : class_name_(class_name) {}
    reference_counted(const reference_counted&) = delete;
    reference_counted& operator=(const reference_counted&) = delete;
    virtual ~reference_counted() {
        if (m_dwRef != 1) fail_still_referenced(class_name_, !std::is_same_v<Count, std::int32_t>);
    }

private:
    // Not inlined: for a stack object, which never gets here, the compiler would warn about the delete.
    [[gnu::noinline]] void destroy() { delete this; }

    const char* const class_name_; // a literal, for the crash report
    Count m_dwRef{1};
    platform::library_lock hold_;
};

// For objects that one thread uses at a time.
using CUnknownSingleThread = reference_counted<std::int32_t>;

class CUnknownMultiThread : public reference_counted<std::atomic<std::int32_t>> {
protected:
    using reference_counted::reference_counted;

    mutex lock_; // for the derived class to use
};

// Implements IUnknown for the given interfaces, with one of the classes above as the reference count.
template <class Base, class First, class... More>
class counted : public First, public More..., public Base {
public:
    HRESULT QueryInterface(const guid& id, void** out) override {
        if (!out) return E_POINTER;
        *out = platform::find_interface<First, More...>(*this, id);
        if (!*out) *out = find_other_interface(id);
        if (!*out) return E_NOINTERFACE;
        Base::add_ref();
        return S_OK;
    }
    std::uint32_t AddRef() override { return Base::add_ref(); }
    std::uint32_t Release() override { return Base::release(); }

protected:
    using Base::Base;

    // Returns the interface pointer for an additional IID, such as a base interface's, or null.
    virtual void* find_other_interface(const guid&) { return nullptr; }
};

} // namespace plugin_support
