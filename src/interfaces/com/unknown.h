// The base of every COM interface. Interfaces are pure virtual, in slot order, and without virtual
// destructors; strings are passed as (length, pointer). No exception leaves a method.
#pragma once

#include "interfaces/com/guid.h"

using HRESULT = std::int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = static_cast<HRESULT>(0x80004002);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003);
inline constexpr HRESULT E_ABORT = static_cast<HRESULT>(0x80004004);
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = static_cast<HRESULT>(0x8000FFFF);
inline constexpr HRESULT E_ACCESSDENIED = static_cast<HRESULT>(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = static_cast<HRESULT>(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = static_cast<HRESULT>(0x80040111);

constexpr bool succeeded(HRESULT result) {
    return result >= 0;
}
constexpr bool failed(HRESULT result) {
    return result < 0;
}

struct IUnknown {
    static constexpr guid iid = "{00000000-0000-0000-C000-000000000046}"_guid;

    virtual HRESULT QueryInterface(const guid& id, void** out) = 0;
    virtual std::uint32_t AddRef() = 0;
    virtual std::uint32_t Release() = 0;
};

struct IClassFactory : IUnknown {
    static constexpr guid iid = "{00000001-0000-0000-C000-000000000046}"_guid;

    virtual HRESULT CreateInstance(IUnknown* outer, const guid& id, void** out) = 0;
    virtual HRESULT LockServer(std::int32_t lock) = 0;
};
