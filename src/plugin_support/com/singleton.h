// Singletons. Every library has its own instances.
#pragma once

#include "plugin_support/com/lock.h"

#include <atomic>

namespace plugin_support {

// Created on first use; lives until its library is unloaded or the process ends.
template <class T>
class singleton {
public:
    static T& instance() {
        static T only;
        return only;
    }
};

// A reference-counted singleton: lives from the first create to the last release.
template <class T>
class singleton_ex {
public:
    static T* create() {
        const scoped_lock guard(lock_);
        if (!object_) object_ = new T;
        ++uses_;
        return object_;
    }
    static void release() {
        const scoped_lock guard(lock_);
        if (uses_ == 0 || --uses_ > 0) return;
        delete object_.load();
        object_ = nullptr;
    }

    // Returns the object, or null while it has no users.
    static T* instance() { return object_; }

private:
    static inline mutex lock_;
    static inline std::atomic<T*> object_{nullptr};
    static inline int uses_ = 0;
};

// Holds one reference to a singleton_ex object.
template <class T>
class singleton_use {
public:
    singleton_use() : object_(singleton_ex<T>::create()) {}
    singleton_use(const singleton_use&) = delete;
    singleton_use& operator=(const singleton_use&) = delete;
    ~singleton_use() { singleton_ex<T>::release(); }

    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }

private:
    T* const object_;
};

} // namespace plugin_support
