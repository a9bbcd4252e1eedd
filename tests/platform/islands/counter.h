// Two plug-ins and the test program all compile these classes in; each of them must get statics of its own.
#pragma once

#include "platform/com/com_object.h"

struct ICounter : IUnknown {
    static constexpr guid iid = "{0D7C3C5E-52E1-4B0E-9A3C-6C1C8B1E7A01}"_guid;

    // Increments each kind of static that a header can hold, and returns their sum.
    virtual std::int32_t Count() = 0;
};

inline constexpr guid counter_class = "{0D7C3C5E-52E1-4B0E-9A3C-6C1C8B1E7A02}"_guid;

template <class T>
struct counted {
    static inline int of_template = 0;
};

inline int& of_function() {
    static int calls = 0;
    return calls;
}

class counter : public platform::com_object<ICounter> {
public:
    std::int32_t Count() override { return ++of_class_ + ++counted<int>::of_template + ++of_function(); }

private:
    static inline int of_class_ = 0;
};
