#pragma once

#include "interfaces/com/unknown.h"

#include <concepts>
#include <utility>

// A smart pointer that owns one reference to a COM object.
template <class T>
class com_ptr {
public:
    com_ptr() = default;
    com_ptr(std::nullptr_t) {}
    com_ptr(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    com_ptr(const com_ptr& other) : com_ptr(other.object_) {}
    com_ptr(com_ptr&& other) noexcept : object_(other.detach()) {}
    template <std::derived_from<T> U>
    com_ptr(const com_ptr<U>& other) : com_ptr(static_cast<T*>(other.get())) {}
    ~com_ptr() {
        if (object_) object_->Release();
    }

    com_ptr& operator=(com_ptr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const com_ptr& a, const com_ptr& b) { return a.object_ == b.object_; }
    friend bool operator==(const com_ptr& a, const T* b) { return a.object_ == b; }

    // Takes ownership of the caller's reference, without AddRef.
    static com_ptr attach(T* object) {
        com_ptr taken;
        taken.object_ = object;
        return taken;
    }
    T* detach() { return std::exchange(object_, nullptr); }

    // Releases the current object and returns the address of the pointer, for use as an out argument.
    T** out() {
        *this = nullptr;
        return &object_;
    }
    void** out_void() { return reinterpret_cast<void**>(out()); }

    // Queries the object for interface U. Returns null if it is not supported.
    template <class U>
    com_ptr<U> as() const {
        com_ptr<U> result;
        // A failed call may leave garbage in the pointer, but never a reference.
        if (object_ && failed(object_->QueryInterface(U::iid, result.out_void()))) result.detach();
        return result;
    }

private:
    T* object_ = nullptr;
};
