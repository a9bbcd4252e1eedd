#pragma once

#include "interfaces/unknown.h"

#include <concepts>
#include <utility>

// Holds one reference to an object for as long as it lives.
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

    // Takes over a reference that the caller holds.
    static com_ptr attach(T* object) {
        com_ptr taken;
        taken.object_ = object;
        return taken;
    }
    T* detach() { return std::exchange(object_, nullptr); }

    // Where a method may store a new reference; what was held before is released.
    T** out() {
        *this = nullptr;
        return &object_;
    }
    void** out_void() { return reinterpret_cast<void**>(out()); }

    // Another interface of the same object, or null.
    template <class U>
    com_ptr<U> as() const {
        com_ptr<U> result;
        // A call that failed may have left anything there, but no reference.
        if (object_ && failed(object_->QueryInterface(U::iid, result.out_void()))) result.detach();
        return result;
    }

private:
    T* object_ = nullptr;
};
