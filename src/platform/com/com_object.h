// Base classes for COM objects and class factories. Each library that includes this has its own state.
#pragma once

#include "interfaces/com/com_ptr.h"

#include <atomic>
#include <mutex>
#include <new>
#include <span>
#include <type_traits>

namespace platform {

// The number of objects and locks that keep this library loaded; DllCanUnloadNow checks only this.
inline std::atomic<std::int32_t> library_locks{0};

// Keeps the library loaded while it exists.
class library_lock {
public:
    library_lock() { ++library_locks; }
    library_lock(const library_lock&) : library_lock() {}
    library_lock& operator=(const library_lock&) = default;
    ~library_lock() { --library_locks; }
};

// Returns the interface pointer for this IID, or null. The first interface also serves as IUnknown.
template <class First, class... More, class Object>
void* find_interface(Object& object, const guid& id) {
    if (id == First::iid || id == IUnknown::iid) return static_cast<First*>(&object);
    if constexpr (sizeof...(More) > 0)
        return find_interface<More...>(object, id);
    else
        return nullptr;
}

// A reference-counted object that implements the given interfaces. Create it with make_object; it deletes
// itself when the last reference is released.
template <class First, class... More>
class com_object : public First, public More... {
public:
    com_object() = default;
    com_object(const com_object&) = delete;
    com_object& operator=(const com_object&) = delete;

    HRESULT QueryInterface(const guid& id, void** out) override {
        if (!out) return E_POINTER;
        *out = find_interface<First, More...>(*this, id);
        if (!*out) *out = find_other_interface(id);
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    std::uint32_t AddRef() override { return ++references_; }
    std::uint32_t Release() override {
        const std::uint32_t left = --references_;
        if (left == 0) {
            references_ = 1; // an AddRef and Release in the destructor must not delete it again
            delete this;
        }
        return left;
    }

protected:
    virtual ~com_object() = default;

    // Returns the interface pointer for an additional IID, such as a base interface's, or null.
    virtual void* find_other_interface(const guid&) { return nullptr; }

    mutable std::recursive_mutex lock_; // recursive because callbacks run under it

private:
    std::atomic<std::uint32_t> references_{0};
    library_lock hold_;
};

template <class T, class... Args>
com_ptr<T> make_object(Args&&... args) {
    return com_ptr<T>(new T(std::forward<Args>(args)...));
}

// A class that a library exports, with its factory function.
struct class_entry {
    guid class_id;
    HRESULT (*create)(const guid& id, void** out);
};

// Runs the body of a COM method, which must not throw. Returns the action's result (S_OK if it is void), or
// E_OUTOFMEMORY if it throws std::bad_alloc.
template <class Action>
HRESULT catch_bad_alloc(Action&& action) {
    try {
        if constexpr (std::is_void_v<decltype(action())>) {
            action();
            return S_OK;
        } else {
            return action();
        }
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

// Creates a default-constructed T and queries it for the IID: the usual class_entry::create.
template <class T>
HRESULT create_object(const guid& id, void** out) {
    try {
        return catch_bad_alloc([&] { return make_object<T>()->QueryInterface(id, out); });
    } catch (...) {
        return E_FAIL;
    }
}

// The IClassFactory of one class_entry. Aggregation is not supported.
class class_factory final : public com_object<IClassFactory> {
public:
    explicit class_factory(const class_entry& made) : made_(made) {}

    HRESULT CreateInstance(IUnknown* outer, const guid& id, void** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        return outer ? CLASS_E_NOAGGREGATION : made_.create(id, out);
    }
    HRESULT LockServer(std::int32_t lock) override {
        library_locks += lock ? 1 : -1;
        return S_OK;
    }

private:
    class_entry made_;
};

// Returns the classes that the library exports. Each plug-in defines this function.
std::span<const class_entry> library_classes();

// Implements DllGetClassObject over a library's class table.
inline HRESULT get_class_object(std::span<const class_entry> classes, const guid& class_id, const guid& id,
                                void** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    for (const class_entry& entry : classes)
        if (entry.class_id == class_id)
            return catch_bad_alloc(
                [&] { return make_object<class_factory>(entry)->QueryInterface(id, out); });
    return CLASS_E_CLASSNOTAVAILABLE;
}

inline HRESULT can_unload_now() {
    return library_locks == 0 ? S_OK : S_FALSE;
}

} // namespace platform
