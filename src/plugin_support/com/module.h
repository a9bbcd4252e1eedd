// Creating objects from loaded libraries, and finding the library that an object belongs to.
#pragma once

#include "interfaces/com/com_ptr.h"
#include "platform/error.h"
#include "platform/process/module.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Creates an object of a class that the library exports. Returns false on failure. `*out` must be null before
// the call: an early failure does not write it.
bool create_instance_from_module(platform::handle module, const guid& class_id, const guid& id, void** out);

// Returns true if none of the library's objects is alive.
bool module_can_unload(platform::handle module);

// Owns an object together with the library that created it: both or neither. If the object cannot be created,
// platform::last_error() tells why. On destruction the library stays loaded if any of its objects is still
// referenced.
template <class I>
class module_object {
public:
    module_object() = default;
    module_object(std::string_view library, const guid& class_id) : module_(platform::load_library(library)) {
        if (!module_ || create_instance_from_module(module_.get(), class_id, I::iid, object_.out_void()))
            return;
        module_.reset();
        platform::set_last_error(platform::not_a_library);
    }
    module_object(module_object&&) = default;
    module_object& operator=(module_object&& other) noexcept {
        close();
        module_ = std::move(other.module_);
        object_ = std::move(other.object_);
        return *this;
    }
    ~module_object() { close(); }

    explicit operator bool() const { return static_cast<bool>(object_); }
    I* operator->() const { return object_.get(); }
    I& operator*() const { return *object_; }

private:
    void close() {
        object_ = nullptr;
        if (module_ && !module_can_unload(module_.get())) module_.release();
        module_.reset();
    }

    platform::unique_handle module_;
    com_ptr<I> object_;
};

// Returns the file name of the library that contains the code address, or an empty string.
std::string module_file_name(const void* code);

// Each describes the code behind an interface pointer, for diagnostics. The pointer may be dangling.
std::string get_interface_module_name(const IUnknown* object);
std::string describe_interface_method(const IUnknown* object, std::size_t index);

} // namespace plugin_support
